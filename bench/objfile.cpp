// 100,000 records of 100 bytes in a book and in SQLite, on the same disk. Reading
// takes at most a fifth of SQLite's time, making, changing and saving at most as
// long.

#include "base/objfile/objfile.h"
#include "base/objfile/format.h"
#include "bench/must.h"
#include "net/service.h"
#include "platform/process.h"
#include "util/config.h"

#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <numeric>
#include <random>
#include <string>
#include <vector>

namespace {

constexpr int recordCount = 100'000;
constexpr uint32_t recordBytes = 100;

// Set by main before PlatformRun starts. It is a plain Unix path: SQLite's file uses it as it is,
// paths for the book get "C:" in front.
std::string home;

void require(bool condition, const char* what)
{
    if (condition)
        return;
    std::fprintf(stderr, "failed: %s\n", what);
    std::exit(1);
}

// One shuffle of 0 to 99,999 with a fixed seed, shared by book and database, so both visit the
// records in the same order. It is a permutation: a full pass meets each record once, and its
// first n entries are n different records.
const std::vector<int>& randomOrder()
{
    static const std::vector<int> order = [] {
        std::vector<int> numbers(recordCount);
        std::iota(numbers.begin(), numbers.end(), 0);
        std::shuffle(numbers.begin(), numbers.end(), std::mt19937(1));
        return numbers;
    }();
    return order;
}

struct Book {
    std::string path = "C:" + home + "\\bench.vlk";
    ObjFile file = 0;
    std::vector<OH> records;
    STATUS status = 0;

    // A temporary file is copied to the path, closed and opened again from there, so that the
    // measured book is an ordinary file on disk, as the database is.
    Book()
    {
        file = must(ObjFileNewTemp(currentBookType));
        ObjFileCOPY(&status, file, path.c_str(), 1, 0, currentBookType, 0);
        ObjFileClose(&status, file, 1);
        file = ObjFileOpen(&status, currentBookType, path.c_str(), nullptr);
        require(file != 0, "open");
    }
    ~Book() { ObjFileClose(&status, file, 1); }

    // Packs the records into segments. The current segment stays locked while records are added,
    // and is unlocked when it takes no more or when the loop ends. Meant to be called once for a
    // Book: records grows by appending, and the other methods take records[i] to be record i.
    void make()
    {
        char bytes[recordBytes] = {};
        OP segment = nullptr;
        for (int i = 0; i < recordCount; i++) {
            std::memcpy(bytes, &i, sizeof i);
            // An offset of 0 means that there is no place for the record: either no segment exists
            // yet, in the first round, or the current one is full. Both lead to a new segment
            // below.
            uint16_t offset = segment ? ObjNewNear(&status, segment, 5, recordBytes) : 0;
            if (!offset) {
                if (segment)
                    ObjUnlock(&status, segment);
                // The new segment comes with its first record, so that record needs no ObjNewNear.
                const OH first = ObjNewSeg(&status, file, 5, recordBytes);
                segment = ObjLock(&status, file, first);
                // The low 16 bits of the handle are the record's offset in its segment: a handle
                // of 0x00030010 would give 0x0010.
                offset = uint16_t(first);
            }
            std::memcpy(ObjNearToOP(segment, offset), bytes, recordBytes);
            // Keeps the full handle, since an offset alone doesn't tell the segment once that is
            // unlocked.
            records.push_back(ObjOOtoOH(&status, segment, offset));
        }
        ObjUnlock(&status, segment);
    }
    void save() { must(ObjFileSave(file, 0, 0)); }
    void readAll()
    {
        char bytes[recordBytes];
        // The random order keeps the records of a segment from being read one after another, which
        // would favour whoever stores neighbours together.
        for (const int i : randomOrder()) {
            const OP op = ObjLock(&status, file, records[i]);
            std::memcpy(bytes, op, recordBytes);
            benchmark::DoNotOptimize(bytes);
            ObjUnlock(&status, op);
        }
    }
    // Overwrites bytes 4 to 7 in place and leaves the record's number in bytes 0 to 3. The write
    // and ObjTouch come before the unlock, as the pointer counts only while the lock is held.
    void change(int record, int value)
    {
        const OP op = ObjLock(&status, file, records[record]);
        std::memcpy(static_cast<char*>(op) + 4, &value, sizeof value);
        ObjTouch(op, 0);
        ObjUnlock(&status, op);
    }
};

struct Database {
    sqlite3* database = nullptr;
    sqlite3_stmt *insert = nullptr, *select = nullptr, *update = nullptr;

