#pragma once
#include "libs/base/log_filter.h"
#include "libs/shell/events.h"

namespace sorvek {

// A line of the log, for pages. They count the levels from trace, 1, to error, 5.
struct LogLine {
    std::string message;
    int level = 0;
};
template<>
Type const& type_of<LogLine>();
inline constexpr Event<LogLine> log_line { "log://log" };

// Makes the folders of data and log, which nobody else can look into.
//
// From here on the log reaches the console, the file and the pages. Headless runs keep standard output for results, so
// their console is standard error. Fails if there can be no log file: the program must not start then. The shell has to
// live as long as anybody logs.
Result<> start_logging(Shell&, ConsoleLogFilter, bool headless);
// What the file and the pages get from now on, as the user has set it. A run with --debug gets all, and leaves the
// settings as they are.
void choose_log_detail(LogLevel, bool debug_mode, bool is_debug_run);
// What helps to understand a user's log: the first thing that a setup hook does.
void log_start_diagnostics();

}
