// What scripts do with much data, in the real reader. Sorting 10,000 pages by a record field and
// searching them for a word cost at most 12 times what 1,000 pages cost; reading a text file line
// by line is no slower than in Tcl.

#include "tools/driving/driving.h"

#include <benchmark/benchmark.h>

#include <filesystem>
#include <fstream>

using namespace driving;

namespace {

constexpr int lineCount = 200'000;

void run(const std::string& statements)
{
    if (!execute(statements))
        throw std::runtime_error(lastErrorText());
}

// Only the last has the word "needle". Their order by `shuffled` has nothing to do with that by `made`.
void haveCards(int64_t count)
{
    if (evaluate("pageCount of this book") == "1")
        run("send background; draw recordField from 0,0 to 4000,600; name of selection = \"made\"\n"
            "draw recordField from 0,900 to 4000,1500; name of selection = \"shuffled\"; send foreground\n"
            "text of recordField \"made\" = 100001");
    run("sysLockScreen = true; go to last page; text of recordField \"shuffled\" = \"hay\"\n"
        "step n from pageCount of this book + 1 to "
        + std::to_string(count)
        + "\n"
          "send newPage; text of recordField \"made\" = 100000 + n\n"
          "text of recordField \"shuffled\" = \"card\" && n * 7919 mod 10007; end\n"
          "text of recordField \"shuffled\" = \"needle\"; save changes to this book");
}

void searchCards(benchmark::State& state)
{
    haveCards(state.range(0));
    for (auto _ : state)
        run("go to page 1; search for \"needle\"");
    if (evaluate("pageNumber of this page") != std::to_string(state.range(0)))
        state.SkipWithError("not found");
}

// There and back again.
void sortCards(benchmark::State& state)
{
    haveCards(state.range(0));
    for (auto _ : state)
        run("sort by text text of recordField \"shuffled\"; sort by text text of recordField \"made\"");
}

const std::string& fileOfLines()
{
    static const std::string path = [] {
        const std::string made = std::getenv("VELLUMIA_HOME") + std::string("/lines.txt");
        std::ofstream file(made);
        for (int n = 0; n < lineCount; n++)
            file << "Line " << n << " of a text that is read from its beginning to its end\n";
        return made;
    }();
    return path;
}

void readLines(benchmark::State& state)
{
    const std::string script = "f = \"C:" + fileOfLines() + "\"; openFile f; total = 0\nstep n from 1 to "
        + std::to_string(lineCount) + "; readFile f to LF; total = total + charCount(it); end; closeFile f";
    for (auto _ : state)
        run(script);
}

// It measures its own loop.
void readLinesInTcl(benchmark::State& state)
{
    const std::string command = "echo 'proc lines {} { set f [open " + fileOfLines()
        + "]; set total 0; while {[gets $f line] >= 0} { incr total [string length $line] }; close $f }\n"
          "puts [lindex [time lines] 0]' | tclsh";
    for (auto _ : state) {
        FILE* const process = popen(command.c_str(), "r");
        double microseconds = 0;
        const bool isMeasured = std::fscanf(process, "%lf", &microseconds) == 1;
        pclose(process);
        if (!isMeasured)
            return state.SkipWithError("Tcl is not installed");
        state.SetIterationTime(microseconds / 1e6);
    }
}

BENCHMARK(readLines)->Unit(benchmark::kMillisecond);
BENCHMARK(readLinesInTcl)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(searchCards)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(sortCards)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(searchCards)->Arg(10'000)->Unit(benchmark::kMillisecond);
BENCHMARK(sortCards)->Arg(10'000)->Unit(benchmark::kMillisecond);

}

int main(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    return runInNewBook(argv, [] { benchmark::RunSpecifiedBenchmarks(); }) ? EXIT_SUCCESS : EXIT_FAILURE;
}
