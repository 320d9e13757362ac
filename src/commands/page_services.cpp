#include "src/commands/page_services.h"

#include "libs/base/record.h"
#include "libs/base/version.h"
#include "libs/platform/autostart.h"
#include "libs/platform/opener.h"
#include "libs/shell/dialogs.h"
#include "libs/shell/playable_files.h"
#include "libs/shell/tray_icon.h"
#include "libs/shell/windows.h"
#include "src/commands/command_table.h"

#include <algorithm>

#include <fmt/format.h>

namespace sorvek {

template<>
constexpr std::string_view state_key<Dialogs> = "dialogs";
template<>
constexpr std::string_view state_key<Opener> = "opener";
template<>
constexpr std::string_view state_key<PlayableFiles> = "playableFiles";
template<>
constexpr std::string_view state_key<Windows> = "windows";

namespace {
    struct Service {
        std::string_view name;
        std::string_view operations; // with blanks between them
        bool for_main_alone = false;
    };
    // Pages may look at windows, but only the program changes them. They write no files.
    constexpr Service services[] = {
        { "app",
            "bundle_type identifier name register_listener remove_listener shell_version supports_multiple_windows "
            "version" },
        { "asset", "address", true },
        { "autostart", "disable enable is_enabled", true },
        { "dialog", "ask confirm message open save" },
        { "event", "emit emit_to listen unlisten" },
        { "fs",
            "exists fstat lstat open read read_dir read_file read_text_file read_text_file_lines "
            "read_text_file_lines_next seek stat unwatch watch" },
        { "global_shortcut", "is_registered register unregister unregister_all" },
        { "image", "from_bytes from_path new rgba size" },
        { "macos_permissions",
            "check_accessibility check_camera check_full_disk_access check_input_monitoring check_microphone "
            "check_screen_recording request_accessibility request_camera request_full_disk_access "
            "request_input_monitoring request_microphone request_screen_recording" },
        { "menu",
            "append create_default get insert is_checked is_enabled items new popup prepend remove remove_at "
            "set_accelerator set_as_app_menu set_as_help_menu set_as_window_menu set_as_windows_menu set_checked "
            "set_enabled set_icon set_text text" },
        { "opener", "open_url reveal_item" },
        { "path", "basename dirname extname is_absolute join normalize resolve resolve_directory" },
        { "process", "exit restart" },
        { "resources", "close" },
        { "store", "clear delete entries get get_store has keys length load reload reset save set values" },
        { "tray",
            "get_by_id new remove_by_id set_icon set_icon_as_template set_icon_with_as_template set_menu "
            "set_show_menu_on_left_click set_temp_dir_path set_title set_tooltip set_visible" },
        { "updater", "check download download_and_install install" },
        { "webview", "all position size toggle_devtools" },
        { "window",
            "activity_name all available_monitors current_monitor cursor_position inner_position inner_size "
            "is_always_on_top is_closable is_decorated is_enabled is_focused is_fullscreen is_maximizable is_maximized "
            "is_minimizable is_minimized is_resizable is_visible monitor_from_point outer_position outer_size "
            "primary_monitor scale_factor scene_identifier theme title toggle_maximize" },
    };

    // Whether the calling window is in this state.
    template<auto state>
    bool window_is(State<Windows> windows, CallingWindow window)
    {
        return windows->state(window.label).*state;
    }

    std::string event_json(std::optional<Json> const& payload) { return payload ? json_text(*payload) : "null"; }

    Command const operations[] = {
        command("app|version", "", {}, [] { return std::string { program_version() }; }),
        task("asset|address", "", { "path" },
            [](State<PlayableFiles> files, std::string path) { return files->address(path); }),
        command("autostart|disable", "", {}, [] { return set_autostart(false); }),
        command("autostart|enable", "", {}, [] { return set_autostart(true); }),
        command("autostart|is_enabled", "", {}, [] { return autostart_is_enabled(); }),
        task("dialog|open", "", { "filters", "multiple" },
            [](State<Dialogs> dialogs, std::vector<FileFilter> filters, bool multiple) {
                return dialogs->open_files(filters, multiple);
            }),
        task("dialog|save", "", { "proposed_name", "filters" },
            [](State<Dialogs> dialogs, std::string name, std::vector<FileFilter> filters) {
                return dialogs->save_file(std::move(name), filters);
            }),
        command("event|emit", "", { "event", "payload" },
            [](Shell& shell, std::string event, std::optional<Json> payload) {
                shell.emit(event, event_json(payload));
            }),
        command("event|emit_to", "", { "target", "event", "payload" },
            [](Shell& shell, std::string target, std::string event, std::optional<Json> payload) {
                shell.emit_to(target, event, event_json(payload));
            }),
        command("event|listen", "", { "event" },
            [](State<Windows> windows, CallingWindow window, std::string event) {
                windows->set_listening(window.label, std::move(event), true);
            }),
        command("event|unlisten", "", { "event" },
            [](State<Windows> windows, CallingWindow window, std::string event) {
                windows->set_listening(window.label, std::move(event), false);
            }),
        command("opener|open_url", "", { "url" },
            [](State<Opener> opener, std::string url) { return opener->open_link(url); }),
        command("process|exit", "", { "code" }, [](Shell& shell, std::int32_t code) { shell.request_exit(code); }),
        command("process|restart", "", {}, [](Shell& shell) { shell.request_restart(); }),
        // Null where the user doesn't see the icon, though it is there.
        command("tray|get_by_id", "", { "id" },
            [](Shell& shell, std::string id) {
                auto const icon = shell.find<TrayIcon>();
                return icon && icon->is_shown() ? std::optional { std::move(id) } : std::nullopt;
            }),
        command("updater|check", "", {}, []() -> Result<> { return fail("This build has no updates"); }),
        command("window|is_focused", "", {}, window_is<&WindowState::is_focused>),
        command("window|is_fullscreen", "", {}, window_is<&WindowState::is_fullscreen>),
        command("window|is_maximized", "", {}, window_is<&WindowState::is_maximized>),
        command("window|is_minimized", "", {}, window_is<&WindowState::is_minimized>),
        command("window|is_visible", "", {}, window_is<&WindowState::is_visible>),
    };
}

PageServices::PageServices(Shell& shell)
    : m_shell(shell)
    , m_commands(shell, command_table())
    , m_services(shell, operations)
{
}

bool service_is_allowed(std::string_view window, std::string_view name)
{
    auto const bar = std::min(name.find('|'), name.size());
    auto const* const service = std::ranges::find(services, name.substr(0, bar), &Service::name);
    if (service == std::end(services) || bar == name.size())
        return false;
    if (window != "main" && (service->for_main_alone || window != "recording_overlay"))
        return false;
    auto const operation = fmt::format(" {} ", name.substr(bar + 1));
    return operation.find(' ', 1) == operation.size() - 1
        && fmt::format(" {} ", service->operations).find(operation) != std::string::npos;
}

void PageServices::invoke(Invocation call) const
{
    if (call.command.find('|') == std::string::npos)
        return m_commands.dispatch_invoke(std::move(call));
    if (service_is_allowed(call.window, call.command))
        return m_services.dispatch_invoke(std::move(call));
    m_shell.post_to_main([call = std::move(call)]() mutable {
        call.reply(std::unexpected(fmt::format("Command {} not allowed by ACL", call.command)));
    });
}

}
