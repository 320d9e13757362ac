#include "src/transcription/vocabulary_echo.h"

#include "libs/base/text.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace sorvek {

namespace {
    std::vector<std::string> words_of(std::string_view text)
    {
        std::vector<std::string> words;
        bool is_in_word = false;
        while (!text.empty()) {
            auto const character = take_code_point(text);
            if (!is_alphanumeric(character)) {
                is_in_word = false;
                continue;
            }
            if (!std::exchange(is_in_word, true))
                words.emplace_back();
            append_code_point(words.back(), character);
        }
        for (auto& word : words)
            word = to_lower(word);
        return words;
    }
}

bool is_vocabulary_echo(std::string_view text, std::span<std::string const> vocabulary)
{
    auto const words = words_of(text);
    auto rest = words.begin();
    std::size_t entries = 0;
    std::size_t matched = 0;
    for (auto const& entry : vocabulary) {
        auto const entry_words = words_of(entry);
        auto const found = std::search(rest, words.end(), entry_words.begin(), entry_words.end());
        if (entry_words.empty() || found == words.end())
            continue;
        rest = found + static_cast<std::ptrdiff_t>(entry_words.size());
        ++entries;
        matched += entry_words.size();
    }
    return entries >= 3 && 4 * matched >= 3 * words.size();
}

}
