#pragma once
#include "libs/base/error.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

namespace sorvek {

// Every key and mouse button that a hotkey can name besides the modifiers.
// clang-format off
enum class Key : std::uint8_t {
    A, B, C, D, E, F, G, H, I, J, K, L, M, N, O, P, Q, R, S, T, U, V, W, X, Y, Z,
    Num0, Num1, Num2, Num3, Num4, Num5, Num6, Num7, Num8, Num9,
    PlayPause, Stop, PrevTrack, NextTrack,
    F1, F2, F3, F4, F5, F6, F7, F8, F9, F10, F11, F12, F13, F14, F15, F16, F17, F18, F19, F20, F21, F22, F23, F24,
    Space, Return, Tab, Escape, Delete, ForwardDelete, Insert, Pause, Home, End, PageUp, PageDown,
    LeftArrow, RightArrow, UpArrow, DownArrow,
    Minus, Equal, LeftBracket, RightBracket, Backslash, Semicolon, Quote, Comma, Period, Slash, Grave,
    Section, JisYen, JisUnderscore, JisEisu, JisKana,
    Keypad0, Keypad1, Keypad2, Keypad3, Keypad4, Keypad5, Keypad6, Keypad7, Keypad8, Keypad9,
    KeypadDecimal, KeypadMultiply, KeypadPlus, KeypadClear, KeypadDivide, KeypadEnter, KeypadMinus, KeypadEquals,
    KeypadComma,
    CapsLock, ScrollLock, NumLock, PrintScreen, ContextMenu, Dictation,
    MouseLeft, MouseRight, MouseMiddle, MouseX1, MouseX2,
};
// clang-format on
constexpr auto key_count = std::to_underlying(Key::MouseX2) + 1;

// A set of modifier keys. Those held down have one bit each; a hotkey that doesn't mind the side has both bits of a
// kind. OPT is Alt, and CMD is the key between Ctrl and Alt.
enum class Modifiers : std::uint32_t {
    CMD_LEFT = 0x001,
    SHIFT_LEFT = 0x002,
    CTRL_LEFT = 0x004,
    OPT_LEFT = 0x008,
    FN = 0x010,
    CMD_RIGHT = 0x020,
    SHIFT_RIGHT = 0x040,
    CTRL_RIGHT = 0x080,
    OPT_RIGHT = 0x100,
    CMD = CMD_LEFT | CMD_RIGHT,
    SHIFT = SHIFT_LEFT | SHIFT_RIGHT,
    CTRL = CTRL_LEFT | CTRL_RIGHT,
    OPT = OPT_LEFT | OPT_RIGHT,
};
constexpr Modifiers no_modifiers {};
constexpr Modifiers operator|(Modifiers a, Modifiers b)
{
    return Modifiers { std::to_underlying(a) | std::to_underlying(b) };
}
constexpr Modifiers operator&(Modifiers a, Modifiers b)
{
    return Modifiers { std::to_underlying(a) & std::to_underlying(b) };
}
constexpr Modifiers operator~(Modifiers a) { return Modifiers { ~std::to_underlying(a) }; }

// A combination that the user presses to make the program do something: modifiers, a key, or both.
struct Hotkey {
    Modifiers modifiers {};
    std::optional<Key> key;
    bool operator==(Hotkey const&) const = default;
};
// Whether a hotkey's modifiers are held, and no others. One that names a side tolerates the other side with it.
bool modifiers_match(Modifiers hotkey, Modifiers held);
// A left or right click without any modifier is no hotkey: it is what the user would need to get rid of one.
bool is_plain_click(Modifiers held, std::optional<Key>);
// Whether the press of `key`, or of a modifier, completes a hotkey when these modifiers are held after it.
bool should_block(std::span<Hotkey const>, Modifiers held, std::optional<Key> key);

// What keyboards and mice report, one thing at a time.
struct KeyInput {
    enum class Kind {
        Modifier,
        MainKey,      // any other key or button
        AltGrControl, // A Ctrl that nobody pressed: some systems report it with each AltGr.
        Swallowed,    // The applications didn't get a press that completed a hotkey. They get keys again.
        Locked,       // The screen is: what is typed now is a password, and not reported.
        Unlocked,
        Resumed, // The machine has slept.
    };
    Kind kind {};
    bool is_down = false;
    Modifiers modifier {}; // the one that was pressed or released
    Key key {};
    // The modifiers that are physically down. Empty while more inputs wait: they may tell of older times.
    std::optional<Modifiers> held {};
};

// The keys and buttons of the whole desktop, whichever application has the focus. For one thread, except wake().
class Keyboard {
public:
    virtual ~Keyboard() = default;
    // Waits for the next input. Empty after wake(). Throws once the desktop is gone.
    virtual std::optional<KeyInput> next() = 0;
    // Ends a wait, or the next one. Any thread.
    virtual void wake() = 0;
    // From now on applications don't get a press that completes one of these. False if another program has taken one of
    // them before: that program goes on getting it.
    virtual bool swallow(std::vector<Hotkey>) = 0;
    // Presses a key that means nothing. An Alt or Super key that is held meanwhile opens no menu when it is released.
    virtual void send_menu_mask() = 0;
};

// The desktop's shell manages one; there is none without a desktop. Any thread; it takes some milliseconds.
using OpenKeyboard = std::function<Result<std::unique_ptr<Keyboard>>()>;

}
