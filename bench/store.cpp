// Real books of 10 and of 10,000 pages, with one rectangle on each page. Opening the large
// one and loading its last page costs at most 1.5 times as much as the small one, and a save
// after one change the same. Finding a page and reading a property is faster than in SQLite
// with an index and a cache that holds all of it.

#include "base/classes/book.h"
#include "base/store/creation.h"
#include "base/store/files.h"
#include "base/store/instance.h"
#include "base/store/loaded.h"
#include "net/service.h"
#include "platform/process.h"
#include "util/config.h"

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <sqlite3.h>

#include <filesystem>
#include <fstream>
#include <random>

namespace {

constexpr int fewPages = 10, manyPages = 10'000;

std::string home;
CDBID instance;

template<class T> T must(Result<T> result)
{
    if (!result) {
        std::fprintf(stderr, "failed with status %d\n", int(result.status()));
        std::exit(1);
    }
    if constexpr (!std::is_void_v<T>)
        return std::move(*result);
}

std::string nameOfPage(int index)
{
    return "page " + std::to_string(index);
}

void closeBook()
{
    (void)ask(CdbViewNone, instance);
    must(ask(CdbFileClose, instance, 1));
}

void fillBook(VALUE book, int pages)
{
    const OBJATTRS looks;
    const POINT corners[] = {{0, 0}, {600, 300}};
    for (int i = 0; i < pages; i++) {
        if (i != 0)
            must(sendMessage(instance, book, StoreMessage::NewPage, findThread(instance)->background->handle, i));
        const Reference page = must(askReference(CdbCreatePageRef, book, PageBy::Index, i));
        must(setProperty(instance, *page, Property::Name, nameOfPage(i).c_str()));
        must(ask(CdbViewPageVALUE, instance, *page, Repaint::No));
        must(ask(CdbNewObject, instance, ObjectClass::Rectangle, 2, corners, &looks, 0));
    }
}

std::string pathOfBook(int pages)
{
    const std::string name = "/" + std::to_string(pages) + ".vlk", path = "C:" + home + name;
    if (std::filesystem::exists(home + name))
        return path;
    const BOOKDEFAULTS defaults{.width = 9000, .height = 6000, .font = {.faceName = "Sans", .size = -200}};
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
    ~OpenBook() { closeBook(); }

    Reference page(PageBy by, Argument key = {}) const { return must(askReference(CdbCreatePageRef, *book, by, key.word)); }

    Reference book;
};

double bytesRead()
{
    std::ifstream counters("/proc/self/io");
    std::string name;
    double bytes = 0;
    counters >> name >> bytes;
    return bytes;
}

void openAndLoadLastPage(benchmark::State& state)
{
    const std::string path = pathOfBook(int(state.range(0)));
    for (auto _ : state)
        benchmark::DoNotOptimize(*OpenBook(path).page(PageBy::Last));

    // What is read stays in memory.
    const double before = double(mallinfo2().uordblks) + bytesRead();
    const OpenBook book(path);
    const Reference last = book.page(PageBy::Last);
    state.counters["bytes"] = double(mallinfo2().uordblks) + bytesRead() - before;
}

void changeAndSave(benchmark::State& state)
{
    const OpenBook book(pathOfBook(int(state.range(0))));
    const Reference box = must(askReference(CdbCreateGraphicRef, *book.page(PageBy::Last), ObjectClass::Rectangle, ObjectBy::Id, 0));
    COLORREF color = 0;
    for (auto _ : state) {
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
        for (int i = 0; i < manyPages; i++)
            names.push_back(nameOfPage(numbers.emplace_back(int(random() % among) * (manyPages / among))));
    }
    size_t next() { return ++last %= numbers.size(); }

    std::vector<int> numbers;
    std::vector<std::string> names;
    size_t last = 0;
};

// The answer is the page's handle.
void findPage(benchmark::State& state, PageBy by)
{
    const OpenBook book(pathOfBook(manyPages));
    Keys keys(state);
    for (auto _ : state) {
        const size_t i = keys.next();
        const Argument key = by == PageBy::Name ? Argument(keys.names[i].c_str()) : keys.numbers[i];
        benchmark::DoNotOptimize(must(sendMessage(instance, *book.book, StoreMessage::FindPage, by, key)));
    }
}

// ... and here a reference, for which the page is loaded and let go again.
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
    for (const int index : keys.numbers)
        boxes.push_back(must(askReference(CdbCreateGraphicRef, *book.page(PageBy::Index, index), ObjectClass::Rectangle, ObjectBy::Id, 0)));
    for (auto _ : state)
        benchmark::DoNotOptimize(must(getProperty(instance, *boxes[keys.next()], Property::FillColor)));
}

void lookUpInDatabase(benchmark::State& state, const char* query)
{
    const std::string path = home + "/bench.sqlite";
    std::filesystem::remove(path);
    sqlite3* database;
    sqlite3_open(path.c_str(), &database);
    sqlite3_exec(database,
                 "pragma cache_size = -65536;"
                 "create table pages(id integer primary key, position, name collate nocase, handle);"
                 "create table objects(id integer primary key, fill);"
                 "with recursive n(i) as (select 0 union all select i + 1 from n where i < 9999)"
                 "  insert into pages select i, i, 'page ' || i, i from n;"
                 "insert into objects select id, 255 from pages;"
                 "create index by_position on pages(position); create index by_name on pages(name); begin",
                 nullptr, nullptr, nullptr);
    sqlite3_stmt* select;
    sqlite3_prepare_v2(database, query, -1, &select, nullptr);
    const bool byName = std::string_view(query).ends_with("name = ?");
    Keys keys(state);
    for (auto _ : state) {
        const size_t i = keys.next();
        byName ? sqlite3_bind_text(select, 1, keys.names[i].c_str(), -1, SQLITE_STATIC) : sqlite3_bind_int(select, 1, keys.numbers[i]);
        if (sqlite3_step(select) != SQLITE_ROW)
            state.SkipWithError("no row");
        benchmark::DoNotOptimize(sqlite3_column_int(select, 0));
        sqlite3_reset(select);
    }
    sqlite3_finalize(select);
    sqlite3_close(database);
}

BENCHMARK(openAndLoadLastPage)->Arg(fewPages)->Arg(manyPages)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK(changeAndSave)->Arg(fewPages)->Arg(manyPages)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK_CAPTURE(findPage, number, PageBy::Index)->Arg(manyPages);
BENCHMARK_CAPTURE(lookUpInDatabase, number, "select handle from pages where position = ?")->Arg(manyPages);
BENCHMARK_CAPTURE(findPage, id, PageBy::Id)->Arg(manyPages);
BENCHMARK_CAPTURE(lookUpInDatabase, id, "select handle from pages where id = ?")->Arg(manyPages);
BENCHMARK_CAPTURE(findPage, name, PageBy::Name)->Arg(50)->Arg(manyPages);
BENCHMARK_CAPTURE(lookUpInDatabase, name, "select handle from pages where name = ?")->Arg(50)->Arg(manyPages);
BENCHMARK(referToPage)->Arg(50)->Arg(manyPages);
BENCHMARK(readProperty)->Arg(50)->Arg(manyPages);
BENCHMARK_CAPTURE(lookUpInDatabase, property, "select fill from objects where id = ?")->Arg(50)->Arg(manyPages);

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
    if (!mkdtemp(home.data()))
        return 2;
    setenv("VELLUMIA_HOME", home.c_str(), 1);
    setenv("TMPDIR", home.c_str(), 1);
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    const int result = platform::PlatformRun(argc, argv, run);
    std::filesystem::remove_all(home);
    return result;
}
