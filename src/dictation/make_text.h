#pragma once
#include "libs/base/registration.h"
#include "src/desktop/dictation_display.h"
#include "src/dictation/history_writer.h"
#include "src/dictation/speech_recorder.h"
#include "src/dictation/transcription_hook.h"
#include "src/transcription/live_session.h"

namespace sorvek {

struct DictationServices;

// All that it takes to make a text of what was said.
struct SpokenDictation {
    PendingReply<Speech> speech;
    std::shared_ptr<LiveSession> live;      // what became text already; null: nothing
    std::shared_ptr<HistoryWriter> history; // has the recording
    std::shared_ptr<DictationCard> card;
    FoundHook hook;
    std::stop_token cancelled;
    Registration keeps_model;  // until there is a transcript
    Registration next_begins;  // undone once the text is on its way
    bool is_rewritten = false; // by a language model
    Clock::time_point stopped_at {};
};

// Transcribes it, has the text changed as the user wants, and brings it into their window and the history. Whatever
// goes wrong, the user sees it. Blocks until the text has arrived: a worker's work.
void make_text(DictationServices const&, SpokenDictation);

}
