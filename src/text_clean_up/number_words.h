#pragma once
#include <string_view>

namespace sorvek {

// Whether a word in lower case is a number: "five", "zwei". Of a language that is unknown ("") the most spoken ones are
// tried. The first call for a language may take 20 ms.
bool is_number_word(std::string_view word, std::string_view language);

}
