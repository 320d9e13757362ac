#include "libs/key_hook/hotkey.h"

#include "libs/base/text.h"

#include <algorithm>
#include <iterator>
#include <ranges>

#include <fmt/format.h>

namespace sorvek {

namespace {

    // The name that users see, then what else they may write.
    // clang-format off
    constexpr std::string_view key_names[] = {
        "A", "B", "C", "D", "E", "F", "G", "H", "I", "J", "K", "L", "M",
        "N", "O", "P", "Q", "R", "S", "T", "U", "V", "W", "X", "Y", "Z",
        "0 num0", "1 num1", "2 num2", "3 num3", "4 num4", "5 num5", "6 num6", "7 num7", "8 num8", "9 num9",
        "PlayPause", "Stop", "PrevTrack", "NextTrack",
        "F1", "F2", "F3", "F4", "F5", "F6", "F7", "F8", "F9", "F10", "F11", "F12",
        "F13", "F14", "F15", "F16", "F17", "F18", "F19", "F20", "F21", "F22", "F23", "F24",
        "Space", "Return enter", "Tab", "Escape esc", "Delete backspace", "ForwardDelete del", "Insert ins",
        "Pause break", "Home", "End", "PageUp", "PageDown",
        "Left leftarrow", "Right rightarrow", "Up uparrow", "Down downarrow",
        "- minus", "= equal equals", "[ leftbracket", "] rightbracket", "\\ backslash", "; semicolon", "' quote",
        ", comma", ". period", "/ slash", "` grave backtick",
        "§ section", "¥ yen jisyen", "JisUnderscore", "Eisu jiseisu 英数", "Kana jiskana かな",
        "Keypad0", "Keypad1", "Keypad2", "Keypad3", "Keypad4", "Keypad5", "Keypad6", "Keypad7", "Keypad8", "Keypad9",
        "KeypadDecimal keypad.", "KeypadMultiply keypad*", "KeypadPlus", "KeypadClear", "KeypadDivide keypad/",
        "KeypadEnter", "KeypadMinus keypad-", "KeypadEquals keypad=", "KeypadComma keypad,",
        "CapsLock caps", "ScrollLock scroll", "NumLock", "PrintScreen prtsc sysrq",
        "ContextMenu menu apps application", "Dictation voice globe",
        "MouseLeft mouse1 lmb leftclick", "MouseRight mouse2 rmb rightclick", "MouseMiddle mouse3 mmb middleclick",
        "MouseX1 mouse4 xbutton1 back", "MouseX2 mouse5 xbutton2 forward",
    };
    // clang-format on
    static_assert(std::size(key_names) == key_count);

    struct ModifierNames {
        Modifiers modifiers;
        std::string_view names;
    };
    constexpr ModifierNames modifier_names[] = {
        { Modifiers::CTRL, "ctrl control" },
        { Modifiers::CTRL_LEFT, "lctrl ctrlleft ctrl_left lcontrol controlleft control_left" },
        { Modifiers::CTRL_RIGHT, "rctrl ctrlright ctrl_right rcontrol controlright control_right" },
        { Modifiers::SHIFT, "shift" },
        { Modifiers::SHIFT_LEFT, "lshift shiftleft shift_left" },
        { Modifiers::SHIFT_RIGHT, "rshift shiftright shift_right" },
        { Modifiers::OPT, "alt opt option" },
        { Modifiers::OPT_LEFT, "lalt lopt altleft optleft alt_left opt_left loption optionleft option_left" },
        { Modifiers::OPT_RIGHT,
            "ralt ropt altgr altright optright alt_right opt_right roption optionright option_right" },
        { Modifiers::CMD, "cmd win meta super command windows" },
        { Modifiers::CMD_LEFT,
            "lcmd cmdleft cmd_left winleft win_left metaleft meta_left superleft super_left lcommand commandleft "
            "command_left windowsleft windows_left" },
        { Modifiers::CMD_RIGHT,
            "rcmd cmdright cmd_right winright win_right metaright meta_right superright super_right rcommand "
            "commandright command_right windowsright windows_right" },
        { Modifiers::FN, "fn function" },
    };

