// Finding the pages of a book of 10,000 by number, id and name, beside the same look-ups in
// SQLite with indexes: each takes less time than there. Opening that book and showing its last
// page takes at most 1.5 times the time and the memory that it takes with 10 pages.

#include "base/model/book.h"
#include "base/model/classes.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/store/files.h"
#include "base/tables/storemessage.h"
#include "bench/must.h"
#include "net/service.h"
#include "pcode/property.h"
#include "platform/memory.h"
#include "platform/process.h"
#include "util/config.h"

#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <algorithm>
#include <filesystem>
#include <malloc.h>
#include <numeric>
#include <random>

namespace {

constexpr int pageCount = 10'000;

std::string home;

// Names like these are the worst for the hash: many have the same.
std::string nameOf(int id) { return "page " + std::to_string(id); }

// Gives "C:", the folder and the page count: 10 pages are in 10.vlk. makeBook saves under this
// name and Book(int) opens it, so both must use it.
std::string pathOf(int pages) { return "C:" + home + "\\" + std::to_string(pages) + ".vlk"; }

// An instance with or without an open book. The instance member is initialized before either
// constructor's body runs, though it is declared last, so Book(int) can already open a file in it.
struct Book {
    Book() = default;
    explicit Book(int pages) { must(ask(CdbFileOpen, instance, pathOf(pages).c_str())); }
    // Undoes things from the inside out: leave the page, close the file, destroy the instance. The
    // result of the first is dropped, the other two must succeed.
    ~Book()
    {
        (void)ask(CdbViewNone, instance);
        must(ask(CdbFileClose, instance, 1));
        must(ask(CdbDestroyInstance, instance));
    }
    BookEntry& entry() const { return *findThread(instance)->book; }

    // The callback answers 1 to whatever notice it gets, so opening and showing go on without
    // anyone to decide.
    CDBID instance = must(ask(
        CdbCreateInstance, [](Notice, ARG, const NoticeBlock*) -> ARG { return 1; }, 1, 2));
};

// Pages go to random places, so that an id tells nothing about a position.
void makeBook(int pages)
{
    const Book book;
    const BookDefaults defaults{.width = 9000, .height = 6000, .font = {.faceName = "Sans", .size = -200}};
    must(ask(CdbFileNew, book.instance, &defaults, 0));
    const OP record = book.entry().record;
    const ObjFile file = book.entry().file;
    // A new book already has a page at index 0. It becomes page 0 of the loop below, which
    // therefore creates pages only from 1 on, and its background is used for the others too.
    OH page = OH(must(sendMessage(record, StoreMessage::FindPage, PageBy::Index, 0)));
    const ARG background = must(getProperty(file, page, Property::BackgroundHandle));
    std::mt19937 random(1);
    for (int id = 0; id < pages; id++) {
        // With id pages present there are id + 1 places for a new one. For id 3 the result is 0 to
        // 3, from before the first page to after the last.
        if (id > 0)
            page = OH(must(sendMessage(record, StoreMessage::NewPage, background, random() % (id + 1))));
        must(setProperty(file, page, Property::Name, nameOf(id).c_str()));
    }
    must(ask(CdbFileSaveAs, book.instance, SaveAsRequest{.path = pathOf(pages).c_str(), .overwrite = true}));
}

struct Database {
    Database()
    {
        sqlite3_open((home + "/pages.sqlite").c_str(), &database);
        // A negative size is in KiB, so this allows 64 MB of cache.
        run("pragma cache_size = -65536");
    }
    ~Database() { sqlite3_close_v2(database); }
    void run(const std::string& statements) { sqlite3_exec(database, statements.c_str(), nullptr, nullptr, nullptr); }

