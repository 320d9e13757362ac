#pragma once
#include <span>
#include <string>
#include <string_view>

namespace sorvek {

// A model that was given the custom words may return them in place of speech: when it heard none, for instance. True if
// the text is little else than several of them in their order.
bool is_vocabulary_echo(std::string_view text, std::span<std::string const> vocabulary);

}
