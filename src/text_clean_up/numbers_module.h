#pragma once
#include <string_view>

// The one function that the program calls in the module sorvek-numbers.so, found by its name. The language's rules for
// writing out numbers are in a part of ICU that takes a millisecond to load, and few texts need them.
extern "C" bool sorvek_is_number_word(std::string_view word, char const* language);
