/*
 * Tells number words by asking a function in a separate module, looked up when first needed; two
 * spoken digits are settled beforehand, and an unknown language means trying five in turn.
 */
#include "src/text_clean_up/number_words.h"

#include "libs/base/log.h"
#include "libs/platform/module.h"
#include "src/text_clean_up/numbers_module.h"

#include <algorithm>
#include <string>

namespace sorvek {

static bool is_number_word_in(std::string_view word, char const* language)
{
    // Set up once, even with several threads, so a failed lookup is logged once and from then on
    // words count as no numbers.
    static auto const function = [] {
        auto found = module_function("numbers", "sorvek_is_number_word");
        if (!found)
            log_warn(
                "tarvo_app_lib::managers::transcription", "Numbers aren't recognised: {}", found.error().full_text());
        return found;
    }();
    return function && reinterpret_cast<decltype(&sorvek_is_number_word)>(*function)(word, language);
}

bool is_number_word(std::string_view word, std::string_view language)
{
    if (word == "oh" || word == "zwo") // as people say digits
        return true;
    // The copy adds the zero byte that a string_view may lack.
    if (!language.empty())
        return is_number_word_in(word, std::string { language }.c_str());
    static constexpr char const* most_spoken[] = { "en", "de", "es", "fr", "ru" };
    return std::ranges::any_of(most_spoken, [&](auto const* code) { return is_number_word_in(word, code); });
}

}
