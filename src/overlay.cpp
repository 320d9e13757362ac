#include "src/overlay.h"

#include "libs/base/log.h"

namespace sorvek {

static constexpr auto log_target = "tarvo_app_lib::overlay";

void show_recording_overlay(Shell&, std::string_view state) { log_debug(log_target, "overlay '{}'", state); }
void hide_recording_overlay(Shell&) { log_debug(log_target, "overlay hidden"); }
void update_overlay_position(Shell&) { log_debug(log_target, "overlay placed"); }
void show_overlay_notice(Shell&, Notice const& notice) { log_debug(log_target, "overlay: {}", log_text(notice)); }
void dismiss_overlay_notice(Shell&) { log_debug(log_target, "overlay notice dismissed"); }
void emit_mic_level(Shell&, std::span<float const>) { }

}
