// What the compiler does beside compiling a whole script, which bench/scripts.cpp
// measures: small ones, checking alone, and bringing back the text.

#include "compiler/compiler.h"
#include "bench/source.h"
#include "platform/memory.h"
#include "platform/process.h"
#include "util/language.h"

#include <benchmark/benchmark.h>

#include <string>

namespace {

// The kind goes above the low 26 bits, and the number 1 below it. The braces make the kind
// unsigned before the shift, so the shift can't overflow a signed int.
constexpr VALUE book{uint32_t{KindCdbBook} << 26 | 1};

void compile(benchmark::State& state, const std::string& text, uint32_t flags)
{
    ENVPACKET packet;
    for (auto _ : state) {
        COMPILECTX made{.packet = &packet};
        if (!CompilerCompileText(&made, book, text.c_str(), flags)) {
            state.SkipWithError(made.errorText);
            break;
        }
        // Each round starts with a new COMPILECTX, so what it received is freed here, or memory
        // would grow with the rounds. Either handle may be null, and the other is still freed.
        for (const HGLOBAL each : {made.block, made.source})
            if (each)
                GlobalFree(each);
    }
    // Items are line ends, so the rate reads as lines per second.
    state.SetItemsProcessed(state.iterations() * std::count(text.begin(), text.end(), '\n'));
}

void smallScript(benchmark::State& state) { compile(state, sourceToCompile(1), compiler::COMPILE_BLOCK); }
void checkOnly(benchmark::State& state) { compile(state, sourceToCompile(60), 1); }

void expandText(benchmark::State& state)
{
    const std::string text = sourceToCompile(60);
    COMPILECTX made;
    // The text is converted once, outside the timing. The rounds then expand that one source block
    // again and again.
    CompilerJustSetText(&made, text.c_str(), 0);
    for (auto _ : state) {
        ExpandedText expanded;
        CompilerExpandText(&expanded, GlobalLock(made.source));
        GlobalFree(expanded.text);
    }
    state.SetBytesProcessed(state.iterations() * int64_t(text.size()));
    GlobalFree(made.source);
}

BENCHMARK(smallScript);
BENCHMARK(checkOnly);
BENCHMARK(expandText);

}

int main(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    // The last argument, zero, keeps a value that is already set.
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    return platform::PlatformRun(argc, argv, [](platform::HMODULE, const char*, int) {
        benchmark::RunSpecifiedBenchmarks();
        return 0;
    });
}
