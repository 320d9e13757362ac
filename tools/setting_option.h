#pragma once
#include "src/settings/settings.h"

namespace sorvek {

// Applies an option such as custom_words=["Alice"] or chinese_script=simplified: what is no JSON is a text.
inline Result<> apply_setting_option(AppSettings& settings, std::string_view option)
{
    auto const equals = option.find('=');
    auto const key = option.substr(0, equals);
    auto stored = settings.to_json_value();
    if (equals == option.npos || !stored.find(key))
        return fail(Error::Kind::Malformed, fmt::format("'{}' is no setting with a value", option));
    auto const value = option.substr(equals + 1);
    stored.set(key, parse_json<Json>(value).value_or(Json { value }));
    auto changed = read_json<AppSettings>(stored);
    if (!changed)
        return fail(Error::Kind::Malformed, fmt::format("{}: {}", key, changed.error().message));
    settings = std::move(*changed);
    return {};
}

}
