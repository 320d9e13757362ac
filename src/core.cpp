#include "src/core.h"

#include "libs/base/log_targets.h"
#include "src/cli.h"
#include "src/managers/history.h"
#include "src/notices.h"
#include "src/overlay.h"
#include "src/settings/settings.h"
#include "src/start.h"
#include "src/tray.h"

namespace sorvek {

namespace {
    // Without any of its managers the program can't do its work.
    template<typename Manager>
    void manage_or_exit(Shell& shell, std::string_view name, Result<std::shared_ptr<Manager>> manager)
    {
        if (!manager) {
            log_error("tarvo_app_lib", "Failed to initialize {}: {}", name, manager.error().full_text());
            shell.exit_now(101);
        }
        shell.manage(std::move(*manager));
    }
}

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
    manage_or_exit(shell, "history manager", HistoryManager::create(shell));
}

}
