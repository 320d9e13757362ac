#include "src/history/database.h"
#include "libs/base/text.h"

#include <algorithm>
#include <array>

#include <fmt/format.h>
#include <sqlite3.h>

namespace sorvek {

Database::Database(std::filesystem::path const& path, std::chrono::milliseconds patience, Access access)
{
    constexpr auto flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX;
    if (sqlite3_open_v2(path.c_str(), &m_connection, flags, nullptr) == SQLITE_OK)
        sqlite3_busy_timeout(m_connection, static_cast<int>(patience.count()));
    else
        fail_by_sqlite();
    if (access == Access::Alone) // It counts only before the first look into the file.
        run("PRAGMA locking_mode = EXCLUSIVE");
}

Database::~Database() { sqlite3_close(m_connection); }

void Database::run(
    std::string_view sql, std::initializer_list<SqlValue> values, std::function<void(SqlRow&)> const& on_row)
{
    if (m_failure)
        return;
    sqlite3_stmt* statement = nullptr;
    auto status = sqlite3_prepare_v2(m_connection, sql.data(), static_cast<int>(sql.size()), &statement, nullptr);
    for (int number = 1; auto const& value : values) {
        if (status != SQLITE_OK)
            break;
        if (auto const* integer = std::get_if<std::int64_t>(&value))
            status = sqlite3_bind_int64(statement, number, *integer);
        else if (auto const* text = std::get_if<std::string_view>(&value))
            status = sqlite3_bind_text64(statement, number, text->data(), text->size(), SQLITE_STATIC, SQLITE_UTF8);
        ++number;
    }
    if (status == SQLITE_OK)
        status = SQLITE_ROW;
    while (status == SQLITE_ROW && !m_failure) {
        status = sqlite3_step(statement);
        if (status == SQLITE_ROW && on_row) {
            SqlRow row { *this, statement };
            on_row(row);
        }
    }
    if (status != SQLITE_ROW && status != SQLITE_DONE)
        fail_by_sqlite();
    sqlite3_finalize(statement);
}

std::int64_t Database::integer(std::string_view sql, std::initializer_list<SqlValue> values)
{
    std::optional<std::int64_t> result;
    run(sql, values, [&](SqlRow& row) { result = row.integer("value"); });
    if (!result)
        fail({ Error::Kind::NotFound, "Query returned no rows" });
    return result.value_or(0);
}

void Database::add_test(char const* name, Test test)
{
    if (m_failure)
        return;
    auto const run_test = [](sqlite3_context* context, int count, sqlite3_value** values) {
        std::array<std::string_view, 8> texts;
        auto const used = std::min(texts.size(), static_cast<std::size_t>(count));
        for (std::size_t i = 0; i < used; ++i)
            if (auto const* text = reinterpret_cast<char const*>(sqlite3_value_text(values[i])))
                texts[i] = { text, static_cast<std::size_t>(sqlite3_value_bytes(values[i])) };
        sqlite3_result_int(context, (*static_cast<Test*>(sqlite3_user_data(context)))({ texts.data(), used }));
    };
    if (sqlite3_create_function_v2(m_connection, name, -1, SQLITE_UTF8 | SQLITE_DETERMINISTIC,
            new Test { std::move(test) }, run_test, nullptr, nullptr,
            [](void* kept) { delete static_cast<Test*>(kept); })
        != SQLITE_OK)
        fail_by_sqlite();
}

std::int64_t Database::last_id() const { return m_failure ? 0 : sqlite3_last_insert_rowid(m_connection); }

Result<> Database::result() const { return m_failure ? Result<> { std::unexpected(*m_failure) } : Result<> {}; }

void Database::fail(Error error)
{
    if (!m_failure)
        m_failure = std::move(error);
}

void Database::fail_by_sqlite()
{
    using Kind = Error::Kind;
    auto const kind = [&] {
        switch (sqlite3_errcode(m_connection)) {
        case SQLITE_CORRUPT:
        case SQLITE_NOTADB:
            return Kind::Malformed;
        case SQLITE_BUSY:
            return Kind::TimedOut;
        case SQLITE_CANTOPEN:
        case SQLITE_FULL:
        case SQLITE_IOERR:
        case SQLITE_PERM:
        case SQLITE_READONLY:
            return Kind::Unavailable;
        default:
            return Kind::Other;
        }
    }();
    // Fit for the log: it may quote the statement, but the values aren't in there.
    fail({ kind, sqlite3_errmsg(m_connection) });
}

int SqlRow::find(std::string_view column, std::initializer_list<int> types)
{
    for (int i = 0; i < sqlite3_column_count(m_statement); ++i) {
        if (!equals_ignoring_ascii_case(sqlite3_column_name(m_statement, i), column))
            continue;
        if (std::ranges::find(types, sqlite3_column_type(m_statement, i)) != types.end())
            return i;
        m_database.fail(Error { fmt::format("The column {} holds a value of another type", column) });
        return -1;
    }
    m_database.fail(Error { fmt::format("There is no column {}", column) });
    return -1;
}

std::int64_t SqlRow::integer(std::string_view column)
{
    auto const i = find(column, { SQLITE_INTEGER });
    return i < 0 ? 0 : sqlite3_column_int64(m_statement, i);
}

std::string SqlRow::text(std::string_view column) { return text_at(find(column, { SQLITE_TEXT })).value_or(""); }

std::optional<std::string> SqlRow::optional_text(std::string_view column)
{
    return text_at(find(column, { SQLITE_TEXT, SQLITE_NULL }));
}

std::optional<std::string> SqlRow::text_at(int i)
{
    auto const* text = i < 0 ? nullptr : reinterpret_cast<char const*>(sqlite3_column_text(m_statement, i));
    if (!text)
        return {};
    return std::string { text, static_cast<std::size_t>(sqlite3_column_bytes(m_statement, i)) };
}

}
