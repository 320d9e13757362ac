#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include <fmt/format.h>

namespace sorvek {

// A record passes a level when its number is at most the level's.
enum class LogLevel : std::uint8_t { Error = 1, Warn, Info, Debug, Trace };
std::string_view log_level_name(LogLevel); // "ERROR", "WARN", …

// The program's log. Targets are module paths that users filter by:
//
//     log_info("tarvo_app_lib::settings", "Loaded {} bindings", settings.bindings.size());
//
// Any thread may log at any time, but not the audio callback: a sink may write to a disk. Without sinks nothing is
// composed. Transcripts, texts to be read aloud, prompts, custom words and API keys never go in.
struct LogRecord {
    LogLevel level;
    std::string_view target;
    std::string_view message;
    std::chrono::system_clock::time_point time;
};

class LogSink {
public:
    virtual ~LogSink() = default;
    virtual bool passes(LogLevel, std::string_view target) const = 0; // Asked before a message is composed.
    virtual void write(LogRecord const&) = 0;                         // On the thread that logs, several at once.
    virtual void flush() { }
};

// Replaces all sinks. Before the first call records are dropped.
void set_log_sinks(std::vector<std::shared_ptr<LogSink>>);
void flush_log();

bool log_passes(LogLevel, std::string_view target);
void log_text(LogLevel, std::string_view target, std::string_view message);

template<typename... Arguments>
void log(LogLevel level, std::string_view target, fmt::format_string<Arguments...> format, Arguments&&... arguments)
{
    if (log_passes(level, target))
        log_text(level, target, fmt::format(format, std::forward<Arguments>(arguments)...));
}
template<typename... Arguments>
void log_error(std::string_view target, fmt::format_string<Arguments...> format, Arguments&&... arguments)
{
    log(LogLevel::Error, target, format, std::forward<Arguments>(arguments)...);
}
template<typename... Arguments>
void log_warn(std::string_view target, fmt::format_string<Arguments...> format, Arguments&&... arguments)
{
    log(LogLevel::Warn, target, format, std::forward<Arguments>(arguments)...);
}
template<typename... Arguments>
void log_info(std::string_view target, fmt::format_string<Arguments...> format, Arguments&&... arguments)
{
    log(LogLevel::Info, target, format, std::forward<Arguments>(arguments)...);
}
template<typename... Arguments>
void log_debug(std::string_view target, fmt::format_string<Arguments...> format, Arguments&&... arguments)
{
    log(LogLevel::Debug, target, format, std::forward<Arguments>(arguments)...);
}
template<typename... Arguments>
void log_trace(std::string_view target, fmt::format_string<Arguments...> format, Arguments&&... arguments)
{
    log(LogLevel::Trace, target, format, std::forward<Arguments>(arguments)...);
}

}
