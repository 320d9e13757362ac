#pragma once
#include "src/history/database.h"
#include "src/history/history_records.h"
#include "src/language_detection/transcript_language.h"

#include <chrono>

namespace sorvek {

// What was dictated: texts in history.db, recordings in the folder beside it.
//
//     HistoryEntry entry;
//     entry.file_name = "tarvo-1741183620.wav"; // in recordings_dir(); empty: no recording
//     entry.timestamp = 1741183620;
//     entry.transcription_text = text;
//     auto const saved = history->save_history_entry(entry);
//     …                                         // Deliver the text first: a big history takes a while to clean up.
//     history->cleanup_history();
//
// Any thread may call any member. All of them wait for the disk, and up to 5 s for others who write.
class HistoryManager {
public:
    // Opens the database of the data folder, or makes it, and brings one of any earlier version up to date. A damaged
    // one is kept under another name, and a new one begun.
    static Result<std::shared_ptr<HistoryManager>> create(Shell&);

    std::filesystem::path const& recordings_dir() const { return m_recordings_dir; }
    std::filesystem::path const& db_path() const { return m_db_path; }

    // Adds a new entry. Its id and title are made here, and come back with it.
    Result<HistoryEntry> save_history_entry(HistoryEntry) const;
    // Empty if there is none.
    Result<std::optional<HistoryEntry>> get_entry_by_id(std::int64_t id) const;
    // Replaces the text of an entry that was transcribed again.
    Result<HistoryEntry> update_entry_transcription(std::int64_t id, std::string const& transcription_text,
        std::optional<std::string> const& post_processed_text, std::optional<std::string> const& post_process_prompt,
        std::optional<TranscriptLanguage> const&) const;

    // Deletes what the user doesn't want to keep any longer. Pages aren't told. Entries that are starred or come from
    // files stay.
    Result<> cleanup_history(std::chrono::system_clock::time_point now = std::chrono::system_clock::now()) const;

private:
    HistoryManager(Shell&, std::filesystem::path recordings_dir, std::filesystem::path db_path);

    Shell& m_shell;
    std::filesystem::path const m_recordings_dir;
    std::filesystem::path const m_db_path;
};

// For every query that selects `history_columns`.
constexpr std::string_view history_columns
    = "id, file_name, timestamp, saved, title, transcription_text, post_processed_text, "
      "post_process_prompt, post_process_requested, source_name, language, language_source, app_name";
HistoryEntry map_history_row(SqlRow&);

}
