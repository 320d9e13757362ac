#include "libs/key_hook/hotkey.h"

#include <gtest/gtest.h>

namespace sorvek {
namespace {

    using enum Modifiers;

    TEST(Hotkey, IsReadFromText)
    {
        struct Case {
            std::string_view text;
            Hotkey hotkey;
        };
        Case const cases[] = {
            { "CTRL+Shift+SPACE", { CTRL | SHIFT, Key::Space } }, { " ctrl+enter ", { CTRL, Key::Return } },
            { "+Ctrl++A+", { CTRL, Key::A } }, { "a+ctrl", { CTRL, Key::A } },
            { "shift_left+shift_right", { SHIFT, {} } }, { "altgr+e", { OPT_RIGHT, Key::E } }, { "super", { CMD, {} } },
            { "del", { {}, Key::ForwardDelete } }, { "backspace", { {}, Key::Delete } },
            { "英数", { {}, Key::JisEisu } }, { "keypad.", { {}, Key::KeypadDecimal } },
            { "ctrl+ back ", { CTRL, Key::MouseX1 } }, { "\u212A", { {}, Key::K } }, // The kelvin sign is a capital k.
        };
        for (auto const& c : cases)
            EXPECT_EQ(parse_hotkey(c.text), c.hotkey) << c.text;
    }

    TEST(Hotkey, SaysWhatMakesNoSense)
    {
        constexpr auto empty = "Hotkey cannot be empty (must have at least a key or modifiers)";
        struct Case {
            std::string_view text, error;
        };
        Case const cases[] = {
            { " ", empty },
            { "++", empty },
            { "Ctrl+ +A", "Unknown key: " },
            { "Ctrl+Foo", "Unknown key: Foo" },
            { "lwin", "Unknown key: lwin" },
            { "Ctrl + A", "Unknown key: Ctrl" },
            { "return enter", "Unknown key: return enter" },
            { "A+Foo", "Invalid hotkey format: Multiple keys specified: already have a key, found 'Foo'" },
            { "A + Ctrl", "Invalid hotkey format: Multiple keys specified: already have a key, found ' Ctrl'" },
        };
        for (auto const& c : cases) {
            auto const hotkey = parse_hotkey(c.text);
            EXPECT_EQ(hotkey ? hotkey_text(*hotkey) : hotkey.error().message, c.error) << c.text;
        }
    }

    TEST(Hotkey, ItsTextIsReadBack)
    {
        EXPECT_EQ(hotkey_text({ CTRL | SHIFT_RIGHT | CMD_LEFT | OPT | FN, Key::UpArrow }),
            "Ctrl+Opt+ShiftRight+CmdLeft+Fn+Up");
        EXPECT_EQ(hotkey_text({}), "(none)");
        for (int code = 0; code < key_count; ++code) {
            Hotkey const hotkey { code % 2 ? CTRL_RIGHT | OPT : no_modifiers, static_cast<Key>(code) };
            EXPECT_EQ(parse_hotkey(hotkey_text(hotkey)), hotkey) << hotkey_text(hotkey);
        }
    }

    TEST(Hotkey, WantsItsModifiersAndNoOthers)
    {
        struct Case {
            Modifiers hotkey, held;
            bool match;
        };
        Case const cases[] = {
            { CTRL, CTRL_RIGHT, true },
            { CTRL, CTRL, true },
            { CTRL, no_modifiers, false },
            { CTRL, CTRL_LEFT | SHIFT_LEFT, false },
            { CTRL_LEFT, CTRL, true },
            { CTRL_LEFT, CTRL_RIGHT, false },
            { CTRL | CMD_RIGHT, CTRL_LEFT | CMD, true },
            { no_modifiers, no_modifiers, true },
            { no_modifiers, FN, false },
            { FN, FN, true },
        };
        for (auto const& c : cases)
            EXPECT_EQ(modifiers_match(c.hotkey, c.held), c.match) << hotkey_text({ c.hotkey, {} });
    }

    TEST(Hotkey, ClashesWithWhatOnePressStartsToo)
    {
        struct Case {
            char const *a, *b;
            bool clash;
        };
        Case const cases[] = {
            { "ctrl+super", "ctrl_left+super_left", true },
            { "ctrl_left+a", "ctrl_right+a", false },
            { "ctrl+a", "ctrl+b", false },
            { "ctrl+a", "ctrl+shift+a", false },
            { "ctrl", "ctrl+a", false },
            { "f9", "F9", true },
        };
        for (auto const& c : cases) {
            EXPECT_EQ(hotkeys_clash(*parse_hotkey(c.a), *parse_hotkey(c.b)), c.clash) << c.a << ' ' << c.b;
            EXPECT_EQ(hotkeys_clash(*parse_hotkey(c.b), *parse_hotkey(c.a)), c.clash) << c.b << ' ' << c.a;
        }
    }

}
}
