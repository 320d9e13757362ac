#pragma once
#include "libs/shell/windows.h"
#include "src/desktop/notices.h"
#include "src/settings/settings.h"

#include <span>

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

// What its page is told.
inline constexpr Event<OverlayMode> show_overlay { "show-overlay" };
inline constexpr Event<> hide_overlay { "hide-overlay" };
inline constexpr Event<Notice> overlay_notice { "overlay-notice" };
inline constexpr Event<std::vector<float>> mic_level { "mic-level" };

// The small window that shows a recording, live text, a notice or the reader above every application. Without a desktop
// all of this does nothing. Any thread: what one thread asks for happens in that order.

// Whether the user wants an overlay: `overlay_style` is not none. False until it is set.
void set_overlay_enabled(bool);
bool overlay_enabled();
// It belongs to a dictation that runs.
bool overlay_shows_dictation();

void show_recording_overlay(Shell&, OverlayMode);
// A show that comes later wins.
void hide_recording_overlay(Shell&);
// The reader's card makes way for a dictation, and comes back after it.
void show_reader_card(Shell&);
void hide_reader_card(Shell&);
// Places it anew after a change of the settings.
void update_overlay_position(Shell&);
// For a few seconds, unless something else is shown meanwhile.
void show_overlay_notice(Shell&, Notice const&);
// Hides the overlay only if it still shows the last notice.
void dismiss_overlay_notice(Shell&);
// 16 bands, 0 to 1. Cheap enough for every packet of a recording.
void emit_mic_level(Shell&, std::span<float const> levels);

// Where the overlay belongs: the primary monitor if the cursor is on none. Empty without any.
std::optional<Monitor> monitor_under_cursor(ScreenLayout const&);
Rectangle overlay_bounds(Monitor const&, double text_scale, OverlayMode, OverlayPosition);

}
