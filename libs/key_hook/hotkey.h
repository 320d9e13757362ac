#pragma once
#include "libs/base/error.h"
#include "libs/platform/keys.h"

#include <optional>
#include <string>
#include <string_view>

namespace sorvek {

// Hotkeys as text.
//
//     auto const hotkey = parse_hotkey("ctrl_left+space");
//     hotkey_text(*hotkey) == "CtrlLeft+Space"

// Takes names joined by "+", in any order and case: "Ctrl+Shift+Space", "altgr+e", "mouse4". Spaces around a modifier
// are an error. The error names the part that makes no sense, and is fit for the user.
Result<Hotkey> parse_hotkey(std::string_view text);

// Whether the user can have this as a shortcut. The error is fit for the user.
Result<> check_hotkey(Hotkey const&);

// Whether one press could start both: "ctrl+super" and "ctrl_left+super_left".
bool hotkeys_clash(Hotkey const&, Hotkey const&);

// The name of a key as in hotkey_text(): "Space".
std::string_view key_text(Key);

// "Ctrl+ShiftRight+Space". parse_hotkey() gives the same hotkey back.
std::string hotkey_text(Hotkey const&);

}
