#include "common/records.h"

#include <doctest/doctest.h>

namespace {

struct Pair {
    uint16_t a = 0;
    uint32_t b = 0;
    static constexpr void layout(auto& bytes, auto& p) { bytes.fields(p.a, p.b); }
};

struct Sample {
    uint8_t kind = 0;
    Pair pairs[2];
    int16_t last = 0;
    static constexpr void layout(auto& bytes, auto& s)
    {
        bytes.fields(s.kind);
        bytes.unused(3);
        bytes.fields(s.pairs, s.last);
    }
};

}

static_assert(storedSize<Sample>() == 18);

TEST_CASE("a record is written packed and little-endian, and read back only when complete")
{
    const Sample sample{7, {{1, 2}, {0x1234, 0x89ABCDEF}}, -2};
    const auto bytes = writeRecord(sample);
    const uint8_t expected[] = {7, 0, 0, 0, 1, 0, 2, 0, 0, 0, 0x34, 0x12, 0xEF, 0xCD, 0xAB, 0x89, 0xFE, 0xFF};
    REQUIRE(bytes.size() == sizeof expected);
    CHECK(std::memcmp(bytes.data(), expected, sizeof expected) == 0);

    const auto read = readRecord<Sample>(bytes);
    REQUIRE(read);
    CHECK(read->pairs[1].b == 0x89ABCDEF);
    CHECK(read->last == -2);
    for (size_t length = 0; length < bytes.size(); length++)
        CHECK(readRecord<Sample>(std::span(bytes).first(length)).status() == Status::Damaged);
}
