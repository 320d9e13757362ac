#include "src/shortcut/shortcut.h"

#include "libs/base/log.h"
#include "libs/base/text.h"
#include "libs/key_hook/hotkey.h"
#include "libs/shell/shell.h"

namespace sorvek {

namespace {

    constexpr auto log_target = "tarvo_app_lib::shortcut";

    Result<> no_shell_shortcuts()
    {
        return fail(Error::Kind::Unavailable, "The desktop's own shortcuts can't be used yet");
    }

    Result<> no_key_hook() { return fail(Error::Kind::Unavailable, "TarvoKeysState not initialized"); }

    // Nothing reads texts aloud yet: taken from the applications, its shortcut would do nothing.
    bool is_useful(ShortcutBinding const& binding) { return binding.id != "read_aloud"; }

    // Whether the binding's shortcut works all the time. That of "cancel" works while a dictation records.
    bool is_in_force(AppSettings const& settings, ShortcutBinding const& binding)
    {
        return is_useful(binding) && binding.id != "cancel"
            && (binding.id != "transcribe_with_post_process" || settings.post_process_enabled);
    }

    void restore_previous_binding(Shell& shell, ShortcutBinding const& previous)
    {
        if (auto const restored = register_binding(shell, previous); !restored) {
            log_error(log_target, "Failed to restore previous binding '{}' ({}): {}", previous.id,
                previous.current_binding, restored.error().full_text());
        }
    }

    // Logs why the change fails, and tells the page.
    BindingResponse refuse_change(LogLevel level, std::string error)
    {
        log(level, log_target, "change_binding error: {}", error);
        return { false, {}, std::move(error) };
    }

}

Result<> init_key_hook_shortcuts(Shell& shell, ShortcutListener listener)
{
    if (shell.find<TarvoKeysState>())
        return {};
    auto const started = TarvoKeysState::start(shell, std::move(listener));
    if (!started)
        return std::unexpected(started.error().with_context("Failed to create HotkeyManager"));
    auto const settings = load_settings(shell);
    for (auto const& [id, default_binding] : get_default_settings().bindings) {
        auto const stored = settings.bindings.find(id);
        auto const& binding = stored == settings.bindings.end() ? default_binding : stored->second;
        if (!is_in_force(settings, binding))
            continue;
        if (auto const done = (*started)->register_key_hook_binding(binding); !done) {
            log_error(
                log_target, "Failed to register tarvo-keys shortcut {} during init: {}", id, done.error().full_text());
        }
    }
    shell.manage(*started);
    log_info(log_target, "tarvo-keys shortcuts initialized");
    return {};
}

Result<> register_binding(Shell& shell, ShortcutBinding const& binding)
{
    if (!is_useful(binding))
        return {};
    switch (load_settings(shell).keyboard_implementation) {
    case KeyboardImplementation::ShellGlobalShortcuts:
        return no_shell_shortcuts();
    case KeyboardImplementation::TarvoKeys:
        if (auto const hook = shell.find<TarvoKeysState>())
            return hook->register_key_hook_binding(binding);
        return no_key_hook();
    case KeyboardImplementation::None:
        return {};
    }
    std::unreachable();
}

Result<> unregister_binding(Shell& shell, ShortcutBinding const& binding)
{
    switch (load_settings(shell).keyboard_implementation) {
    case KeyboardImplementation::ShellGlobalShortcuts:
        return no_shell_shortcuts();
    case KeyboardImplementation::TarvoKeys:
        if (auto const hook = shell.find<TarvoKeysState>())
            return hook->unregister_key_hook_binding(binding.id);
        return no_key_hook();
    case KeyboardImplementation::None:
        return {};
    }
    std::unreachable();
}

Result<> validate_shortcut(std::string_view shortcut, KeyboardImplementation implementation)
{
    switch (implementation) {
    case KeyboardImplementation::ShellGlobalShortcuts:
        return no_shell_shortcuts();
    case KeyboardImplementation::TarvoKeys:
        if (trim(shortcut).empty())
            return fail(Error::Kind::Malformed, "Shortcut cannot be empty");
        if (auto const hotkey = parse_hotkey(shortcut))
            return check_hotkey(*hotkey);
        else
            return std::unexpected(hotkey.error().with_context("Invalid shortcut for TarvoKeys"));
    case KeyboardImplementation::None:
        return {};
    }
    std::unreachable();
}

Result<BindingResponse> change_binding(Shell& shell, std::string id, std::string shortcut)
{
    if (trim(shortcut).empty())
        return fail(Error::Kind::Malformed, "Binding cannot be empty");

    auto const settings = load_settings(shell);
    auto stored = settings.bindings.find(id);
    auto const defaults = get_default_settings().bindings;
    if (stored == settings.bindings.end()) {
        stored = defaults.find(id);
        if (stored == defaults.end())
            return refuse_change(LogLevel::Warn, fmt::format("Binding with id '{}' not found in defaults", id));
        log_warn(log_target, "Binding '{}' not found in settings, creating from defaults", id);
    }
    auto const previous = stored->second;
    auto changed = previous;
    changed.current_binding = std::move(shortcut);

    if (id != "cancel") {
        if (auto const valid = validate_shortcut(changed.current_binding, settings.keyboard_implementation); !valid) {
            log_warn(log_target, "change_binding validation error: {}", valid.error().full_text());
            return std::unexpected(valid.error());
        }
        if (auto const done = unregister_binding(shell, previous); !done)
            log_error(log_target, "change_binding error: Failed to unregister shortcut: {}", done.error().full_text());
        if (auto const done = register_binding(shell, changed); !done) {
            restore_previous_binding(shell, previous);
            return refuse_change(
                LogLevel::Error, fmt::format("Failed to register shortcut: {}", done.error().full_text()));
        }
    }
    update_settings(shell, [&](AppSettings& current) { current.bindings[id] = changed; });
    return BindingResponse { true, std::move(changed), {} };
}

Result<BindingResponse> reset_binding(Shell& shell, std::string id)
{
    auto const bindings = load_settings(shell).bindings;
    auto const binding = bindings.find(id);
    if (binding == bindings.end())
        return fail(Error::Kind::NotFound, fmt::format("Binding with id '{}' not found", id));
    return change_binding(shell, std::move(id), binding->second.default_binding);
}

Result<> suspend_all_shortcuts(Shell& shell)
{
    for (auto const& [id, binding] : load_settings(shell).bindings) {
        if (id == "cancel")
            continue;
        if (auto const done = unregister_binding(shell, binding); !done) {
            log_debug(log_target, "suspend_all_shortcuts: could not unregister '{}': {}", id, done.error().full_text());
        }
    }
    return {};
}

Result<> resume_all_shortcuts(Shell& shell)
{
    auto const settings = load_settings(shell);
    for (auto const& [id, binding] : settings.bindings) {
        if (!is_in_force(settings, binding))
            continue;
        if (auto const done = register_binding(shell, binding); !done) {
            log_debug(log_target, "resume_all_shortcuts: could not register '{}': {}", id, done.error().full_text());
        }
    }
    return {};
}

}
