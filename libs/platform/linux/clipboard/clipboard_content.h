#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace sorvek {

// What X11 and Wayland have in common when somebody copies: where it lies, and the names of its formats.

// The two things that programs paste from.
enum class PastePlace : std::uint8_t { Clipboard, MarkedText };

// The names of plain text, the best first. Only the last one isn't UTF-8 but Latin-1.
inline constexpr std::array<std::string_view, 4> text_formats {
    "UTF8_STRING",
    "text/plain;charset=utf-8",
    "text/plain",
    "STRING",
};
// Asks collectors to leave alone what is offered with it. Password managers do, too.
inline constexpr auto secret_mark = "x-kde-passwordManagerHint";

// Which of the formats that a program offers are worth reading, plain text first. Many offer the same picture in ten of
// them: one without loss is enough.
std::vector<std::string> choose_formats(std::vector<std::string> offered);

}
