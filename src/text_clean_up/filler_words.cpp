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
    bool is_dash(char32_t c) { return c == U'-' || c == U'–' || c == U'—'; }
    bool is_quote(char32_t c) { return std::u32string_view { U"\"'“”„‘’«»‹›()[]" }.contains(c); }

    // No comma stands behind these, whatever the speaker hesitated before: "I want to, um, go".
    constexpr std::string_view joining_words[] = { "a", "an", "the", "to", "of", "in", "on", "at", "for", "from",
        "with", "by", "and", "or", "but", "my", "your", "his", "our", "their", // English
        "der", "die", "das", "den", "dem", "des", "ein", "eine", "einen", "einem", "einer", "zu", "zum", "zur", "von",
        "vom", "im", "am", "und", "oder", "aber", "mit", "für", "auf", "bei", "mein", "meine", // German
        "le", "la", "les", "un", "une", "de", "du", "au", "aux", "à", "en", "dans", "pour", "avec", "et", "ou", "mais",
        "mon", "ma", "mes" }; // French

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

    // Appends a segment, its first letter or digit in upper case if one is due. "iPhone" stays.
    void push_capitalized_segment(std::string& text, std::string_view segment, bool& capitalize_next)
    {
        for (auto rest = segment; capitalize_next && !rest.empty();) {
            auto const letter = rest;
            if (!is_alphanumeric(take_code_point(rest)))
                continue;
            capitalize_next = false;
            if (is_upper_case(first_of(rest)))
                break;
            text += segment.substr(0, segment.size() - letter.size());
            text += to_upper(letter.substr(0, letter.size() - rest.size()));
            segment = rest;
        }
        text += segment;
    }

    bool is_at_sentence_start(std::string_view text)
    {
        for (text = trim_end(text); is_quote(last_of(text));) {
            take_last_code_point(text);
            if (trim_end(text).size() == text.size() && !text.empty())
                continue; // It ends a quotation.
            return true;
        }
        auto const last = last_of(text);
        return last == 0 || last == U':' || ends_sentence(last);
    }

    // A hesitation as it stands in a text.
    struct Found {
        std::string_view word;
        std::string_view before; // all of the text before it that is kept
        std::string_view behind;
        bool starts_sentence;
    };

    // "HM Treasury", "a battery of 50 Ah", 'She said "um" a lot.'
    bool is_meant(Found const& found)
    {
        auto next = found.behind;
        while (ends_sentence(first_of(next)) || next.starts_with(','))
            take_code_point(next);
        if (is_quote(last_of(found.before)) && is_quote(first_of(next)))
            return true;
        if (found.word == "Ah")
            return !found.starts_sentence;
        auto const is_abbreviation
            = found.word.size() > 1 && std::ranges::all_of(code_points(found.word), is_upper_case);
        return is_abbreviation && (!found.starts_sentence || is_alphanumeric(first_of(trim_start(found.behind))));
    }

    // What follows a hesitation that began a sentence, without the punctuation that was its own.
    std::string_view skip_punctuation(std::string_view text)
    {
        for (;;) {
            auto rest = trim_start(text);
            auto const is_apart = rest.size() < text.size();
            auto const c = rest.empty() ? U'a' : take_code_point(rest);
            if (!(c == U',' || is_dash(c) || ends_sentence(c)) || (is_apart && is_alphanumeric(first_of(rest))))
                return text; // "-5" is a number.
            text = rest;
        }
    }

    bool ends_with_joining_word(std::string_view text)
    {
        auto const word = to_lower(text.substr(text.find_last_of(" \t\n") + 1));
        return std::ranges::find(joining_words, word) != std::end(joining_words);
    }

    // Closes the gap that a hesitation within a sentence leaves. Of two commas one stays where it may mean something,
    // of two dashes always. What ends the sentence stays.
    void join(std::string& before, std::string_view& behind)
    {
        before.resize(trim_end(before).size());
        auto rest = trim_start(behind);
        auto const next = rest.empty() ? 0 : take_code_point(rest);
        if (next == U',' || (is_dash(next) && (is_dash(last_of(before)) || behind.starts_with('-'))))
            behind = rest;
        if (before.ends_with(',')) {
            auto const word = std::string_view { before }.substr(0, before.size() - 1);
            if (next != U',' || ends_with_joining_word(word))
                before.pop_back();
        }
        if (is_alphanumeric(last_of(before)) && is_alphanumeric(first_of(behind)))
            before += ' ';
    }

    std::string remove_word(std::string_view text, std::string_view word, bool keeps_what_is_meant)
    {
        std::string result;
        bool capitalize_next = false;
        auto kept = text; // what isn't in the result yet
        for (auto rest = text; !rest.empty();) {
            auto const behind = skip_word(rest, word);
            auto const before = text.substr(0, text.size() - rest.size());
            if (!behind || !stands_alone(before, word, *behind)) {
                take_code_point(rest);
                continue;
            }
            auto const segment = kept.substr(0, kept.size() - rest.size());
            Found const found { rest.substr(0, rest.size() - behind->size()), before, *behind,
                is_at_sentence_start(trim(segment).empty() ? result : segment) };
            rest = *behind;
            if (keeps_what_is_meant && is_meant(found))
                continue;
            push_capitalized_segment(result, segment, capitalize_next);
            if (found.starts_sentence) {
                capitalize_next |= is_upper_case(first_of(found.word));
                rest = skip_punctuation(rest);
                if (is_quote(last_of(before)))
                    rest = trim_start(rest);
            } else {
                join(result, rest);
            }
            kept = rest;
        }
        push_capitalized_segment(result, kept, capitalize_next);
        return result;
    }

}

std::string remove_filler_words(
    std::string text, std::string_view language, std::optional<std::vector<std::string>> const& custom_filler_words)
{
    // In a text without small letters capitals mean nothing.
    auto const keeps_what_is_meant = !custom_filler_words && std::ranges::any_of(code_points(text), is_lower_case);
    auto const remove = [&](auto const& words) {
        for (std::string_view const word : words) {
            if (std::ranges::any_of(code_points(word), is_alphanumeric))
                text = remove_word(text, word, keeps_what_is_meant);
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
