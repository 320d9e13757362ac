/*
 * Lets ICU read a word as a written-out number and accepts it only if the parser got to its end.
 */
#include "src/text_clean_up/numbers_module.h"

#include <unicode/rbnf.h>

bool sorvek_is_number_word(std::string_view word, char const* language)
{
    auto const text
        = icu::UnicodeString::fromUTF8(icu::StringPiece { word.data(), static_cast<std::int32_t>(word.size()) });
    UErrorCode error = U_ZERO_ERROR;
    icu::RuleBasedNumberFormat const numbers { icu::URBNF_SPELLOUT, icu::Locale { language }, error };
    if (U_FAILURE(error))
        return false;
    icu::Formattable number;
    icu::ParsePosition end { 0 };
    numbers.parse(text, number, end);
    // The index stays at 0 if nothing could be read.
    return end.getIndex() == text.length();
}
