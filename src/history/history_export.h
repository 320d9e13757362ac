#pragma once
#include "src/history/history_manager.h"
#include "src/history/history_search.h"

namespace sorvek {

// Writes the entries that the filter lets through into a text file, oldest first, a heading for each day. Its name
// decides whether it becomes Markdown. Gives the number of entries; those without a transcript are left out. A failure
// leaves the file as it was.
Result<std::uint64_t> export_history(
    HistoryManager const&, HistoryFilter const&, std::filesystem::path const& destination);

}
