#pragma once
#include <cstdint>
#include <utility>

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

}
