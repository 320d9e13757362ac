#pragma once
#include <string_view>

namespace sorvek {

// Whether everybody who speaks English knows this word: its letters alone, in lower case ("dont").
bool is_everyday_word(std::string_view word);
// The same for names of people, places and firms.
bool is_known_name(std::string_view name);

}
