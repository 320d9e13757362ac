#include "libs/platform/languages.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>

namespace sorvek {

namespace {

    // "sr_RS.UTF-8@latin" is "sr-Latn-RS". Empty for the locales that stand for no language.
    std::string tag_of_locale(std::string_view locale)
    {
        std::string_view modifier;
        if (auto const at = locale.find('@'); at != locale.npos) {
            modifier = locale.substr(at + 1);
            locale = locale.substr(0, at);
        }
        locale = locale.substr(0, locale.find('.'));
        if (locale == "C" || locale == "POSIX")
            return {};

        std::string tag { locale };
        std::ranges::replace(tag, '_', '-');
        // Other modifiers, "euro" for one, say nothing about the language.
        char const* const script = modifier == "latin" ? "-Latn"
            : modifier == "cyrillic"                   ? "-Cyrl"
            : modifier == "devanagari"                 ? "-Deva"
                                                       : "";
        return tag.insert(std::min(tag.find('-'), tag.size()), script);
    }

    std::string_view variable(char const* name)
    {
        auto const* value = std::getenv(name);
        return value ? value : "";
    }

}

std::vector<std::string> preferred_languages()
{
    std::vector<std::string> tags;
    auto const add = [&](std::string_view locale) {
        auto tag = tag_of_locale(locale);
        if (!tag.empty() && std::ranges::find(tags, tag) == tags.end())
            tags.push_back(std::move(tag));
    };

    for (auto rest = variable("LANGUAGE"); !rest.empty();) {
        auto const end = std::min(rest.find(':'), rest.size());
        add(rest.substr(0, end));
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    for (auto const* name : { "LC_ALL", "LC_MESSAGES", "LANG" }) {
        if (auto const locale = variable(name); !locale.empty()) {
            add(locale);
            break;
        }
    }
    return tags;
}

}
