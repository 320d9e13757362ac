#include "src/shortcut/capture.h"

#include "libs/base/log.h"
#include "libs/base/text.h"
#include "libs/key_hook/hotkey.h"
#include "src/shortcut/shortcut_keeper.h"

#include <fmt/ranges.h>

namespace sorvek {

static constexpr auto log_target = "tarvo_app_lib::shortcut::tarvo_keys";

template<>
Type const& type_of<TarvoKeysEvent>()
{
    static constexpr Field fields[] = {
        field<&TarvoKeysEvent::modifiers>("modifiers", ""),
        field<&TarvoKeysEvent::key>("key", ""),
        field<&TarvoKeysEvent::is_key_down>("is_key_down", ""),
        field<&TarvoKeysEvent::hotkey_string>("hotkey_string", ""),
    };
    static constexpr Type type = record<TarvoKeysEvent>("TarvoKeysEvent", "", fields);
    return type;
}

TarvoKeysEvent describe_key_event(KeyEvent const& event)
{
    struct Kind {
        Modifiers both, left;
        char const* name;
    };
    using enum Modifiers;
    constexpr Kind kinds[] = {
        { CTRL, CTRL_LEFT, "ctrl" },
        { OPT, OPT_LEFT, "alt" },
        { SHIFT, SHIFT_LEFT, "shift" },
        { CMD, CMD_LEFT, "super" },
    };
    TarvoKeysEvent described { .is_key_down = event.is_key_down };
    std::vector<std::string> parts;
    for (auto const& [both, left, name] : kinds) {
        auto const held = event.modifiers & both;
        if (held == both)
            described.modifiers.emplace_back(name);
        if (held != no_modifiers)
            parts.push_back(fmt::format("{}{}", name, held == both ? "" : held == left ? "_left" : "_right"));
    }
    if ((event.modifiers & FN) != no_modifiers)
        described.modifiers.emplace_back("fn");
    if (event.key)
        parts.push_back(*(described.key = to_lower(key_text(*event.key))));
    described.hotkey_string = fmt::format("{}", fmt::join(parts, "+"));
    return described;
}

// Empty, with the reason, where the hook isn't what hears the shortcuts.
static Result<> check_key_hook(Shell& shell)
{
    if (load_settings(shell).keyboard_implementation != KeyboardImplementation::TarvoKeys)
        return fail(Error::Kind::Unavailable, "tarvo-keys is not the active keyboard implementation");
    if (!ShortcutKeeper::of(shell)->hears_keys())
        return fail(Error::Kind::Unavailable, "TarvoKeysState not initialized");
    return {};
}

Result<> start_key_recording(Shell& shell, std::string)
{
    if (auto const possible = check_key_hook(shell); !possible)
        return possible;
    auto const keeper = ShortcutKeeper::of(shell);
    if (keeper->tells_keys())
        return fail(Error::Kind::Unavailable, "Already recording");
    keeper->suspend([&shell](KeyEvent const& event) { shell.emit(tarvo_keys_event, describe_key_event(event)); });
    log_debug(log_target, "Started tarvo-keys recording mode");
    return {};
}

Result<> stop_key_recording(Shell& shell)
{
    if (auto const possible = check_key_hook(shell); !possible)
        return possible;
    ShortcutKeeper::of(shell)->resume();
    log_debug(log_target, "Stopped tarvo-keys recording mode");
    return {};
}

}
