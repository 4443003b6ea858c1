// Importing records into a book, in the real reader: ten times as many should cost ten times as much.

#include "launch/start/program.h"
#include "platform/process.h"
#include "platform/test.h"
#include "tools/driving/driving.h"

#include <benchmark/benchmark.h>

#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

namespace {

void importRecords(benchmark::State& state)
{
    std::ofstream file("records.txt");
    // The fields test the quoting: a comma inside quotes, doubled quotes and a line break within a
    // field. A record therefore takes two lines but is still one record.
    for (int64_t n = 0; n < state.range(0); n++)
        file << n << ",\"Name " << n << "\",\"Street " << n * 7 << ", Town\",\"A \"\"note\"\"\r\nof two lines\"\r\n";
    // Closing writes out what is buffered; otherwise the import could find the file incomplete.
    file.close();
    for (auto _ : state) {
        driving::execute("import \"records.txt\" as delimited using \",\"");
        state.PauseTiming();
        if (driving::evaluate("pageCount of this book") != std::to_string(state.range(0)))
            return state.SkipWithError("records are missing");
        // Leaving for the other book and coming back drops the imported pages. Otherwise the
        // second round would count 2000 pages instead of 1000 and fail.
        driving::execute("sysChangesDB = false; go to book \"other.vlk\"");
        driving::execute("sysChangesDB = false; go to book \"empty.vlk\"");
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(importRecords)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

int writeBooks(HMODULE program, const char*, int)
{
    // Success becomes the exit code zero.
    return !driving::writeEmptyBooks(program, {"empty.vlk", "other.vlk"});
}

int runReader(HMODULE program, const char*, int show)
{
    TestWhenIdle([] {
        static bool hasBegun = false;
        // The benchmarks run inside this callback, and it may be called again meanwhile. The flag
        // is set before they start, so a later call returns at once.
        if (std::exchange(hasBegun, true))
            return;
        benchmark::RunSpecifiedBenchmarks();
        driving::execute("sysChangesDB = false; send exit");
    });
    return runStartProgram(readerProgram, program, "empty.vlk", show);
}

}

int main(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    std::string home = std::filesystem::temp_directory_path() / "vellumia-import-XXXXXX";
    // mkdtemp replaces the X's inside home itself, so home holds the real name from here on. Both
    // children inherit this folder, where their relative file names lead.
    std::filesystem::current_path(mkdtemp(home.data()));
    setenv("VELLUMIA_HOME", home.c_str(), 1);
    setenv("XDG_RUNTIME_DIR", home.c_str(), 1);
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    // The store starts once in a process.
    for (const auto work : {writeBooks, runReader}) {
        if (fork() == 0)
            std::exit(PlatformRun(1, argv, work));
        // The reader opens a book that the first child writes, so that child has to end before the
        // next one starts.
        wait(nullptr);
    }
    std::filesystem::remove_all(home);
}
