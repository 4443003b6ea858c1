// Databases that processes share.

#include "platform/inner/database.h"

#include <sqlite3.h>

namespace platform {
namespace {

// Runs SQL on one SQLite connection, single statements through run and groups that must succeed
// together through change. run returns no error to its caller: it sets failed_ and answers no
// rows, and change reads that flag to choose between COMMIT and ROLLBACK. change keeps lock_ while
// its statements call run, so the lock must be one that a thread can take again.
constexpr int patienceMilliseconds = 10'000;  // for another process's change

// The system survives a crash of any process with these; only after a power
// failure the newest changes may be missing. The first process to come reads the
// whole log, so that is kept short.
constexpr const char* settings = "PRAGMA journal_mode=WAL; PRAGMA synchronous=OFF; PRAGMA wal_autocheckpoint=16";

}

Database::Database(const std::string& path, const char* tables)
{
    const auto start = [&](const char* file) {
        if (sqlite3_open(file, &database_) != SQLITE_OK)
            return false;
        sqlite3_busy_timeout(database_, patienceMilliseconds);
        return sqlite3_exec(database_, settings, nullptr, nullptr, nullptr) == SQLITE_OK
            && sqlite3_exec(database_, tables, nullptr, nullptr, nullptr) == SQLITE_OK;
    };
    // When the shared file can't be used, this process goes on alone in memory. SQLite may leave a
    // connection even after a failed open, so that is closed first.
    if (path.empty() || !start(path.c_str())) {
        sqlite3_close(database_);
        start(":memory:");
    }
}

Database::~Database() { sqlite3_close(database_); }

std::vector<Database::Row> Database::run(const char* text, std::initializer_list<Value> values)
{
    std::lock_guard hold(lock_);
    std::vector<Row> rows;
    sqlite3_stmt* statement = nullptr;
    if (sqlite3_prepare_v2(database_, text, -1, &statement, nullptr) != SQLITE_OK) {
        failed_ = true;
        return rows;
    }
    int place = 0;
    // Places count from 1. A value that is neither number nor text stays unbound, which SQLite
    // takes as NULL.
    for (const Value& value : values) {
        place++;
        if (const int64_t* number = std::get_if<int64_t>(&value))
            sqlite3_bind_int64(statement, place, *number);
        else if (const std::string* bytes = std::get_if<std::string>(&value))
            sqlite3_bind_text(statement, place, bytes->data(), int(bytes->size()), SQLITE_TRANSIENT);
    }
    int answer;
    while ((answer = sqlite3_step(statement)) == SQLITE_ROW) {
        Row& row = rows.emplace_back();
        for (int column = 0; column < sqlite3_column_count(statement); column++) {
            if (sqlite3_column_type(statement, column) == SQLITE_INTEGER) {
                row.emplace_back(sqlite3_column_int64(statement, column));
            } else if (const void* bytes = sqlite3_column_blob(statement, column)) {
                row.emplace_back(
                    std::string(static_cast<const char*>(bytes), size_t(sqlite3_column_bytes(statement, column))));
            } else {
                // The blob pointer is null for empty text as well as for NULL; the type tells them
                // apart.
                row.emplace_back(sqlite3_column_type(statement, column) == SQLITE_NULL ? Value()
                                                                                       : Value(std::string()));
            }
        }
    }
    sqlite3_finalize(statement);
    if (answer != SQLITE_DONE) {
        failed_ = true;
        rows.clear();
    }
    return rows;
}

bool Database::change(const std::function<bool()>& statements)
{
    std::lock_guard hold(lock_);
    failed_ = false;
    // Takes the write lock at once, so nothing that the statements read can change before they
    // write. Inside another change it fails, as SQLite has no nested BEGIN.
    run("BEGIN IMMEDIATE");
    if (failed_)
        return false;
    // Rolls back on an early return and on an exception, still under lock_.
    struct Undo {
        Database& database;
        bool wanted = true;
        ~Undo()
        {
            if (wanted)
                database.run("ROLLBACK");
        }
    } undo{*this};
    if (!statements() || failed_)
        return false;
    run("COMMIT");
    undo.wanted = failed_;
    return !failed_;
}

}
