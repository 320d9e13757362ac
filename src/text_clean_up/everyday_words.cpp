#include "src/text_clean_up/everyday_words.h"

#include <algorithm>

namespace sorvek {

// Each list is in the order of its bytes, with a line end before each word. One text: pointers to each word would have
// to be relocated at every start.
static constexpr char everyday_words[] =
#include "everyday_words.inc"
    ;
static constexpr char known_names[] =
#include "known_names.inc"
    ;

static bool is_listed(std::string_view words, std::string_view wanted)
{
    while (!words.empty()) {
        auto const begin = words.rfind('\n', words.size() / 2);
        auto const end = std::min(words.find('\n', begin + 1), words.size());
        auto const word = words.substr(begin + 1, end - begin - 1);
        if (word == wanted)
            return true;
        words = wanted < word ? words.substr(0, begin) : words.substr(end);
    }
    return false;
}

bool is_everyday_word(std::string_view word) { return is_listed({ everyday_words, sizeof everyday_words - 1 }, word); }
bool is_known_name(std::string_view name) { return is_listed({ known_names, sizeof known_names - 1 }, name); }

}
