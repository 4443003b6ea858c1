/*
 * Pins down two packed formats, runs and copies, by exact bytes, by round trips of random data and
 * by damaged input. The unpackers are told the size that must come out and refuse packed bytes
 * that don't yield it.
 */
#include "base/display/bytepacking.h"

#include "tools/longloops.h"

#include <doctest/doctest.h>

#include <random>

using namespace base;

namespace {

using Buffer = std::vector<std::byte>;

Buffer bytesOf(std::initializer_list<int> numbers)
{
    Buffer bytes;
    for (const int number : numbers)
        bytes.push_back(std::byte(number));
    return bytes;
}

// From noise alone to mostly runs.
Buffer randomBytes(std::mt19937& random, size_t size)
{
    Buffer bytes;
    for (const size_t runsInTen = random() % 4; bytes.size() < size;)
        bytes.insert(bytes.end(), random() % 10 < runsInTen ? 1 + random() % 7 : 1, std::byte(random()));
    bytes.resize(size);
    return bytes;
}

}

TEST_CASE("packed bytes are those that books hold")
{
    // As runs: a count of 3, then 247 for two literal bytes, 3 for a run of 3 + 3 sevens, and 246
    // for one literal. As copies: a literal of 2 + 1 bytes, a copy of 5, one more literal and a
    // zero count as the end.
    const Buffer data = bytesOf({1, 2, 7, 7, 7, 7, 7, 7, 3});
    CHECK(PackRunBytes(data) == bytesOf({3, 0, 247, 1, 2, 3, 7, 246, 3}));
    CHECK(*ImageLzPack(data) == bytesOf({3, 0, 2, 1, 2, 7, 0x81, 0, 0, 0, 3, 0, 0}));
    // Each chunk of 64 KB: a count, one literal, and copies of up to 2051 bytes.
    CHECK(ImageLzPack(Buffer(200'000))->size() == 3 * (2 + 2 + 32 * 3) + (2 + 2 + 2 * 3) + 2);
    CHECK(ImageLzPack(data, [](size_t) { return false; }).status() == Status::Cancelled);
}

TEST_CASE("whatever is packed unpacks to itself, wherever a window ends")
{
    std::mt19937 random(1);
    for (int i = 0; i < stepsOr(120); i++) {
        // Noise grows by a 128th as copies, and by a tenth as runs.
        constexpr size_t starts[] = {0, 65'530, 65'015, 59'565};
        // Adding 0 to 20 to a start steps over the limit of 65536: 65015 bytes of noise become
        // about 65523 as copies.
        const size_t size = i % 40 == 39 ? 200'000 : starts[i % 4] + random() % 21;
        const Buffer data = randomBytes(random, size);
        CAPTURE(i);
        const Result<Buffer> runs = UnpackRunBytes(PackRunBytes(data), size),
                             copies = ImageLzUnpack(*ImageLzPack(data), size);
        REQUIRE((runs && *runs == data));
        REQUIRE((copies && *copies == data));
    }
}

TEST_CASE("damaged packed bytes are refused")
{
    // 5 stands for a run of 8, so 7 is too few and 9 too many; 250 promises five literal bytes
    // where one follows.
    CHECK(!UnpackRunBytes(bytesOf({1, 0, 5, 7}), 7));
    CHECK(!UnpackRunBytes(bytesOf({1, 0, 5, 7}), 9));
    CHECK(!UnpackRunBytes(bytesOf({1, 0, 250, 7}), 5));
    CHECK(!UnpackRunBytes(bytesOf({1, 0, 5, 7}), 0xFFFFFFFF));
    CHECK(!ImageLzUnpack(bytesOf({2, 0, 0, 7, 0x80, 1, 0}), 5));
    CHECK(!ImageLzUnpack(bytesOf({2, 0, 0, 7, 0x80, 0}), 5));
}
