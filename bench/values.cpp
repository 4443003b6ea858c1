// What small script values cost beside malloc and free, and a collection; what
// numbers in texts cost beside <charconv>; lists, and long texts by items and
// words.

#include "base/value/chunks.h"
#include "base/value/heap.h"
#include "base/value/simple.h"
#include "base/value/stack.h"

#include <benchmark/benchmark.h>

#include <charconv>
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

namespace {

// Measures the value heap and the conversions, stacks and chunk searches around it. Single and
// many allocations, and both directions between numbers and texts, have a counterpart from the
// standard library; the others stand alone. Each pair works on equal sizes or on the same
// generated data, made before the loop. Benchmarks that need a heap register their own through
// Client, so that no values carry over from one to the next.
constexpr uint32_t sizes[] = {8, 4, 8, 12, 24, 8, 40, 10};

// Ties a registered heap to the packet that the value functions take. It must not be copied, as
// both copies would deregister the same heap, and values made with it are of no use once it has
// gone.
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
        // Without this the compiler may drop the pair of malloc and free altogether.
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
        // Both allocators get the same sequence of eight sizes over and over: block 4 has 24
        // bytes, and so has block 12.
        for (size_t i = 0; i < count; i++)
            all[i] = make(sizes[i % std::size(sizes)]);
        // 7919 is prime and divides neither 1000 nor 100,000, so each block is dropped exactly
        // once. With 1000 the order begins 0, 919, 838, 757. A count that is a multiple of 7919
        // would free some blocks again and again and leave the rest.
        for (size_t i = 0; i < count; i++)
            drop(all[i * 7919 % count]);
    }
    state.SetItemsProcessed(int64_t(state.iterations() * count));
}

void heapMany(benchmark::State& state)
{
    Client client;
    many(
        state, [&](uint32_t size) { return VLHeapAlloc(client.heap, 0, KindDouble, size); },
        [&](void* data) { VLHeapFree(client.heap, data); });
}

void mallocMany(benchmark::State& state)
{
    many(
        state, [](uint32_t size) { return std::malloc(size); }, [](void* data) { std::free(data); });
}

void frame(benchmark::State& state)
{
    Client client;
    HeapCreateFrame(client.heap, 0, 0);
    for (auto _ : state) {
        HeapCreateFrame(client.heap, 0, 0);
        // No VLHeapFree follows, as the release of the frame ends the block.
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
        // Each round marks all texts anew before it sweeps. One left out would be swept away, and
        // the next round would mark a value that is gone.
        for (const VALUE value : live)
            VALUEmark(&client.packet, value);
        HeapSweepFrame(client.heap, 0);
    }
    state.SetItemsProcessed(int64_t(state.iterations() * live.size()));
}

// Numbers as scripts have them: whole, with few digits, and results of divisions.
std::vector<double> someNumbers()
{
    // The fixed seed gives each caller the same numbers, so textOfNumber and toChars convert the
    // same ones.
    std::mt19937 random(1);
    std::vector<double> numbers;
    // By thirds: whole numbers up to 99,999, numbers with at most two decimals such as 123.45, and
    // sevenths, which mostly need all the digits of a double.
    for (int i = 0; i < 1000; i++)
        numbers.push_back(i % 3 == 0 ? random() % 100'000 : i % 3 == 1 ? random() % 100'000 / 100.0 : random() / 7.0);
    return numbers;
}

std::vector<std::string> someTexts()
{
    std::vector<std::string> texts;
    // The shortest form of a double takes at most 24 characters. to_chars writes no closing zero
    // but returns the end, so each text is made from the two pointers.
    char buffer[32];
    for (const double number : someNumbers())
        texts.emplace_back(buffer, std::to_chars(buffer, buffer + sizeof buffer, number).ptr);
    return texts;
}

void textOfNumber(benchmark::State& state)
{
    Client client;
    std::vector<VALUE> values;
    // The address of the new element is used at once; the next emplace_back may move the vector.
    for (const double number : someNumbers())
        VALUEnewDOUBLE(&client.packet, &values.emplace_back(), number);
    for (auto _ : state)
        for (const VALUE value : values) {
            VALUE text;
            VALUEtoSTRING(&client.packet, &text, value);
            // Freed within the loop, so the time includes making and dropping a value, where
            // toChars reuses one buffer.
            VALUEfree(&client.packet, text);
        }
    state.SetItemsProcessed(int64_t(state.iterations() * values.size()));
}

void toChars(benchmark::State& state)
{
    const std::vector<double> numbers = someNumbers();
    char buffer[32];
    for (auto _ : state)
        for (const double number : numbers) {
            benchmark::DoNotOptimize(std::to_chars(buffer, buffer + sizeof buffer, number).ptr);
            // The returned end alone doesn't keep the digits alive. This makes the compiler assume
            // that the buffer is read.
            benchmark::ClobberMemory();
        }
    state.SetItemsProcessed(int64_t(state.iterations() * numbers.size()));
}

