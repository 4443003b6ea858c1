// From the start of a process until its first window is painted: what everybody
// waits for who opens a book.

#include <benchmark/benchmark.h>

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

namespace {

// Until the program says that it has painted, or until it is gone.
enum class Until { Painted, Ended };

void startProgram(benchmark::State& state, const char* name, Until until)
{
    const std::string program = std::filesystem::read_symlink("/proc/self/exe").parent_path() / name;
    for (auto _ : state) {
        int ends[2];
        if (pipe(ends) != 0)
            return state.SkipWithError("no pipe");
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, ends[1], 1);
        posix_spawn_file_actions_addclose(&actions, ends[0]);
        posix_spawn_file_actions_addopen(&actions, 2, "/dev/null", O_WRONLY, 0);
        char* const arguments[] = {const_cast<char*>(name), nullptr};
        const auto start = std::chrono::steady_clock::now();
        pid_t process = 0;
        const int failed = posix_spawn(&process, program.c_str(), &actions, nullptr, arguments, environ);
        close(ends[1]);
        char said = 0;
        const bool painted = failed == 0 && read(ends[0], &said, 1) == 1;
        auto end = std::chrono::steady_clock::now();
        if (failed == 0)
            waitpid(process, nullptr, 0);
        if (until == Until::Ended)
            end = std::chrono::steady_clock::now();
        close(ends[0]);
        posix_spawn_file_actions_destroy(&actions);
        if (!painted)
            return state.SkipWithError("it painted nothing");
        state.SetIterationTime(std::chrono::duration<double>(end - start).count());
    }
}

double fastest(const std::vector<double>& times) { return *std::min_element(times.begin(), times.end()); }

// The fastest of many tells most: whatever else runs only adds to it.
#define MEASURE(name, program, until) \
    BENCHMARK_CAPTURE(startProgram, name, program, until) \
        ->UseManualTime() \
        ->Unit(benchmark::kMillisecond) \
        ->Iterations(1) \
        ->Repetitions(100) \
        ->ReportAggregatesOnly() \
        ->ComputeStatistics("fastest", fastest)
MEASURE(paintedBareQt, "bare-window", Until::Painted);
MEASURE(painted, "first-window", Until::Painted);
MEASURE(endedBareQt, "bare-window", Until::Ended);
MEASURE(ended, "first-window", Until::Ended);

}

int main(int argc, char** argv)
{
    // In turn, so that a busy moment strikes all alike.
    std::vector<char*> arguments(argv, argv + argc);
    arguments.push_back(const_cast<char*>("--benchmark_enable_random_interleaving=true"));
    int count = int(arguments.size());
    benchmark::Initialize(&count, arguments.data());
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}
