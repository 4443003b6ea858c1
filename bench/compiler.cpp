// What the compiler does beside compiling a whole script, which bench/scripts.cpp
// measures: small ones, checking alone, and bringing back the text.

#include "compiler/compiler.h"
#include "platform/memory.h"
#include "platform/process.h"
#include "util/language.h"

#include <benchmark/benchmark.h>

#include <string>

namespace {

constexpr VALUE book{uint32_t{KindCdbBook} << 26 | 1};

constexpr std::string_view handler = R"(
to get countLong%d txt, minLen
    local int n
    step i from 1 to wordCount(txt)
        if charCount(word i of txt) >= minLen
            increment n
        end if
    end step
    return n
end countLong%d

to handle refresh%d changed
    -- shows how much there is, and keeps the rest for later
    local long total
    total = 0
    while total < 100 and changed
        total = total + countLong%d(text of field "log", 4)
        if total > 50 then
            text of field "state" of this page = "many: " & total
            break while
        else
            put total * 2 + 1 into rest
        end if
    end while
    fillColor of self = red
    send update rest, total to this page
end refresh%d
)";

std::string script(int handlers)
{
    std::string all;
    for (int n = 0; n < handlers; n++) {
        std::string each(handler);
        for (size_t at; (at = each.find("%d")) != each.npos;)
            each.replace(at, 2, std::to_string(n));
        all += each;
    }
    return all;
}

void compile(benchmark::State& state, const std::string& text, uint32_t flags)
{
    ENVPACKET packet;
    for (auto _ : state) {
        COMPILECTX made{.packet = &packet};
        if (!CompilerCompileText(&made, book, text.c_str(), flags)) {
            state.SkipWithError(made.errorText);
            break;
        }
        for (const HGLOBAL each : {made.block, made.source})
            if (each)
                GlobalFree(each);
    }
    state.SetItemsProcessed(state.iterations() * std::count(text.begin(), text.end(), '\n'));
}

void smallScript(benchmark::State& state) { compile(state, script(1), compiler::COMPILE_BLOCK); }
void checkOnly(benchmark::State& state) { compile(state, script(60), 1); }

void expandText(benchmark::State& state)
{
    const std::string text = script(60);
    COMPILECTX made;
    CompilerJustSetText(&made, text.c_str(), 0);
    for (auto _ : state) {
        EXPANDEDTEXT expanded;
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
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    return platform::PlatformRun(argc, argv, [](platform::HMODULE, const char*, int) {
        benchmark::RunSpecifiedBenchmarks();
        return 0;
    });
}
