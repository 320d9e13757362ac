#include "src/shortcut/change_binding.h"

#include "libs/base/log.h"
#include "libs/base/text.h"

namespace sorvek {

template<>
Type const& type_of<BindingResponse>()
{
    static constexpr Field fields[] = {
        field<&BindingResponse::success>("success", ""),
        field<&BindingResponse::binding>("binding", ""),
        field<&BindingResponse::error>("error", ""),
    };
    static constexpr Type type = record<BindingResponse>("BindingResponse", "", fields);
    return type;
}

namespace {

    constexpr auto log_target = "tarvo_app_lib::shortcut";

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

Result<BindingResponse> change_binding(
    Shell& shell, State<ShortcutKeeper> shortcuts, std::string id, std::string shortcut)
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
        if (auto const valid = check_shortcut(changed.current_binding, shortcuts->hearer()); !valid) {
            log_warn(log_target, "change_binding validation error: {}", valid.error().full_text());
            return std::unexpected(valid.error());
        }
        if (auto const done = shortcuts->unregister_binding(previous.id); !done)
            log_error(log_target, "change_binding error: Failed to unregister shortcut: {}", done.error().full_text());
        if (auto const done = shortcuts->register_binding(changed); !done) {
            if (auto const restored = shortcuts->register_binding(previous); !restored) {
                log_error(log_target, "Failed to restore previous binding '{}' ({}): {}", id, previous.current_binding,
                    restored.error().full_text());
            }
            return refuse_change(
                LogLevel::Error, fmt::format("Failed to register shortcut: {}", done.error().full_text()));
        }
    }
    update_settings(shell, [&](AppSettings& current) { current.bindings[id] = changed; });
    return BindingResponse { true, std::move(changed), {} };
}

Result<BindingResponse> reset_binding(Shell& shell, State<ShortcutKeeper> shortcuts, std::string id)
{
    auto const bindings = load_settings(shell).bindings;
    auto const binding = bindings.find(id);
    if (binding == bindings.end())
        return fail(Error::Kind::NotFound, fmt::format("Binding with id '{}' not found", id));
    auto shortcut = default_shortcut(binding->second, shortcuts->hearer());
    return change_binding(shell, std::move(shortcuts), std::move(id), std::move(shortcut));
}

}
