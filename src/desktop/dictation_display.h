#pragma once
#include "src/desktop/notices.h"

namespace sorvek {

enum class DictationState {
    Recording,
    Streaming, // records, and shows live text
    Transcribing,
    Processing, // A language model rewrites the text.
};

// What the user sees of one dictation: the recording card, the icon in the panel, and what went wrong. Card and icon
// belong to the dictation that began last: what still works for an earlier one leaves them alone.
//
//     DictationCard card { shell };
//     card.begin(DictationState::Recording, earlier_card);
//     card.show(DictationState::Transcribing);
//     card.end();                                          // or with a notice
//
// Any thread; nothing waits.
class DictationCard {
public:
    explicit DictationCard(Shell& shell)
        : m_shell(shell)
    {
    }

    // Takes card and icon over from the dictation that has had them. One that has ended by now takes nothing.
    void begin(DictationState, DictationCard* earlier = nullptr);
    void show(DictationState);
    // With live text the card stays as it is, and only the icon changes.
    void show_on_icon(DictationState);
    // The dictation is over. Without a problem the card goes, else it shows that for a few seconds.
    void end(std::optional<Notice> const& problem = {});
    // A text has arrived, so what the user was told before this dictation's key press is over. What they were told
    // since is about another text.
    void clear_older_problem() const;
    // It has begun, and neither ended nor made way for a later one.
    bool is_shown() const;
    // It began with live text, which stays in sight while the text is made.
    bool has_live_text() const;

private:
    void show_now(DictationState);

    Shell& m_shell;
    Clock::time_point const m_made_at = Clock::now();
    mutable std::mutex m_mutex;
    enum class Stage { Waiting, Shown, Over } m_stage = Stage::Waiting;
    bool m_has_live_text = false;
};

// Any other problem. The card shows those of a dictation or of the reader, unless a dictation needs it.
void tell_user(Shell&, Notice const&);

}
