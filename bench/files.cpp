// Book files as they are used: parts of 64 KB read and written at any place,
// and paths in whatever letters scripts write them.

#include "platform/file.h"

#include <benchmark/benchmark.h>

#include <vector>

using namespace platform;

namespace {

// Together 16 MB, the range over which the large parts are spread.
constexpr uint32_t segment = 65536, segments = 256;

// The members are made in the order written: the path has to come before the file. OPEN_EXISTING
// needs GetTempFileName to have created the file already.
struct Book {
    std::string path = GetTempFileName(GetTempPath(), "VLK");
    HANDLE file = CreateFile(path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
    std::vector<char> bytes = std::vector<char>(segment, 'x');
    uint32_t next = 0;

    ~Book()
    {
        CloseHandle(file);
        DeleteFile(path);
    }
    void seek(uint32_t size)
    {
        // 97 and 256 share no factor, so all 256 places are visited before one repeats: 97, 194,
        // then 291 - 256 = 35. Neighbouring rounds are thus far apart.
        next = (next + 97) % segments;
        SetFilePointer(file, int64_t{next} * size, FILE_BEGIN);
    }
};

void write(benchmark::State& state)
{
    Book book;
    const auto size = uint32_t(state.range(0));
    uint32_t done;
    for (auto _ : state) {
        book.seek(size);
        WriteFile(book.file, book.bytes.data(), size, &done);
    }
    state.SetBytesProcessed(state.iterations() * size);
}
BENCHMARK(write)->Arg(296)->Arg(segment);

void read(benchmark::State& state)
{
    Book book;
    const auto size = uint32_t(state.range(0));
    uint32_t done;
    // Three bytes written behind the last segment make the file long enough, so that each read
    // gets all the bytes it asks for.
    SetFilePointer(book.file, int64_t{segment} * segments, FILE_BEGIN);
    WriteFile(book.file, "end", 3, &done);
    for (auto _ : state) {
        book.seek(size);
        ReadFile(book.file, book.bytes.data(), size, &done);
    }
    state.SetBytesProcessed(state.iterations() * size);
}
BENCHMARK(read)->Arg(296)->Arg(segment);

void open(benchmark::State& state)
{
    Book book;
    // Book's own handle can write, which FILE_SHARE_READ denies to a second one, so it is closed
    // before the loop opens the file itself.
    CloseHandle(book.file);
    std::string path = book.path;
    // In capitals the path no longer matches the letters on the disk, so opening has to look for
    // the file regardless of case.
    if (state.range(0))
        path = CharUpper(std::string_view(path));
    for (auto _ : state) {
        book.file = CreateFile(path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
        CloseHandle(book.file);
    }
}
BENCHMARK(open)->ArgName("otherLetters")->Arg(0)->Arg(1);

}

BENCHMARK_MAIN();
