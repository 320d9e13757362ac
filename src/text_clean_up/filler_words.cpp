#include "src/text_clean_up/filler_words.h"
#include "libs/base/text.h"

#include <algorithm>

#include <unicode/uchar.h>

namespace sorvek {

namespace {

    constexpr std::string_view common_filler_words[]
        = { "uh", "uhm", "umm", "uhh", "uhhh", "ehh", "ehm", "ahm", "hmm", "hm", "mmm", "хм", "ммм" };
    constexpr std::string_view english_filler_words[] = { "um", "ah", "eh" };
    constexpr std::string_view german_filler_words[] = { "äh", "ähm" };
    constexpr std::string_view french_filler_words[] = { "euh" };

    bool belongs_to_word(char32_t c)
    {
        auto const marks = U_GC_M_MASK | U_GC_PC_MASK; // accents, vowel signs, underscores
        return is_alphanumeric(c) || (U_GET_GC_MASK(static_cast<UChar32>(c)) & marks) != 0;
    }

    // "uh-huh", "john@uh.edu"
    bool joins_words(char32_t c) { return std::u32string_view { U"-\u2010\u2011'\u2019.@" }.contains(c); }

    bool ends_sentence(char32_t c) { return c == U'.' || c == U'!' || c == U'?' || c == U'…'; }

    // Characters compare alike in any case.
    char32_t fold_case(char32_t c)
    {
        return static_cast<char32_t>(u_foldCase(static_cast<UChar32>(c), U_FOLD_CASE_DEFAULT));
    }

    char32_t first_of(std::string_view text) { return text.empty() ? 0 : take_code_point(text); }
    char32_t last_of(std::string_view text) { return text.empty() ? 0 : take_last_code_point(text); }

    bool stands_alone(std::string_view before, std::string_view word, std::string_view behind)
    {
        if (belongs_to_word(last_of(before)) == belongs_to_word(first_of(word))
            || belongs_to_word(last_of(word)) == belongs_to_word(first_of(behind)))
            return false;
        // "uh-huh" is a word of its own.
        auto const is_joined_before = !before.empty() && joins_words(take_last_code_point(before));
        auto const is_joined_behind = !behind.empty() && joins_words(take_code_point(behind));
        return !(is_joined_before && belongs_to_word(last_of(before)))
            && !(is_joined_behind && belongs_to_word(first_of(behind)));
    }

    // What follows the word at the beginning of a text, in any case. Nothing if the text doesn't begin with it.
    std::optional<std::string_view> skip_word(std::string_view text, std::string_view word)
    {
        while (!word.empty()) {
            if (text.empty() || fold_case(take_code_point(text)) != fold_case(take_code_point(word)))
                return {};
        }
        return text;
    }

    // Appends a segment, its first letter or digit in upper case if one is due.
    void push_capitalized_segment(std::string& text, std::string_view segment, bool& capitalize_next)
    {
        for (auto rest = segment; capitalize_next && !rest.empty();) {
            auto const letter = rest;
            if (!is_alphanumeric(take_code_point(rest)))
                continue;
            text += segment.substr(0, segment.size() - letter.size());
            text += to_upper(letter.substr(0, letter.size() - rest.size()));
            segment = rest;
            capitalize_next = false;
        }
        text += segment;
    }

    bool is_at_sentence_start(std::string_view text)
    {
        auto const last = last_of(trim_end(text));
        return last == 0 || ends_sentence(last);
    }

    // Within a sentence these mean something: "HM Treasury", "a battery of 50 Ah".
    bool is_abbreviation(std::string_view word) { return word == "HM" || word == "Ah"; }

    std::string remove_word(std::string_view text, std::string_view word, bool keeps_abbreviations)
    {
        std::string result;
        bool capitalize_next = false;
        auto kept = text; // what isn't in the result yet
        for (auto rest = text; !rest.empty();) {
            auto behind = skip_word(rest, word);
            if (!behind || !stands_alone(text.substr(0, text.size() - rest.size()), word, *behind)) {
                take_code_point(rest);
                continue;
            }
            auto const found = rest.substr(0, rest.size() - behind->size());
            auto const before = kept.substr(0, kept.size() - rest.size());
            auto const starts_sentence = is_at_sentence_start(trim(before).empty() ? result : before);
            if (!starts_sentence && keeps_abbreviations && is_abbreviation(found)) {
                rest = *behind;
                continue;
            }
            push_capitalized_segment(result, before, capitalize_next);
            if (starts_sentence && is_upper_case(first_of(found)))
                capitalize_next = true;

            // One comma goes with the word. What ends the sentence stays, if there is anything else in it.
            if (behind->starts_with(',')) {
                behind->remove_prefix(1);
            } else if (starts_sentence) {
                while (ends_sentence(first_of(*behind)))
                    take_code_point(*behind);
            } else {
                result.resize(trim_end(result).size());
                if (result.ends_with(','))
                    result.pop_back();
            }
            kept = rest = *behind;
        }
        push_capitalized_segment(result, kept, capitalize_next);
        return result;
    }

}

std::string remove_filler_words(
    std::string text, std::string_view language, std::optional<std::vector<std::string>> const& custom_filler_words)
{
    auto const remove = [&](auto const& words) {
        for (std::string_view const word : words) {
            if (std::ranges::any_of(code_points(word), is_alphanumeric))
                text = remove_word(text, word, !custom_filler_words);
        }
    };
    if (custom_filler_words) {
        remove(*custom_filler_words);
        return text;
    }
    remove(common_filler_words);
    if (language == "en")
        remove(english_filler_words);
    else if (language == "de")
        remove(german_filler_words);
    else if (language == "fr")
        remove(french_filler_words);
    return text;
}

}
