#include "src/shortcut/shortcut.h"

#include "libs/base/log.h"
#include "libs/base/text.h"
#include "libs/shell/shell.h"
#include "src/shortcut/shortcut_keeper.h"

namespace sorvek {

namespace {

    constexpr auto log_target = "tarvo_app_lib::shortcut";

    void restore_previous_binding(Shell& shell, ShortcutBinding const& previous)
    {
        if (auto const restored = register_binding(shell, previous); !restored) {
            log_error(log_target, "Failed to restore previous binding '{}' ({}): {}", previous.id,
                previous.current_binding, restored.error().full_text());
        }
    }

    // One press must not begin a dictation and throw it away.
    Result<> check_against_cancel(ShortcutBinding const& changed, AppSettings const& settings)
    {
        if (changed.id == "cancel")
            return check_for_clash(changed, lasting_bindings(settings));
        auto const cancel = settings.bindings.find("cancel");
        return cancel == settings.bindings.end() ? Result<> {} : check_for_clash(changed, { &cancel->second, 1 });
    }

    // Logs why the change fails, and tells the page.
    BindingResponse refuse_change(LogLevel level, std::string error)
    {
        log(level, log_target, "change_binding error: {}", error);
        return { false, {}, std::move(error) };
    }

}

Result<> start_shortcuts(Shell& shell, ShortcutListener listener)
{
    return ShortcutKeeper::of(shell)->start(std::move(listener));
}

Result<> register_binding(Shell& shell, ShortcutBinding const& binding)
{
    return ShortcutKeeper::of(shell)->put_in_force(binding);
}

Result<> unregister_binding(Shell& shell, ShortcutBinding const& binding)
{
    return ShortcutKeeper::of(shell)->give_back(binding);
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
    // Only the choice is refused: who has had the same keys for both keeps them.
    if (auto const is_free = check_against_cancel(changed, settings); !is_free)
        return refuse_change(LogLevel::Warn, fmt::format("Failed to register shortcut: {}", is_free.error().message));

    if (id != "cancel") {
        if (auto const valid = check_shortcut(changed.current_binding, ShortcutKeeper::of(shell)->hearer()); !valid) {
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
    return change_binding(shell, std::move(id), default_shortcut(binding->second, ShortcutKeeper::of(shell)->hearer()));
}

Result<ImplementationChangeResult> change_keyboard_implementation(Shell& shell, KeyboardImplementation implementation)
{
    return ShortcutKeeper::of(shell)->change_implementation(implementation);
}

Result<> suspend_all_shortcuts(Shell& shell)
{
    ShortcutKeeper::of(shell)->suspend();
    return {};
}

Result<> resume_all_shortcuts(Shell& shell)
{
    ShortcutKeeper::of(shell)->resume();
    return {};
}

}
