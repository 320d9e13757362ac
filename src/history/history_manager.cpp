#include "src/history/history_manager.h"
#include "libs/base/file.h"
#include "libs/platform/folders.h"
#include "src/history/history_schema.h"
#include "src/settings/settings.h"

#include <ctime>

namespace sorvek {

namespace {
    constexpr auto log_target = "tarvo_app_lib::managers::history";

    // "Recording March  5, 2025 -  3:07PM", in English whatever the locale says.
    std::string recording_title(std::int64_t timestamp)
    {
        static constexpr char const* months[] = { "January", "February", "March", "April", "May", "June", "July",
            "August", "September", "October", "November", "December" };
        std::time_t const time = timestamp;
        std::tm local {};
        if (!localtime_r(&time, &local))
            return fmt::format("Recording {}", timestamp);
        auto const hour = local.tm_hour % 12 == 0 ? 12 : local.tm_hour % 12;
        return fmt::format("Recording {} {:2}, {:04} - {:2}:{:02}{}", months[local.tm_mon], local.tm_mday,
            local.tm_year + 1900L, hour, local.tm_min, local.tm_hour < 12 ? "AM" : "PM");
    }

    void delete_recording(std::filesystem::path const& folder, std::string const& name)
    {
        using namespace std::string_view_literals;
        if (name.find_first_of("/\0"sv) != name.npos)
            return; // A database that somebody else wrote must not lead out of the folder.
        std::error_code error;
        auto const path = folder / name;
        if (symlink_status(path, error).type() == std::filesystem::file_type::regular && !remove(path, error))
            log_error(log_target, "Failed to delete recording {}: {}", name, error.message());
    }

    std::optional<std::string_view> name_of(std::optional<LanguageSource> source)
    {
        return source ? std::optional { enum_name(*source) } : std::nullopt;
    }

