#include "src/actions.h"

#include "libs/base/log.h"
#include "src/overlay.h"
#include "src/tray.h"

namespace sorvek {

static constexpr auto log_target = "tarvo_app_lib::utils";

void cancel_current_operation(Shell& shell)
{
    log_info(log_target, "Initiating operation cancellation...");
    set_tray_state(shell, TrayActivity::Idle);
    hide_recording_overlay(shell);
    log_info(log_target, "Operation cancellation completed - returned to idle state");
}

}
