#include "src/history/history_search.h"
#include "libs/base/text.h"
#include "src/history/history_rows.h"

#include <algorithm>
#include <limits>

#include <fmt/format.h>

namespace sorvek {

std::vector<HistoryEntry> find_history_entries(Database& database, HistoryFilter const& filter, HistoryOrder order,
    std::optional<std::int64_t> cursor, std::optional<std::uint64_t> limit)
{
    std::vector<std::string> words;
    for (auto const word : split_at_white_space(filter.query))
        words.push_back(to_lower(word));
    // Only entries that match leave the database: to read all of them takes four times as long.
    if (!words.empty())
        database.add_test("has_words",
            [words = std::move(words), lower = std::array<std::string, 4> {}](
                std::span<std::string_view const> texts) mutable {
                std::ranges::transform(texts, lower.begin(), to_lower);
                return std::ranges::all_of(words, [&](std::string const& word) {
                    return std::ranges::any_of(
                        lower, [&](std::string const& text) { return text.find(word) != text.npos; });
                });
            });

    constexpr auto most = std::numeric_limits<std::int64_t>::max();
    auto const is_down = order == HistoryOrder::NewestFirst;
    std::vector<HistoryEntry> entries;
    database.run(
        fmt::format("SELECT {} FROM transcription_history WHERE id {} ?1 AND (saved = 1 OR ?2 = 0){} ORDER BY id {} "
                    "LIMIT ?3",
            history_columns, is_down ? '<' : '>',
            split_at_white_space(filter.query).empty()
                ? ""
                : " AND has_words(transcription_text, post_processed_text, app_name, source_name)",
            is_down ? "DESC" : "ASC"),
        { cursor.value_or(is_down ? most : std::numeric_limits<std::int64_t>::min()), filter.saved_only,
            std::min<std::uint64_t>(limit.value_or(most), most) },
        [&](SqlRow& row) { entries.push_back(map_history_row(row)); });
    return entries;
}

PaginatedHistory query_history_page(Database& database, HistoryFilter const& filter, std::optional<std::int64_t> cursor,
    std::optional<std::uint64_t> limit)
{
    auto const one_more = limit ? std::optional { *limit + 1 } : std::nullopt;
    PaginatedHistory page { find_history_entries(database, filter, HistoryOrder::NewestFirst, cursor, one_more) };
    page.has_more = limit && page.entries.size() > *limit;
    if (page.has_more)
        page.entries.pop_back();
    return page;
}

}
