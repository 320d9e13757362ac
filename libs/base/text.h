#pragma once
#include "libs/base/clock.h"

#include <concepts>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace sorvek {

// Text is UTF-8 everywhere in the program.

// Takes the first code point off `rest`, which must not be empty. Bytes that are no valid UTF-8 give U+FFFD, one for
// each longest beginning of a sequence.
char32_t take_code_point(std::string_view& rest);
char32_t take_last_code_point(std::string_view& rest);
// Takes as many whole characters off `rest` as so many bytes hold, at least one. A letter keeps its accents.
std::string_view take_characters(std::string_view& rest, std::size_t longest);
void append_code_point(std::string&, char32_t);
std::u32string code_points(std::string_view);
bool is_valid_utf8(std::string_view);
// The text itself where it is valid; U+FFFD in place of what isn't.
std::string to_valid_utf8(std::string_view);
// The same without control characters, but with tabs and line ends. On its way to a window a NUL would cut off the rest.
std::string without_controls(std::string_view);

// The Unicode property White_Space.
bool is_white_space(char32_t);
std::string_view trim(std::string_view);
std::string_view trim_start(std::string_view);
std::string_view trim_end(std::string_view);
std::vector<std::string_view> split_at_white_space(std::string_view); // the words, none of them empty
// Whether this is a letter of Chinese, Japanese, Thai or another script that puts no spaces between words.
bool is_written_without_spaces(char32_t);
// How many words there are, also in such scripts.
std::size_t count_words(std::string_view);

// Letters, digits and numerals of all scripts, by Unicode's properties.
bool is_alphabetic(char32_t);
bool is_alphanumeric(char32_t);
bool is_upper_case(char32_t);
bool is_lower_case(char32_t);
// The full case mappings, whatever the locale says: "ß" becomes "SS".
std::string to_lower(std::string_view);
std::string to_upper(std::string_view);

// Changes the letters A to Z alone, whatever the locale says.
std::string to_ascii_lower(std::string_view);
bool equals_ignoring_ascii_case(std::string_view, std::string_view);

// A duration as log lines show it: "60s", "73.5s", "340ms", "12.5µs".
std::string duration_text(Clock::duration);

// Log lines show texts in quotes with escapes, "a\"b", absent values as None and present ones as Some("a"),
// lists as ["a", "b"].
std::string quoted(std::string_view);
std::string quoted(std::same_as<std::optional<std::string>> auto const& text) // a plain text would convert to it too
{
    return text ? "Some(" + sorvek::quoted(std::string_view { *text }) + ")" : "None";
}
std::string quoted(std::span<std::string const>);

}
