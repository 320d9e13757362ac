#pragma once
#include "libs/base/channel.h"
#include "src/engine_supervisor/frames.h"
#include "src/transcription/run_record.h"

#include <atomic>
#include <stop_token>

namespace sorvek {

// What the session's thread gets, in this order.
struct FinishLiveSession {
    std::size_t recorded_length; // in samples, like the next one
    std::size_t padded_length;   // Engines make nothing of short audio, so silence was added.
    Answer<RunRecord> reply;     // Dropped unanswered: the session came to nothing.
};
using LiveSessionMessage = std::variant<SharedSamples, FinishLiveSession>;

struct LiveSessionInput {
    Receiver<LiveSessionMessage> messages;
    std::stop_token stop;                               // The user has cancelled.
    std::shared_ptr<std::atomic<bool>> shows_live_text; // set once the engine takes the stream
};

// A recording that becomes text while it is still being made.
//
//     auto const live = transcription->start_stream();        // before the microphone opens: its first sound is a word
//     live->push(samples);                                    // again and again
//     …
//     auto const produced = live->finish(length, length);     // once the last samples are in
//     transcription->transcribe_samples(start, samples, produced);
//
// Any thread may call any member.
class LiveSessionHandle {
public:
    // The session's thread serves what comes in at the other end.
    static std::pair<std::shared_ptr<LiveSessionHandle>, LiveSessionInput> create();

    // Never waits.
    void push(std::span<float const> samples) const;
    // Waits for the last words. Empty if there is no live text, or not of the whole recording: that must then be
    // transcribed, unless the user has cancelled.
    std::optional<RunRecord> finish(std::size_t recorded_length, std::size_t padded_length) const;
    // Ends a finish() too. Never waits.
    void cancel() { m_stop.request_stop(); }
    bool shows_live_text() const { return *m_shows_live_text; }

private:
    explicit LiveSessionHandle(Sender<LiveSessionMessage> messages)
        : m_messages(std::move(messages))
    {
    }

    Sender<LiveSessionMessage> const m_messages;
    std::stop_source m_stop;
    std::shared_ptr<std::atomic<bool>> const m_shows_live_text = std::make_shared<std::atomic<bool>>(false);
};

}