    sqlite3* database = nullptr;
};

void makeDatabase()
{
    Database pages;
    // The name column ignores ASCII case, and its index takes that over, so a search by name can
    // use the index without regard to case.
    pages.run("begin; create table pages(id integer primary key, position integer, name text collate nocase);"
              "create index positions on pages(position); create index names on pages(name)");
    // 7919 is prime and doesn't divide 10,000, so the products give each position from 0 to 9,999
    // exactly once: id 1 goes to 7919, id 2 to 15838 % 10000 = 5838. The largest product, about 79
    // million, fits an int.
    for (int id = 0; id < pageCount; id++)
        pages.run("insert into pages values(" + std::to_string(id) + "," + std::to_string(id * 7919 % pageCount) + ",'"
                  + nameOf(id) + "')");
    pages.run("commit");
}

// Calls `find` with a number and a name of all pages in turn, in a random order.
void lookUp(benchmark::State& state, auto find)
{
    // Numbers and names are made and shuffled before the clock starts. They outlive the loop, so
    // find may keep a pointer to a name between calls.
    std::vector<std::pair<int, std::string>> keys;
    for (int i = 0; i < pageCount; i++)
        keys.emplace_back(i, nameOf(i));
    std::ranges::shuffle(keys, std::mt19937(2));
    size_t next = 0;
    for (auto _ : state) {
        const auto& [number, name] = keys[next++ % keys.size()];
        benchmark::DoNotOptimize(find(number, name.c_str()));
    }
}

void inBook(benchmark::State& state, PageBy by)
{
    const Book book(pageCount);
    const OP record = book.entry().record;
    // The last argument is a pointer to the text when searching by name, and otherwise the number
    // itself.
    lookUp(state, [&](int number, const char* name) {
        return must(sendMessage(record, StoreMessage::FindPage, by, by == PageBy::Name ? toArg(name) : number));
    });
}

// Within one transaction, where it is fastest.
void inSqlite(benchmark::State& state, std::string column)
{
    Database pages;
    pages.run("begin");
    sqlite3_stmt* select;
    // The column name is pasted into the query, as SQL can't bind one. It comes from the
    // BENCHMARK_CAPTURE lines below: position, id or name.
    const std::string query = "select id, position from pages where " + column + " = ?";
    sqlite3_prepare_v2(pages.database, query.c_str(), -1, &select, nullptr);
    const bool byName = column == "name";
    lookUp(state, [&](int number, const char* name) {
        // Resetting first ends the previous look-up, so that a new value can be bound. In the
        // first round it has no effect.
        sqlite3_reset(select);
        byName ? sqlite3_bind_text(select, 1, name, -1, SQLITE_STATIC) : sqlite3_bind_int(select, 1, number);
        // Reading the position makes SQLite deliver the row's value too, and the sum gives lookUp
        // a result that depends on both calls.
        return sqlite3_step(select) + sqlite3_column_int(select, 1);
    });
    sqlite3_finalize(select);
}

// Of the heap and of the address region.
size_t bytesInUse()
{
    // Large blocks that malloc maps by themselves aren't in uordblks, so hblkhd adds them.
    size_t bytes = mallinfo2().uordblks + mallinfo2().hblkhd;
    // The counter is wider than a slot number on purpose: a uint16_t would wrap from 65535 to 0
    // and the loop would not end.
    for (uint32_t slot = 1; slot <= UINT16_MAX; slot++)
        bytes += SlotSize(uint16_t(slot));
    return bytes;
}

void openAtLastPage(benchmark::State& state)
{
    // Calls meanwhile with the last page showing. The book closes when open returns, so this is
    // the one moment to measure what it holds.
    const auto open = [&](auto meanwhile) {
        const Book book(int(state.range(0)));
        must(ask(CdbViewPage, book.instance, PageBy::Last, 0));
        meanwhile();
    };
    for (auto _ : state)
        open([] {});
    // Taken after the timed rounds, so that what the first opening left behind for later ones is
    // already in it and isn't charged to the book.
    const size_t before = bytesInUse();
    open([&] { state.counters["bytes"] = double(bytesInUse() - before); });
}

BENCHMARK_CAPTURE(inBook, number, PageBy::Index);
BENCHMARK_CAPTURE(inSqlite, number, "position");
BENCHMARK_CAPTURE(inBook, id, PageBy::Id);
BENCHMARK_CAPTURE(inSqlite, id, "id");
BENCHMARK_CAPTURE(inBook, name, PageBy::Name);
BENCHMARK_CAPTURE(inSqlite, name, "name");
// The arguments are page counts and must be those for which run makes a book, since the file is
// found by pathOf.
BENCHMARK(openAtLastPage)->Arg(10)->Arg(pageCount)->UseRealTime();

int run(HMODULE, const char*, int)
{
    STATUS status = 0;
    InitConfig(&status, 0, ("C:" + home + "\\").c_str(), 0, nullptr, nullptr);
    StartVlkNet3Thread();
    // The books and the database are made once, before the benchmarks that open them. CdbInit must
    // succeed before makeBook creates the first instance.
    must(ask(CdbInit));
    makeBook(10);
    makeBook(pageCount);
    makeDatabase();
    benchmark::RunSpecifiedBenchmarks();
    StopVlkNet3Thread();
    return 0;
}

}

int main(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    home = std::filesystem::temp_directory_path() / "vellumia-pages-XXXXXX";
    // Creates the folder and writes its final name into home, which the paths above are built
    // from.
    if (!mkdtemp(home.data()))
        return 1;
    setenv("VELLUMIA_HOME", home.c_str(), 1);
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    const int result = platform::PlatformRun(argc, argv, run);
    std::filesystem::remove_all(home);
    return result;
}
