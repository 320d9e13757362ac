#include "src/text_clean_up/everyday_words.h"

#include <algorithm>

namespace sorvek {

// English words in the order of their bytes, each behind a line end. One text: pointers to each would have to be
// relocated at every start.
static constexpr char everyday_words[] =
#include "everyday_words.inc"
    ;

bool is_everyday_word(std::string_view wanted)
{
    for (std::string_view words { everyday_words, sizeof everyday_words - 1 }; !words.empty();) {
        auto const begin = words.rfind('\n', words.size() / 2);
        auto const end = std::min(words.find('\n', begin + 1), words.size());
        auto const word = words.substr(begin + 1, end - begin - 1);
        if (word == wanted)
            return true;
        words = wanted < word ? words.substr(0, begin) : words.substr(end);
    }
    return false;
}

}
