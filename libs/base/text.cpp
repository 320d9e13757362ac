#include "libs/base/text.h"

#include <algorithm>
#include <iterator>

#include <fmt/format.h>
#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/uchar.h>

namespace sorvek {

namespace {
    constexpr char32_t replacement = 0xFFFD;

    char ascii_lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; }

    using CaseMapping = void(char const*, std::uint32_t, icu::StringPiece, icu::ByteSink&, icu::Edits*, UErrorCode&);
    std::string map_case(CaseMapping& mapping, std::string_view text)
    {
        std::string result;
        icu::StringByteSink<std::string> sink { &result };
        auto status = U_ZERO_ERROR; // It fails for more than 2 GB only.
        mapping("", 0, text, sink, nullptr, status);
        return result;
    }
}

char32_t take_code_point(std::string_view& rest)
{
    auto const byte = [&](std::size_t i) { return static_cast<unsigned char>(rest[i]); };
    auto const first = byte(0);
    if (first < 0x80) {
        rest.remove_prefix(1);
        return first;
    }
    std::size_t length = 0;
    char32_t value = 0;
    // The range of the second byte keeps out overlong forms, surrogates and what lies beyond U+10FFFF.
    unsigned low = 0x80, high = 0xBF;
    if (first >= 0xC2 && first <= 0xDF) {
        length = 2;
        value = first & 0x1F;
    } else if (first >= 0xE0 && first <= 0xEF) {
        length = 3;
        value = first & 0x0F;
        if (first == 0xE0)
            low = 0xA0;
        if (first == 0xED)
            high = 0x9F;
    } else if (first >= 0xF0 && first <= 0xF4) {
        length = 4;
        value = first & 0x07;
        if (first == 0xF0)
            low = 0x90;
        if (first == 0xF4)
            high = 0x8F;
    }
    std::size_t taken = 1;
    for (; taken < length; ++taken) {
        if (taken == rest.size() || byte(taken) < low || byte(taken) > high)
            break;
        value = value << 6 | (byte(taken) & 0x3F);
        low = 0x80;
        high = 0xBF;
    }
    rest.remove_prefix(taken);
    return length != 0 && taken == length ? value : replacement;
}

char32_t take_last_code_point(std::string_view& rest)
{
    auto start = rest.size() - 1;
    while (start > 0 && rest.size() - start < 4 && (static_cast<unsigned char>(rest[start]) & 0xC0) == 0x80)
        --start;
    auto last = rest.substr(start);
    auto const c = take_code_point(last);
    if (!last.empty()) { // no valid sequence: its bytes count one by one
        rest.remove_suffix(1);
        return replacement;
    }
    rest.remove_suffix(rest.size() - start);
    return c;
}

void append_code_point(std::string& text, char32_t c)
{
    auto const add = [&](char32_t byte) { text.push_back(static_cast<char>(byte)); };
    if (c < 0x80) {
        add(c);
    } else if (c < 0x800) {
        add(0xC0 | c >> 6);
        add(0x80 | (c & 0x3F));
    } else if (c < 0x10000) {
        add(0xE0 | c >> 12);
        add(0x80 | (c >> 6 & 0x3F));
        add(0x80 | (c & 0x3F));
    } else {
        add(0xF0 | c >> 18);
        add(0x80 | (c >> 12 & 0x3F));
        add(0x80 | (c >> 6 & 0x3F));
        add(0x80 | (c & 0x3F));
    }
}

std::u32string code_points(std::string_view text)
{
    std::u32string result;
    while (!text.empty())
        result += take_code_point(text);
    return result;
}

bool is_valid_utf8(std::string_view text)
{
    while (!text.empty()) {
        auto const before = text;
        // A real U+FFFD is three bytes, EF BF BD; anything else that gives one is an error.
        if (take_code_point(text) == replacement && !before.starts_with("\xEF\xBF\xBD"))
            return false;
    }
    return true;
}

std::string to_valid_utf8(std::string_view text)
{
    if (is_valid_utf8(text))
        return std::string { text };
    std::string valid;
    valid.reserve(text.size());
    while (!text.empty())
        append_code_point(valid, take_code_point(text));
    return valid;
}

