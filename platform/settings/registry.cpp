// The registry: keys and values of one user, in an SQLite file that all his
// processes write.
//
// registry.txt in the program folder lists what must be there: "[HKEY_...\path]"
// and "name=text" lines, "@" for the default value, %Program% for the folder. A
// key that is missing is made when a process opens the registry.

#include "platform/file.h"
#include "platform/inner/handle.h"
#include "platform/inner/path.h"
#include "platform/inner/profile.h"
#include "platform/inner/wide.h"
#include "platform/separators.h"
#include "platform/settings.h"
#include "platform/text.h"

#include <cstring>
#include <fcntl.h>
#include <map>
#include <mutex>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {
namespace {

// Answers the Reg calls from two tables: one of keys, where each row holds its parent's number,
// and one of values. The calls that touch the database go through withKey, which turns the handle
// into a key number, locks the one connection, opens the database on first use and runs the call's
// own work. Paths are walked part by part, one lookup for each. A failed statement throws
// DatabaseError, which withKey turns back into an error number. A positive number is a row, a
// negative one a root, and 0 means no key.
constexpr uint32_t damaged = 1009, badKey = 1010, cannotOpen = 1011, cannotRead = 1012, cannotWrite = 1013,
                   keyDeleted = 1018;
constexpr uint32_t lockFailed = 167;
constexpr size_t longestName = 255;

// The order must match that of the HKEY constants: rootOf numbers a root by its place here, rootId
// by its distance from HKEY_CLASSES_ROOT. These numbers are also stored as parents in the file, so
// a changed order would cut existing keys off from their roots.
constexpr std::string_view rootNames[] = {
    "HKEY_CLASSES_ROOT",     "HKEY_CURRENT_USER",   "HKEY_LOCAL_MACHINE", "HKEY_USERS",
    "HKEY_PERFORMANCE_DATA", "HKEY_CURRENT_CONFIG", "HKEY_DYN_DATA",
};

// Roots have no row of their own: their numbers are -1 to -7.
int64_t rootId(HKEY root) { return -1 - int64_t(root - HKEY_CLASSES_ROOT); }

// A handle below HKEY_CLASSES_ROOT is refused too, since the comparison is unsigned and a negative
// distance becomes a huge one.
bool isRoot(HKEY key) { return key - HKEY_CLASSES_ROOT < std::size(rootNames); }

uint32_t errorOfDatabase(int code)
{
    // Extended SQLite codes keep the primary code in the low byte: SQLITE_BUSY_SNAPSHOT is 517,
    // and 517 & 0xFF gives 5, SQLITE_BUSY.
    switch (code & 0xFF) {
    case SQLITE_OK:
    case SQLITE_DONE:
    case SQLITE_ROW:
        return 0;
    case SQLITE_NOMEM:
        return ERROR_NOT_ENOUGH_MEMORY;
    case SQLITE_BUSY:
    case SQLITE_LOCKED:
        return lockFailed;
    case SQLITE_PERM:
    case SQLITE_READONLY:
    case SQLITE_AUTH:
        return ERROR_ACCESS_DENIED;
    case SQLITE_CORRUPT:
    case SQLITE_NOTADB:
        return damaged;
    case SQLITE_CANTOPEN:
        return cannotOpen;
    case SQLITE_FULL:
        return cannotWrite;
    }
    // Also the answer for a code not named above, such as a broken constraint.
    return cannotRead;
}

// The failure of a statement, on its way to the function that was called.
struct DatabaseError {
    uint32_t number;
};

class Database {
public:
    explicit Database(const std::string& path) { check(sqlite3_open(path.c_str(), &database_)); }
    ~Database()
    {
        // SQLite refuses to close a connection that still has statements, so they must go first.
        for (const auto& [sql, statement] : statements_)
            sqlite3_finalize(statement);
        sqlite3_close(database_);
    }
    Database(const Database&) = delete;
    Database& operator=(const Database&) = delete;

    void check(int code) const
    {
        if (const uint32_t error = errorOfDatabase(code))
            throw DatabaseError{error};
    }

    // Takes several statements separated by semicolons; rows they return are dropped.
    void run(const char* sql) { check(sqlite3_exec(database_, sql, nullptr, nullptr, nullptr)); }

