#include "libs/base/text.h"

#include <algorithm>
#include <iterator>
#include <memory>

#include <fmt/format.h>
#include <unicode/brkiter.h>
#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <unicode/uscript.h>
#include <unicode/utf8.h>

namespace sorvek {

namespace {
    constexpr char32_t replacement = 0xFFFD;

    bool is_ascii(std::string_view text)
    {
        unsigned char all = 0; // Without a way out in the middle the compiler takes many bytes at a time.
        for (auto const c : text)
            all |= static_cast<unsigned char>(c);
        return all < 0x80;
    }

    std::size_t count_unspaced_words(std::string_view text)
    {
        UErrorCode error = U_ZERO_ERROR;
        // Making one takes far longer than using it.
        thread_local std::unique_ptr<icu::BreakIterator> const breaks { icu::BreakIterator::createWordInstance(
            icu::Locale::getRoot(), error) };
        if (!breaks)
            return 1;
        auto const wide = icu::UnicodeString::fromUTF8(text);
        breaks->setText(wide);
        std::size_t count = 0;
        while (breaks->next() != icu::BreakIterator::DONE)
            count += breaks->getRuleStatus() != UBRK_WORD_NONE; // Marks are pieces too.
        return std::max<std::size_t>(count, 1);
    }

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
    std::size_t taken = 0;
    UChar32 c = 0;
    U8_NEXT_OR_FFFD(rest.data(), taken, rest.size(), c);
    rest.remove_prefix(taken);
    return static_cast<char32_t>(c);
}

char32_t take_last_code_point(std::string_view& rest)
{
    auto const last = rest.substr(rest.size() - std::min<std::size_t>(rest.size(), U8_MAX_LENGTH));
    auto start = static_cast<std::int32_t>(last.size());
    UChar32 c = 0;
    U8_PREV_OR_FFFD(last.data(), 0, start, c);
    rest.remove_suffix(last.size() - static_cast<std::size_t>(start));
    return static_cast<char32_t>(c);
}

std::string_view take_characters(std::string_view& rest, std::size_t longest)
{
    auto const text = rest;
    auto end = text.size();
    if (end > longest) {
        UErrorCode error = U_ZERO_ERROR;
        std::unique_ptr<icu::BreakIterator> const breaks { icu::BreakIterator::createCharacterInstance(
            icu::Locale::getRoot(), error) };
        std::unique_ptr<UText, decltype(&utext_close)> const bytes {
            utext_openUTF8(nullptr, text.data(), static_cast<std::int64_t>(end), &error), utext_close
        };
        breaks->setText(bytes.get(), error);
        end = static_cast<std::size_t>(breaks->preceding(static_cast<std::int32_t>(longest + 1)));
        if (end == 0)
            end = static_cast<std::size_t>(breaks->next());
    }
    rest.remove_prefix(end);
    return text.substr(0, end);
}

void append_code_point(std::string& text, char32_t c)
{
    char bytes[U8_MAX_LENGTH];
    std::size_t length = 0;
    U8_APPEND_UNSAFE(bytes, length, c);
    text.append(bytes, length);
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

std::string without_controls(std::string_view text)
{
    std::string result;
    while (!text.empty()) {
        auto const c = take_code_point(text);
        if (c == U'\t' || c == U'\n' || c == U'\r' || (c >= 0x20 && c < 0x7f) || c >= 0xa0)
            append_code_point(result, c);
    }
    return result;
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

std::string to_lower(std::string_view text)
{
    // Ten times as fast, and most texts are searched in this way.
    return is_ascii(text) ? to_ascii_lower(text) : map_case(icu::CaseMap::utf8ToLower, text);
}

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

bool is_written_without_spaces(char32_t c)
{
    constexpr char32_t first_of_them = 0x0E00; // Thai
    if (c < first_of_them)
        return false;
    auto status = U_ZERO_ERROR;
    switch (uscript_getScript(static_cast<UChar32>(c), &status)) {
    case USCRIPT_HAN:
    case USCRIPT_HIRAGANA:
    case USCRIPT_KATAKANA:
    case USCRIPT_BOPOMOFO:
    case USCRIPT_THAI:
    case USCRIPT_LAO:
    case USCRIPT_KHMER:
    case USCRIPT_MYANMAR:
        return true;
    default:
        return false;
    }
}

std::size_t count_words(std::string_view text)
{
    std::size_t count = 0;
    auto rest = text;
    auto run = text; // from the start of what stands between two spaces
    auto is_inside = false;
    auto is_spaced = true;
    auto const end_run = [&] {
        if (is_inside)
            count += is_spaced ? 1 : count_unspaced_words(run.substr(0, run.size() - rest.size()));
    };
    while (!rest.empty()) {
        auto const here = rest;
        char32_t c = static_cast<unsigned char>(rest.front());
        if (c < 0x80)
            rest.remove_prefix(1);
        else
            c = take_code_point(rest);
        auto const is_word = !is_white_space(c);
        if (is_word && !is_inside) {
            run = here;
            is_spaced = true;
        }
        if (!is_word)
            end_run();
        is_inside = is_word;
        is_spaced = is_spaced && !is_written_without_spaces(c);
    }
    end_run();
    return count;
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
