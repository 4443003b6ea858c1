/*
 * Makes script arrays, writes and reads them by index, and stores and loads them as byte streams.
 * The Arrays helpers carry the tests: an array made with sizes is fixed, one made without them
 * grows as it is written, and a read comes back as text, or as "error" with its number. The error
 * code lives in the packet that the calls share, so it is reset before such a read. Larger tests
 * compare the array with a map or with its own stored bytes.
 */
#include "base/value/array.h"

#include "base/value/simple.h"
#include "base/value/stack.h"
#include "tests/base/value/client.h"

#include <cstring>
#include <map>
#include <random>

namespace {

using Indexes = std::vector<uint16_t>;

// AnyType arrays hold VALUEs, four bytes each. The other types hold raw numbers, which have to be
// written from memory of just the element's size.
enum : uint16_t { AnyType = 0, RealType = 40, IntType = 41, LongType = 44, LogicalType = 128 };

struct Arrays : Client {
    // Without sizes a null pointer is passed, and that makes the array dynamic. With them there
    // must be one size for each dimension, as the call gets no separate count.
    VALUE make(uint16_t type, uint16_t elementSize, uint16_t dimensions, const Indexes& sizes = {})
    {
        VALUE array;
        REQUIRE(VALUEnewArray(&packet, &array, type, elementSize, dimensions, sizes.empty() ? nullptr : sizes.data()));
        return array;
    }

    // Passes the address of a VALUE, so it suits arrays of AnyType. Raw elements are written with
    // ValueArraySet directly.
    int set(VALUE array, const Indexes& at, std::string_view text)
    {
        const VALUE value = string(text);
        return ValueArraySet(&packet, array, uint16_t(at.size()), at.data(), &value);
    }

    // Flags such as arrayElementMustExist share one argument with the number of indexes, so they
    // are combined with it by an or.
    std::string get(VALUE array, const Indexes& at, uint16_t flags = 0)
    {
        VALUE value;
        // An error left by an earlier call would otherwise show up as the error of this one.
        CDBresetPLErr(&packet);
        return ValueArrayGetValue(&packet, &value, array, uint16_t(at.size() | flags), at.data()) ? text(value)
                                                                                                  : error();
    }

    Indexes sizes(VALUE array)
    {
        ArrayInfo info;
        REQUIRE(ValueArrayInfo(&packet, array, &info));
        return info.sizes;
    }

    // The size is asked for first, and the buffer has exactly that many bytes, so both calls must
    // agree on the length.
    std::vector<std::byte> stored(VALUE value)
    {
        std::vector<std::byte> bytes(VALUEstreamSize(&packet, value));
        REQUIRE(VALUEstoreToStream(&packet, value, bytes));
        return bytes;
    }
};

}

TEST_CASE("a fixed array has its elements from the start, and no others")
{
    Arrays a;
    const VALUE array = a.make(AnyType, 4, 2, {2, 3});
    CHECK(a.get(array, {2, 3}).empty());
    CHECK(a.set(array, {2, 1}, "fourth"));
    CHECK(a.get(array, {2, 1}) == "fourth");
    CHECK(a.get(array, {1, 3}).empty());
    // Indexes start at 1, so 0 is as wrong as one above the size. Here 3 exceeds the first size,
    // 2, and 4 the second, 3.
    for (const Indexes& wrong : {Indexes{3, 1}, Indexes{1, 4}, Indexes{0, 1}})
        CHECK(a.get(array, wrong) == "error 8272");
    // The number of indexes must match the number of dimensions; this has an error of its own,
    // apart from an index out of range.
    CHECK(a.get(array, {1}) == "error 8312");
    CHECK(a.text(array) == "error 8385");
    CHECK(a.get(a.string("x"), {1}) == "error 8267");
}

TEST_CASE("a dynamic array grows to the largest index written")
{
    Arrays a;
    const VALUE list = a.make(AnyType, 4, 1);
    CHECK(a.set(list, {5}, "five"));
    CHECK(a.sizes(list) == Indexes{5});
    // Reading behind the end of a dynamic array gives empty and does not make it grow. With
    // arrayElementMustExist it is an error, but index 4 counts as existing though nothing was
    // written there, since it lies within the size of 5.
    CHECK(a.get(list, {6}).empty());
    CHECK(a.get(list, {6}, arrayElementMustExist) == "error 8272");
    CHECK(a.get(list, {4}, arrayElementMustExist).empty());

    const VALUE cube = a.make(AnyType, 4, 3);
    CHECK(a.set(cube, {2, 40, 1}, "x"));
    // Each dimension keeps its own largest index: {2, 40, 1} and {9, 1, 7} together give 9, 40 and
    // 7. The first element must still be found after the sizes have changed.
    CHECK(a.set(cube, {9, 1, 7}, "y"));
    CHECK(a.sizes(cube) == Indexes{9, 40, 7});
    CHECK(a.get(cube, {2, 40, 1}) == "x");
    CHECK(a.get(cube, {2, 41, 1}).empty());
    CHECK(a.get(cube, {3, 1, 1}).empty());

    // After this call the sizes are back to zero and the old elements read as empty, though the
    // array still has three dimensions.
    CHECK(ValueArrayChkDims(&a.packet, cube, -2, 3, nullptr));
    CHECK(a.sizes(cube) == Indexes{0, 0, 0});
    CHECK(a.get(cube, {2, 40, 1}).empty());
}

