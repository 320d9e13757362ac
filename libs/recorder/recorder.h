#pragma once
#include "libs/base/thread.h"
#include "libs/recorder/backend.h"
#include "libs/recorder/pipeline.h"

namespace sorvek::recorder {

// One open microphone, which carries one recording after the other.
//
//     auto recorder = open_capture({ .frames_per_chunk = 512, .sample_rate = 16'000 });
//     if (!recorder)
//         return recorder_error_message(recorder.error());
//     (*recorder)->start_recording(std::make_unique<SampleSink>());
//     …
//     auto stopped = (*recorder)->stop_recording(); // the sink again, and how the recording went
//
// Any thread may call. Nothing waits longer than the time-outs say: a thread of the platform or a sink that doesn't
// come back is let go. The first failure of the device ends the recorder's use, and every later start and stop reports
// it.
class Recorder {
public:
    // Like close_recorder; a failure goes to the log.
    ~Recorder();

    CaptureDescription const& description() const { return m_description; }

    // Whether to open another recorder for the next recording.
    bool is_failed() const { return *m_failed; }
    void mark_failed() { *m_failed = true; }

    struct RefusedStart {
        Error error;
        std::unique_ptr<RecorderSink> sink;
    };
    // The recording begins with the audio that waits already.
    std::expected<void, RefusedStart> start_recording(std::unique_ptr<RecorderSink>);

    // Returns once the sink has got all that was heard up to now. With an error the sink is lost. Refused inside a
    // sink.
    Result<StoppedRecording> stop_recording();

    // Releases the microphone; a recording that runs is thrown away. Only the first call does anything.
    Result<> close_recorder();

private:
    friend Result<std::unique_ptr<Recorder>> open_capture(
        RecorderOptions, std::shared_ptr<CaptureBackend>, RecorderTimeouts, Clock::time_point, FailureHandler);

    struct Threads {
        Receiver<std::monostate> device_done;
        Receiver<std::monostate> delivery_done;
        Thread device;
        Thread delivery;
    };
    enum class State { Idle, Recording, Stopping };

    Recorder(Sender<DeliveryCommand>, CaptureDescription, RecorderTimeouts const&, std::shared_ptr<CaptureShared>,
        std::shared_ptr<CaptureBackend>, std::shared_ptr<std::atomic<bool>> failed, bool suspend_when_idle, Threads);

    Result<StoppedRecording> collect();

    Sender<DeliveryCommand> m_delivery;
    CaptureDescription m_description;
    RecorderTimeouts m_timeouts;
    std::shared_ptr<CaptureShared> m_shared;
    std::shared_ptr<CaptureBackend> m_backend;
    std::shared_ptr<std::atomic<bool>> m_failed;
    bool m_suspend_when_idle;
    std::mutex m_state_mutex;
    State m_state = State::Idle;
    std::mutex m_threads_mutex;
    std::optional<Threads> m_threads; // until the recorder is closed
};

// Opens a microphone and starts its stream. Blocks for as long as the device takes, until `timeouts.open` after
// `asked_at` at worst: whoever has waited for the platform before, to find the device, counts that in. `on_failure` may
// outlive the recorder.
Result<std::unique_ptr<Recorder>> open_capture(RecorderOptions,
    std::shared_ptr<CaptureBackend> = default_capture_backend(), RecorderTimeouts = {},
    Clock::time_point asked_at = Clock::now(), FailureHandler on_failure = {});

}
