#pragma once
#include "libs/base/error.h"

#include <chrono>
#include <concepts>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>

struct sqlite3;
struct sqlite3_stmt;

namespace sorvek {

// A value for a statement: an integer, a text or NULL. Texts are not copied.
class SqlValue : public std::variant<std::monostate, std::int64_t, std::string_view> {
public:
    SqlValue() = default;
    SqlValue(std::integral auto value)
        : variant(static_cast<std::int64_t>(value))
    {
    }
    SqlValue(std::string_view value)
        : variant(value)
    {
    }
    SqlValue(std::string const& value)
        : variant(std::string_view { value })
    {
    }
    template<typename T>
    SqlValue(std::optional<T> const& value)
        : variant(value ? SqlValue { *value } : SqlValue {})
    {
    }
};

// One row of a result, valid inside the handler that gets it. Columns are found by name. SQLite would convert a value
// of another type silently: here that is a failure of the database.
class SqlRow {
public:
    std::int64_t integer(std::string_view column);
    std::string text(std::string_view column);
    std::optional<std::string> optional_text(std::string_view column);

private:
    friend class Database;
    SqlRow(class Database& database, sqlite3_stmt* statement)
        : m_database(database)
        , m_statement(statement)
    {
    }
    // The column's number, or -1 after a failure.
    int find(std::string_view column, std::initializer_list<int> types);
    std::optional<std::string> text_at(int column);

    Database& m_database;
    sqlite3_stmt* m_statement;
};

// A connection to an SQLite file, for one piece of work on one thread. The first failure ends the work: whatever
// follows does nothing and gives empty values, a transaction that was begun is undone, and result() says what happened.
//
//     Database database { path };
//     database.run("BEGIN IMMEDIATE");
//     database.run("UPDATE prompts SET title = ?1 WHERE id = ?2", { title, id });
//     database.run("COMMIT");
//     return database.result();
class Database {
public:
    enum class Access {
        Shared,
        Alone, // needs no files beside the database, for which a full disk has no room
    };
    // Makes the file if there is none. Waits for so long, each time, when others write to it.
    explicit Database(std::filesystem::path const&, std::chrono::milliseconds patience = std::chrono::seconds { 5 },
        Access = Access::Shared);
    ~Database();
    Database(Database const&) = delete;
    Database& operator=(Database const&) = delete;

    // Runs one statement.
    void run(std::string_view sql, std::initializer_list<SqlValue> values = {},
        std::function<void(SqlRow&)> const& on_row = {});
    // Runs a statement whose only row has an integer named "value".
    std::int64_t integer(std::string_view sql, std::initializer_list<SqlValue> values = {});
    std::int64_t last_id() const; // of the last row that was inserted
    // Gives the statements that follow a test of their own. It gets its arguments as texts, empty ones for NULL.
    using Test = std::function<bool(std::span<std::string_view const>)>;
    void add_test(char const* name, Test);

    // Malformed: the file is damaged or no database. TimedOut: others held it all the time. Unavailable: no room, no
    // rights, a fault of the disk.
    Result<> result() const;
    void fail(Error); // Ends the work for a reason of the caller's.

private:
    void fail_by_sqlite();

    sqlite3* m_connection = nullptr;
    std::optional<Error> m_failure;
};

}
