#include "src/languages/language_codes.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <iterator>
#include <utility>
#include <vector>

namespace sorvek {

namespace {

    struct LanguageRow {
        char three_letters[4];
        char two_letters[3];
        std::uint32_t name_offset;
        std::uint32_t name_length;
    };
#include "language_table.inc"

    constexpr std::uint16_t no_row = 0xffff;
    static_assert(std::size(language_rows) < no_row);

    // A code's place in an index with 26 entries for each letter; past its end when the code isn't made of small
    // letters.
    constexpr std::size_t place_of(std::string_view code)
    {
        std::size_t place = 0;
        for (char const c : code) {
            if (c < 'a' || c > 'z')
                return SIZE_MAX;
            place = place * 26 + static_cast<std::size_t>(c - 'a');
        }
        return place;
    }

    template<std::size_t Size>
    constexpr std::array<std::uint16_t, Size> index_rows(auto code_of)
    {
        std::array<std::uint16_t, Size> index;
        index.fill(no_row);
        for (std::size_t i = 0; i < std::size(language_rows); ++i) {
            if (std::string_view const code = code_of(language_rows[i]); !code.empty())
                index[place_of(code)] = static_cast<std::uint16_t>(i);
        }
        return index;
    }

    constexpr auto by_two_letters = index_rows<26 * 26>([](LanguageRow const& row) { return row.two_letters; });
    constexpr auto by_three_letters
        = index_rows<26 * 26 * 26>([](LanguageRow const& row) { return row.three_letters; });

    using Pair = std::pair<std::string_view, std::string_view>;

    // Codes that were replaced, or that stand for a group whose usual member is meant.
    constexpr Pair replaced_codes[] = { { "no", "nb" }, { "tl", "fil" }, { "iw", "he" }, { "jw", "jv" } };

    // Names that people know better than the standard's.
    constexpr Pair common_names[] = { { "el", "Greek" }, { "ht", "Haitian Creole" }, { "nb", "Norwegian" },
        { "pa", "Punjabi" }, { "ps", "Pashto" }, { "yue", "Cantonese" } };

    template<std::size_t Size>
    std::optional<std::string_view> look_up(Pair const (&pairs)[Size], std::string_view key)
    {
        auto const found = std::ranges::find(pairs, key, &Pair::first);
        return found == std::end(pairs) ? std::nullopt : std::optional { found->second };
    }

    std::string lower_case(std::string_view text)
    {
        std::string lowered { text };
        for (char& c : lowered) {
            if (c >= 'A' && c <= 'Z')
                c = static_cast<char>(c - 'A' + 'a');
        }
        return lowered;
    }

}

std::string_view primary_subtag(std::string_view code) { return code.substr(0, code.find_first_of("-_")); }

std::string_view canonical_language_code(std::string_view code)
{
    auto const language = primary_subtag(code);
    return look_up(replaced_codes, language).value_or(language);
}

std::string normalize_language_code(std::string_view code)
{
    return std::string { canonical_language_code(lower_case(code)) };
}

std::optional<Language> find_language(std::string_view code)
{
    auto const place = place_of(code);
    auto index = no_row;
    if (code.size() == 2 && place < by_two_letters.size())
        index = by_two_letters[place];
    else if (code.size() == 3 && place < by_three_letters.size())
        index = by_three_letters[place];
    if (index == no_row)
        return std::nullopt;
    auto const& row = language_rows[index];
    return Language { row.three_letters, row.two_letters, { language_names + row.name_offset, row.name_length } };
}

std::string language_display_name(std::string_view code)
{
    auto normalized = normalize_language_code(code);
    if (auto const name = look_up(common_names, normalized))
        return std::string { *name };
    if (auto const language = find_language(normalized))
        return std::string { language->name };
    return normalized;
}

std::optional<ChineseScript> chinese_script_for_locale(std::string_view locale)
{
    auto const lowered = lower_case(locale);
    std::vector<std::string_view> subtags;
    for (std::string_view rest = lowered;;) {
        auto const end = rest.find_first_of("-_");
        subtags.push_back(rest.substr(0, end));
        if (end == rest.npos)
            break;
        rest.remove_prefix(end + 1);
    }
    auto const has = [&](std::string_view subtag) { return std::ranges::find(subtags, subtag) != subtags.end(); };

    if (subtags.front() == "zh") {
        if (has("hans"))
            return ChineseScript::Simplified;
        if (has("hk") || has("mo"))
            return ChineseScript::TraditionalHk;
        return has("hant") || has("tw") ? ChineseScript::TraditionalTw : ChineseScript::Simplified;
    }
    if (subtags.front() == "yue") {
        if (has("hans"))
            return ChineseScript::Simplified;
        return has("tw") ? ChineseScript::TraditionalTw : ChineseScript::TraditionalHk;
    }
    return std::nullopt;
}

}