    // Prepared once; sql is a literal.
    sqlite3_stmt* statement(const char* sql)
    {
        // The map compares addresses, not text, so a string built at run time would miss its entry
        // or meet a stale one. The reference lets prepare write the new statement straight into
        // the map.
        sqlite3_stmt*& known = statements_[sql];
        if (!known)
            check(sqlite3_prepare_v3(database_, sql, -1, SQLITE_PREPARE_PERSISTENT, &known, nullptr));
        return known;
    }

    int64_t lastRow() const { return sqlite3_last_insert_rowid(database_); }
    int changes() const { return sqlite3_changes(database_); }

private:
    sqlite3* database_ = nullptr;
    std::map<const char*, sqlite3_stmt*> statements_;
};

// One run of a prepared statement.
class Query {
public:
    // Takes the shared statement for this text and binds the arguments from place 1 on. Two living
    // queries with the same text would disturb each other, so each must end before the next one
    // with that text begins.
    template<class... A> Query(Database& database, const char* sql, const A&... arguments)
        : database_(database), statement_(database.statement(sql))
    {
        int place = 0;
        (bind(++place, arguments), ...);
    }
    ~Query()
    {
        // The statement lives on in the map. Without the reset it would stay in the middle of its
        // run and hold its read lock; clearing drops the copies of the bound data.
        sqlite3_reset(statement_);
        sqlite3_clear_bindings(statement_);
    }
    Query(const Query&) = delete;
    Query& operator=(const Query&) = delete;

    // Whether there is a row.
    bool next()
    {
        const int code = sqlite3_step(statement_);
        database_.check(code);
        return code == SQLITE_ROW;
    }

    int64_t number(int column) const { return sqlite3_column_int64(statement_, column); }
    // The view points into SQLite's memory and ends with the next step or with the query, so
    // callers copy from it while the query lives. An empty blob comes back as a null pointer,
    // hence the "".
    std::string_view bytes(int column) const
    {
        const auto* const data = static_cast<const char*>(sqlite3_column_blob(statement_, column));
        return {data ? data : "", size_t(sqlite3_column_bytes(statement_, column))};
    }

private:
    void bind(int place, int64_t value) { sqlite3_bind_int64(statement_, place, value); }
    // The argument's type picks the column type: std::string binds TEXT, string_view binds BLOB.
    // SQLite never finds the two equal, so a folded name passed as a view would match no row.
    void bind(int place, const std::string& text)
    {
        sqlite3_bind_text(statement_, place, text.data(), int(text.size()), SQLITE_TRANSIENT);
    }
    void bind(int place, std::string_view blob)
    {
        // A null pointer would bind NULL, which the value column refuses; an empty value has to be
        // a blob of length 0.
        sqlite3_bind_blob(statement_, place, blob.data() ? blob.data() : "", int(blob.size()), SQLITE_TRANSIENT);
    }

    Database& database_;
    sqlite3_stmt* statement_;
};

// Several changes that count together, or not at all.
class Transaction {
public:
    // IMMEDIATE takes the write lock at once, so what is read inside still holds when the change
    // is written, and no other process can write in between.
    explicit Transaction(Database& database) : database_(database) { database.run("BEGIN IMMEDIATE"); }
    ~Transaction()
    {
        // Reached without commit by an early return or an exception. A second exception must not
        // leave the destructor, so a failed rollback is dropped.
        if (!done_)
            try {
                database_.run("ROLLBACK");
            } catch (DatabaseError) {
            }
    }
    Transaction(const Transaction&) = delete;
    Transaction& operator=(const Transaction&) = delete;