void numberOfText(benchmark::State& state)
{
    Client client;
    std::vector<VALUE> values;
    for (const std::string& text : someTexts())
        newString(&client.packet, &values.emplace_back(), text);
    for (auto _ : state)
        for (const VALUE text : values) {
            VALUE number;
            VALUEfromSTRING(&client.packet, KindDouble, &number, text);
            VALUEfree(&client.packet, number);
        }
    state.SetItemsProcessed(int64_t(state.iterations() * values.size()));
}

void fromChars(benchmark::State& state)
{
    const std::vector<std::string> texts = someTexts();
    for (auto _ : state)
        for (const std::string& text : texts) {
            double number;
            // On failure number would stay unset, but these texts come from to_chars, so each of
            // them can be read.
            std::from_chars(text.data(), text.data() + text.size(), number);
            benchmark::DoNotOptimize(number);
        }
    state.SetItemsProcessed(int64_t(state.iterations() * texts.size()));
}

void pushAndPop(benchmark::State& state)
{
    Client client;
    const int64_t count = state.range(0);
    VALUE stack, value;
    VALUEnewSTACK(&client.packet, &stack, 0);
    for (auto _ : state) {
        for (int64_t i = 0; i < count; i++) {
            VALUEnewFromLong(&client.packet, &value, int32_t(i));
            STACKpushOne(&client.packet, stack, value);
        }
        // Takes off as many as were pushed, so each round begins with an empty stack. An item in
        // the result is one push and one pop.
        for (int64_t i = 0; i < count; i++)
            STACKpop(&client.packet, stack, &value);
    }
    state.SetItemsProcessed(state.iterations() * count);
}

std::string wordsWith(const char* separator)
{
    std::string text;
    // The separator goes before each word but the first, so there are 8000 words and no empty one
    // at the end. They begin w0, wo1, wor2, word3, w4. With commas or spaces the text has 51,119
    // characters, with line ends 59,118. Both fit the 16 bits in which eachChunk passes the
    // length, so longer words or more of them need a check against 65,535.
    for (int i = 0; i < 8000; i++)
        text += (i ? separator : "") + std::string("word").substr(0, size_t(1 + i % 4)) + std::to_string(i % 1000);
    return text;
}

// A text of 8000 items becomes a list and a text again.
void splitAndJoin(benchmark::State& state)
{
    Client client;
    HeapCreateFrame(client.heap, 0, 0);
    VALUE text;
    newString(&client.packet, &text, wordsWith(","));
    for (auto _ : state) {
        HeapCreateFrame(client.heap, 0, 0);
        // The list and the joined text go into the inner frame and end with it, so they aren't
        // freed one by one. The text itself was made before that frame and serves each round. The
        // packet is set back to 0 before the frame is released, so that it doesn't name one that
        // is gone.
        client.packet.frame = 2;
        VALUE stack, joined;
        VALUEfromSTRING(&client.packet, KindStack, &stack, text);
        VALUEtoSTRING(&client.packet, &joined, stack);
        client.packet.frame = 0;
        HeapReleaseFrame(client.heap);
    }
    state.SetItemsProcessed(state.iterations() * 8000);
}

// Each chunk by its number, as a loop in a script asks for them.
void eachChunk(benchmark::State& state)
{
    const uint16_t type = uint16_t(state.range(0));
    // Each type gets the separator that divides it, so that there are 8000 chunks to find in all
    // three cases.
    const std::string text = wordsWith(type == ChunkItem ? "," : type == ChunkWord ? " " : "\r\n");
    FoundChunk found;
    for (auto _ : state)
        for (uint16_t i = 1; i <= 8000; i++) {
            // Each call gets the whole text and just a number, and the loop doesn't pass on where
            // the last chunk ended.
            CdbCHUNKfind(type, i, 0, text.data(), uint16_t(text.size()), &found);
            benchmark::DoNotOptimize(found);
        }
    state.SetItemsProcessed(state.iterations() * 8000);
}

BENCHMARK(heapOne);
BENCHMARK(mallocOne);
BENCHMARK(heapMany)->Arg(1000)->Arg(100'000);
BENCHMARK(mallocMany)->Arg(1000)->Arg(100'000);
BENCHMARK(frame);
BENCHMARK(collection)->Unit(benchmark::kMillisecond);
BENCHMARK(textOfNumber);
BENCHMARK(toChars);
BENCHMARK(numberOfText);
BENCHMARK(fromChars);
BENCHMARK(pushAndPop)->Arg(10)->Arg(10'000);
BENCHMARK(splitAndJoin)->Unit(benchmark::kMicrosecond);
BENCHMARK(eachChunk)->Arg(ChunkItem)->Arg(ChunkLine)->Arg(ChunkWord)->Unit(benchmark::kMillisecond);

}

BENCHMARK_MAIN();
