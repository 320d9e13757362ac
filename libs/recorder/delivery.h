#pragma once
#include "libs/recorder/capture_resampler.h"
#include "libs/recorder/ring.h"

namespace sorvek::recorder {

struct StoppedRecording {
    std::unique_ptr<RecorderSink> sink;
    std::optional<Error> failure; // The sink keeps what it got before.
    std::uint64_t dropped_frames; // lost because nobody took them out of the ring in time
};

struct DeliveryCommand {
    struct Start {
        std::unique_ptr<RecorderSink> sink;
        Clock::time_point sent_at;
    };
    struct Stop {
        Answer<StoppedRecording> reply; // Dropped unanswered when there is no recording.
    };
    struct Close { };
    std::variant<Start, Stop, Close> command;
};

// What the delivery thread needs of an open device.
struct DeliveryHalf {
    std::shared_ptr<AudioRing> ring;
    std::size_t slots_per_frame;
    std::uint32_t device_rate;
    std::chrono::nanoseconds callback_drain; // the longest wait for the audio callback at the end of a recording
    CaptureResampler resampler;
};

// The body of the delivery thread: takes audio out of the ring and hands it to the sink of the running recording.
// Between recordings the audio is thrown away, so that each one begins with fresh sound.
class DeliveryThread {
public:
    DeliveryThread(DeliveryHalf, std::shared_ptr<CaptureShared>, Receiver<DeliveryCommand>);
    ~DeliveryThread();

    // Returns on Close, or once nobody can send a command any more. A recording that still runs is dropped.
    void run();

    // Whether the calling thread delivers for this capture, which means that a sink called.
    static bool is_current(CaptureShared const&);

private:
    struct Recording;

    bool handle(DeliveryCommand&);
    void start(DeliveryCommand::Start&);
    void stop(DeliveryCommand::Stop&);
    void await_last_callback();
    StoppedRecording finish();

    std::size_t read_ring_batch(std::size_t limit);
    void deliver_input(std::span<float const> run);
    void push_chunk(std::span<float const> samples, std::size_t frames);
    void drain_and_flush();
    void collect_dropped_frames();
    bool is_healthy() const;

    DeliveryHalf m_half;
    std::shared_ptr<CaptureShared> m_shared;
    Receiver<DeliveryCommand> m_commands;
    CaptureResampler::PushChunk m_push_chunk;
    std::size_t m_batch_limit; // slots: 50 ms, so that commands are seen soon
    Clock::time_point m_started_at = Clock::now();
    bool m_heard_audio = false;
    std::unique_ptr<Recording> m_recording;
};

}
