#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace sorvek {

// Takes out hesitations, each with one comma beside it: "I went home, uh." becomes "I went home." One that is a whole
// sentence goes with its full stop; one that began a sentence hands its capital on to the next word. The white space
// around them stays.
// Without custom words the usual ones of the language go ("de"; empty if unknown); with them those alone, so an empty
// list keeps everything.
std::string remove_filler_words(
    std::string text, std::string_view language, std::optional<std::vector<std::string>> const& custom_filler_words);

}
