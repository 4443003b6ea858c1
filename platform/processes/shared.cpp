// What the processes of one user agree on: numbers of names, window numbers, and
// which top-level windows there are.
//
// It lies in a database in the run-time folder, which goes at logout. The file is
// opened when a process first needs it. What belongs to a process that is gone
// is free again.

#include "platform/inner/shared.h"

#include "platform/inner/far.h"
#include "platform/inner/path.h"
#include "platform/inner/process.h"
#include "platform/inner/store.h"

#include <unistd.h>

#include <map>
#include <mutex>

namespace platform {
namespace {

// Gives out blocks of window numbers and numbers for names, and keeps the list of top-level
// windows, all as rows of one SQLite database. Where a write depends on what was read before, both
// run inside Database::change, so that two processes can't take the same number. Blocks and
// windows name their owner by process id and start; once isProcessAlive denies that pair,
// WindowNumbers may give the block anew and FarWindows deletes the window.
constexpr int64_t firstNumber = 0xC000, lastNumber = 0xFFFF;
// 1024 * 64 is 65536, so window numbers fit in 16 bits. The block from 0 is never given, since 0
// means none, which leaves 63.
constexpr int64_t windowsEach = 1024, windowBlocks = 64;

constexpr const char* tables = R"(
    CREATE TABLE IF NOT EXISTS numbers (space TEXT, name TEXT COLLATE NOCASE, number INTEGER, PRIMARY KEY (space, name));
    CREATE TABLE IF NOT EXISTS atoms (number INTEGER PRIMARY KEY, folded TEXT UNIQUE, name TEXT, uses INTEGER);
    CREATE TABLE IF NOT EXISTS blocks (first INTEGER PRIMARY KEY, process INTEGER, started INTEGER, turn INTEGER);
    CREATE TABLE IF NOT EXISTS windows (window INTEGER PRIMARY KEY, process INTEGER, started INTEGER, class TEXT, title TEXT);
)";

}

// Without a run-time folder the path is empty and Database works in memory: the numbers then hold
// for this process only.
Database& sharedStore()
{
    // Never closed: other threads may still use it while the process ends.
    static Database* const store = [] {
        const std::string folder = FolderPath(Folder::RunTime);
        return new Database(folder.empty() ? "" : folder + "/shared.db", tables);
    }();
    return *store;
}

// Each call takes another block and answers its first number, or 0 when live processes hold them
// all.
uint16_t WindowNumbers()
{
    Database& store = sharedStore();
    int64_t given = 0;
    const int64_t process = getpid();
    store.change([&] {
        // The block that was given longest ago, so that old numbers stay dead long.
        std::map<int64_t, Database::Row> taken;
        int64_t turn = 0;
        for (const Database::Row& row : store.run("SELECT first, process, started, turn FROM blocks")) {
            taken[numberIn(row[0])] = row;
            turn = std::max(turn, numberIn(row[3]));
        }
        int64_t oldest = INT64_MAX;
        for (int64_t first = windowsEach; first < windowsEach * windowBlocks; first += windowsEach) {
            const auto block = taken.find(first);
            // Turns start at 1, so 0 marks a block never given, and the first of these wins.
            // Otherwise the lowest turn among dead owners does: with 2048 at turn 7 and 5120 at
            // turn 4, 5120 is taken.
            const int64_t age = block == taken.end() ? 0 : numberIn(block->second[3]);
            if (age < oldest && (age == 0 || !isProcessAlive(numberIn(block->second[1]), numberIn(block->second[2])))) {
                oldest = age;
                given = first;
            }
        }
        if (given != 0)
            store.run("INSERT OR REPLACE INTO blocks VALUES (?, ?, ?, ?)",
                      {given, process, startOfProcess(process), turn + 1});
        return given != 0;
    });
    return uint16_t(given);
}

// Rounds down to the start of the block: 5000 / 1024 * 1024 is 4096. Answers 0 for this process's
// own windows, too.
int64_t processOfWindowNumber(HWND window)
{
    const auto rows = sharedStore().run("SELECT process, started FROM blocks WHERE first = ?",
                                        {int64_t{window} / windowsEach * windowsEach});
    const int64_t process = rows.empty() ? 0 : numberIn(rows[0][0]);
    return process != 0 && process != getpid() && isProcessAlive(process, numberIn(rows[0][1])) ? process : 0;
}

uint16_t SharedNumber(const char* space, std::string_view name)
{
    // A number never changes while the user is logged in.
    static std::mutex lock;
    // Keyed by the exact spelling. Another letter case misses here, but finds the same number in
    // the database, where names are NOCASE.
    static std::map<std::pair<std::string, std::string>, uint16_t> known;
    const std::pair key{std::string(space), std::string(name)};
    std::lock_guard hold(lock);
    if (const auto found = known.find(key); found != known.end())
        return found->second;

    Database& store = sharedStore();
    int64_t number = 0;
    const auto find = [&] {
        const auto rows = store.run("SELECT number FROM numbers WHERE space = ? AND name = ?", {key.first, key.second});
        number = rows.empty() ? 0 : numberIn(rows[0][0]);
        return number != 0;
    };
    if (!find()) {
        store.change([&] {
            if (find())
                return true;  // made by another process since
            const auto rows = store.run("SELECT max(number) FROM numbers WHERE space = ?", {key.first});
            // max answers a row even when the space has no names yet, so no row means that the
            // query failed. After 0xC004 comes 0xC005.
            number = rows.empty() ? 0 : std::max(numberIn(rows[0][0]) + 1, firstNumber);
            if (number == 0 || number > lastNumber) {
                number = 0;
                return false;
            }
            store.run("INSERT INTO numbers VALUES (?, ?, ?)", {key.first, key.second, number});
            return true;
        });
    }
    // A 0 isn't remembered, so the next call tries again.
    if (number != 0)
        known[key] = uint16_t(number);
    return uint16_t(number);
}

void Publish(HWND top, std::string_view className, std::string_view title)
{
    // Comes before the row is written, since from then on other processes can find the window.
    listenToOthers();
    const int64_t process = getpid();
    sharedStore().run("INSERT OR REPLACE INTO windows VALUES (?, ?, ?, ?, ?)",
                      {int64_t{top}, process, startOfProcess(process), std::string(className), std::string(title)});
}

void Withdraw(HWND top) { sharedStore().run("DELETE FROM windows WHERE window = ?", {int64_t{top}}); }

std::vector<FarWindow> FarWindows()
{
    std::vector<FarWindow> windows;
    Database& store = sharedStore();
    // run has fetched all rows before the loop starts, so deleting inside it doesn't disturb the
    // query. window is the table's rowid: the highest number comes first.
    for (const Database::Row& row : store.run("SELECT window, process, started, class, title FROM windows "
                                              "WHERE process <> ? ORDER BY rowid DESC",
                                              {int64_t{getpid()}})) {
        if (isProcessAlive(numberIn(row[1]), numberIn(row[2]))) {
            windows.push_back({HWND(numberIn(row[0])), uint32_t(numberIn(row[1])), textIn(row[3]), textIn(row[4])});
        } else {
            // The process is compared too: a new owner of the block may have published the same
            // number since the query.
            store.run("DELETE FROM windows WHERE window = ? AND process = ?", {row[0], row[1]});
            forgetListener(numberIn(row[1]));
        }
    }
    return windows;
}

}
