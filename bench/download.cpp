// 200 MB from a server on the loopback address into a file, beside the program curl. Our
// file is on the disk before it replaces the old one, so curl is timed with and without that.

#include "inet/inet.h"
#include "platform/process.h"
#include "tests/inet/servers.h"
#include "util/scriptresults.h"

#include <benchmark/benchmark.h>
#include <sys/resource.h>

namespace {

constexpr size_t fileBytes = 200'000'000;
// Set by main before the benchmarks run; url() and copy() can't be used earlier.
const Servers* servers;

std::string url() { return servers->withPorts("http://127.0.0.1:{http}/large"); }
std::string copy() { return servers->folder / "copy"; }

// The peak never falls during a process, so a second run of ours shows growth only where it goes
// beyond the first.
long peakKilobytes()
{
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;
}

void measure(benchmark::State& state, const std::function<void()>& download)
{
    for (auto _ : state) {
        download();
        state.PauseTiming();
        // A missing file yields the largest possible size instead of an exception, so it fails
        // this comparison as a short file does.
        if (std::error_code missing; std::filesystem::file_size(copy(), missing) != fileBytes)
            return state.SkipWithError("the file didn't come whole");
        // Removed while the clock stands, so that each round writes a new file.
        std::filesystem::remove(copy());
        state.ResumeTiming();
    }
}

void ours(benchmark::State& state)
{
    takeResult(INetNewObject("u", "", "urlConnection"));
    takeResult(INetSetProperty("u", "URL", url().c_str()));
    takeResult(INetSetProperty("u", "bufferSize", std::to_string(state.range(0)).c_str()));
    const long before = peakKilobytes();
    measure(state, [] { takeResult(INetGetCurrentFile("u", ("C:" + copy()).c_str(), "true")); });
    state.counters["grownKB"] = double(peakKilobytes() - before);
}
BENCHMARK(ours)->ArgName("bufferSize")->Arg(0)->Arg(65536)->Iterations(4)->Unit(benchmark::kMillisecond);

void curl(benchmark::State& state)
{
    // The sync runs only if curl succeeded, and its time then counts as part of the round.
    const std::string command = "curl -s -o " + copy() + " " + url() + (state.range(0) ? " && sync -d " + copy() : "");
    measure(state, [&] { benchmark::DoNotOptimize(std::system(command.c_str())); });
}
BENCHMARK(curl)->ArgName("onDisk")->Arg(0)->Arg(1)->Iterations(4)->Unit(benchmark::kMillisecond);

}

int main(int argc, char** argv)
{
    const Servers running(SERVERS_SCRIPT);
    servers = &running;
    running.write("served/large", "");
    // The file is lengthened from nothing and reads as zeros, which saves writing 200 MB here.
    std::filesystem::resize_file(running.folder / "served/large", fileBytes);
    benchmark::Initialize(&argc, argv);
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    // The exit code is 1 if no benchmark ran, for instance when a filter matches none.
    return PlatformRun(argc, argv,
                       [](HMODULE, const char*, int) { return int(benchmark::RunSpecifiedBenchmarks() == 0); });
}
