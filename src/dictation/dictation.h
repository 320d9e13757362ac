#pragma once
#include "libs/base/clock.h"
#include "libs/base/registration.h"
#include "libs/shell/shell.h"
#include "src/desktop/dictation_display.h"
#include "src/recording/audio_recording_manager.h"
#include "src/transcription/live_session.h"
#include "src/transcription/stream_events.h"

#include <memory>
#include <string>

namespace sorvek {

class HistoryManager;
class TranscriptionManager;

// Held for as long as a dictation's text is being made. Its end lets the next dictation begin, and the model go.
class TranscriptionSessionGuard {
public:
    TranscriptionSessionGuard(Shell&, std::shared_ptr<TranscriptionManager>);
    TranscriptionSessionGuard(TranscriptionSessionGuard&& other) noexcept
        : m_shell(std::exchange(other.m_shell, nullptr))
        , m_transcription(std::move(other.m_transcription))
        , m_keep_loaded(std::move(other.m_keep_loaded))
    {
    }
    ~TranscriptionSessionGuard();

private:
    Shell* m_shell;
    std::shared_ptr<TranscriptionManager> m_transcription;
    Registration m_keep_loaded;
};

// One dictation after the key that ended it.
struct Dictation {
    std::string binding_id;
    DictationSession session = 0;
    Clock::time_point stopped_at;
    std::uint64_t cancel_generation = 0;             // Another one now means that the user has cancelled.
    std::stop_token cancelled {};                    // The same, for what waits.
    std::shared_ptr<LiveSessionHandle> live_session; // has heard the recording, if any did
    bool post_process = false;                       // A language model shall rewrite the text.
    bool live_overlay = false;                       // The card shows live text and stays as it is.
};

// Shows on card and icon what happens to the text.
void show_work(Shell&, Dictation const&, StreamWorkKind);

// Carries it to its end: stops the recording, has it transcribed, hands the text to the focused application, and saves
// it. For a worker; blocks until all of that is done, while the guard goes once the text is on its way.
void run_transcription_task(Shell&, Dictation const&, TranscriptionSessionGuard);

// For the end of the program: what is being said, or was just said, is a recording then, which the next start shows in
// the history. Blocks for 2 s at most.
void keep_unfinished_dictations(Shell&);

}
