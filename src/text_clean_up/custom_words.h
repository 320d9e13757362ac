#pragma once
#include <span>
#include <string>
#include <string_view>

namespace sorvek {

// Writes what looks or sounds like one of the user's words as the user does: "chat gpt" becomes "ChatGPT". Up to three
// words may stand for one. `threshold` is the share of letters that may differ; words that sound alike may differ in
// more, in an English text or one whose language is unknown (""). Only words in ASCII letters and digits take part.
// White space comes out as single spaces.
std::string correct_custom_words(
    std::string_view text, std::span<std::string const> custom_words, double threshold, std::string_view language);

}
