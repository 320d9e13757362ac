#include "src/text_clean_up/custom_words.h"
#include "libs/base/text.h"
#include "src/text_clean_up/everyday_words.h"
#include "src/text_clean_up/word_likeness.h"

#include <algorithm>
#include <optional>
#include <vector>

namespace sorvek {

namespace {

    constexpr std::size_t longest_phrase = 3; // words
    constexpr std::size_t longest_key = 50;   // characters of a phrase

    // Words are compared by their letters and digits alone, in lower case.
    std::string normalize_word_key(std::string_view word)
    {
        std::string key;
        while (!word.empty()) {
            if (auto const c = take_code_point(word); is_alphanumeric(c))
                append_code_point(key, c);
        }
        return to_lower(key);
    }

    bool is_ascii(std::string_view key)
    {
        return std::ranges::all_of(key, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
    }

    std::string digits_of(std::string_view key)
    {
        std::string digits { key };
        std::erase_if(digits, [](char c) { return c > '9'; });
        return digits;
    }

    struct CustomWordKey {
        std::string key;
        std::string sound;
        std::string digits;
        std::string_view word; // as the user writes it
    };

    std::vector<CustomWordKey> custom_word_keys(std::span<std::string const> custom_words)
    {
        std::vector<CustomWordKey> keys;
        for (std::string_view const word : custom_words) {
            auto const add = [&](std::string key) {
                if (!key.empty() && is_ascii(key))
                    keys.push_back({ key, soundex(key), digits_of(key), word });
            };
            add(normalize_word_key(word));
            if (word.contains('&')) { // "R&D" is spoken "r and d".
                std::string spoken;
                for (char const c : word)
                    spoken += c == '&' ? std::string_view { "and" } : std::string_view { &c, 1 };
                add(normalize_word_key(spoken));
            }
        }
        return keys;
    }

    struct CustomWords {
        std::vector<CustomWordKey> keys;
        double threshold;
        bool by_sound; // The sounds are those of English, and so are the everyday words that are safe from them.
    };

    struct Match {
        double score; // the share of letters that differ
        std::string_view word;
        std::string_view key;
        std::size_t ending = 0; // letters that the phrase has behind the word
        bool is_plural = false; // That is an "s".
        std::size_t length = 0; // of the phrase, in words
    };

    std::optional<Match> closest_word(std::string_view phrase, CustomWords const& custom, bool by_sound)
    {
        auto const sound = by_sound ? soundex(phrase) : std::string {};
        EditDistance const distance { phrase };
        auto const digits = digits_of(phrase);
        std::optional<Match> best;
        for (auto const& [key, key_sound, key_digits, word] : custom.keys) {
            auto const [shorter, longer] = std::minmax({ phrase.size(), key.size() });
            auto const length = static_cast<double>(longer);
            if (static_cast<double>(longer - shorter) > std::max(length / 4, 2.0) || digits != key_digits)
                continue;
            auto const n_different_letters = distance.to(key);
            auto score = static_cast<double>(n_different_letters) / length;
            if (sound_alike(sound, key_sound, n_different_letters))
                score *= 0.3;
            auto const ending = phrase.starts_with(key) ? phrase.size() - key.size() : 0;
            if (score < (best ? best->score : custom.threshold))
                best = { score, word, key, ending, ending == 1 && phrase.ends_with('s') };
        }
        return best;
    }

    struct Word {
        std::string_view text;
        std::string_view prefix; // The punctuation around it. Without any letter or digit both are the whole text.
        std::string_view suffix;
        std::string key;
    };

    Word split_edge_punctuation(std::string_view text)
    {
        auto begin = text.size();
        std::size_t end = 0;
        for (auto rest = text; !rest.empty();) {
            auto const start = text.size() - rest.size();
            if (is_alphanumeric(take_code_point(rest))) {
                begin = std::min(begin, start);
                end = text.size() - rest.size();
            }
        }
        return { text, text.substr(0, begin), text.substr(end), normalize_word_key(text) };
    }

    // What everyone says isn't the user's word because it is like it: "apply" for "Apple", "Andrea" for "Andrew". A
    // name may only be spelled in another way.
    bool is_meant(std::string_view word, std::string_view custom_word)
    {
        return is_everyday_word(word) || (is_known_name(word) && !is_same_name(word, custom_word));
    }

    // Phrases that begin or end so match by their letters alone: "get up" isn't "GitHub", nor "the CLI" "Tesla".
    bool is_familiar(Word const& word)
    {
        return word.key.empty() || is_everyday_word(word.key) || is_known_name(word.key); // A dash has no key.
    }

    // Finds the custom word that `words` begin with. Of two that are equally close the longer phrase wins.
    std::optional<Match> closest_phrase(std::span<Word const> words, CustomWords const& custom)
    {
        std::optional<Match> best;
        std::string phrase;
        for (std::size_t i = 0; i < std::min(words.size(), longest_phrase); ++i) {
            // No phrase goes on across punctuation; but a dash of its own may end it.
            if (i > 0 && (!words[i - 1].suffix.empty() || (!words[i].prefix.empty() && !words[i].key.empty())))
                break;
            phrase += words[i].key;
            if (phrase.empty() || phrase.size() > longest_key || !is_ascii(phrase))
                break;
            auto match = closest_word(phrase, custom, custom.by_sound);
            if (!match)
                continue;
            if (match->score > 0 && !match->is_plural) {
                if (i == 0 && is_meant(phrase, match->key))
                    match.reset();
                else if (i > 0 && (is_familiar(words[0]) || is_familiar(words[i])))
                    match = closest_word(phrase, custom, false);
            }
            if (match && (!best || match->score <= best->score)) {
                best = match;
                best->length = i + 1;
            }
        }
        return best;
    }

    std::optional<Match> match_phrase(std::span<Word const> words, CustomWords const& custom)
    {
        auto match = closest_phrase(words, custom);
        // In "to Kubernetes" the custom word begins one word later.
        if (match && match->length > 1 && match->score > 0) {
            auto const rest = closest_phrase(words.subspan(1), custom);
            if (rest && rest->word == match->word && rest->score <= match->score)
                return {};
        }
        return match;
    }

    // What grammar has put behind a name: "s", "'s" or, in Turkish, "’in". Other letters were misheard.
    std::string_view grammatical_ending(Word const& word, std::size_t n_letters)
    {
        if (n_letters == 0)
            return {};
        auto const core = word.text.substr(0, word.text.size() - word.suffix.size());
        auto stem = core;
        for (; n_letters > 0 && !stem.empty(); --n_letters)
            take_last_code_point(stem);
        for (std::string_view const apostrophe : { "'", "’" }) {
            if (stem.ends_with(apostrophe))
                return core.substr(stem.size() - apostrophe.size());
        }
        auto const ending = core.substr(stem.size());
        return ending == "s" || ending == "S" ? ending : std::string_view {};
    }

    // Writes a custom word as the word that it replaces was written: "alise" at the start of a sentence is "Alise"
    // there.
    std::string match_case(std::string_view custom_word, Word const& replaced)
    {
        if (replaced.key.size() == 1) // A capital of its own means nothing: "I phone".
            return std::string { custom_word };
        if (!is_upper_case(code_points(replaced.text).front())
            || std::ranges::any_of(code_points(custom_word), is_upper_case))
            return std::string { custom_word }; // "Iphone" becomes "iPhone".
        auto rest = custom_word;
        take_code_point(rest);
        return to_upper(custom_word.substr(0, custom_word.size() - rest.size())).append(rest);
    }

}

std::string correct_custom_words(
    std::string_view text, std::span<std::string const> custom_words, double threshold, std::string_view language)
{
    CustomWords const custom { custom_word_keys(custom_words), threshold, language.empty() || language == "en" };
    auto const letters = code_points(text);
    auto const is_all_capitals
        = std::ranges::any_of(letters, is_upper_case) && std::ranges::none_of(letters, is_lower_case);
    std::vector<Word> words;
    for (auto const word : split_at_white_space(text))
        words.push_back(split_edge_punctuation(word));

    std::string corrected;
    for (std::span<Word const> rest = words; !rest.empty();) {
        if (!corrected.empty())
            corrected += ' ';
        auto const match = match_phrase(rest, custom);
        auto const length = match ? match->length : 1;
        if (match) {
            auto const& last = rest[length - 1];
            corrected.append(rest[0].prefix);
            corrected += is_all_capitals ? to_upper(match->word) : match_case(match->word, rest[0]);
            corrected.append(grammatical_ending(last, match->ending)).append(last.suffix);
        } else {
            corrected += rest[0].text;
        }
        rest = rest.subspan(length);
    }
    return corrected;
}

}
