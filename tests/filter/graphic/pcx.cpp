/*
 * Builds small PCX files in memory, has graphic::dibOfPcx turn them into DIBs, and compares the
 * pixels read back through readDib.
 */
#include "filter/graphic/inner/pcx.h"

#include "base/model/dib.h"

#include <doctest/doctest.h>

TEST_CASE("the planes of a PCX file become pixels, unless it is cut short")
{
    // In the second case each plane adds one bit to a pixel. 0x80 sets bit 0 of the first and 0x40
    // bit 1 of the second. 0xC1, 0xC0 is a run of one byte 0xC0, bit 2 of both, and 0xC3, 0 is
    // three zeros that run on into the last plane. That gives 1 + 4 = 5 and 2 + 4 = 6. In the
    // third case the planes are red, green and blue, while a DIB stores blue first.
    const struct {
        uint8_t bits, planes;
        std::vector<uint8_t> rows;  // one of two pixels, two bytes to a plane
        std::vector<uint8_t> pixels;
    } cases[] = {
        {1, 1, {0x40, 0}, {0, 1}},
        {1, 4, {0x80, 0, 0x40, 0, 0xC1, 0xC0, 0xC3, 0}, {5, 6}},
        {8, 3, {1, 2, 0xC2, 3, 5, 6}, {5, 3, 1, 6, 3, 2}},
    };
    for (const auto& c : cases) {
        CAPTURE(int(c.planes));
        std::vector<uint8_t> file{10, 5, 1, c.bits, 0, 0, 0, 0, 1};
        file.resize(128);
        file[65] = c.planes;
        file[66] = 2;
        file.insert(file.end(), c.rows.begin(), c.rows.end());
        const auto bytes = std::as_bytes(std::span(file));
        const std::vector<std::byte> packed = graphic::dibOfPcx(bytes);
        const Result<DibView> dib = readDib(packed);
        REQUIRE(dib);
        CHECK(std::ranges::equal(dib->bits.first(c.pixels.size()), std::as_bytes(std::span(c.pixels))));
        // Even a file that lacks only its last byte must give nothing, not a picture with a gap.
        for (size_t length = 0; length < bytes.size(); length++)
            CHECK(graphic::dibOfPcx(bytes.first(length)).empty());
    }
}
