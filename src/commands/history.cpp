#include "src/commands/history.h"

namespace sorvek {

namespace {
    Result<> change_period(Shell& shell, HistoryManager const& history, RecordingRetentionPeriod AppSettings::*setting,
        std::string const& name)
    {
        auto const period = enum_value<RecordingRetentionPeriod>(name);
        if (!period)
            return fail(Error::Kind::Malformed, "Invalid retention period: " + name);
        update_settings(shell, [&](AppSettings& settings) { settings.*setting = *period; });
        return history.cleanup_history();
    }
}

Result<> update_history_limit(Shell& shell, State<HistoryManager> history, std::uint64_t limit)
{
    update_settings(shell, [&](AppSettings& settings) { settings.history_limit = limit; });
    return history->cleanup_history();
}

Result<> update_recording_retention_period(Shell& shell, State<HistoryManager> history, std::string period)
{
    return change_period(shell, *history, &AppSettings::recording_retention_period, period);
}

Result<> update_text_retention_period(Shell& shell, State<HistoryManager> history, std::string period)
{
    return change_period(shell, *history, &AppSettings::text_retention_period, period);
}

}
