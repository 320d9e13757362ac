#pragma once
#include "src/desktop/notices.h"

namespace sorvek {

enum class OverlayMode {
    Recording,
    Streaming, // records, and shows live text
    Transcribing,
    Processing, // A language model rewrites the text.
    Notice,
    LiveNotice, // in the larger card of live text
    Reading,
};
template<>
Type const& type_of<OverlayMode>();

// What the recording card shows.
struct OverlayCard {
    OverlayMode mode {};
    std::uint64_t session = 0; // Each request has its own: the next dictation's card isn't that of the last one.
    std::optional<Notice> notice {};
    bool operator==(OverlayCard const&) const = default;
};

// For what the card is wanted, and which of that it shows. It only decides: the Overlay acts on it.
//
// A dictation comes first. A notice has the card while it lasts, unless the user begins something else: then they have
// seen it, or don't care. The reader waits below both, and gets its card back.
class OverlayState {
public:
    // Without it, only the reader has a card: it has the buttons.
    explicit OverlayState(bool is_enabled)
        : m_is_enabled(is_enabled)
    {
    }
    void set_enabled(bool);

    // It has begun, or come to its next step.
    void show_dictation(OverlayMode);
    void end_dictation(std::optional<Notice> problem = {});
    // About something else. A dictation that has the card says itself what becomes of it.
    void show_notice(Notice);
    // It has been there for long enough, or the user has clicked on it.
    void end_notice();
    void show_reader();
    void end_reader() { m_reader.reset(); }

    // Empty: there is no card.
    std::optional<OverlayCard> card() const;

private:
    bool m_is_enabled;
    std::uint64_t m_session = 0;
    std::optional<OverlayCard> m_dictation;
    std::optional<OverlayCard> m_notice; // never beside a dictation, and never unseen
    std::optional<OverlayCard> m_reader;
};

}
