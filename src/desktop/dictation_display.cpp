#include "src/desktop/dictation_display.h"

#include "src/desktop/overlay.h"
#include "src/desktop/tray.h"

namespace sorvek {

static TrayActivity activity(DictationState state)
{
    auto const is_recording = state == DictationState::Recording || state == DictationState::Streaming;
    return is_recording ? TrayActivity::Recording : TrayActivity::Transcribing;
}

void DictationCard::begin(DictationState state, DictationCard* earlier)
{
    std::lock_guard const lock { m_mutex };
    if (m_stage != Stage::Waiting)
        return;
    if (earlier) {
        std::lock_guard const its_lock { earlier->m_mutex }; // Its end, on another thread, must not hide this card.
        earlier->m_stage = Stage::Over;
    }
    m_stage = Stage::Shown;
    m_has_live_text = state == DictationState::Streaming;
    show_now(state);
}

void DictationCard::show(DictationState state)
{
    std::lock_guard const lock { m_mutex };
    if (m_stage == Stage::Shown)
        show_now(state);
}

void DictationCard::show_on_icon(DictationState state)
{
    std::lock_guard const lock { m_mutex };
    if (m_stage == Stage::Shown)
        set_tray_state(m_shell, activity(state));
}

void DictationCard::show_now(DictationState state)
{
    using enum OverlayMode;
    static constexpr OverlayMode cards[] = { Recording, Streaming, Transcribing, Processing };
    set_tray_state(m_shell, activity(state));
    show_recording_overlay(m_shell, cards[static_cast<int>(state)]);
}

void DictationCard::end(std::optional<Notice> const& problem)
{
    std::lock_guard const lock { m_mutex };
    auto const was_shown = std::exchange(m_stage, Stage::Over) == Stage::Shown;
    if (was_shown)
        hide_recording_overlay(m_shell, problem);
    if (problem)
        raise_notice(m_shell, *problem);
    if (was_shown)
        set_tray_state(m_shell, TrayActivity::Idle);
}

void DictationCard::clear_older_problem() const
{
    if (is_shown())
        clear_notice(m_shell, NoticeSource::Dictation, {}, m_made_at);
}

bool DictationCard::is_shown() const
{
    std::lock_guard const lock { m_mutex };
    return m_stage == Stage::Shown;
}

bool DictationCard::has_live_text() const
{
    std::lock_guard const lock { m_mutex };
    return m_has_live_text;
}

void tell_user(Shell& shell, Notice const& notice)
{
    if (notice.source == NoticeSource::Dictation || notice.source == NoticeSource::Reading)
        show_overlay_notice(shell, notice);
    raise_notice(shell, notice);
}

}
