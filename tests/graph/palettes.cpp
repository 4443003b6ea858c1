// Palettes, through the utilities, which load the library.

#include "platform/image.h"
#include "util/late.h"

#include <doctest/doctest.h>

#include <vector>

namespace {

HPALETTE greys(int first, int count)
{
    std::vector<PALETTEENTRY> entries;
    for (int i = first; i < first + count; i++)
        entries.push_back({uint8_t(i), uint8_t(i), uint8_t(i / 256)});
    return CreatePalette(entries);
}

}

TEST_CASE("a palette gets the colours that it lacks, up to 256")
{
    const HPALETTE palette = greys(0, 10), overlapping = greys(5, 15), both = greys(0, 20), many = greys(20, 256),
                   full = greys(0, 256);
    CHECK(!vlkPalIsEqual(palette, both));
    CHECK(vlkPalAppend(palette, overlapping));
    CHECK(vlkPalIsEqual(palette, both));
    CHECK(vlkPalAppend(palette, many));
    CHECK(vlkPalIsEqual(palette, full));
    for (const HPALETTE made : {palette, overlapping, both, many, full})
        CHECK(vlkPalDelete(made));
    CHECK(!vlkPalDelete(palette));
    CHECK(!vlkPalAppend(palette, both));
}
