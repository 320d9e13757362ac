#include "src/history/history_rows.h"

#include <fmt/format.h>

namespace sorvek {

HistoryEntry map_history_row(SqlRow& row)
{
    HistoryEntry entry;
    entry.id = row.integer("id");
    entry.file_name = row.text("file_name");
    entry.timestamp = row.integer("timestamp");
    entry.saved = row.integer("saved") != 0;
    entry.title = row.text("title");
    entry.transcription_text = row.text("transcription_text");
    entry.post_processed_text = row.optional_text("post_processed_text");
    entry.post_process_prompt = row.optional_text("post_process_prompt");
    entry.post_process_requested = row.integer("post_process_requested") != 0;
    entry.source_name = row.optional_text("source_name");
    entry.language = row.optional_text("language");
    if (auto const source = row.optional_text("language_source"))
        entry.language_source = enum_value<LanguageSource>(*source); // None for a name from a later version.
    entry.app_name = row.optional_text("app_name");
    return entry;
}

void insert_history_row(Database& database, HistoryEntry const& entry, KnownId known_id)
{
    auto const source = entry.language_source ? std::optional { enum_name(*entry.language_source) } : std::nullopt;
    auto const id = known_id == KnownId::Keep ? std::optional { entry.id } : std::nullopt;
    database.run(fmt::format("INSERT {}INTO transcription_history ({}) "
                             "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12, ?13)",
                     known_id == KnownId::Keep ? "OR IGNORE " : "", history_columns),
        { id, entry.file_name, entry.timestamp, entry.saved, entry.title, entry.transcription_text,
            entry.post_processed_text, entry.post_process_prompt, entry.post_process_requested, entry.source_name,
            entry.language, source, entry.app_name });
}

}