    std::optional<std::chrono::seconds> age_limit(RecordingRetentionPeriod period)
    {
        switch (period) {
        case RecordingRetentionPeriod::Never:
        case RecordingRetentionPeriod::PreserveLimit:
            return {};
        case RecordingRetentionPeriod::Days3:
            return std::chrono::days { 3 };
        case RecordingRetentionPeriod::Weeks2:
            return std::chrono::days { 14 };
        case RecordingRetentionPeriod::Months3:
            return std::chrono::days { 90 };
        }
        std::unreachable();
    }
}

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

HistoryManager::HistoryManager(Shell& shell, std::filesystem::path recordings_dir, std::filesystem::path db_path)
    : m_shell(shell)
    , m_recordings_dir(std::move(recordings_dir))
    , m_db_path(std::move(db_path))
{
}

Result<std::shared_ptr<HistoryManager>> HistoryManager::create(Shell& shell)
{
    auto const data = data_folder();
    if (!data)
        return std::unexpected(data.error());
    auto const recordings = *data / "recordings";
    std::error_code error;
    if (create_directories(recordings, error))
        log_debug(log_target, "Created recordings directory: {}", recordings.string());
    if (error)
        return fail(Error::Kind::Unavailable, fmt::format("creating {}: {}", recordings.string(), error.message()));

    auto const path = *data / "history.db";
    log_info(log_target, "Initializing database at {}", path.string());
    auto ready = prepare_history_database(path);
    if (!ready && ready.error().kind == Error::Kind::Malformed) {
        log_error(log_target, "history.db is damaged ({}); keeping it under another name and starting a new one",
            ready.error().message);
        rename(path, free_name_beside(path, "damaged"), error); // SQLite drops a journal that stays behind.
        ready = prepare_history_database(path);
    }
    if (!ready)
        return std::unexpected(ready.error().with_context("opening " + path.string()));
    return std::shared_ptr<HistoryManager> { new HistoryManager { shell, recordings, path } };
}

Result<HistoryEntry> HistoryManager::save_history_entry(HistoryEntry entry) const
{
    entry.title = recording_title(entry.timestamp);
    Database database { m_db_path };
    database.run("INSERT INTO transcription_history (file_name, timestamp, saved, title, transcription_text, "
                 "post_processed_text, post_process_prompt, post_process_requested, source_name, language, "
                 "language_source, app_name) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12)",
        { entry.file_name, entry.timestamp, entry.saved, entry.title, entry.transcription_text,
            entry.post_processed_text, entry.post_process_prompt, entry.post_process_requested, entry.source_name,
            entry.language, name_of(entry.language_source), entry.app_name });
    entry.id = database.last_id();
    if (auto const done = database.result(); !done)
        return std::unexpected(done.error());
    log_debug(log_target, "Saved history entry with id {}", entry.id);
    emit_typed_event(m_shell, HistoryUpdatePayload { history_update::Added { entry } });
    return entry;
}

Result<std::optional<HistoryEntry>> HistoryManager::get_entry_by_id(std::int64_t id) const
{
    std::optional<HistoryEntry> entry;
    Database database { m_db_path };
    database.run(fmt::format("SELECT {} FROM transcription_history WHERE id = ?1", history_columns), { id },
        [&](SqlRow& row) { entry = map_history_row(row); });
    if (auto const done = database.result(); !done)
        return std::unexpected(done.error());
    return entry;
}

Result<HistoryEntry> HistoryManager::update_entry_transcription(std::int64_t id, std::string const& transcription_text,
    std::optional<std::string> const& post_processed_text, std::optional<std::string> const& post_process_prompt,
    std::optional<TranscriptLanguage> const& language) const
{
    std::optional<HistoryEntry> entry;
    Database database { m_db_path };
    database.run(fmt::format("UPDATE transcription_history SET transcription_text = ?1, post_processed_text = ?2, "
                             "post_process_prompt = ?3, language = ?4, language_source = ?5 WHERE id = ?6 RETURNING {}",
                     history_columns),
        { transcription_text, post_processed_text, post_process_prompt, language ? language->code : std::nullopt,
            name_of(language ? std::optional { language->source } : std::nullopt), id },
        [&](SqlRow& row) { entry = map_history_row(row); });
    if (auto const done = database.result(); !done)
        return std::unexpected(done.error());
    if (!entry)
        return fail(Error::Kind::NotFound, fmt::format("History entry {} not found", id));
    log_debug(log_target, "Updated transcription for history entry {}", id);
    emit_typed_event(m_shell, HistoryUpdatePayload { history_update::Updated { *entry } });
    return std::move(*entry);
}

Result<> HistoryManager::cleanup_history(std::chrono::system_clock::time_point now) const
{
    constexpr std::string_view dictations = "saved = 0 AND source_name IS NULL";
    auto const time_before = [now](std::chrono::seconds age) {
        return std::chrono::floor<std::chrono::seconds>(now - age).time_since_epoch().count();
    };
    auto const settings = load_settings(m_shell);
    std::vector<std::string> released; // recordings that no entry names any longer
    auto const release = [&](SqlRow& row) {
        if (auto name = row.text("file_name"); !name.empty())
            released.push_back(std::move(name));
    };

    // The files go once no entry can name them again: an entry that is starred meanwhile keeps its recording.
    Database database { m_db_path };
    database.run("BEGIN IMMEDIATE");
    if (auto const age = age_limit(settings.text_retention_period))
        database.run(fmt::format("DELETE FROM transcription_history WHERE {} AND timestamp < ?1 RETURNING file_name",
                         dictations),
            { time_before(*age) }, release);

    std::string outdated;
    std::int64_t limit = 0;
    if (auto const age = age_limit(settings.recording_retention_period)) {
        outdated = fmt::format("{} AND file_name != '' AND timestamp < ?1", dictations);
        limit = time_before(*age);
    } else if (settings.recording_retention_period == RecordingRetentionPeriod::PreserveLimit) {
        outdated = fmt::format("{0} AND file_name != '' AND id NOT IN (SELECT id FROM transcription_history "
                               "WHERE {0} AND file_name != '' ORDER BY timestamp DESC, id DESC LIMIT ?1)",
            dictations);
        limit = static_cast<std::int64_t>(settings.history_limit);
    }
    if (!outdated.empty()) {
        database.run(fmt::format("SELECT file_name FROM transcription_history WHERE {}", outdated), { limit }, release);
        database.run(fmt::format("UPDATE transcription_history SET file_name = '' WHERE {}", outdated), { limit });
        database.run(fmt::format(
            "DELETE FROM transcription_history WHERE {} AND file_name = '' AND transcription_text = ''", dictations));
    }
    database.run("COMMIT");
    if (auto const done = database.result(); !done)
        return done;

    for (auto const& name : released)
        delete_recording(m_recordings_dir, name);
    if (!released.empty())
        log_debug(log_target, "Deleted {} old recordings", released.size());
    return {};
}

}
