// Small blocks beside malloc's, which they should not be slower than.

#include "platform/memory.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <random>
#include <vector>

using namespace platform;

namespace {

// Two hundred live blocks, one replaced in each round, as lists and texts of a
// running script do it.
template<class Allocate, class Release> void replaceBlocks(benchmark::State& state, Allocate allocate, Release release)
{
    using Block = decltype(allocate(size_t{1}));
    // The seed is fixed, so each allocator gets the same sequence of slots and sizes and the times
    // can be compared.
    std::mt19937 random(1);
    // The steps are drawn before the clock starts, so the random generator costs the loop nothing.
    // After 4096 rounds the index wraps and they repeat.
    std::vector<std::pair<uint8_t, uint16_t>> steps(4096);
    // Slots run from 0 to 199 and sizes from 8 to 127 bytes, so the slot fits its uint8_t and
    // indexes the 200 blocks below.
    for (auto& [block, size] : steps)
        block = uint8_t(random() % 200), size = uint16_t(8 + random() % 120);
    std::vector<Block> blocks(200);
    // Filling each slot first means that the loop can release before it allocates, without a test
    // for an empty slot.
    for (Block& block : blocks)
        block = allocate(32);
    size_t i = 0;
    for (auto _ : state) {
        const auto [block, size] = steps[i++ % steps.size()];
        release(blocks[block]);
        blocks[block] = allocate(size);
    }
    for (const Block block : blocks)
        release(block);
}

void plainMalloc(benchmark::State& state)
{
    replaceBlocks(
        state, [](size_t size) { return std::malloc(size); }, [](void* block) { std::free(block); });
}
BENCHMARK(plainMalloc);

void processHeap(benchmark::State& state)
{
    const HANDLE heap = GetProcessHeap();
    replaceBlocks(
        state, [&](size_t size) { return HeapAlloc(heap, 0, size); }, [&](void* block) { HeapFree(heap, 0, block); });
}
BENCHMARK(processHeap);

void heapInOneSlot(benchmark::State& state)
{
    // The blocks ask for at most 200 * 127 = 25,400 bytes together, well below the maximum of
    // 65535 given here.
    const HANDLE heap = HeapCreate(0, 2048, 65535);
    replaceBlocks(
        state, [&](size_t size) { return HeapAlloc(heap, 0, size); }, [&](void* block) { HeapFree(heap, 0, block); });
    HeapDestroy(heap);
}
BENCHMARK(heapInOneSlot);

void globalBlocks(benchmark::State& state)
{
    replaceBlocks(
        state, [](size_t size) { return GlobalAlloc(GMEM_MOVEABLE, size); }, [](HGLOBAL block) { GlobalFree(block); });
}
BENCHMARK(globalBlocks);

void lockedGlobalBlock(benchmark::State& state)
{
    const HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE, 10);
    for (auto _ : state) {
        benchmark::DoNotOptimize(GlobalLock(block));
        GlobalUnlock(block);
    }
    GlobalFree(block);
}
BENCHMARK(lockedGlobalBlock);

}

BENCHMARK_MAIN();
