#include "libs/platform/keys.h"

#include <algorithm>

namespace sorvek {

bool modifiers_match(Modifiers hotkey, Modifiers held)
{
    using enum Modifiers;
    return std::ranges::all_of(std::initializer_list { CTRL, OPT, SHIFT, CMD, FN }, [&](Modifiers kind) {
        auto const wanted = hotkey & kind;
        return wanted == no_modifiers ? (held & kind) == no_modifiers : (held & wanted) != no_modifiers;
    });
}

bool is_plain_click(Modifiers held, std::optional<Key> key)
{
    return held == no_modifiers && (key == Key::MouseLeft || key == Key::MouseRight);
}

bool should_block(std::span<Hotkey const> hotkeys, Modifiers held, std::optional<Key> key)
{
    return !is_plain_click(held, key) && std::ranges::any_of(hotkeys, [&](Hotkey const& hotkey) {
        return hotkey.key == key && modifiers_match(hotkey.modifiers, held);
    });
}

}
