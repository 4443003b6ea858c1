// Looking a name up in a built-in table against a hash table of the same names:
// at most twice its time.

#include "util/names.h"
#include "platform/process.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <string>
#include <unordered_map>
#include <vector>

namespace {

// Built at the first call by trying all 65,536 values of a 16-bit number and keeping the names
// that the table knows. Later calls return the same vector.
const std::vector<std::string>& keywords()
{
    static const std::vector<std::string> names = [] {
        std::vector<std::string> all;
        char name[261];
        for (uint32_t number = 0; number < 0x10000; number++)
            if (SymLookupName(SYM_KEYWORDS, uint16_t(number), name, sizeof name))
                all.emplace_back(name);
        return all;
    }();
    return names;
}

void tableOfNames(benchmark::State& state)
{
    for (auto _ : state)
        for (const std::string& name : keywords())
            benchmark::DoNotOptimize(SymLookupNumber(SYM_KEYWORDS, name.c_str()));
    // Counts names, not rounds, so the reported rate is that of a single look-up.
    state.SetItemsProcessed(int64_t(state.iterations() * keywords().size()));
}
BENCHMARK(tableOfNames);

// Letter case doesn't count for the hash table either.
void hashTable(benchmark::State& state)
{
    // Folds a copy through characterTable. It serves for filling the map and again inside the
    // timed loop, since a look-up that ignores case has to fold its key first.
    const auto lower = [](const char* name) {
        std::string folded(name);
        for (char& c : folded)
            c = char(characterTable[uint8_t(c)].folded);
        return folded;
    };
    std::unordered_map<std::string, uint32_t> numbers;
    // The loop below looks up these same names folded the same way, so find has an entry for each
    // and its result can be dereferenced untested.
    for (const std::string& name : keywords())
        numbers[lower(name.c_str())] = SymLookupNumber(SYM_KEYWORDS, name.c_str());
    for (auto _ : state)
        for (const std::string& name : keywords())
            benchmark::DoNotOptimize(numbers.find(lower(name.c_str()))->second);
    state.SetItemsProcessed(int64_t(state.iterations() * keywords().size()));
}
BENCHMARK(hashTable);

int run(HMODULE, const char*, int)
{
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}

}

int main(int argc, char** argv)
{
    // The last argument 0 keeps a value that is already set, so the benchmark can be run with
    // another Qt platform from outside.
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    benchmark::Initialize(&argc, argv);
    return PlatformRun(argc, argv, run);
}
