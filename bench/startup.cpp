// From the start of a process until the first page of the sample book is painted, beside a bare
// window of Qt: at most twice its time and 1.5 times its memory. Left alone there, the reader uses
// under 1 % of a core.

#include <benchmark/benchmark.h>

#include <fcntl.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

namespace {

// With the sample book as its argument.
pid_t start(const char* name, int output)
{
    const std::string program = std::filesystem::read_symlink("/proc/self/exe").parent_path() / name;
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, output, 1);
    posix_spawn_file_actions_addopen(&actions, 2, "/dev/null", O_WRONLY, 0);
    char* const arguments[] = {const_cast<char*>(name), const_cast<char*>(SAMPLE_BOOK), nullptr};
    pid_t process = 0;
    if (posix_spawn(&process, program.c_str(), &actions, nullptr, arguments, environ) != 0)
        std::abort();
    posix_spawn_file_actions_destroy(&actions);
    return process;
}

void untilPainted(benchmark::State& state, const char* name)
{
    for (auto _ : state) {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0)
            return state.SkipWithError("no pipe");
        const auto begun = std::chrono::steady_clock::now();
        const pid_t process = start(name, ends[1]);
        close(ends[1]);
        char said = 0;
        const bool painted = read(ends[0], &said, 1) == 1;
        state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - begun).count());
        rusage used;
        wait4(process, nullptr, 0, &used);
        close(ends[0]);
        if (!painted)
            return state.SkipWithError("it painted nothing");
        state.counters["residentKB"] = double(used.ru_maxrss);
    }
}

void leftAlone(benchmark::State& state)
{
    constexpr unsigned seconds = 4;
    const pid_t reader = start("vlshellr", 1);
    clockid_t clock;
    clock_getcpuclockid(reader, &clock);
    const auto used = [&] {
        timespec time{};
        clock_gettime(clock, &time);
        return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
    };
    sleep(2);
    const double before = used();
    for (auto _ : state)
        sleep(seconds);
    state.counters["percentOfCore"] = 100 * (used() - before) / seconds;
    kill(reader, SIGKILL);
    waitpid(reader, nullptr, 0);
}

double fastest(const std::vector<double>& times) { return *std::min_element(times.begin(), times.end()); }

// The fastest of many tells most: whatever else runs only adds to it.
#define MEASURE(name, program) \
    BENCHMARK_CAPTURE(untilPainted, name, program) \
        ->UseManualTime() \
        ->Unit(benchmark::kMillisecond) \
        ->Iterations(1) \
        ->Repetitions(40) \
        ->ReportAggregatesOnly() \
        ->ComputeStatistics("fastest", fastest)
MEASURE(bareQt, "bare-window");
MEASURE(reader, "first-page");
BENCHMARK(leftAlone)->Iterations(1)->Unit(benchmark::kSecond);

}

int main(int argc, char** argv)
{
    // In turn, so that a busy moment strikes all alike.
    std::vector<char*> arguments(argv, argv + argc);
    arguments.push_back(const_cast<char*>("--benchmark_enable_random_interleaving=true"));
    int count = int(arguments.size());
    benchmark::Initialize(&count, arguments.data());
    std::string home = std::filesystem::temp_directory_path() / "vellumia-bench-XXXXXX";
    if (!mkdtemp(home.data()))
        return 1;
    setenv("VELLUMIA_HOME", home.c_str(), 1);
    setenv("TMPDIR", home.c_str(), 1);
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    benchmark::RunSpecifiedBenchmarks();
    std::filesystem::remove_all(home);
    return 0;
}
