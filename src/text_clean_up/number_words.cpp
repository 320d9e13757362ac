#include "src/text_clean_up/number_words.h"

#include <algorithm>
#include <string>

#include <unicode/rbnf.h>

namespace sorvek {

namespace {

    bool is_number_word_in(icu::UnicodeString const& word, std::string const& language)
    {
        UErrorCode error = U_ZERO_ERROR;
        icu::RuleBasedNumberFormat const numbers { icu::URBNF_SPELLOUT, icu::Locale { language.c_str() }, error };
        if (U_FAILURE(error))
            return false;
        icu::Formattable number;
        icu::ParsePosition end { 0 };
        numbers.parse(word, number, end);
        return end.getIndex() == word.length();
    }

}

bool is_number_word(std::string_view word, std::string_view language)
{
    if (word == "oh" || word == "zwo") // as people say digits
        return true;
    icu::StringPiece const bytes { word.data(), static_cast<std::int32_t>(word.size()) };
    auto const text = icu::UnicodeString::fromUTF8(bytes);
    if (!language.empty())
        return is_number_word_in(text, std::string { language });
    static constexpr char const* most_spoken[] = { "en", "de", "es", "fr", "ru" };
    return std::ranges::any_of(most_spoken, [&](auto const* code) { return is_number_word_in(text, code); });
}

}