TEST_CASE("raw elements are read as numbers of their type")
{
    Arrays a;
    const int16_t number = -5;
    const uint16_t first = 1, second = 2;
    const VALUE integers = a.make(IntType, 2, 1, {2});
    CHECK(ValueArraySet(&a.packet, integers, 1, &first, &number));
    int16_t read = 0;
    CHECK(ValueArrayGet(&a.packet, &read, integers, 1, &first));
    CHECK(read == -5);
    CHECK(a.get(integers, {1}) == "-5");

    // The second element is written first, so the first one exists without a value and reads as
    // false. Any number but zero is true, here -5.
    const VALUE flags = a.make(LogicalType, 2, 1);
    CHECK(ValueArraySet(&a.packet, flags, 1, &second, &number));
    CHECK(a.get(flags, {1}) == "false");
    CHECK(a.get(flags, {2}) == "true");

    const VALUE reals = a.make(RealType, 16, 1);
    CHECK(a.get(reals, {1}) == "0");
    // Laid out to fill the 16 bytes of a real element: two numbers of four bytes, then the double.
    const struct {
        uint32_t isLong, unused;
        double real;
    } half = {0, 0, 0.5};
    CHECK(ValueArraySet(&a.packet, reals, 1, &second, &half));
    CHECK(a.get(reals, {2}) == "0.5");

    const VALUE numbers = a.make(45, 4, 1);
    // Above 2147483647, the largest signed number of 32 bits, so reading it as signed would give a
    // negative text.
    const uint32_t large = 4000000000;
    CHECK(ValueArraySet(&a.packet, numbers, 1, &first, &large));
    CHECK(a.get(numbers, {1}) == "4000000000");
}

TEST_CASE("arrays larger than a heap page keep every element apart")
{
    Arrays a;
    std::mt19937 random(7);
    // Far more elements lie between two first indexes than 16 bits can count.
    const struct {
        Indexes sizes;
        bool fixed;
    } cases[] = {{{3, 300, 300}, true}, {{65535}, true}, {{65535}, false}, {{500, 200}, false}};
    for (const auto& c : cases) {
        // The sizes of a dynamic case are not passed on; they merely limit the indexes drawn
        // below.
        const VALUE array = a.make(LongType, 4, uint16_t(c.sizes.size()), c.fixed ? c.sizes : Indexes());
        std::map<Indexes, int32_t> model;
        for (int32_t i = 1; i <= 20000; i++) {
            Indexes at;
            for (const uint16_t size : c.sizes)
                at.push_back(uint16_t(1 + random() % size));
            REQUIRE(ValueArraySet(&a.packet, array, uint16_t(at.size()), at.data(), &i));
            // The same indexes can be drawn twice, and then the map keeps the later number, as the
            // array must.
            model[at] = i;
        }
        bool same = true;
        for (const auto& [at, number] : model) {
            int32_t read = 0;
            same = same && ValueArrayGet(&a.packet, &read, array, uint16_t(at.size()), at.data()) && read == number;
            // The quick search may give null, and then the ordinary read above has to do. When it
            // does find a place, the bytes there must be the same number.
            if (const std::byte* quick = findArrayElement(&a.packet, array, 4, uint16_t(at.size()), at.data()))
                same = same && quick && std::memcmp(quick, &number, 4) == 0;
        }
        CHECK(same);
        VALUEfree(&a.packet, array);
    }
}

TEST_CASE("what an array holds survives a collection, and nothing else does")
{
    Arrays a;
    const VALUE array = a.make(AnyType, 4, 2);
    for (uint16_t i = 1; i <= 50; i++)
        for (uint16_t j = 1; j <= 50; j++)
            CHECK(a.set(array, {i, j}, std::to_string(i * j)));
    // The sweep frees what isn't marked, so the mark has to come first. It must reach the 2500
    // texts through the array, as nothing else marks them.
    VALUEmark(&a.packet, array);
    HeapSweepFrame(a.heap, 0);
    a.string("new texts take the place of those that are gone");
    bool same = true;
    for (uint16_t i = 1; i <= 50; i++)
        for (uint16_t j = 1; j <= 50; j++)
            same = same && a.get(array, {i, j}) == std::to_string(i * j);
    CHECK(same);
}

