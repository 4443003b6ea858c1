// Steps of scripts that work on arrays and numbers: elements in place and through
// the functions that check everything, and conversions of numbers.

#include "base/value/array.h"
#include "base/value/convert.h"
#include "base/value/heap.h"
#include "base/value/simple.h"

#include <benchmark/benchmark.h>

#include <cstring>

namespace {

// Times the array and number work of scripts. The three sieves run one common loop and differ in
// how they reach an element: as a bare 16-bit number in place, as a value through the checking
// functions, or as a value in place. The other benchmarks fill an array that starts without sizes
// and repeat conversions of numbers and of a text. Each benchmark has a heap and packet of its
// own, so none works on values of another.
enum : uint16_t { IntType = 41, LongType = 44 };

struct Client {
    // The packet needs its heap before the first value is made, and the heap goes when the
    // benchmark's scope ends.
    Client() : heap(HeapRegister(nullptr)) { packet.heap = heap; }
    ~Client() { HeapDeregister(heap); }

    // The number of sizes is the number of dimensions. Type 0 with 4 bytes is used for elements
    // that are values themselves.
    VALUE array(uint16_t type, uint16_t elementSize, std::initializer_list<uint16_t> sizes)
    {
        VALUE made;
        VALUEnewArray(&packet, &made, type, elementSize, uint16_t(sizes.size()), sizes.begin());
        return made;
    }

    VALUEHEAP* heap;
    ENVPACKET packet;
};

// All primes up to 50,000, as a script finds them: every step reaches its element anew.
template<class Get, class Set> void sieve(benchmark::State& state, Get get, Set set)
{
    // Equals the size of the callers' arrays and is itself used as an index. It has to fit into
    // uint16_t, to which the indexes are cast.
    constexpr uint32_t limit = 50000;
    uint64_t steps = 0;
    for (auto _ : state) {
        for (uint32_t i = 2; i <= limit; i++, steps++)
            set(uint16_t(i), 0);
        // 1 marks a multiple. The loop ends after 223, as 224 * 224 is 50,176. For 5 the marking
        // starts at 25, since 10, 15 and 20 were marked by 2 and 3.
        for (uint32_t i = 2; i * i <= limit; i++, steps++)
            if (!get(uint16_t(i)))
                for (uint32_t j = i * i; j <= limit; j += i, steps++)
                    set(uint16_t(j), 1);
    }
    // The steps were counted through all iterations, so they aren't multiplied by their number.
    state.SetItemsProcessed(int64_t(steps));
}

void sieveInPlace(benchmark::State& state)
{
    Client client;
    const VALUE array = client.array(IntType, 2, {50000});
    const auto at = [&](uint16_t i) { return findArrayElement(&client.packet, array, 2, 1, &i); };
    sieve(
        state,
        [&](uint16_t i) {
            // Copying the bytes makes no demand on the alignment of the element.
            int16_t n;
            std::memcpy(&n, at(i), 2);
            return n != 0;
        },
        [&](uint16_t i, int16_t n) { std::memcpy(at(i), &n, 2); });
}

void sieveOfValues(benchmark::State& state)
{
    Client client;
    const VALUE array = client.array(0, 4, {50000});
    sieve(
        state,
        [&](uint16_t i) {
            VALUE v;
            ValueArrayGetValue(&client.packet, &v, array, 1, &i);
            return integerOf(v) != 0;
        },
        [&](uint16_t i, int16_t n) {
            VALUE v;
            ValuenewINTEGER(&client.packet, &v, n);
            ValueArraySet(&client.packet, array, 1, &i, &v);
        });
}

void sieveOfValuesInPlace(benchmark::State& state)
{
    Client client;
    const VALUE array = client.array(0, 4, {50000});
    const auto at = [&](uint16_t i) { return findArrayElement(&client.packet, array, 4, 1, &i); };
    sieve(
        state,
        [&](uint16_t i) {
            VALUE v;
            std::memcpy(&v, at(i), 4);
            return integerOf(v) != 0;
        },
        [&](uint16_t i, int16_t n) {
            // The cast would turn a negative number into a positive one; the sieve writes just 0
            // and 1.
            const VALUE v = makeValue(KindInteger, uint16_t(n));
            std::memcpy(at(i), &v, 4);
        });
}

void append(benchmark::State& state)
{
    Client client;
    for (auto _ : state) {
        VALUE array;
        VALUEnewArray(&client.packet, &array, 0, 4, 1, nullptr);
        for (uint16_t i = 1; i <= 10000; i++) {
            const VALUE number = makeValue(KindInteger, i);
            ValueArraySet(&client.packet, array, 1, &i, &number);
        }
        // Freed within the loop, so the next iteration starts with a new array and the heap
        // doesn't fill up.
        VALUEfree(&client.packet, array);
    }
    state.SetItemsProcessed(int64_t(state.iterations() * 10000));
}

template<auto convert, class Result> void numberAs(benchmark::State& state)
{
    Client client;
    VALUE numbers[2] = {makeValue(KindInteger, 7)};
    VALUEnewDOUBLE(&client.packet, &numbers[1], 2.5);
    Result result;
    for (auto _ : state) {
        // The first argument is the wanted type, the second picks the integer 7 or the real 2.5.
        convert(&client.packet, uint16_t(state.range(0)), &result, numbers[state.range(1)]);
        benchmark::DoNotOptimize(result);
    }
}

void textAsNumber(benchmark::State& state)
{
    Client client;
    VALUE text, result;
    newString(&client.packet, &text, "1234");
    for (auto _ : state) {
        VALUEas(&client.packet, IntType, &result, text);
        benchmark::DoNotOptimize(result);
    }
}

BENCHMARK(sieveInPlace);
BENCHMARK(sieveOfValues);
BENCHMARK(sieveOfValuesInPlace);
BENCHMARK(append);
// Four types with two numbers make eight runs.
BENCHMARK(numberAs<VALUEasC, CDatum>)->ArgsProduct({{10, 40, IntType, LongType}, {0, 1}});
BENCHMARK(numberAs<VALUEas, VALUE>)->ArgsProduct({{40, IntType}, {0, 1}});
BENCHMARK(textAsNumber);

}

BENCHMARK_MAIN();
