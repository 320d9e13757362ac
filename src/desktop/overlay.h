#pragma once
#include "libs/shell/windows.h"
#include "src/desktop/overlay_state.h"
#include "src/settings/settings.h"

#include <atomic>
#include <span>

namespace sorvek {

// What its page is told.
inline constexpr Event<OverlayMode> show_overlay { "show-overlay" };
inline constexpr Event<> hide_overlay { "hide-overlay" };
inline constexpr Event<Notice> overlay_notice { "overlay-notice" };
inline constexpr Event<std::vector<float>> mic_level { "mic-level" };

// The small window that shows a recording, live text, a notice or the reader above every application. Managed by the
// shell wherever there may be windows: it holds what is wanted, and brings the window into step with it. Others call
// the functions below.
class Overlay {
public:
    Overlay(Shell& shell, bool is_enabled)
        : m_shell(shell)
        , m_state(is_enabled)
    {
    }

    // Any thread. All changes meet in the main thread's queue, so that none can overtake another.
    void change(std::move_only_function<void(OverlayState&)>);
    // After a change of the settings or of the monitors.
    void place_again();
    // To a page that has begun anew, and knows of nothing.
    void show_again();
    // 16 bands, 0 to 1, while a dictation has the card. Cheap enough for every packet of a recording.
    void show_levels(std::span<float const> levels);

private:
    void follow();
    void show();
    void hide();
    Result<Rectangle> find_bounds(Windows const&) const;

    Shell& m_shell;
    std::atomic<bool> m_shows_dictation = false;
    std::atomic<Clock::duration> m_levels_shown_at {};

    // The main thread's.
    OverlayState m_state;
    std::optional<OverlayCard> m_shown;
    std::uint64_t m_show_count = 0;
};

// Any thread: what one thread asks for happens in that order. Without an Overlay all of this does nothing.

// Whether the user wants to see dictations and notices: `overlay_style` is not none.
void set_overlay_enabled(Shell&, bool);
// A dictation has begun, or come to its next step.
void show_recording_overlay(Shell&, OverlayMode);
// It is over. A problem stays for a few seconds.
void hide_recording_overlay(Shell&, std::optional<Notice> problem = {});
// The reader's card makes way for a dictation, and comes back after it.
void show_reader_card(Shell&);
void hide_reader_card(Shell&);
// For a few seconds, unless a dictation has the card or the user begins something.
void show_overlay_notice(Shell&, Notice);
void dismiss_overlay_notice(Shell&);
// Places it anew after a change of the settings or of the monitors.
void update_overlay_position(Shell&);

// Where the overlay belongs: the primary monitor if the cursor is on none. Empty without any.
std::optional<Monitor> monitor_under_cursor(ScreenLayout const&);
Rectangle overlay_bounds(Monitor const&, double text_scale, OverlayMode, OverlayPosition);

}
