#pragma once
#include "libs/base/channel.h"
#include "libs/recorder/recorder.h"
#include "libs/shell/shell.h"
#include "src/desktop/notices.h"
#include "src/recording/loudspeaker_mute.h"
#include "src/recording/microphone_selection.h"
#include "src/voice_activity/smoothed_vad.h"

namespace sorvek {

struct AppSettings;

// Why no recording could start, or the microphone not be opened, or a recording was cut short.
struct MicrophoneError {
    std::string message;                                         // with all causes
    std::optional<recorder::RecorderErrorKind> recorder_kind {}; // Empty: it was none of the recorder's failures.
};
template<typename T = void>
using MicrophoneResult = std::expected<T, MicrophoneError>;
// What the user is told.
Notice microphone_notice(MicrophoneError const&);

enum class MicrophoneMode {
    AlwaysOn, // open between recordings
    OnDemand, // opened for each recording, and closed after it or 30 s later
};

// What a recording drops.
enum class VadChoice {
    Off,   // nothing
    Short, // silence that lasts longer than 450 ms after speech
    Long,  // longer than 1650 ms: for models that stream
};

struct RecordedAudio {
    std::vector<float> samples;                // 16 kHz, mono
    bool is_silent = false;                    // nothing but exact zeros
    std::optional<MicrophoneError> failure {}; // Empty: the microphone worked to the end.
};

// What the manager uses of the system.
struct AudioServices {
    std::shared_ptr<recorder::CaptureBackend> microphones;
    OutputMute* loudspeakers;
    CreateVadBackend create_vad_backend;
    recorder::RecorderTimeouts recorder_timeouts {};
    Clock::duration idle_close = std::chrono::seconds { 30 };
};
AudioServices system_audio_services();

// The program's microphone: one recording at a time, as 16 kHz mono samples.
//
//     auto const started = audio->try_start_recording("transcribe", VadChoice::Short, stop_it);
//     if (started && started->first_samples.wait()) …                    // On another thread: the user may speak now.
//     …
//     audio->begin_stop();
//     auto const cancel_generation = audio->cancel_generation();
//     if (auto recorded = audio->stop_recording("transcribe", cancel_generation)) …  // on a worker
//
// Any thread may call, but the main thread only what never blocks. Each start and stop reads the settings anew.
class AudioRecordingManager : public std::enable_shared_from_this<AudioRecordingManager> {
public:
    // Both run on the recorder's thread while it records, and must be quick.
    using LevelCallback = std::function<void(std::span<float const> levels)>;    // 16 bands, 0 to 1
    using SamplesCallback = std::function<void(std::span<float const> samples)>; // what the recording keeps

    // Never fails: an always-on microphone is opened in the background, and again by each recording until it works.
    static std::shared_ptr<AudioRecordingManager> create(
        Shell&, LevelCallback, SamplesCallback, AudioServices = system_audio_services());
    ~AudioRecordingManager();

    // Loads the detector, which the first recording otherwise waits for. Blocks meanwhile.
    Result<> preload_vad();

    struct Started {
        std::uint64_t generation;                   // current until the recording is stopped or cancelled
        PendingReply<std::monostate> first_samples; // Closed when the recording ends without any.
    };
    // Blocks while the device opens: 10 s at worst, 20 s when a remembered device is looked up anew. `on_failure` is
    // told, on a thread of its own, that the microphone has broken off: nothing more is heard, and the recording waits
    // to be stopped.
    MicrophoneResult<Started> try_start_recording(
        std::string binding_id, VadChoice, std::function<void()> on_failure = {});

    // First thing when a recording is to be stopped: from now on nothing that waits for its beginning happens, neither
    // start sound nor mute. Never blocks.
    void begin_stop() { ++m_recording_generation; }
    // What was recorded, or nothing when another binding's recording runs, or none, or it was cancelled since
    // `cancel_generation` was read. Blocks for the extra recording buffer, then briefly.
    std::optional<RecordedAudio> stop_recording(std::string_view binding_id, std::uint64_t cancel_generation);
    // For the end of the program: what is recorded now, whoever began it. No other recording begins afterwards.
    std::optional<RecordedAudio> take_last_recording();
    // Throws the recording away. True if one was active. Blocks while a start is under way.
    bool cancel_recording();