    bool is_among(std::string_view names, std::string_view name)
    {
        return std::ranges::any_of(std::views::split(names, ' '), [&](auto const entry) {
            return equals_ignoring_ascii_case({ entry.begin(), entry.end() }, name);
        });
    }

    std::optional<Modifiers> find_modifiers(std::string_view name)
    {
        auto const* const found = std::ranges::find_if(
            modifier_names, [&](ModifierNames const& entry) { return is_among(entry.names, name); });
        return found == std::end(modifier_names) ? std::nullopt : std::optional { found->modifiers };
    }

    std::optional<Key> find_key(std::string_view name)
    {
        auto const* const found
            = std::ranges::find_if(key_names, [&](std::string_view names) { return is_among(names, name); });
        return found == std::end(key_names) ? std::nullopt
                                            : std::optional { static_cast<Key>(found - std::begin(key_names)) };
    }

}

Result<Hotkey> parse_hotkey(std::string_view text)
{
    Hotkey hotkey;
    for (auto const range : std::views::split(trim(text), '+')) {
        std::string_view const part { range.begin(), range.end() };
        if (part.empty())
            continue;
        if (auto const modifiers = find_modifiers(to_lower(part))) {
            hotkey.modifiers = hotkey.modifiers | *modifiers;
            continue;
        }
        if (hotkey.key) {
            return fail(Error::Kind::Malformed,
                fmt::format("Invalid hotkey format: Multiple keys specified: already have a key, found '{}'", part));
        }
        hotkey.key = find_key(to_lower(trim(part)));
        if (!hotkey.key)
            return fail(Error::Kind::Malformed, fmt::format("Unknown key: {}", trim(part)));
    }
    if (hotkey == Hotkey {})
        return fail(Error::Kind::Malformed, "Hotkey cannot be empty (must have at least a key or modifiers)");
    return hotkey;
}

Result<> check_hotkey(Hotkey const& hotkey)
{
    if (is_plain_click(hotkey.modifiers, hotkey.key))
        return fail(Error::Kind::Malformed, "A click alone can't be a shortcut: add Ctrl, Alt, Shift or Super");
    return {};
}

bool hotkeys_clash(Hotkey const& a, Hotkey const& b)
{
    using enum Modifiers;
    return a.key == b.key
        && std::ranges::all_of(std::initializer_list { CTRL, OPT, SHIFT, CMD, FN }, [&](Modifiers kind) {
               auto const of_a = a.modifiers & kind;
               auto const of_b = b.modifiers & kind;
               return (of_a | of_b) == no_modifiers || (of_a & of_b) != no_modifiers;
           });
}

static std::string modifiers_text(Modifiers modifiers)
{
    struct Kind {
        Modifiers left, right;
        std::string_view name;
    };
    constexpr Kind kinds[] = {
        { Modifiers::CTRL_LEFT, Modifiers::CTRL_RIGHT, "Ctrl" },
        { Modifiers::OPT_LEFT, Modifiers::OPT_RIGHT, "Opt" },
        { Modifiers::SHIFT_LEFT, Modifiers::SHIFT_RIGHT, "Shift" },
        { Modifiers::CMD_LEFT, Modifiers::CMD_RIGHT, "Cmd" },
        { Modifiers::FN, Modifiers::FN, "Fn" },
    };
    std::string text;
    for (auto const& [left, right, name] : kinds) {
        bool const has_left = (modifiers & left) != no_modifiers;
        bool const has_right = (modifiers & right) != no_modifiers;
        if (has_left || has_right)
            text += fmt::format("{}{}{}", text.empty() ? "" : "+", name,
                !has_right      ? "Left"
                    : !has_left ? "Right"
                                : "");
    }
    return text;
}

std::string_view key_text(Key key)
{
    auto const names = key_names[std::to_underlying(key)];
    return names.substr(0, names.find(' '));
}

std::string hotkey_text(Hotkey const& hotkey)
{
    auto text = modifiers_text(hotkey.modifiers);
    if (hotkey.key)
        text.append(text.empty() ? "" : "+").append(key_text(*hotkey.key));
    return text.empty() ? "(none)" : text;
}

}
