#include "src/history/history_schema.h"
#include "libs/base/log.h"
#include "src/history/database.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <limits>
#include <span>

namespace sorvek {

namespace {
    constexpr auto log_target = "tarvo_app_lib::managers::history";

    // Each leads from the version before it to the next one, which SQLite keeps as user_version.
    constexpr std::string_view migrations[] = {
        "CREATE TABLE IF NOT EXISTS transcription_history ("
        "id INTEGER PRIMARY KEY AUTOINCREMENT, "
        "file_name TEXT NOT NULL, "
        "timestamp INTEGER NOT NULL, "
        "saved BOOLEAN NOT NULL DEFAULT 0, "
        "title TEXT NOT NULL, "
        "transcription_text TEXT NOT NULL);",
        "ALTER TABLE transcription_history ADD COLUMN post_processed_text TEXT;",
        "ALTER TABLE transcription_history ADD COLUMN post_process_prompt TEXT;",
        "ALTER TABLE transcription_history ADD COLUMN post_process_requested BOOLEAN NOT NULL DEFAULT 0;",
    };
    constexpr auto latest_version = static_cast<std::int64_t>(std::size(migrations));

    // These came without a version of their own.
    constexpr std::string_view later_columns[] = { "source_name", "language", "language_source", "app_name" };

    std::int64_t read_version(Database& database)
    {
        return database.integer("SELECT user_version AS value FROM pragma_user_version");
    }
    void write_version(Database& database, std::int64_t version)
    {
        database.run(fmt::format("PRAGMA user_version = {}", version));
    }

    // The first releases noted their migrations in a table.
    void adopt_earlier_tracking(Database& database)
    {
        auto const has_table = database.integer(
            "SELECT COUNT(*) AS value FROM sqlite_master WHERE type = 'table' AND name = 'applied_migrations'");
        if (!has_table || read_version(database) >= 1)
            return;
        auto const version
            = database.integer("SELECT COALESCE(MAX(version), 0) AS value FROM applied_migrations WHERE success = 1");
        if (version > std::numeric_limits<std::int32_t>::max())
            return database.fail(Error { "The database's earlier migrations have no valid version" });
        if (version <= 0)
            return;
        log_info(log_target, "Migrations were tracked up to version {}; the schema version takes over", version);
        write_version(database, version);
        log_info(log_target, "Migration tracking converted: user_version set to {}", version);
    }

    void add_later_columns(Database& database)
    {
        for (auto const column : later_columns) {
            auto const is_there = database.integer(
                "SELECT COUNT(*) AS value FROM pragma_table_info('transcription_history') WHERE name = ?1", { column });
            if (is_there || !database.result())
                continue;
            database.run(fmt::format("ALTER TABLE transcription_history ADD COLUMN {} TEXT", column));
            log_info(log_target, "Added the {} column to transcription history", column);
        }
    }
}

Result<> prepare_history_database(std::filesystem::path const& path)
{
    Database database { path };
    database.run("BEGIN IMMEDIATE"); // Another process may be doing the same.
    adopt_earlier_tracking(database);
    auto const before = read_version(database);
    log_debug(log_target, "Database version before migration: {}", before);
    if (before > latest_version)
        log_warn(log_target, "history.db is from a newer version of Tarvo; opening it without migrating");
    if (before < latest_version) {
        for (auto const migration :
            std::span { migrations }.subspan(static_cast<std::size_t>(std::max<std::int64_t>(before, 0))))
            database.run(migration);
        write_version(database, latest_version);
    }
    add_later_columns(database);
    database.run("COMMIT");
    if (database.result() && before < latest_version)
        log_info(log_target, "Database migrated from version {} to {}", before, latest_version);
    else if (database.result())
        log_debug(log_target, "Database already at latest version {}", before);
    return database.result();
}

}