    // These never block.
    bool recording_active() const { return m_recording_active; } // from a successful start to the end of its stop
    std::uint64_t recording_generation() const { return m_recording_generation; }
    std::uint64_t cancel_generation() const { return m_cancel_generation; } // raised by each cancel
    std::stop_token cancelled() const;                                      // stopped by the next cancel
    bool recording_failed() const { return m_recording_failed; }            // the current one waits to be stopped
    MicrophoneMode microphone_mode() const { return m_microphone_mode; }

    // Mutes the loudspeakers for the recording of this generation, if the user wants that and it is still current.
    // Blocks for 500 ms at most, like the restore, which gives them back as they were.
    void mute_system_output(std::uint64_t generation);
    void restore_system_output() { m_loudspeaker_mute.restore(); }

    // For the settings' commands. They block while a device opens.
    MicrophoneResult<> apply_microphone_mode(MicrophoneMode);
    MicrophoneResult<> apply_selected_microphone();               // after the setting was stored
    MicrophoneResult<> set_channel(std::optional<std::uint16_t>); // before the setting is stored, as the next two
    MicrophoneResult<> set_airpods_mode(bool);
    MicrophoneResult<> change_vad_backend(VadBackend);

    // For every end of the program: gives the loudspeakers back, for good. Blocks for 1 s at most.
    void shut_down() { m_loudspeaker_mute.shut_down(); }

private:
    enum class State { Idle, Recording, Stopping };
    struct VadLent {
        std::size_t frame_size;
    };
    using VadSlot = std::variant<std::monostate, RecordingVad, VadLent>;

    AudioRecordingManager(Shell&, LevelCallback, SamplesCallback, AudioServices);

    // All that follows up to the detector's functions is called with m_mutex held.
    MicrophoneResult<> open_microphone_stream(AppSettings const&);
    std::expected<std::unique_ptr<recorder::Recorder>, recorder::Error> open_recorder(
        AppSettings const&, ResolvedDevice const&, std::size_t frame_size, Clock::time_point asked_at);
    MicrophoneResult<PendingReply<std::monostate>> start_recorder(AppSettings const&, VadChoice);
    void stop_microphone_stream();
    MicrophoneResult<> reopen_with(AppSettings const&);
    void settle_stream();
    void schedule_idle_stream_close();
    void cancel_idle_stream_close();

    Result<> preload_vad(VadBackend);
    Result<std::size_t> vad_frame_size(VadBackend);
    Result<RecordingVad> lend_vad(VadBackend);
    VadSlot store_vad(VadSlot); // Gives back what was there.

    void open_always_on_stream();
    void close_idle_stream(std::uint64_t generation);
    void note_failure();
    RecordedAudio collect_recording();

    Shell& m_shell;
    LevelCallback const m_level_callback;
    SamplesCallback const m_samples_callback;
    AudioServices const m_services;

    // Held for a whole start, and for every change of the stream. Locked before the others.
    std::mutex m_mutex;
    State m_state = State::Idle;
    std::string m_binding_id; // of the recording
    std::function<void()> m_on_failure;
    // Belongs to who holds m_mutex, and while Stopping to who stops: nobody else touches it then.
    std::unique_ptr<recorder::Recorder> m_recorder;
    bool m_device_changed = false; // The next recording needs another stream.
    DeviceCache m_device_cache;
    std::uint64_t m_idle_close_generation = 0;
    Registration m_idle_close;

    std::mutex m_vad_mutex;
    VadSlot m_vad_slot;

    LoudspeakerMute m_loudspeaker_mute;

    std::atomic<MicrophoneMode> m_microphone_mode;
    std::atomic<bool> m_recording_active = false;
    std::atomic<bool> m_recording_failed = false;
    std::atomic<std::uint64_t> m_recording_generation = 0;
    std::atomic<std::uint64_t> m_cancel_generation = 0;
    mutable std::mutex m_cancelled_mutex;
    std::stop_source m_cancelled;
};

}
