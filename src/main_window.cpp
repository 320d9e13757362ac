#include "src/main_window.h"

#include "libs/base/text.h"
#include "libs/shell/shell.h"
#include "libs/shell/windows.h"
#include "src/cli.h"

#include <algorithm>

namespace sorvek {

void show_main_window(Shell& shell)
{
    auto const windows = shell.find<Windows>();
    if (!windows)
        return;
    if (auto const labels = windows->labels(); std::ranges::find(labels, "main") == labels.end())
        log_error("tarvo_app_lib", "Main window not found. Webview labels: {}", quoted(labels));
    else
        windows->bring_to_front("main");
}

void apply_window_theme(Shell& shell, Theme theme)
{
    if (auto const windows = shell.find<Windows>())
        windows->set_dark("main", theme == Theme::System ? std::nullopt : std::optional { theme == Theme::Dark });
}

bool tray_icon_enabled(Shell& shell)
{
    auto const arguments = shell.find<CliArgs>();
    return !(arguments && arguments->no_tray) && load_settings(shell).show_tray_icon;
}

}