    void commit()
    {
        database_.run("COMMIT");
        // Set only after COMMIT has succeeded; if it throws, the destructor still rolls back and
        // the connection is free for the next BEGIN.
        done_ = true;
    }

private:
    Database& database_;
    bool done_ = false;
};

// The form in which names are compared and kept unique; the name column keeps the spelling for
// enumeration.
std::string folded(std::string_view name) { return Utf8(CharLower(name)); }

// Parts between the separators; an empty path has none.
std::vector<std::string> partsOf(std::string_view path)
{
    std::vector<std::string> parts;
    if (path.starts_with('\\'))
        throw DatabaseError{badKey};
    while (!path.empty()) {
        const size_t end = std::min(FindSeparator(path, 0, "\\"), path.size());
        // Counts bytes of one part, not of the whole path: 255 pass, 256 are refused.
        if (end > longestName)
            throw DatabaseError{ERROR_INVALID_PARAMETER};
        // Doubled and trailing separators leave no part: "One\\\\Two\\" with two separators in the
        // middle gives "One" and "Two".
        if (end != 0)
            parts.emplace_back(path.substr(0, end));
        path.remove_prefix(std::min(end + 1, path.size()));
    }
    return parts;
}

// 0: there is none.
int64_t findChild(Database& database, int64_t parent, const std::string& name)
{
    Query query(database, "SELECT id FROM keys WHERE parent = ? AND folded = ?", parent, folded(name));
    return query.next() ? query.number(0) : 0;
}

// An empty path gives the key itself, so the result is negative for a root. Callers must test for
// 0, not for a positive number.
int64_t findKey(Database& database, int64_t key, std::string_view path)
{
    for (const std::string& part : partsOf(path))
        if ((key = findChild(database, key, part)) == 0)
            break;
    return key;
}

// What the system alone would fill, and doesn't here.
bool staysEmpty(int64_t key) { return key == rootId(HKEY_PERFORMANCE_DATA) || key == rootId(HKEY_DYN_DATA); }

// Inside a transaction.
int64_t makeKey(Database& database, int64_t key, std::string_view path, bool passing, bool* created)
{
    for (const std::string& part : partsOf(path)) {
        // Looked up again even after findKey has failed, because another process may have made
        // part of the path before the transaction began.
        if (const int64_t child = findChild(database, key, part)) {
            key = child;
            continue;
        }
        // Reached only for the root itself, as nothing can come to exist below it.
        if (staysEmpty(key))
            throw DatabaseError{ERROR_ACCESS_DENIED};
        // What lies below a passing key passes with it.
        Query(database,
              "INSERT INTO keys(parent, name, folded, passing) VALUES(?1, ?2, ?3,"
              " max(?4, coalesce((SELECT passing FROM keys WHERE id = ?1), 0)))",
              key, Utf8(part), folded(part), int64_t(passing))
            .next();
        // The number of the row just inserted becomes the parent of the next part.
        key = database.lastRow();
        *created = true;
    }
    return key;
}

void setValue(Database& database, int64_t key, std::string_view name, uint32_t type, std::string_view data)
{
    if (staysEmpty(key))
        throw DatabaseError{ERROR_ACCESS_DENIED};
    // An existing value keeps its row and thus its place in RegEnumValue, and also the spelling of
    // its name; only type and data change.
    Query(database,
          "INSERT INTO data(key, name, folded, type, value) VALUES(?, ?, ?, ?, ?)"
          " ON CONFLICT(key, folded) DO UPDATE SET type = excluded.type, value = excluded.value",
          key, Utf8(name), folded(name), int64_t(type), data)
        .next();
}

// -1 to -7 and the rest of the path; 0 for a name that is no root.
int64_t rootOf(std::string_view& path)
{
    const size_t end = std::min(path.find('\\'), path.size());
    for (size_t i = 0; i < std::size(rootNames); i++) {
        // Case doesn't count. For "hkey_current_user\Software" the match is at i = 1, so the
        // result is -2 and path is left as "Software". Without a match path stays as it was.
        if (AsciiCompare(path.substr(0, end), rootNames[i]) == 0) {
            path.remove_prefix(std::min(end + 1, path.size()));
            return -1 - int64_t(i);
        }
    }
    return 0;
}

void addMissingKeys(Database& database)
{
    const std::string folder = FolderPath(Folder::Program);
    const Profile list = Profile::load(folder + "/registry.txt");
    for (const std::string& section : list.sections()) {
        std::string_view path = section;
        const int64_t root = rootOf(path);
        // A key that exists is left alone with its values, so a value the user changed or deleted
        // isn't put back. A section for a bare root adds nothing, since a root is always found. A
        // section that comes after one for a key below it finds its key already made and is
        // skipped as well.
        if (root == 0 || findKey(database, root, path) != 0)
            continue;
        bool created;
        const int64_t key = makeKey(database, root, path, false, &created);
        for (const std::string& name : list.keys(section)) {
            std::string text(*list.find(section, name));
            constexpr std::string_view program = "%Program%";
            // Only the first %Program% in a text is replaced.
            if (const size_t at = text.find(program); at != text.npos)
                text.replace(at, program.size(), DrivePath(folder));
            // The terminating zero is stored with the text, so "abc" takes 4 bytes and a caller
            // reads back a complete C string.
            setValue(database, key, name == "@" ? "" : name, REG_SZ, std::string_view(text.c_str(), text.size() + 1));
        }
    }
}

// The first process after the login finds no mark in the run-time folder, and
// takes the keys away that were to end with the login before.
void removePassedKeys(Database& database)
{
    const std::string mark = FolderPath(Folder::RunTime) + "/registry";
    // O_EXCL lets exactly one process create the mark. Any other failure to create it is treated
    // like a mark that is there, and the keys stay.
    const int file = open(mark.c_str(), O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (file < 0)
        return;
    close(file);
    // Leaves no orphans: makeKey hands the passing flag down to every key below, and the trigger
    // "gone" removes the values.
    database.run("DELETE FROM keys WHERE passing");
}

std::unique_ptr<Database> openDatabase()
{
    const std::string folder = FolderPath(Folder::Roaming) + "/Vellumia";
    // The result isn't looked at, as the folder usually exists; if it can't be made, opening the
    // file fails next.
    mkdir(folder.c_str(), 0700);
    auto database = std::make_unique<Database>(folder + "/registry.db");
    // Milliseconds: a statement waits up to 20 seconds for another process's lock before it fails
    // with lockFailed. It comes first so that the steps below wait too.
    database->run("PRAGMA busy_timeout = 20000");
    try {
        // Must stand before the transaction, since SQLite doesn't switch to WAL inside one.
        database->run("PRAGMA synchronous = NORMAL; PRAGMA journal_mode = WAL");
    } catch (DatabaseError) {
        // Another process is changing it at this moment: the mode stays with the file.
    }
    // Tables, removal and new keys become visible to other processes together. Declared after
    // database, it is rolled back before the connection closes if a step throws.
    Transaction transaction(*database);
    // Numbers are never used again, so that the handle of a deleted key is refused.
    database->run(
        "CREATE TABLE IF NOT EXISTS keys(id INTEGER PRIMARY KEY AUTOINCREMENT, parent INTEGER NOT NULL,"
        " name TEXT NOT NULL, folded TEXT NOT NULL, passing INTEGER NOT NULL, UNIQUE(parent, folded));"
        "CREATE TABLE IF NOT EXISTS data(id INTEGER PRIMARY KEY AUTOINCREMENT,"
        " key INTEGER NOT NULL, name TEXT NOT NULL, folded TEXT NOT NULL, type INTEGER NOT NULL, value BLOB NOT NULL,"
        " UNIQUE(key, folded));"
        "CREATE TRIGGER IF NOT EXISTS gone AFTER DELETE ON keys BEGIN DELETE FROM data WHERE key = old.id; END;");
    removePassedKeys(*database);
    addMissingKeys(*database);
    transaction.commit();
    return database;
}

// Holds only the number, not the row, so the key can be deleted by anyone while a handle is open;
// withKey checks for that.
struct OpenKey {
    int64_t id;
};
Table<OpenKey, Kind::Key> openKeys;

uint32_t answerHandle(int64_t id, HKEY* result)
{
    *result = openKeys.add(std::make_shared<OpenKey>(OpenKey{id}));
    return *result ? 0 : ERROR_NOT_ENOUGH_MEMORY;
}

struct Registry {
    std::mutex lock;
    std::unique_ptr<Database> database;  // opened by the first call that needs it
};

Registry& theRegistry()
{
    static Registry registry;
    return registry;
}

// Runs the work of a function on an open key, one at a time.
template<class Work> uint32_t withKey(HKEY handle, Work&& work)
{
    int64_t id = 0;
    if (isRoot(handle))
        id = rootId(handle);
    else if (const auto key = openKeys.get(handle))
        id = key->id;
    else
        return ERROR_INVALID_HANDLE;
    Registry& registry = theRegistry();
    std::lock_guard hold(registry.lock);
    try {
        // If opening throws, database stays null and the next call tries again.
        if (!registry.database)
            registry.database = openDatabase();
        // Roots have no row to look for, hence id > 0.
        if (id > 0 && !Query(*registry.database, "SELECT 1 FROM keys WHERE id = ?", id).next())
            return keyDeleted;
        return work(*registry.database, id);
    } catch (DatabaseError error) {
        return error.number;
    }
}

// A null path or name counts as an empty one; an empty path means the key of the handle itself.
std::string_view textOf(const char* text) { return text ? text : ""; }

// A value's data into the caller's room, or its size.
uint32_t handOver(std::string_view value, void* data, uint32_t* size)
{
    if (!size)
        return data ? ERROR_INVALID_PARAMETER : 0;
    // Reads the caller's room and writes the true size in one step, so the size is known even on
    // failure. With a 10-byte value and room for 4, *size becomes 10, nothing is copied and the
    // answer is ERROR_MORE_DATA.
    const uint32_t room = std::exchange(*size, uint32_t(value.size()));
    if (!data)
        return 0;
    if (room < value.size())
        return ERROR_MORE_DATA;
    if (!value.empty())
        std::memcpy(data, value.data(), value.size());
    return 0;
}

}

uint32_t RegOpenKeyEx(HKEY handle, const char* path, HKEY* result)
{
    *result = 0;
    return withKey(handle, [&](Database& database, int64_t key) {
        const int64_t found = findKey(database, key, textOf(path));
        return found ? answerHandle(found, result) : ERROR_FILE_NOT_FOUND;
    });
}

uint32_t RegCreateKeyEx(HKEY handle, const char* path, uint32_t options, HKEY* result, uint32_t* disposition)
{
    *result = 0;
    return withKey(handle, [&](Database& database, int64_t key) {
        bool created = false;
        // Searched first without a transaction, so that opening an existing key needs no write
        // lock. The options then have no effect on it.
        int64_t found = findKey(database, key, textOf(path));
        if (found == 0) {
            Transaction transaction(database);
            found = makeKey(database, key, textOf(path), options & REG_OPTION_VOLATILE, &created);
            transaction.commit();
        }
        // created is still false if another process made the whole path just before the
        // transaction, and the key is then reported as opened.
        if (disposition)
            *disposition = created ? REG_CREATED_NEW_KEY : REG_OPENED_EXISTING_KEY;
        return answerHandle(found, result);
    });
}

// Closing a root succeeds and does nothing, as it has no entry in openKeys.
uint32_t RegCloseKey(HKEY key) { return isRoot(key) || openKeys.remove(key) ? 0 : ERROR_INVALID_HANDLE; }

uint32_t RegQueryValueEx(HKEY handle, const char* name, uint32_t* type, void* data, uint32_t* size)
{
    return withKey(handle, [&](Database& database, int64_t key) -> uint32_t {
        Query query(database, "SELECT type, value FROM data WHERE key = ? AND folded = ?", key, folded(textOf(name)));
        if (!query.next())
            return ERROR_FILE_NOT_FOUND;
        // Given before the data, so the type is known even when the room turns out too small.
        if (type)
            *type = uint32_t(query.number(0));
        return handOver(query.bytes(1), data, size);
    });
}

uint32_t RegSetValueEx(HKEY handle, const char* name, uint32_t type, const void* data, uint32_t size)
{
    // The size is bound as an int, hence the upper limit. Null data is accepted with size 0 and
    // stores an empty value.
    if (textOf(name).size() > 16383 || (!data && size != 0) || size > INT32_MAX)
        return ERROR_INVALID_PARAMETER;
    return withKey(handle, [&](Database& database, int64_t key) -> uint32_t {
        setValue(database, key, textOf(name), type, {static_cast<const char*>(data), size});
        return 0;
    });
}

uint32_t RegDeleteValue(HKEY handle, const char* name)
{
    return withKey(handle, [&](Database& database, int64_t key) -> uint32_t {
        Query(database, "DELETE FROM data WHERE key = ? AND folded = ?", key, folded(textOf(name))).next();
        // Counts the rows of the DELETE just run; 0 means that no value had this name.
        return database.changes() ? 0 : ERROR_FILE_NOT_FOUND;
    });
}

uint32_t RegDeleteKey(HKEY handle, const char* path)
{
    return withKey(handle, [&](Database& database, int64_t key) -> uint32_t {
        // Covers the search and the test for subkeys, so no other process can add a subkey before
        // the delete. The early returns below roll it back.
        Transaction transaction(database);
        const int64_t found = findKey(database, key, textOf(path));
        if (found == 0)
            return ERROR_FILE_NOT_FOUND;
        // A root can't be deleted, nor a key with subkeys, whose rows would be left without a
        // parent.
        if (found < 0 || Query(database, "SELECT 1 FROM keys WHERE parent = ?", found).next())
            return ERROR_ACCESS_DENIED;
        // The trigger "gone" deletes the key's values with it.
        Query(database, "DELETE FROM keys WHERE id = ?", found).next();
        transaction.commit();
        return 0;
    });
}

uint32_t RegEnumKey(HKEY handle, uint32_t index, char* name, uint32_t size)
{
    return withKey(handle, [&](Database& database, int64_t key) -> uint32_t {
        // Oldest first. The index counts the rows present now: after key 0 is deleted, the former
        // key 1 answers to index 0, so a loop that deletes must not move its index on.
        Query query(database, "SELECT name FROM keys WHERE parent = ? ORDER BY id LIMIT 1 OFFSET ?", key,
                    int64_t(index));
        if (!query.next())
            return ERROR_NO_MORE_ITEMS;
        const std::string text = FromUtf8(query.bytes(0));
        // The terminating zero needs room too: a name of 8 bytes takes a size of at least 9.
        if (text.size() >= size)
            return ERROR_MORE_DATA;
        CopyText(name, size, text);
        return 0;
    });
}

uint32_t RegEnumValue(HKEY handle, uint32_t index, char* name, uint32_t* nameSize, uint32_t* type, void* data,
                      uint32_t* size)
{
    return withKey(handle, [&](Database& database, int64_t key) -> uint32_t {
        Query query(database, "SELECT name, type, value FROM data WHERE key = ? ORDER BY id LIMIT 1 OFFSET ?", key,
                    int64_t(index));
        if (!query.next())
            return ERROR_NO_MORE_ITEMS;
        const std::string text = FromUtf8(query.bytes(0));
        // Here *nameSize keeps the caller's number, so it doesn't tell how much room is needed;
        // RegQueryInfoKey gives the longest name.
        if (text.size() >= *nameSize)
            return ERROR_MORE_DATA;
        *nameSize = uint32_t(CopyText(name, *nameSize, text));
        if (type)
            *type = uint32_t(query.number(1));
        // Name and type have been handed over by now, even if the data doesn't fit.
        return handOver(query.bytes(2), data, size);
    });
}

uint32_t RegQueryInfoKey(HKEY handle, uint32_t* subkeys, uint32_t* longestSubkey, uint32_t* values,
                         uint32_t* longestValue, uint32_t* largestData)
{
    return withKey(handle, [&](Database& database, int64_t key) -> uint32_t {
        const auto give = [](uint32_t* to, int64_t number) {
            if (to)
                *to = uint32_t(number);
        };
        struct Sizes {
            int64_t count = 0, longestName = 0, largest = 0;
        };
        const auto sizesOf = [&](const char* sql) {
            Sizes all;
            for (Query query(database, sql, key); query.next(); all.count++) {
                // Measured after FromUtf8, in the bytes the caller will receive, and without the
                // terminating zero, for which he must add one.
                all.longestName = std::max(all.longestName, int64_t(FromUtf8(query.bytes(0)).size()));
                all.largest = std::max(all.largest, query.number(1));
            }
            return all;
        };
        // The constant 0 fills the column that sizesOf reads as a data size, so one function
        // serves both tables.
        const Sizes keys = sizesOf("SELECT name, 0 FROM keys WHERE parent = ?");
        give(subkeys, keys.count);
        give(longestSubkey, keys.longestName);
        const Sizes data = sizesOf("SELECT name, length(value) FROM data WHERE key = ?");
        give(values, data.count);
        give(longestValue, data.longestName);
        give(largestData, data.largest);
        return 0;
    });
}

std::string RegDefault(const char* path)
{
    std::string_view rest = textOf(path);
    const int64_t root = rootOf(rest);
    std::string text;
    // The root passed here only gets the call past the handle check; its number is ignored and the
    // key is found from the path's own root.
    if (root != 0)
        withKey(HKEY_CLASSES_ROOT, [&](Database& database, int64_t) -> uint32_t {
            const int64_t key = findKey(database, root, rest);
            Query query(database, "SELECT value FROM data WHERE key = ? AND folded = ''", key);
            // Copies up to the first zero byte, which drops the terminator stored with the text.
            // An unknown root, a missing key or value and a database error all leave the result
            // empty.
            if (key != 0 && query.next())
                text = query.bytes(0).substr(0, query.bytes(0).find('\0'));
            return 0;
        });
    return text;
}

}
