#pragma once
#include "libs/platform/keys.h"

#include <array>
#include <string>

namespace sorvek {

// A shortcut as desktops write it, with their words for Ctrl, Alt, Shift and Super: "<Control><Super>space". They know
// no sides. Empty for what they don't know, such as a mouse's buttons.
std::string shortcut_text(Hotkey const&, std::array<std::string_view, 4> const& modifiers);

// The shortcut in what GNOME writes, such as "Press <ctrl><super>space". Empty if there is none.
std::optional<Hotkey> find_shortcut(std::string_view text);

// As Qt's programs number keys and modifiers. 0 for keys that programs rarely have shortcuts with.
std::uint32_t qt_key(Hotkey const&);

}
