/*
 * Checks the conversions of bitmaps on pictures small enough to work out by hand: dithering to 8
 * bits, masks, the nearest colours of a palette, and icons and cursors from a resource. The first
 * three share TrueColour, whose four pixels are enough to tell rows, padding and channel order
 * apart. Results are compared at byte places that follow from the layout of a bitmap in memory:
 * header, colour table, then rows filled up to four bytes.
 */
#include "util/dibs.h"

#include "common/globalblock.h"
#include "common/status.h"
#include "platform/image.h"

#include <doctest/doctest.h>

#include <cstring>

namespace {

// Two by two pixels, each row filled to 8 bytes: dark red everywhere but in the first, which is blue.
struct TrueColour {
    BITMAPINFOHEADER header{.biWidth = 2, .biHeight = 2, .biBitCount = 24};
    // The bytes of a pixel are blue, green, red: 255, 0, 0 is the blue one and 0, 0, 60 a dark
    // red. Two pixels take 6 bytes, and two zeros fill the row.
    std::array<uint8_t, 16> bits{255, 0, 0, 0, 0, 60, 0, 0, 0, 0, 60, 0, 0, 60, 0, 0};
};

}

TEST_CASE("dithering raises a channel by the threshold of its place, from 24 bits and from a table")
{
    const TrueColour source;
    STATUS status = 0;
    std::array<uint8_t, 8> bits{};
    CHECK(PatternDither_8Bit(&status, &source.header, source.bits.data(), bits.data()));
    // An index is 36 * red + 6 * green + blue, with levels from 0 to 5 in steps of 51. Full blue
    // gives 5. A red of 60 lies a little above level 1, so it gives 36 in two places and is raised
    // to 72 in the third.
    CHECK(bits == std::array<uint8_t, 8>{5, 36, 0, 0, 36, 72, 0, 0});

    struct {
        BITMAPINFOHEADER header;
        RGBQUAD colours[216];
    } cube;
    CreateDitheredHeader_8Bit(&cube, &source.header);
    std::array<uint8_t, 8> again{};
    // These colours lie exactly on the levels of the cube, so no threshold moves them and a second
    // pass changes nothing.
    CHECK(PatternDither_8Bit(&status, &cube, bits.data(), again.data()));
    CHECK(again == bits);
    // One past the last of the 216 colours: an index outside the table is refused.
    bits[0] = 216;
    CHECK(!PatternDither_8Bit(&status, &cube, bits.data(), again.data()));
    CHECK(status == Status::BadColorDepth);
}

TEST_CASE("a colour becomes a mask, and black in a copy")
{
    TrueColour source, copy;
    STATUS status = 0;
    // 40 bytes of header, 8 for two colours, and two rows of 4 bytes.
    std::array<uint8_t, 56> mask{};
    CHECK(CreateDIBMask(&status, &source.header, mask.data(), source.bits.data(), RGB(60, 0, 0)));
    // The highest bit is the leftmost pixel. In the first row only the second pixel is red, 0x40;
    // in the other both are, 0xC0.
    CHECK((mask[48] == 0x40 && mask[52] == 0xC0));
    CHECK(CreateMaskedDIB(&status, &source.header, &copy, source.bits.data(), RGB(60, 0, 0)));
    // Only the blue byte of the first pixel is left; the three red pixels have become zeros.
    CHECK(copy.bits == std::array<uint8_t, 16>{255});
    source.header.biBitCount = 16;
    CHECK(!CreateDIBMask(&status, &source.header, mask.data(), source.bits.data(), 0));
    CHECK(status == Status::BadColorDepth);
}

TEST_CASE("24 bits become the nearest colours of a palette")
{
    const TrueColour source;
    // Neither colour is matched exactly: 60 is nearest to the 70 of entry 0, and the blue of 255
    // to the 250 of entry 1.
    const PALETTEENTRY entries[] = {{70, 0, 0, 0}, {0, 0, 250, 0}};
    const HPALETTE palette = CreatePalette(entries);
    const GlobalBlock made(DIB24toDIB8_32(&source.header, source.bits.data(), palette));
    // 40 bytes of header and 256 colours of 4 bytes put the first pixel at 1064; two rows of 4
    // bytes end at 1072.
    REQUIRE(made.bytes().size() >= 1072);
    CHECK((int(made.bytes()[1064]) == 1 && int(made.bytes()[1065]) == 0));
    DeleteObject(palette);
}

TEST_CASE("a resource's file becomes an icon at any size, a cursor only at the screen's, and nothing when it is cut")
{
    const struct {
        uint8_t side;
        size_t missing;
        bool icon, cursor;
    } cases[] = {{32, 0, true, true}, {16, 0, true, false}, {32, 200, false, false}};
    for (const auto& c : cases) {
        CAPTURE(c.side);
        CAPTURE(c.missing);
        // The resource's header, the directory, and an image of one bit: two colours, its rows and those of the mask.
        const BITMAPINFOHEADER header{.biWidth = c.side, .biHeight = 2 * c.side, .biBitCount = 1};
        // A row of 16 or 32 bits takes 4 bytes, and picture and mask have one row each per line: 8
        // * side. With 8 bytes of colours, side 32 gives 40 + 8 + 256 = 304.
        const size_t imageBytes = sizeof header + 8 + 8u * c.side;
        // Eight bytes of resource header, then 22 of directory. The image's place, 22, counts from
        // the directory and not from the start of the block.
        const uint8_t head[] = {0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                1,
                                0,
                                1,
                                0,
                                c.side,
                                c.side,
                                2,
                                0,
                                1,
                                0,
                                1,
                                0,
                                LOBYTE(imageBytes),
                                HIBYTE(imageBytes),
                                0,
                                0,
                                22,
                                0,
                                0,
                                0};
        // The cut falls into the rows: 134 bytes remain of the large case, so the 70 copied below
        // still fit.
        const GlobalBlock data(GlobalAlloc(GHND, sizeof head + imageBytes - c.missing));
        std::memcpy(data.bytes().data(), head, sizeof head);
        std::memcpy(data.bytes().data() + sizeof head, &header, sizeof header);
        // Destroying fails when nothing was made, so one call both tells whether there was an icon
        // and frees it.
        CHECK(DestroyIcon(IconCreate32(0, data.handle())) == c.icon);
        CHECK(DestroyCursor(CursorCreate32(0, data.handle())) == c.cursor);
    }
}
