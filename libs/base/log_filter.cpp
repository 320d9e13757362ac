#include "libs/base/log_filter.h"

#include "libs/base/text.h"

#include <algorithm>
#include <cstdlib>
#include <regex>

#include <fmt/format.h>

namespace sorvek {

namespace {
    constexpr auto variable = "TARVO_LOG";

    std::optional<int> level_number(std::string_view name)
    {
        constexpr std::string_view names[] = { "off", "error", "warn", "info", "debug", "trace" };
        auto const found = std::ranges::find_if(names, [&](auto n) { return equals_ignoring_ascii_case(n, name); });
        if (found == std::end(names))
            return {};
        return static_cast<int>(found - names);
    }

    Result<> check_expression(std::string_view expression)
    {
        try {
            std::regex const compiled { expression.begin(), expression.end() };
            return {};
        } catch (std::regex_error const& error) {
            return fail(Error::Kind::Malformed, fmt::format("invalid regex filter - {}", error.what()));
        }
    }
}

void LogFilter::set(std::string_view target, int level)
{
    std::erase_if(m_directives, [&](Directive const& directive) { return directive.target == target; });
    m_directives.push_back({ std::string { target }, level });
}

Result<LogFilter> LogFilter::parse(std::string_view text)
{
    auto const invalid = [](std::string_view what, std::string_view why = "") {
        return fail(
            Error::Kind::Malformed, fmt::format("error parsing logger filter: invalid logging spec '{}'{}", what, why));
    };
    auto const slash = text.find('/');
    if (slash != text.npos && text.find('/', slash + 1) != text.npos)
        return invalid(text, " (too many '/'s)");

    LogFilter filter;
    for (auto rest = text.substr(0, slash); !rest.empty();) {
        auto const comma = std::min(rest.find(','), rest.size());
        auto const piece = trim(rest.substr(0, comma));
        rest.remove_prefix(std::min(comma + 1, rest.size()));
        if (piece.empty())
            continue;
        auto const equals = piece.find('=');
        if (equals == piece.npos) {
            if (auto const level = level_number(piece))
                filter.set("", *level);
            else
                filter.set(piece, static_cast<int>(LogLevel::Trace));
            continue;
        }
        auto const level_text = piece.substr(equals + 1);
        if (level_text.find('=') != level_text.npos)
            return invalid(piece);
        auto const level = level_text.empty() ? static_cast<int>(LogLevel::Trace) : level_number(level_text);
        if (!level)
            return invalid(level_text);
        filter.set(piece.substr(0, equals), *level);
    }
    if (slash != text.npos)
        if (auto const checked = check_expression(text.substr(slash + 1)); !checked)
            return fail(Error::Kind::Malformed, "error parsing logger filter: " + checked.error().message);

    if (filter.m_directives.empty())
        return LogFilter { LogLevel::Error };
    std::ranges::stable_sort(filter.m_directives, {}, [](Directive const& d) { return d.target.size(); });
    return filter;
}

bool LogFilter::passes(LogLevel level, std::string_view target) const
{
    for (auto directive = m_directives.rbegin(); directive != m_directives.rend(); ++directive)
        if (target.starts_with(directive->target))
            return static_cast<int>(level) <= directive->level;
    return false;
}

ConsoleLogFilter build_console_log_filter()
{
    auto const* const value = std::getenv(variable);
    if (!value || !is_valid_utf8(value) || trim(value).empty())
        return {};
    auto filter = LogFilter::parse(trim(value));
    if (filter)
        return { std::move(*filter), {} };
    return { LogFilter { LogLevel::Info },
        fmt::format("Ignoring invalid {} value '{}': {}. Falling back to info-level console logging", variable, value,
            filter.error().message) };
}

}
