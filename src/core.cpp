#include "src/core.h"

#include "libs/base/log_targets.h"
#include "src/cli.h"
#include "src/notices.h"
#include "src/overlay.h"
#include "src/settings/settings.h"
#include "src/start.h"
#include "src/tray.h"

namespace sorvek {

void initialize_core_logic(Shell& shell, CliArgs const& args)
{
    log_start_diagnostics();
    shell.manage(std::make_shared<CliArgs>(args));
    shell.manage(std::make_shared<NoticeStore>());
    shell.manage(std::make_shared<TrayState>());

    auto const settings = load_settings(shell);
    // --debug holds for this run only: the stored settings keep their values.
    FILE_LOG_LEVEL = static_cast<std::uint8_t>(args.debug ? LogLevel::Trace : settings.log_level);
    DEBUG_MODE = args.debug || settings.debug_mode;
    OVERLAY_ENABLED = settings.overlay_style != OverlayStyle::None;
}

}
