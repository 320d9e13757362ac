#include "src/shortcut/key_recording.h"

#include "libs/base/log.h"
#include "libs/base/text.h"
#include "libs/key_hook/hotkey.h"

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

// Why there are no keys to record.
static Result<> check_key_hook(ShortcutKeeper const& shortcuts)
{
    if (shortcuts.hearer() != Hearer::KeyHook)
        return fail(Error::Kind::Unavailable, "tarvo-keys is not the active keyboard implementation");
    if (!shortcuts.has_key_hook())
        return fail(Error::Kind::Unavailable, "TarvoKeysState not initialized");
    return {};
}

Result<> start_key_recording(Shell& shell, State<ShortcutKeeper> shortcuts, std::string)
{
    if (auto const possible = check_key_hook(*shortcuts); !possible)
        return possible;
    if (shortcuts->is_recording_keys())
        return fail(Error::Kind::Unavailable, "Already recording");
    shortcuts->suspend_all_shortcuts(
        [&shell](KeyEvent const& event) { shell.emit(tarvo_keys_event, describe_key_event(event)); });
    log_debug(log_target, "Started tarvo-keys recording mode");
    return {};
}

Result<> stop_key_recording(State<ShortcutKeeper> shortcuts)
{
    if (auto const possible = check_key_hook(*shortcuts); !possible)
        return possible;
    shortcuts->resume_all_shortcuts();
    log_debug(log_target, "Stopped tarvo-keys recording mode");
    return {};
}

}
