// Texts of messages: one that was used before, and more than are kept.

#include "util/messages.h"
#include "platform/process.h"

#include <benchmark/benchmark.h>

namespace {

// The results are added up and returned for the callers to pass to DoNotOptimize, so that the
// loads can't be dropped as unused.
int loadTexts(int first, int count, benchmark::State& state)
{
    char buffer[256];
    int found = 0;
    for (auto _ : state)
        for (int number = first; number < first + count; number++)
            found += LoadResStr(number, buffer, sizeof buffer);
    state.SetItemsProcessed(state.iterations() * count);
    return found;
}

void sameText(benchmark::State& state) { benchmark::DoNotOptimize(loadTexts(8000, 1, state)); }
BENCHMARK(sameText);

// Numbers 8000 to 8436 in the same order each round, so 436 other texts are loaded before one
// comes up again.
void allTexts(benchmark::State& state) { benchmark::DoNotOptimize(loadTexts(8000, 437, state)); }
BENCHMARK(allTexts);

}

int main(int argc, char** argv)
{
    // Takes the benchmark flags out of argc and argv before PlatformRun sees them.
    benchmark::Initialize(&argc, argv);
    return platform::PlatformRun(argc, argv, [](platform::HMODULE, const char*, int) {
        benchmark::RunSpecifiedBenchmarks();
        return 0;
    });
}
