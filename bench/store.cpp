// Real books of 10 and of 10,000 pages, with one rectangle on each page. A save after one change
// costs the same in both, and reading a property through a reference is faster than in SQLite with
// an index and a cache that holds all of it. A compacting save of 200 MB takes at most three times
// as long as a flushed copy of the file. Finding pages and opening books: pages.cpp.

#include "base/authoring/creation.h"
#include "base/model/book.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/model/userproperties.h"
#include "base/store/files.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "bench/must.h"
#include "net/service.h"
#include "pcode/property.h"
#include "platform/file.h"
#include "platform/process.h"
#include "util/config.h"

#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <filesystem>
#include <random>

namespace {

// Measures saving, referring to pages and reading properties on books that it builds itself in a
// temporary folder, with SQLite and a flushed file copy to compare with. main makes the folder,
// then run starts the store and the one instance that the benchmarks share; each closes its book
// before the next begins. pathOfBook and pathOfLargeBook build their file at the first call and
// later only answer its path, and they are called ahead of the timed loops.
constexpr int fewPages = 10, manyPages = 10'000;

std::string home;
CDBID instance;

void closeBook()
{
    (void)ask(CdbViewNone, instance);
    must(ask(CdbFileClose, instance, 1));
}

// Expects a book with one page: page 0 is only given its rectangle, so 10 pages take nine NewPage
// messages.
void fillBook(VALUE book, int pages)
{
    const OBJATTRS looks;
    const POINT corners[] = {{0, 0}, {600, 300}};
    for (int i = 0; i < pages; i++) {
        if (i != 0)
            must(sendMessage(instance, book, StoreMessage::NewPage, findThread(instance)->background->handle, i));
        const Reference page = must(askReference(CdbCreatePageRef, book, PageBy::Index, i));
        // CdbNewObject is given no page, only the instance, so the page has to be in view first.
        must(ask(CdbViewPageVALUE, instance, *page, Repaint::No));
        must(ask(CdbNewObject, instance, ObjectClass::Rectangle, 2, corners, &looks, 0));
    }
}

std::string pathOfBook(int pages)
{
    const std::string name = "/" + std::to_string(pages) + ".vlk", path = "C:" + home + name;
    if (std::filesystem::exists(home + name))
        return path;
    const BookDefaults defaults{.width = 9000, .height = 6000, .font = {.faceName = "Sans", .size = -200}};
    must(ask(CdbFileNew, instance, &defaults, 0));
    fillBook(*must(askReference(CdbCreateBookRef, instance, nullptr)), pages);
    must(ask(CdbFileSaveAs, instance, SaveAsRequest{.path = path.c_str()}));
    closeBook();
    return path;
}

struct OpenBook {
    explicit OpenBook(const std::string& path)
    {
        must(ask(CdbFileOpen, instance, path.c_str()));
        book = must(askReference(CdbCreateBookRef, instance, nullptr));
    }
    // References into the book belong after it in a function, so that they are gone before this
    // closes it.
    ~OpenBook() { closeBook(); }

    Reference page(PageBy by, Argument key = {}) const
    {
        return must(askReference(CdbCreatePageRef, *book, by, key.word));
    }

    Reference book;
};

void changeAndSave(benchmark::State& state)
{
    const OpenBook book(pathOfBook(int(state.range(0))));
    const Reference box =
        must(askReference(CdbCreateGraphicRef, *book.page(PageBy::Last), ObjectClass::Rectangle, ObjectBy::Id, 0));
    COLORREF color = 0;
    for (auto _ : state) {
        // A new color each time, so that the save has a change to write.
        must(setProperty(instance, *box, Property::FillColor, ++color));
        must(ask(CdbFileSave, instance, 0, SaveOptions()));
    }
}

// Argument: among how many pages of the large book, spread over all of it.
struct Keys {
    explicit Keys(const benchmark::State& state)
    {
        std::mt19937 random(1);
        const int among = int(state.range(0));
        // With 50 the step is 10,000 / 50 = 200 and the numbers are 0, 200 and so on up to 9800;
        // with 10,000 the step is 1. More than 10,000 would make the step 0 and every number 0.
        // The fixed seed gives the same order in each run.
        for (int i = 0; i < manyPages; i++)
            numbers.push_back(int(random() % among) * (manyPages / among));
    }
    // Answers a place in numbers, not a page. It begins with 1, and after 9999 comes 0.
    size_t next() { return ++last %= numbers.size(); }

