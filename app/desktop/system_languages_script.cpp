#include "app/desktop/system_languages_script.h"

#include "src/catalog/catalog.h"
#include "src/settings/settings.h"

#include <algorithm>

#include <fmt/format.h>

namespace sorvek {

namespace {

    struct SystemLanguagesPayload {
        std::vector<std::string> languages;
        std::optional<ChineseScript> chinese_script;
    };

}

template<>
Type const& type_of<SystemLanguagesPayload>()
{
    static constexpr Field fields[] = {
        field<&SystemLanguagesPayload::languages>("languages", "Codes of the languages to propose.", Field::Required),
        field<&SystemLanguagesPayload::chinese_script>("chinese_script", "The script to propose for Chinese."),
    };
    static constexpr Type type = record<SystemLanguagesPayload>("SystemLanguagesPayload", "", fields);
    return type;
}

std::string system_languages_script(std::span<std::string const> system_languages)
{
    SystemLanguagesPayload payload;
    auto& codes = payload.languages;
    for (auto const& tag : system_languages) {
        auto code = normalize_language_code(tag);
        if (codes.size() < 3 && is_catalog_language(code) && std::ranges::find(codes, code) == codes.end())
            codes.push_back(std::move(code));
        if (!payload.chinese_script)
            payload.chinese_script = chinese_script_for_locale(tag);
    }
    if (std::ranges::find(codes, "en") == codes.end())
        codes.emplace_back("en");
    return fmt::format("window.__TARVO_SYSTEM_LANGUAGES__ = {};", json_text(payload));
}

}
