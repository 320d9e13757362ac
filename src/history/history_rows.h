#pragma once
#include "src/history/database.h"
#include "src/history/history_records.h"

namespace sorvek {

// For every query whose rows become entries.
constexpr std::string_view history_columns
    = "id, file_name, timestamp, saved, title, transcription_text, post_processed_text, "
      "post_process_prompt, post_process_requested, source_name, language, language_source, app_name";
HistoryEntry map_history_row(SqlRow&);

enum class KnownId {
    Replace, // The entry gets the next free one, which database.last_id() then tells.
    Keep,    // It comes from another history. Nothing happens if its id is taken.
};
void insert_history_row(Database&, HistoryEntry const&, KnownId = KnownId::Replace);

}