    Database()
    {
        const std::string path = home + "/bench.sqlite";
        // A new Database is made in each round of makeAndSaveDatabase. With the old file still
        // there, "create table" would fail and end the program.
        std::filesystem::remove(path);
        require(sqlite3_open(path.c_str(), &database) == SQLITE_OK, "database");
        run("pragma cache_size = -65536");  // 64 MB: all of it, as a book may keep all
        run("create table records(id integer primary key, data blob)");
        // The statements can be prepared only now, as SQLite checks them against a table that must
        // exist. Preparing them once keeps the parsing of SQL out of the measured loops.
        sqlite3_prepare_v2(database, "insert into records values(?, ?)", -1, &insert, nullptr);
        sqlite3_prepare_v2(database, "select data from records where id = ?", -1, &select, nullptr);
        sqlite3_prepare_v2(database, "update records set data = ? where id = ?", -1, &update, nullptr);
    }
    ~Database()
    {
        // Finalized before closing, because sqlite3_close refuses to close a connection that still
        // has statements. Finalizing a null statement does nothing.
        for (sqlite3_stmt* statement : {insert, select, update})
            sqlite3_finalize(statement);
        sqlite3_close(database);
    }
    void run(const char* statement)
    {
        require(sqlite3_exec(database, statement, nullptr, nullptr, nullptr) == SQLITE_OK, statement);
    }
    // The caller puts "begin" and "commit" around this. Without them SQLite would commit each of
    // the 100,000 inserts by itself, which is far slower.
    void make()
    {
        char bytes[recordBytes] = {};
        for (int i = 0; i < recordCount; i++) {
            std::memcpy(bytes, &i, sizeof i);
            sqlite3_bind_int(insert, 1, i);
            // SQLITE_STATIC makes SQLite use the buffer without copying it. That works because
            // bytes stays unchanged until the step is done, and is bound again in the next round.
            sqlite3_bind_blob(insert, 2, bytes, recordBytes, SQLITE_STATIC);
            sqlite3_step(insert);
            // A statement that has been stepped must be reset before it takes new values.
            sqlite3_reset(insert);
        }
    }
    void readAll()
    {
        char bytes[recordBytes];
        // One transaction around the whole pass saves SQLite from taking and giving up its file
        // lock for each select.
        run("begin");
        for (const int i : randomOrder()) {
            sqlite3_bind_int(select, 1, i);
            sqlite3_step(select);
            // The blob belongs to SQLite and is gone after the reset, so it is copied out first.
            // The book's side copies the same 100 bytes.
            std::memcpy(bytes, sqlite3_column_blob(select, 0), recordBytes);
            benchmark::DoNotOptimize(bytes);
            sqlite3_reset(select);
        }
        run("commit");
    }
    void change(int record, int value)
    {
        // The update replaces the whole blob, so the record is built anew: number in bytes 0 to 3,
        // value in 4 to 7, zeros after that. Record 7 with value 2 gets the same bytes as
        // Book::change would leave.
        char bytes[recordBytes] = {};
        std::memcpy(bytes, &record, sizeof record);
        std::memcpy(bytes + 4, &value, sizeof value);
        sqlite3_bind_blob(update, 1, bytes, recordBytes, SQLITE_STATIC);
        sqlite3_bind_int(update, 2, record);
        sqlite3_step(update);
        sqlite3_reset(update);
    }
};

void makeAndSaveBook(benchmark::State& state)
{
    for (auto _ : state) {
        // Creating and removing the files isn't part of the comparison, so both happen with the
        // clock stopped. Each round starts from an empty book.
        state.PauseTiming();
        auto book = std::make_unique<Book>();
        state.ResumeTiming();
        book->make();
        book->save();
        state.PauseTiming();
        book.reset();
        state.ResumeTiming();
    }
}

void makeAndSaveDatabase(benchmark::State& state)
{
    for (auto _ : state) {
        state.PauseTiming();
        auto database = std::make_unique<Database>();
        state.ResumeTiming();
        // The commit is what the book's save is measured against: it writes the inserted rows to
        // the file.
        database->run("begin");
        database->make();
        database->run("commit");
        state.PauseTiming();
        database.reset();
        state.ResumeTiming();
    }
}

void readBook(benchmark::State& state)
{
    Book book;
    book.make();
    book.save();
    for (auto _ : state)
        book.readAll();
    state.SetItemsProcessed(state.iterations() * recordCount);
}

void readDatabase(benchmark::State& state)
{
    Database database;
    database.run("begin");
    database.make();
    database.run("commit");
    for (auto _ : state)
        database.readAll();
    state.SetItemsProcessed(state.iterations() * recordCount);
}

// From the file: nothing of it is in the book's memory, or in the database's.
void readFreshBook(benchmark::State& state)
{
    Book book;
    book.make();
    book.save();
    for (auto _ : state) {
        // Closing and opening are part of the measured time. The handles in records come from
        // before the close, so this relies on a saved record keeping its handle in the reopened
        // file.
        ObjFileClose(&book.status, book.file, 1);
        book.file = ObjFileOpen(&book.status, currentBookType, book.path.c_str(), nullptr);
        book.readAll();
    }
}

void readFreshDatabase(benchmark::State& state)
{
    Database database;
    database.run("begin");
    database.make();
    database.run("commit");
    for (auto _ : state) {
        // Gives back the page cache, while the connection and its prepared statements stay in use.
        // The read that follows has to fetch its pages through the file again.
        sqlite3_db_release_memory(database.database);
        database.readAll();
    }
}

// Argument: how many records change before each save.
void changeAndSaveBook(benchmark::State& state)
{
    Book book;
    book.make();
    book.save();
    int value = 0;
    for (auto _ : state) {
        // A new value in each round makes the bytes really differ from those saved before.
        value++;
        // With argument 1 this is the same single record in each round. With 100,000 it is each
        // record once, in random order.
        for (int i = 0; i < state.range(0); i++)
            book.change(randomOrder()[i], value);
        book.save();
    }
}

void changeAndSaveDatabase(benchmark::State& state)
{
    Database database;
    database.run("begin");
    database.make();
    database.run("commit");
    int value = 0;
    for (auto _ : state) {
        value++;
        // A round's changes share one transaction, so there is one commit for them, as there is
        // one save for the book.
        database.run("begin");
        for (int i = 0; i < state.range(0); i++)
            database.change(randomOrder()[i], value);
        database.run("commit");
    }
}

void lockAndUnlock(benchmark::State& state)
{
    Book book;
    // A single record, locked and unlocked again and again without being read, so the loop shows
    // the bare cost of the pair.
    const OH record = ObjNewSeg(&book.status, book.file, 5, recordBytes);
    for (auto _ : state)
        ObjUnlock(&book.status, ObjLock(&book.status, book.file, record));
}

BENCHMARK(lockAndUnlock);
BENCHMARK(readBook)->Unit(benchmark::kMillisecond);
BENCHMARK(readDatabase)->Unit(benchmark::kMillisecond);
// From here on real time counts, as waiting for the disk would not show in the processor's time.
BENCHMARK(readFreshBook)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(readFreshDatabase)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(makeAndSaveBook)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(makeAndSaveDatabase)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(changeAndSaveBook)->Arg(1)->Arg(recordCount)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(changeAndSaveDatabase)->Arg(1)->Arg(recordCount)->Unit(benchmark::kMillisecond)->UseRealTime();

// Runs inside PlatformRun. The configuration, the file service and ObjInit come before the
// benchmarks, whose first step is to make a book, and the service stops after the last one.
int run(HMODULE, const char*, int)
{
    STATUS status = 0;
    InitConfig(&status, 0, ("C:" + home).c_str(), 0, nullptr, nullptr);
    require(StartVlkNet3Thread() == 1, "file service");
    ObjInit(&status, 0, nullptr);
    benchmark::RunSpecifiedBenchmarks();
    StopVlkNet3Thread();
    return 0;
}

}

int main(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    // mkdtemp replaces the six X in place, so home holds the real folder name afterwards. The
    // temporary folder is asked for before TMPDIR is changed below.
    home = std::filesystem::temp_directory_path() / "vellumia-bench-XXXXXX";
    require(mkdtemp(home.data()) != nullptr, "folder");
    // Set before PlatformRun, so that whatever reads the environment from there on finds the new
    // folder.
    setenv("VELLUMIA_HOME", home.c_str(), 1);
    setenv("TMPDIR", home.c_str(), 1);
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    const int result = platform::PlatformRun(argc, argv, run);
    std::filesystem::remove_all(home);
    return result;
}
