#pragma once
#include "src/desktop/notices.h"

namespace sorvek {

// What the user sees of a dictation: the recording card, the icon in the panel, and what went wrong. Any thread;
// nothing waits.
//
//     auto const dictation = begin_dictation(shell, DictationState::Recording);
//     show_dictation(shell, DictationState::Transcribing);
//     end_dictation(shell, dictation); // or with a notice

enum class DictationState {
    Recording,
    Streaming, // records, and shows live text
    Transcribing,
    Processing, // A language model rewrites the text.
};

// Card and icon belong to the dictation that began last. What still works for an earlier one leaves them alone.
using DictationSession = std::uint64_t;
DictationSession begin_dictation(Shell&, DictationState);
DictationSession current_dictation();

void show_dictation(Shell&, DictationState);
// It is over. Without a problem the card goes, else it shows that for a few seconds.
void end_dictation(Shell&, DictationSession = current_dictation(), std::optional<Notice> const& problem = {});

// Any other problem. The card shows those of a dictation or of the reader, unless a dictation needs it.
void tell_user(Shell&, Notice const&);

}
