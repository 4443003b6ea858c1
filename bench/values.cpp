// What small script values cost beside malloc and free, and a collection.

#include "base/value/heap.h"
#include "base/value/value.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <vector>

namespace {

constexpr uint32_t sizes[] = {8, 4, 8, 12, 24, 8, 40, 10};

struct Client {
    Client() : heap(HeapRegister(nullptr)) { packet.heap = heap; }
    ~Client() { HeapDeregister(heap); }

    VALUEHEAP* heap;
    ENVPACKET packet;
};

// Made and dropped at once, as the steps of a calculation are.
void heapOne(benchmark::State& state)
{
    Client client;
    for (auto _ : state) {
        void* const data = VLHeapAlloc(client.heap, 0, KindDouble, 8);
        benchmark::DoNotOptimize(data);
        VLHeapFree(client.heap, data);
    }
}

void mallocOne(benchmark::State& state)
{
    for (auto _ : state) {
        void* const data = std::malloc(8);
        benchmark::DoNotOptimize(data);
        std::free(data);
    }
}

// Made in a row, then dropped in another order.
template<class Make, class Drop> void many(benchmark::State& state, Make make, Drop drop)
{
    const size_t count = size_t(state.range(0));
    std::vector<void*> all(count);
    for (auto _ : state) {
        for (size_t i = 0; i < count; i++)
            all[i] = make(sizes[i % std::size(sizes)]);
        for (size_t i = 0; i < count; i++)
            drop(all[i * 7919 % count]);
    }
    state.SetItemsProcessed(int64_t(state.iterations() * count));
}

void heapMany(benchmark::State& state)
{
    Client client;
    many(state, [&](uint32_t size) { return VLHeapAlloc(client.heap, 0, KindDouble, size); },
         [&](void* data) { VLHeapFree(client.heap, data); });
}

void mallocMany(benchmark::State& state)
{
    many(state, [](uint32_t size) { return std::malloc(size); }, [](void* data) { std::free(data); });
}

void frame(benchmark::State& state)
{
    Client client;
    HeapCreateFrame(client.heap, 0, 0);
    for (auto _ : state) {
        HeapCreateFrame(client.heap, 0, 0);
        benchmark::DoNotOptimize(VLHeapAlloc(client.heap, 2, KindDouble, 8));
        HeapReleaseFrame(client.heap);
    }
}

// Marks and sweeps a million texts, all of them still in use.
void collection(benchmark::State& state)
{
    Client client;
    std::vector<VALUE> live(1'000'000);
    for (VALUE& value : live)
        VALUEnewSTRING(&client.packet, &value, "a text", 6);
    for (auto _ : state) {
        for (const VALUE value : live)
            VALUEmark(&client.packet, value);
        HeapSweepFrame(client.heap, 0);
    }
    state.SetItemsProcessed(int64_t(state.iterations() * live.size()));
}

BENCHMARK(heapOne);
BENCHMARK(mallocOne);
BENCHMARK(heapMany)->Arg(1000)->Arg(100'000);
BENCHMARK(mallocMany)->Arg(1000)->Arg(100'000);
BENCHMARK(frame);
BENCHMARK(collection)->Unit(benchmark::kMillisecond);

}

BENCHMARK_MAIN();
