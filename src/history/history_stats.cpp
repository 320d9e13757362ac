#include "src/history/history_stats.h"
#include "libs/base/text.h"

#include <algorithm>
#include <ranges>

namespace sorvek {

std::time_t start_of_day(std::time_t now)
{
    constexpr std::time_t longer_than_any_day = 30 * 3600;
    tzset(); // The user may have travelled since.
    auto const day = [](std::time_t time) {
        std::tm local {};
        localtime_r(&time, &local);
        return std::pair { local.tm_year, local.tm_yday };
    };
    // Found by halves: where clocks change at midnight, 0:00 comes twice or not at all.
    auto const times = std::views::iota(now - longer_than_any_day, now);
    auto const start = std::ranges::partition_point(times, [&](std::time_t time) { return day(time) != day(now); });
    return start == times.end() ? now : *start;
}

Result<HistoryStats> count_dictations(HistoryManager const& history)
{
    auto const today = start_of_day(std::time(nullptr));
    HistoryStats stats;
    auto const done = history.work_on([&](Database& database) {
        stats = {};
        database.run("SELECT timestamp, transcription_text FROM transcription_history "
                     "WHERE source_name IS NULL AND transcription_text != ''",
            {}, [&](SqlRow& row) {
                auto const words = count_words(row.text("transcription_text"));
                ++stats.dictations;
                stats.words += words;
                if (row.integer("timestamp") >= today)
                    stats.words_today += words;
            });
    });
    if (!done)
        return std::unexpected(done.error());
    return stats;
}

}
