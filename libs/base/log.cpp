#include "libs/base/log.h"

#include <algorithm>
#include <atomic>

namespace sorvek {

namespace {
    using Sinks = std::vector<std::shared_ptr<LogSink>>;
    // Never destroyed: threads that were let go may still log while the process ends.
    std::atomic<std::shared_ptr<Sinks const>>& sinks()
    {
        static auto& instance = *new std::atomic<std::shared_ptr<Sinks const>>;
        return instance;
    }
}

std::string_view log_level_name(LogLevel level)
{
    switch (level) {
    case LogLevel::Error:
        return "ERROR";
    case LogLevel::Warn:
        return "WARN";
    case LogLevel::Info:
        return "INFO";
    case LogLevel::Debug:
        return "DEBUG";
    case LogLevel::Trace:
        return "TRACE";
    }
    return "?";
}

void set_log_sinks(Sinks replacement) { sinks() = std::make_shared<Sinks const>(std::move(replacement)); }

void flush_log()
{
    if (auto const current = sinks().load())
        for (auto const& sink : *current)
            sink->flush();
}

bool log_passes(LogLevel level, std::string_view target)
{
    auto const current = sinks().load();
    return current && std::ranges::any_of(*current, [&](auto const& sink) { return sink->passes(level, target); });
}

void log_text(LogLevel level, std::string_view target, std::string_view message)
{
    auto const current = sinks().load();
    if (!current)
        return;
    LogRecord const record { level, target, message, std::chrono::system_clock::now() };
    for (auto const& sink : *current)
        if (sink->passes(level, target))
            sink->write(record);
}

}
