/*
 * Each of these tray calls ends in one log line; the activity is logged as the number behind its
 * enum value.
 */
#include "src/tray.h"

#include "libs/base/log.h"

namespace sorvek {

static constexpr auto log_target = "tarvo_app_lib::tray";

void request_tray_sync(Shell&) { log_trace(log_target, "tray sync requested"); }

void set_tray_state(Shell&, TrayActivity activity)
{
    log_trace(log_target, "tray activity: {}", static_cast<int>(activity));
}

void set_tray_icon_visible(Shell&, bool visible) { log_info(log_target, "Tray visibility set to: {}", visible); }

}
