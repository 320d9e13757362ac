#include "src/desktop/overlay_state.h"

namespace sorvek {

template<>
Type const& type_of<OverlayMode>()
{
    using enum OverlayMode;
    static constexpr EnumName names[] = {
        { "recording", Recording },
        { "streaming", Streaming, "Records, and shows live text." },
        { "transcribing", Transcribing },
        { "processing", Processing, "A language model rewrites the text." },
        { "notice", Notice },
        { "live_notice", LiveNotice, "In the larger card of live text." },
        { "reading", Reading },
    };
    static constexpr Type type = enumeration<OverlayMode>("OverlayMode", "What the overlay shows.", names);
    return type;
}

void OverlayState::set_enabled(bool is_enabled)
{
    m_is_enabled = is_enabled;
    if (!is_enabled)
        m_notice.reset();
}

void OverlayState::show_dictation(OverlayMode mode)
{
    m_notice.reset();
    m_dictation = { mode, ++m_session };
}

void OverlayState::end_dictation(std::optional<Notice> problem)
{
    if (!m_dictation)
        return;
    auto const had_live_text = m_dictation->mode == OverlayMode::Streaming;
    m_dictation.reset();
    if (problem && m_is_enabled)
        m_notice = { had_live_text ? OverlayMode::LiveNotice : OverlayMode::Notice, ++m_session, std::move(problem) };
}

void OverlayState::show_notice(Notice notice)
{
    if (m_dictation || !m_is_enabled)
        return;
    // The live text is still there for one that follows at once.
    auto const mode = m_notice ? m_notice->mode : OverlayMode::Notice;
    m_notice = { mode, ++m_session, std::move(notice) };
}

void OverlayState::end_notice() { m_notice.reset(); }

void OverlayState::show_reader()
{
    m_notice.reset();
    m_reader = { OverlayMode::Reading, ++m_session };
}

std::optional<OverlayCard> OverlayState::card() const
{
    if (m_dictation && m_is_enabled)
        return m_dictation;
    return m_notice ? m_notice : m_reader;
}

}
