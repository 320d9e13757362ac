#include "src/desktop/tray.h"

#include "libs/base/log.h"
#include "libs/base/text.h"
#include "libs/base/version.h"
#include "libs/platform/folders.h"
#include "libs/shell/windows.h"

namespace sorvek {

namespace {
    constexpr auto log_target = "tarvo_app_lib::tray";

    // The "dark" ones are for a light theme. Either stands out on any panel, since few tell whether they are dark.
    std::string tray_icon_for_state(TrayActivity activity, bool warning, bool light)
    {
        constexpr std::string_view names[] = { "idle", "recording", "transcribing" };
        return fmt::format("resources/tray_{}{}{}.png", names[static_cast<int>(activity)],
            warning && activity == TrayActivity::Idle ? "_warning" : "", light ? "_dark" : "");
    }

    // Warnings don't count: the user got a result.
    std::optional<NoticeCode> newest_error(Shell& shell)
    {
        if (auto const store = shell.find<NoticeStore>())
            for (auto const& notice : store->notices())
                if (notice.level == NoticeLevel::Error)
                    return notice.code;
        return {};
    }
}

void TrayState::compute_views(Shell& shell, std::shared_ptr<TrayState> const& self)
{
    std::unique_lock lock { m_mutex };
    while (std::exchange(m_is_requested, false)) {
        View view { .activity = activity, .error = newest_error(shell) };
        lock.unlock();
        view.menu = m_make_menu(view.activity, view.error);
        lock.lock();
        if (!std::exchange(m_pending, std::move(view)))
            shell.post_to_main([&shell, self] { self->apply(shell); });
    }
    m_is_computing = false;
}

void TrayState::apply(Shell& shell)
{
    auto const start = Clock::now();
    std::unique_lock lock { m_mutex };
    auto view = *std::exchange(m_pending, {});
    lock.unlock();
    auto const icon = shell.find<TrayIcon>();
    auto const windows = shell.find<Windows>();
    if (!icon || !windows)
        return;
    auto const picture = tray_icon_for_state(view.activity, view.error.has_value(), !windows->desktop_is_dark());
    TrayIcon::View wanted { resource_folder() / picture, fmt::format("Sorvek v{}", program_version()),
        std::move(view.menu) };
    if (wanted == m_applied)
        return log_trace(log_target, "tray apply: nothing changed");
    bool const has_new_icon = !m_applied || m_applied->picture != wanted.picture;
    bool const has_new_menu = !m_applied || m_applied->menu != wanted.menu;
    if (auto const shown = icon->show(wanted))
        m_applied = std::move(wanted);
    else
        log_error(log_target, "Failed to load tray icon '{}': {}", picture, shown.error().full_text());
    log_debug(log_target, "tray apply: icon={} menu={} busy={} took={}", has_new_icon ? picture : "unchanged",
        has_new_menu ? "rebuilt" : "unchanged", view.activity != TrayActivity::Idle,
        duration_text(Clock::now() - start));
}

void request_tray_sync(Shell& shell)
{
    auto const state = shell.find<TrayState>();
    if (!state || !shell.find<TrayIcon>())
        return; // Whoever makes the icon asks again.
    std::lock_guard const lock { state->m_mutex };
    state->m_is_requested = true;
    if (!state->m_is_computing) // Without a thread for it now, the next change tries again.
        state->m_is_computing = shell.spawn([&shell, state] { state->compute_views(shell, state); });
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