TEST_CASE("an array can't come to hold itself")
{
    Arrays a;
    const uint16_t first = 1;
    const VALUE array = a.make(AnyType, 4, 1);
    CHECK(a.set(array, {2}, "two"));
    // What is stored is a copy of the array as it was before this call: its second element is
    // "two" and its first is still empty. Marking it therefore comes to an end.
    CHECK(ValueArraySet(&a.packet, array, 1, &first, &array));
    VALUE inner;
    CHECK(ValueArrayGet(&a.packet, &inner, array, 1, &first));
    CHECK(a.get(inner, {2}) == "two");
    CHECK(a.get(inner, {1}).empty());
    CHECK(VALUEmark(&a.packet, array));

    // Each step adds a level.
    int steps = 0;
    // The array takes a copy of itself again and again, so the nesting grows until the call
    // refuses with 8058. What was built up to then must still be fit for storing.
    while (steps < 1000 && ValueArraySet(&a.packet, array, 1, &first, &array))
        steps++;
    CHECK(steps < 1000);
    CHECK(a.packet.code == 8058);
    CHECK(VALUEstreamSize(&a.packet, array) > 0);
}

TEST_CASE("a stored array has the bytes that books have")
{
    Arrays a;
    // One of the two elements is left unwritten, so the bytes cover a filled element and an empty
    // one.
    const VALUE array = a.make(AnyType, 4, 1, {2});
    CHECK(a.set(array, {1}, "ab"));
    constexpr uint8_t expected[] = {
        17, 0,                                    // kind
        2,  0, 0, 0, 0,   0,   0, 1, 4, 0, 1, 0,  // 2 elements, fixed, type 0 as a kind, 4 bytes, VALUEs
        26, 0, 0, 0, 26,  0,   0, 0, 1, 0,        // first and last block, one dimension
        2,  0, 1, 0,                              // its size and stride
        26, 0, 0, 0, 26,  0,   0, 0, 2, 0, 2, 0,  // a ring of one block, room for 2, 2 used
        46, 0, 0, 0, 53,  0,   0, 0,              // where the elements are
        9,  0, 2, 0, 'a', 'b', 0, 1, 0, 1, 0, 0, 4,
    };
    const auto bytes = a.stored(array);
    // The sizes must agree before the bytes are compared, or memcmp could read behind the shorter
    // one.
    REQUIRE(bytes.size() == sizeof expected);
    CHECK(std::memcmp(bytes.data(), expected, sizeof expected) == 0);
}

TEST_CASE("stored arrays come back as they were")
{
    Arrays a;
    std::vector<VALUE> all;
    all.push_back(a.make(AnyType, 4, 2, {3, 4}));
    for (uint16_t i = 1; i <= 3; i++)
        for (uint16_t j = 1; j <= 4; j++)
            CHECK(a.set(all[0], {i, j}, std::string(i, 'a') + std::to_string(j)));
    all.push_back(a.make(AnyType, 4, 3));
    CHECK(a.set(all[1], {3, 1, 2}, "deep"));
    CHECK(a.set(all[1], {1, 5, 1}, "wide"));
    all.push_back(a.make(AnyType, 4, 1));
    for (const VALUE inner : {all[0], all[1], makeValue(KindInteger, 7)}) {
        // Two past the current size, so the values land at 2, 4 and 6 with unwritten gaps between
        // them. Two of them are arrays, which makes this an array of arrays.
        const auto at = uint16_t(a.sizes(all[2])[0] + 2);
        CHECK(ValueArraySet(&a.packet, all[2], 1, &at, &inner));
    }
    all.push_back(a.make(LongType, 4, 1, {60000}));  // several blocks in a book
    for (const uint16_t at : {1, 8192, 8193, 60000}) {
        // The last number is 180000, too large for 16 bits, so a cut to the width of the index
        // would be noticed.
        const int32_t number = at * 3;
        CHECK(ValueArraySet(&a.packet, all[3], 1, &at, &number));
    }
    all.push_back(a.make(AnyType, 4, 2));  // nothing written yet
    for (const VALUE array : all) {
        const auto bytes = a.stored(array);
        const VALUE loaded = VALUEloadFromStream(&a.packet, bytes);
        REQUIRE(kindOf(loaded) == KindArray);
        CHECK(a.sizes(loaded) == a.sizes(array));
        // Storing the loaded array once more compares all it holds, nested arrays and gaps
        // included, without reading each element.
        CHECK(a.stored(loaded) == bytes);
    }
    const VALUE loaded = VALUEloadFromStream(&a.packet, a.stored(all[1]));
    CHECK(a.get(loaded, {3, 1, 2}) == "deep");
    CHECK(a.get(loaded, {1, 5, 1}) == "wide");
    CHECK(a.get(loaded, {2, 5, 1}).empty());
}