bool is_white_space(char32_t c)
{
    return (c >= 0x9 && c <= 0xD) || c == 0x20 || c == 0x85 || c == 0xA0 || c == 0x1680 || (c >= 0x2000 && c <= 0x200A)
        || c == 0x2028 || c == 0x2029 || c == 0x202F || c == 0x205F || c == 0x3000;
}

bool is_alphabetic(char32_t c) { return u_isUAlphabetic(static_cast<UChar32>(c)); }

bool is_alphanumeric(char32_t c)
{
    return is_alphabetic(c) || (U_GET_GC_MASK(static_cast<UChar32>(c)) & U_GC_N_MASK) != 0;
}

bool is_upper_case(char32_t c) { return u_isUUppercase(static_cast<UChar32>(c)); }
bool is_lower_case(char32_t c) { return u_isULowercase(static_cast<UChar32>(c)); }

std::string to_lower(std::string_view text) { return map_case(icu::CaseMap::utf8ToLower, text); }

std::string to_upper(std::string_view text) { return map_case(icu::CaseMap::utf8ToUpper, text); }

std::string_view trim_start(std::string_view text)
{
    while (!text.empty()) {
        auto rest = text;
        if (!is_white_space(take_code_point(rest)))
            break;
        text = rest;
    }
    return text;
}

std::string_view trim_end(std::string_view text)
{
    while (!text.empty()) {
        auto rest = text;
        if (!is_white_space(take_last_code_point(rest)))
            break;
        text = rest;
    }
    return text;
}

std::string_view trim(std::string_view text) { return trim_end(trim_start(text)); }

std::vector<std::string_view> split_at_white_space(std::string_view text)
{
    std::vector<std::string_view> words;
    for (text = trim_start(text); !text.empty(); text = trim_start(text)) {
        auto rest = text;
        while (!rest.empty()) {
            auto behind = rest;
            if (is_white_space(take_code_point(behind)))
                break;
            rest = behind;
        }
        words.push_back(text.substr(0, text.size() - rest.size()));
        text = rest;
    }
    return words;
}

std::string to_ascii_lower(std::string_view text)
{
    std::string lower { text };
    std::ranges::transform(lower, lower.begin(), ascii_lower);
    return lower;
}

bool equals_ignoring_ascii_case(std::string_view a, std::string_view b)
{
    return std::ranges::equal(a, b, {}, ascii_lower, ascii_lower);
}

std::string duration_text(Clock::duration duration)
{
    auto const count = duration.count();
    auto const sign = count < 0 ? "-" : "";
    auto const ns = count < 0 ? 0 - static_cast<unsigned long long>(count) : static_cast<unsigned long long>(count);
    struct Unit {
        unsigned long long size;
        char const* name;
    };
    for (auto const unit : { Unit { 1'000'000'000, "s" }, Unit { 1'000'000, "ms" }, Unit { 1'000, "µs" } }) {
        if (ns < unit.size)
            continue;
        auto text = fmt::format("{}{}", sign, ns / unit.size);
        if (auto const rest = ns % unit.size) {
            auto const digits = fmt::format("{}", unit.size + rest).substr(1);
            text += "." + digits.substr(0, digits.find_last_not_of('0') + 1);
        }
        return text + unit.name;
    }
    return fmt::format("{}{}ns", sign, ns);
}

std::string quoted(std::string_view text)
{
    std::string result = "\"";
    while (!text.empty()) {
        auto const c = take_code_point(text);
        switch (c) {
        case '"':
            result += "\\\"";
            break;
        case '\\':
            result += "\\\\";
            break;
        case '\n':
            result += "\\n";
            break;
        case '\r':
            result += "\\r";
            break;
        case '\t':
            result += "\\t";
            break;
        case '\0':
            result += "\\0";
            break;
        default:
            if (c < 0x20 || (c >= 0x7F && c < 0xA0) || (c != ' ' && is_white_space(c)))
                fmt::format_to(std::back_inserter(result), "\\u{{{:x}}}", static_cast<unsigned>(c));
            else
                append_code_point(result, c);
        }
    }
    return result + '"';
}

std::string quoted(std::span<std::string const> texts)
{
    std::string result = "[";
    for (auto const& text : texts) {
        if (result.size() > 1)
            result += ", ";
        result += quoted(std::string_view { text });
    }
    return result + "]";
}

}
