#include "src/desktop/dictation_display.h"

#include "src/desktop/overlay.h"
#include "src/desktop/tray.h"

namespace sorvek {

namespace {
    std::atomic<DictationSession> OVERLAY_SESSION { 0 };
}

DictationSession begin_dictation(Shell& shell, DictationState state)
{
    auto const session = ++OVERLAY_SESSION;
    show_dictation(shell, state);
    return session;
}

DictationSession current_dictation() { return OVERLAY_SESSION; }

void show_dictation(Shell& shell, DictationState state)
{
    static constexpr std::string_view cards[] = { "recording", "streaming", "transcribing", "processing" };
    auto const is_recording = state == DictationState::Recording || state == DictationState::Streaming;
    set_tray_state(shell, is_recording ? TrayActivity::Recording : TrayActivity::Transcribing);
    if (overlay_enabled())
        show_recording_overlay(shell, cards[static_cast<int>(state)]);
}

void end_dictation(Shell& shell, DictationSession session, std::optional<Notice> const& problem)
{
    auto const is_current = session == current_dictation();
    if (is_current && problem)
        show_overlay_notice(shell, *problem);
    else if (is_current)
        hide_recording_overlay(shell);
    if (problem)
        raise_notice(shell, *problem);
    if (is_current)
        set_tray_state(shell, TrayActivity::Idle);
}

void tell_user(Shell& shell, Notice const& notice)
{
    auto const is_for_card = notice.source == NoticeSource::Dictation || notice.source == NoticeSource::Reading;
    if (is_for_card && !overlay_shows_dictation())
        show_overlay_notice(shell, notice);
    raise_notice(shell, notice);
}

}
