#pragma once
#include <cstddef>
#include <functional>
#include <string>
#include <string_view>

namespace ostrel {

// The words that are still to be written: ahead(0) is the next one. Empty behind the last.
using WordsAhead = std::function<std::string_view(std::size_t)>;

struct NumberPhrase {
    std::size_t n_words = 0; // 0: the next word is no number
    std::string figures {};  // Empty if the words are better left as they are: what is unsure stays in words.
};

// Reads the number that begins with the next word, all of it: "nineteen eighty four", "one hundred and two", "five five
// five one two three four". Looks at no more words than it needs. `before` is the word before.
NumberPhrase read_number(WordsAhead const& ahead, std::string_view before);

}