    std::vector<int> numbers;
    size_t last = 0;
};

// The page is loaded and let go again.
void referToPage(benchmark::State& state)
{
    const OpenBook book(pathOfBook(manyPages));
    Keys keys(state);
    for (auto _ : state)
        benchmark::DoNotOptimize(*book.page(PageBy::Index, keys.numbers[keys.next()]));
}

void readProperty(benchmark::State& state)
{
    const OpenBook book(pathOfBook(manyPages));
    Keys keys(state);
    std::vector<Reference> boxes;
    // The references are made and held before the clock runs, so the loop times the property
    // alone. The boxes stand in the order of the numbers, so a place from next fits both.
    for (const int index : keys.numbers)
        boxes.push_back(must(askReference(CdbCreateGraphicRef, *book.page(PageBy::Index, index), ObjectClass::Rectangle,
                                          ObjectBy::Id, 0)));
    for (auto _ : state)
        benchmark::DoNotOptimize(must(getProperty(instance, *boxes[keys.next()], Property::FillColor)));
}

void readFromDatabase(benchmark::State& state)
{
    const std::string path = home + "/bench.sqlite";
    // The library may call this function several times to find its number of iterations, and
    // creating the table again in the same file would fail.
    std::filesystem::remove(path);
    sqlite3* database;
    sqlite3_open(path.c_str(), &database);
    // A negative cache size counts in KiB, so this is 64 MiB. The ids 0 to 9999 match the numbers
    // of Keys, and the open transaction spares each select its own locking.
    sqlite3_exec(database,
                 "pragma cache_size = -65536; create table objects(id integer primary key, fill);"
                 "with recursive n(i) as (select 0 union all select i + 1 from n where i < 9999)"
                 "  insert into objects select i, 255 from n; begin",
                 nullptr, nullptr, nullptr);
    sqlite3_stmt* select;
    sqlite3_prepare_v2(database, "select fill from objects where id = ?", -1, &select, nullptr);
    Keys keys(state);
    for (auto _ : state) {
        sqlite3_bind_int(select, 1, keys.numbers[keys.next()]);
        if (sqlite3_step(select) != SQLITE_ROW)
            state.SkipWithError("no row");
        benchmark::DoNotOptimize(sqlite3_column_int(select, 0));
        // Without the reset SQLite refuses the next bind.
        sqlite3_reset(select);
    }
    sqlite3_finalize(select);
    sqlite3_close(database);
}

// Half of it in segments, half in huge data.
std::string pathOfLargeBook()
{
    const std::string path = "C:" + home + "/large.vlk";
    if (GetFileAttributes(path) != INVALID_FILE_ATTRIBUTES)
        return path;
    const OpenBook book(pathOfBook(manyPages));
    const std::string small(1000, 's'), large(100'000, 'l');
    for (int i = 0; i < manyPages; i++) {
        const Reference page = book.page(PageBy::Index, i);
        for (int n = 0; n < 10; n++) {
            // Every tenth page has one large value: 1000 of 100,000 bytes are 100 MB, and the
            // other 99,000 of 1000 bytes are 99 MB.
            const std::string name = "p" + std::to_string(n), &value = n == 0 && i % 10 == 0 ? large : small;
            const auto request = USERPROPREQ::ofBytes(name.c_str(), value.data(), value.size());
            must(setProperty(instance, *page, Property::UserProperty, &request));
        }
    }
    must(ask(CdbFileSaveAs, instance, SaveAsRequest{.path = path.c_str()}));
    return path;
}

void saveCompacting(benchmark::State& state)
{
    const std::string source = pathOfLargeBook(), target = "C:" + home + "/dense.vlk";
    for (auto _ : state) {
        const OpenBook book(source);
        must(ask(CdbFileSaveAs, instance, SaveAsRequest{.path = target.c_str(), .overwrite = true, .compact = true}));
    }
}

void copyAndFlush(benchmark::State& state)
{
    const std::string source = pathOfLargeBook(), target = "C:" + home + "/copy.vlk";
    for (auto _ : state) {
        CopyFile(source, target, false);
        const HANDLE copy = CreateFile(target, GENERIC_WRITE, 0, OPEN_EXISTING);
        // Without this the copy could still be in the system's cache when the time is taken.
        FlushFileBuffers(copy);
        CloseHandle(copy);
    }
}

// Waiting for the disk or another thread uses no processor time here, so real time is counted.
BENCHMARK(saveCompacting)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(copyAndFlush)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(changeAndSave)->Arg(fewPages)->Arg(manyPages)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK(referToPage)->Arg(50)->Arg(manyPages);
BENCHMARK(readProperty)->Arg(50)->Arg(manyPages);
BENCHMARK(readFromDatabase)->Arg(50)->Arg(manyPages);

int run(HMODULE, const char*, int)
{
    STATUS status = 0;
    InitConfig(&status, 0, ("C:" + home).c_str(), 0, nullptr, nullptr);
    StartVlkNet3Thread();
    must(ask(CdbInit));
    instance = must(ask(CdbCreateInstance, nullptr, 1, 2));
    benchmark::RunSpecifiedBenchmarks();
    StopVlkNet3Thread();
    return 0;
}

}

int main(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    home = std::filesystem::temp_directory_path() / "vellumia-bench-XXXXXX";
    // Fills in the X's in place, so home is a usable path only from here on.
    if (!mkdtemp(home.data()))
        return 2;
    setenv("VELLUMIA_HOME", home.c_str(), 1);
    setenv("TMPDIR", home.c_str(), 1);
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    const int result = platform::PlatformRun(argc, argv, run);
    std::filesystem::remove_all(home);
    return result;
}
