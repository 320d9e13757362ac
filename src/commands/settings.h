#pragma once
#include "libs/shell/commands.h"
#include "src/settings/setting_events.h"
#include "src/shortcut/shortcut_keeper.h"

// The commands that change one setting. Most need no code of their own:
//
//     command("change_paste_delay_ms_setting", "", { "ms" }, change<&AppSettings::paste_delay_ms>),
namespace sorvek {

namespace detail {
    template<typename T>
    struct SettingType;
    template<typename T>
    struct SettingType<T AppSettings::*> {
        using Type = T;
    };

    // The name that a setting has in the file and for pages.
    std::string_view setting_key(void* (*member)(AppSettings&));
    template<auto setting>
    std::string_view setting_key()
    {
        static auto const key = setting_key([](AppSettings& settings) -> void* { return &(settings.*setting); });
        return key;
    }
    void warn_of_unknown_name(std::string_view key, std::string_view name, std::string_view fallback);
}
template<auto setting>
using SettingOf = typename detail::SettingType<decltype(setting)>::Type;

// Stores the value as it came.
template<auto setting>
Result<> change(Shell& shell, SettingOf<setting> value)
{
    update_settings(shell, [&](AppSettings& settings) { settings.*setting = std::move(value); });
    return {};
}

// Tells the pages that a setting has changed.
template<auto setting>
void announce(Shell& shell, SettingOf<setting> const& value)
{
    shell.emit(settings_changed, { std::string { detail::setting_key<setting>() }, value });
}
template<auto setting>
Result<> change_and_announce(Shell& shell, SettingOf<setting> value)
{
    auto const settings = update_settings(shell, [&](AppSettings& changed) { changed.*setting = std::move(value); });
    announce<setting>(shell, settings.*setting);
    return {};
}

// What a name stands for. Pages that are older or newer than the program may send others: those mean `fallback`.
template<auto setting, auto fallback>
SettingOf<setting> named_value(std::string const& name)
{
    if (auto const value = enum_value<SettingOf<setting>>(name))
        return *value;
    detail::warn_of_unknown_name(detail::setting_key<setting>(), name, enum_name(fallback));
    return fallback;
}
template<auto setting, auto fallback>
Result<> change_by_name(Shell& shell, std::string name)
{
    return change<setting>(shell, named_value<setting, fallback>(name));
}

// These have further effects.
Result<> change_theme_setting(Shell&, std::string theme);
Result<> change_autostart_setting(Shell&, bool enabled);
Result<> change_selected_language_setting(Shell&, std::string language);
Result<> change_spoken_languages_setting(Shell&, std::vector<std::string> languages);
Result<> change_overlay_position_setting(Shell&, std::string position);
Result<> change_overlay_style_setting(Shell&, std::string style);
Result<> change_debug_mode_setting(Shell&, bool enabled);
Result<> change_language_detection_setting(Shell&, LanguageDetectionMode);
Result<> change_language_detection_window_setting(Shell&, std::uint32_t secs);
Result<> change_post_process_enabled_setting(Shell&, State<ShortcutKeeper>, bool enabled);
Result<> change_vad_backend_setting(Shell&, VadBackend); // Blocks while the detector loads.
Result<> change_app_language_setting(Shell&, std::string language);
Result<> change_update_checks_setting(Shell&, bool enabled);
Result<> change_whats_new_last_seen_version_setting(Shell&, std::string version);
Result<> change_show_tray_icon_setting(Shell&, bool enabled);
Result<> change_reader_voice_setting(Shell&, std::string voice);
Result<> change_reader_speed_setting(Shell&, float speed);

struct ImplementationChangeResult {
    bool success = false;
    std::vector<std::string> reset_bindings; // those whose shortcuts the new implementation can't serve
};
template<>
Type const& type_of<ImplementationChangeResult>();
Result<ImplementationChangeResult> change_keyboard_implementation_setting(
    Shell&, State<ShortcutKeeper>, std::string implementation);

// The tray's language menu does the same as the pages.
void set_selected_language(Shell&, std::string language);

}
