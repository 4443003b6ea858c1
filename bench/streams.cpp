// What a small read of a book costs: the system's own call, the store's, and one
// that changes threads to the network window and back.

#include "base/objfile/streams.h"
#include "net/service.h"
#include "platform/process.h"

#include <benchmark/benchmark.h>

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <vector>

namespace {

// Times pieces of 512 bytes, read and written at scattered places of one temporary file of 16 MiB,
// and the opening and closing of that file. run starts the thread, then creates, opens and fills
// the file before the benchmarks; they share its stream, so each has to leave it open and as it
// found it.
constexpr uint32_t fileBytes = 1 << 24, pieceBytes = 512;

ObjFileStream stream;
std::vector<char> buffer(fileBytes);

uint32_t nextPlace()
{
    static uint32_t place = 1;
    place = place * 1664525 + 1013904223;
    // The first place: 1 * 1664525 + 1013904223 = 1015568748, which leaves 8966508. Taking
    // pieceBytes off keeps the whole piece within the file.
    return place % (fileBytes - pieceBytes);
}

template<auto call> void systemCall(benchmark::State& state)
{
    // Leaves out the drive: C:\tmp\a becomes /tmp/a.
    std::string path = stream.path + 2;
    std::ranges::replace(path, '\\', '/');
    const int file = open(path.c_str(), O_RDWR);
    for (auto _ : state)
        if (call(file, buffer.data(), pieceBytes, nextPlace()) != pieceBytes)
            state.SkipWithError("failed");
    close(file);
}
BENCHMARK(systemCall<pread>);
BENCHMARK(systemCall<pwrite>);

void storeRead(benchmark::State& state)
{
    for (auto _ : state)
        if (!ObjFileRead(&stream, nextPlace(), buffer.data(), pieceBytes))
            state.SkipWithError("read");
}
BENCHMARK(storeRead);

void storeWrite(benchmark::State& state)
{
    for (auto _ : state)
        if (!ObjFileWrite(&stream, nextPlace(), buffer.data(), pieceBytes))
            state.SkipWithError("write");
}
BENCHMARK(storeWrite);

void readThroughWindow(benchmark::State& state)
{
    // Without serve the read takes the way through the window. It is put back for whatever uses
    // the stream next.
    const auto serve = std::exchange(stream.serve, nullptr);
    for (auto _ : state)
        if (!ObjFileRead(&stream, nextPlace(), buffer.data(), pieceBytes))
            state.SkipWithError("read");
    stream.serve = serve;
}
BENCHMARK(readThroughWindow);

void openAndClose(benchmark::State& state)
{
    // Closed first, so that each round starts with an open, and opened again at the end because
    // run still needs the stream.
    ObjNetClose(&stream);
    for (auto _ : state) {
        if (!ObjNetOpen(&stream, 0, 0))
            state.SkipWithError("open");
        ObjNetClose(&stream);
    }
    ObjNetOpen(&stream, 0, 0);
}
BENCHMARK(openAndClose);

int run(platform::HMODULE, const char*, int)
{
    if (!StartVlkNet3Thread() || !ObjTempCreate(&stream) || !ObjNetOpen(&stream, 0, 0)
        || !ObjFileWriteLong(&stream, 0, buffer.data(), fileBytes))
        return 1;
    benchmark::RunSpecifiedBenchmarks();
    ObjFileDelete(&stream);
    return StopVlkNet3Thread();
}

}

int main(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    return platform::PlatformRun(argc, argv, run);
}
