#pragma once
#include "src/history/database.h"
#include "src/history/history_records.h"

namespace sorvek {

// Which entries the user wants to see.
struct HistoryFilter {
    // Words that all occur somewhere in what was said, what was made of it, the application or the file's name, in
    // upper or lower case. No character is special. Without a word everything is found.
    std::string query;
    bool saved_only = false;
};

enum class HistoryOrder { NewestFirst, OldestFirst };

// Up to `limit` entries that follow the one with the id `cursor` in this order, or the first ones. Looks at every entry
// until it has found so many: 100,000 take some 60 ms.
std::vector<HistoryEntry> find_history_entries(Database&, HistoryFilter const&, HistoryOrder,
    std::optional<std::int64_t> cursor, std::optional<std::uint64_t> limit);

// A page of the list, newest first, and whether another one follows.
PaginatedHistory query_history_page(
    Database&, HistoryFilter const&, std::optional<std::int64_t> cursor, std::optional<std::uint64_t> limit);

}
