#include "src/text_clean_up/custom_words.h"
#include "libs/base/text.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include <fmt/format.h>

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

    // English words between line breaks. One text: pointers to each would have to be relocated at every start.
    constexpr std::string_view common_words =
#include "common_words.inc"
        ;

    bool is_ascii(std::string_view key)
    {
        return std::ranges::all_of(key, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
    }

    // The same four characters for words that sound alike in English: "a420" for "alise" and "alice". Empty for a key
    // with digits.
    std::string soundex(std::string_view key)
    {
        static constexpr std::string_view codes = "01230129022455012623019202"; // from "a" to "z"
        std::string sound;
        for (char const c : key) {
            if (c < 'a' || c > 'z')
                return {};
            auto const code = sound.empty() ? c : codes[static_cast<std::size_t>(c - 'a')];
            if (code != '9' && (sound.empty() || sound.back() != code)) // "h" and "w" don't part equal sounds,
                sound += code;
        }
        std::erase(sound, '0'); // vowels do.
        sound.resize(4, '0');
        return sound;
    }

    // Words with fewer than three consonant sounds are like too many others: "Theo" like "the" and "to", "Tim" like
    // "them" and "time". With a vowel before two of them, a single letter may differ.
    bool sound_alike(std::string_view sound, std::string_view other, std::size_t n_different_letters)
    {
        if (sound != other || sound.empty() || sound[2] == '0')
            return false;
        return sound[3] != '0' || !std::string_view { "aeiouyhw" }.contains(sound[0]) || n_different_letters == 1;
    }

    // Counts the letters to insert, delete or replace between one phrase and many words, by Myers's algorithm: a column
    // of the usual table is one machine word, which makes 500 custom words affordable at each word of a text.
    class EditDistance {
    public:
        // At most 64 ASCII characters, at least one.
        explicit EditDistance(std::string_view phrase)
            : m_length(phrase.size())
        {
            for (std::size_t i = 0; i < phrase.size(); ++i)
                m_places[static_cast<std::size_t>(phrase[i])] |= std::uint64_t { 1 } << i;
        }

        std::size_t to(std::string_view word) const
        {
            auto const last = std::uint64_t { 1 } << (m_length - 1);
            auto distance = m_length;
            auto higher = ~std::uint64_t { 0 }; // cells that are one more than the cell above them,
            std::uint64_t lower = 0;            // and one less
            for (char const c : word) {
                auto const equal = m_places[static_cast<std::size_t>(c)];
                auto const diagonal = (((equal & higher) + higher) ^ higher) | equal;
                auto grown = lower | ~(diagonal | higher); // cells that are one more than the cell before them,
                auto shrunk = higher & diagonal;           // and one less
                if (grown & last)
                    ++distance;
                if (shrunk & last)
                    --distance;
                grown = grown << 1 | 1;
                shrunk <<= 1;
                higher = shrunk | ~(equal | lower | grown);
                lower = grown & (equal | lower);
            }
            return distance;
        }

    private:
        std::size_t m_length;
        std::array<std::uint64_t, 128> m_places {}; // of each character in the phrase
    };

    struct CustomWordKey {
        std::string key;
        std::string sound;
        std::string_view word; // as the user writes it
    };

    std::vector<CustomWordKey> custom_word_keys(std::span<std::string const> custom_words)
    {
        std::vector<CustomWordKey> keys;
        for (std::string_view const word : custom_words) {
            auto const add = [&](std::string key) {
                if (!key.empty() && is_ascii(key))
                    keys.push_back({ key, soundex(key), word });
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

    struct Match {
        double score; // the share of letters that differ
        std::string_view word;
        bool has_ending = false; // The phrase is the word and an "s": its plural or possessive.
        std::size_t length = 0;  // of the phrase, in words
    };

    // `sound` is empty where only letters count.
    std::optional<Match> closest_word(
        std::string_view phrase, std::string_view sound, std::span<CustomWordKey const> keys, double threshold)
    {
        EditDistance const distance { phrase };
        std::optional<Match> best;
        for (auto const& [key, key_sound, word] : keys) {
            auto const [shorter, longer] = std::minmax({ phrase.size(), key.size() });
            auto const length = static_cast<double>(longer);
            if (static_cast<double>(longer - shorter) > std::max(length / 4, 2.0))
                continue;
            auto const n_different_letters = distance.to(key);
            auto score = static_cast<double>(n_different_letters) / length;
            if (sound_alike(sound, key_sound, n_different_letters))
                score *= 0.3;
            if (score < (best ? best->score : threshold))
                best = { score, word, phrase.ends_with('s') && phrase.substr(0, phrase.size() - 1) == key };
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

    bool is_common(std::string_view key)
    {
        return key.empty() || common_words.contains(fmt::format("\n{}\n", key)); // a dash has no key
    }

    // Finds the custom word that `words` begin with. Of two that are equally close the longer phrase wins.
    std::optional<Match> closest_phrase(
        std::span<Word const> words, std::span<CustomWordKey const> keys, double threshold)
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
            auto match = closest_word(phrase, soundex(phrase), keys, threshold);
            if (!match)
                continue;
            // What everyone says isn't the user's word because it sounds so: "get up" for "GitHub". A single word must
            // be the same but for its case or plural: "apple".
            if (match->score > 0 && !match->has_ending
                && std::ranges::all_of(words.first(i + 1), is_common, &Word::key)) {
                match = i > 0 ? closest_word(phrase, {}, keys, threshold) : std::nullopt;
            }
            if (match && (!best || match->score <= best->score)) {
                best = match;
                best->length = i + 1;
            }
        }
        return best;
    }

    std::optional<Match> match_phrase(
        std::span<Word const> words, std::span<CustomWordKey const> keys, double threshold)
    {
        auto match = closest_phrase(words, keys, threshold);
        // In "to Kubernetes" the custom word begins one word later.
        if (match && match->length > 1 && match->score > 0) {
            auto const rest = closest_phrase(words.subspan(1), keys, threshold);
            if (rest && rest->word == match->word && rest->score <= match->score)
                return {};
        }
        return match;
    }

    // The "s", "'s" or "’s" that a word ends with.
    std::string_view plural_ending(Word const& word)
    {
        auto const core = word.text.substr(0, word.text.size() - word.suffix.size());
        auto const stem = core.substr(0, core.size() - 1);
        for (std::string_view const apostrophe : { "'", "’" }) {
            if (stem.ends_with(apostrophe))
                return core.substr(stem.size() - apostrophe.size());
        }
        return core.substr(stem.size());
    }

    // Writes a custom word as the word that it replaces was written: "ALISE" becomes "ALICE", "Alise" becomes "Alice".
    std::string match_case(std::string_view custom_word, Word const& replaced)
    {
        auto const letters = code_points(replaced.text);
        if (replaced.key.size() == 1) // A capital of its own means nothing: "I phone".
            return std::string { custom_word };
        if (std::ranges::all_of(letters, is_upper_case))
            return to_upper(custom_word);
        if (!is_upper_case(letters.front()) || std::ranges::any_of(code_points(custom_word), is_upper_case))
            return std::string { custom_word }; // "Iphone" becomes "iPhone".
        auto rest = custom_word;
        take_code_point(rest);
        return to_upper(custom_word.substr(0, custom_word.size() - rest.size())).append(rest);
    }

}

std::string correct_custom_words(std::string_view text, std::span<std::string const> custom_words, double threshold)
{
    auto const keys = custom_word_keys(custom_words);
    std::vector<Word> words;
    for (auto const word : split_at_white_space(text))
        words.push_back(split_edge_punctuation(word));

    std::string corrected;
    for (std::span<Word const> rest = words; !rest.empty();) {
        if (!corrected.empty())
            corrected += ' ';
        auto const match = match_phrase(rest, keys, threshold);
        auto const length = match ? match->length : 1;
        if (match) {
            auto const& last = rest[length - 1];
            corrected.append(rest[0].prefix).append(match_case(match->word, rest[0]));
            corrected.append(match->has_ending ? plural_ending(last) : "").append(last.suffix);
        } else {
            corrected += rest[0].text;
        }
        rest = rest.subspan(length);
    }
    return corrected;
}

}
