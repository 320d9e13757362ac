#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace sorvek {

// A language code is a text such as "en", "pt-BR", "zh_TW" or "yue". What stands before the first "-" or "_" names the
// language; codes are compared by that alone, after one of the two reductions below.

// Which characters Chinese text is written in.
enum class ChineseScript {
    AsTranscribed, // whatever the model produced
    Simplified,
    TraditionalTw, // the forms of Taiwan
    TraditionalHk, // the forms of Hong Kong
};

// What names the language, as it stands: "pt-BR" is "pt", "iw" is "iw".
std::string_view primary_subtag(std::string_view code);
// "pt-BR" is "pt", "iw" is "he". Case stays: "NO" is "NO". The result may be a view of `code`.
std::string_view canonical_language_code(std::string_view code);
// The same in lower case: "PT-br" is "pt", "NO" is "nb".
std::string normalize_language_code(std::string_view code);

// A language's entry in ISO 639-3.
struct Language {
    std::string_view three_letters; // "deu"
    std::string_view two_letters;   // "de"; empty for most languages
    std::string_view name;          // in English, without remarks in brackets
};
// Takes a code of two or three lower-case letters.
std::optional<Language> find_language(std::string_view code);

// The language's English name for menus: "en-US" is "English". An unknown code is its own name.
std::string language_display_name(std::string_view code);

// The script that readers of a locale such as "zh-Hant-HK" expect. Empty for languages not written in Chinese.
std::optional<ChineseScript> chinese_script_for_locale(std::string_view locale);

}
