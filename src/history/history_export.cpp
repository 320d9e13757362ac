#include "src/history/history_export.h"
#include "libs/base/file.h"
#include "libs/base/text.h"

#include <ctime>

#include <fmt/format.h>

namespace sorvek {

namespace {
    // Builds the text, entry by entry.
    class HistoryText {
    public:
        explicit HistoryText(bool is_markdown)
            : m_heading(is_markdown ? "## " : "")
            , m_bold(is_markdown ? "**" : "")
        {
        }

        void add(HistoryEntry const& entry)
        {
            if (trim(entry.transcription_text).empty())
                return;
            std::time_t const time = entry.timestamp;
            std::time_t const epoch = 0;
            std::tm local {};
            if (!localtime_r(&time, &local))
                localtime_r(&epoch, &local);
            auto date = fmt::format("{:04}-{:02}-{:02}", local.tm_year + 1900L, local.tm_mon + 1, local.tm_mday);
            if (date != m_date) {
                text += fmt::format("{}{}{}\n\n", text.empty() ? "" : "\n", m_heading, date);
                m_date = std::move(date);
            }
            auto const& origin = entry.source_name ? entry.source_name : entry.app_name;
            text += fmt::format("{0}{1:02}:{2:02}{0}{3}{4}\n{5}\n\n", m_bold, local.tm_hour, local.tm_min,
                origin ? fmt::format(" ({})", *origin) : "", entry.saved ? " ★" : "",
                trim(entry.post_processed_text.value_or(entry.transcription_text)));
            ++count;
        }

        std::string text;
        std::uint64_t count = 0;

    private:
        char const* m_heading;
        char const* m_bold;
        std::string m_date;
    };
}

Result<std::uint64_t> export_history(
    HistoryManager const& history, HistoryFilter const& filter, std::filesystem::path const& destination)
{
    constexpr std::uint64_t step = 1000; // More at a time would only take more memory.
    tzset();
    HistoryText const empty { equals_ignoring_ascii_case(destination.extension().string(), ".md") };
    auto result = empty;
    auto const done = history.work_on([&](Database& database) {
        result = empty;
        std::optional<std::int64_t> last;
        for (auto is_over = false; !is_over;) {
            auto const entries = find_history_entries(database, filter, HistoryOrder::OldestFirst, last, step);
            for (auto const& entry : entries)
                result.add(entry);
            is_over = entries.size() < step;
            if (!is_over)
                last = entries.back().id;
        }
    });
    if (!done)
        return std::unexpected(done.error());
    if (auto const written = write_chosen_file(destination, result.text); !written)
        return std::unexpected(written.error());
    return result.count;
}

}
