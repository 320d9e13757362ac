#pragma once
#include "libs/shell/commands.h"
#include "src/history/history_manager.h"
#include "src/settings/settings.h"

// Commands about the history.
namespace sorvek {

template<>
constexpr std::string_view state_key<HistoryManager> = "historyManager";

// Stores what the user wants to keep, and deletes the rest at once.
Result<> update_history_limit(Shell&, State<HistoryManager>, std::uint64_t limit);
Result<> update_recording_retention_period(Shell&, State<HistoryManager>, std::string period);
Result<> update_text_retention_period(Shell&, State<HistoryManager>, std::string period);

}
