#pragma once
#include "libs/base/error.h"
#include "libs/base/log.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace sorvek {

// Which records a log shows, as users write it in TARVO_LOG: "warn,tarvo_app_lib::settings=debug".
// A directive's target is the beginning of a record's target, and the longest one that fits decides.
class LogFilter {
public:
    // Every target, up to this level.
    explicit LogFilter(LogLevel level)
        : m_directives { { "", static_cast<int>(level) } }
    {
    }
    // A regular expression after a "/" must be valid, and filters nothing.
    static Result<LogFilter> parse(std::string_view text);

    bool passes(LogLevel, std::string_view target) const;

private:
    struct Directive {
        std::string target; // Empty: every target.
        int level;          // 0 lets nothing pass.
    };
    LogFilter() = default;
    void set(std::string_view target, int level);
    std::vector<Directive> m_directives; // by the length of the target
};

// What the console shows: TARVO_LOG, or info and above. A value that can't be read gives a warning for the log.
struct ConsoleLogFilter {
    LogFilter filter { LogLevel::Info };
    std::optional<std::string> warning;
};
ConsoleLogFilter build_console_log_filter();

}
