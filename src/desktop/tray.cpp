#include "src/desktop/tray.h"

#include "libs/base/log.h"
#include "libs/base/version.h"
#include "libs/platform/folders.h"
#include "libs/shell/tray_icon.h"
#include "libs/shell/windows.h"
#include "src/desktop/notices.h"

#include <algorithm>

namespace sorvek {

namespace {
    constexpr auto log_target = "tarvo_app_lib::tray";

    // The names tell the pictures' own colour apart: dark ones are for a light panel.
    std::string tray_icon_for_state(TrayActivity activity, bool warning, bool light)
    {
        constexpr std::string_view names[] = { "idle", "recording", "transcribing" };
        return fmt::format("resources/tray_{}{}{}.png", names[static_cast<int>(activity)],
            warning && activity == TrayActivity::Idle ? "_warning" : "", light ? "_dark" : "");
    }

    bool has_error_notice(Shell& shell)
    {
        auto const store = shell.find<NoticeStore>();
        auto const is_error = [](Notice const& notice) { return notice.level == NoticeLevel::Error; };
        return store && std::ranges::any_of(store->notices(), is_error);
    }

    // On the main thread, so that the newest state is what is shown, whoever asked first.
    void apply_tray(Shell& shell, TrayState& state)
    {
        state.apply_scheduled = false; // A request that comes from now on makes another redraw.
        auto const icon = shell.find<TrayIcon>();
        auto const windows = shell.find<Windows>();
        if (!icon || !windows)
            return;
        auto const picture = tray_icon_for_state(state.activity, has_error_notice(shell), !windows->panel_is_dark());
        auto const shown = icon->show({
            .picture = resource_folder() / picture,
            .tooltip = fmt::format("Sorvek v{}", program_version()),
            .menu = { { "settings", "Settings..." }, {}, { "quit", "Quit" } },
        });
        if (!shown)
            log_error(log_target, "Failed to load tray icon '{}': {}", picture, shown.error().full_text());
    }
}

void request_tray_sync(Shell& shell)
{
    if (auto const state = shell.find<TrayState>(); state && !state->apply_scheduled.exchange(true))
        shell.post_to_main([&shell, state] { apply_tray(shell, *state); });
}

void set_tray_state(Shell& shell, TrayActivity activity)
{
    if (auto const state = shell.find<TrayState>())
        state->activity = activity;
    request_tray_sync(shell);
}

void set_tray_icon_visible(Shell& shell, bool visible)
{
    shell.post_to_main([&shell, visible] {
        if (auto const icon = shell.find<TrayIcon>()) {
            icon->set_visible(visible);
            log_info(log_target, "Tray visibility set to: {}", visible);
        }
    });
}

}
