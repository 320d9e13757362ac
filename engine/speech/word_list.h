#pragma once
#include <string_view>

namespace ostrel {

// Whether a word is in a list of words with spaces between them.
constexpr bool is_one_of(std::string_view word, std::string_view list)
{
    for (std::size_t at = 0; !word.empty() && (at = list.find(word, at)) != list.npos; at += word.size()) {
        auto const end = at + word.size();
        if ((at == 0 || list[at - 1] == ' ') && (end == list.size() || list[end] == ' '))
            return true;
    }
    return false;
}

}
