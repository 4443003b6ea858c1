/*
 * Follows colours from plain lists to finished palettes. Lists are shortened in place and the new
 * count is returned, so only that many entries mean anything afterwards. A palette of 256 entries
 * keeps the system's colours in the first ten and last ten places, which leaves 236 for others.
 * The top byte of a colour carries flags, and the functions differ in whether they heed it.
 */
#include "util/palette.h"

#include "platform/image.h"

#include <doctest/doctest.h>

#include <vector>

TEST_CASE("lists of colours lose what the system has and what they hold twice")
{
    std::vector<uint32_t> entries = {7, 8, 7, 0xC0C0C0, 9};
    // Of two equal entries the later one stays: the 7 at the front goes and 8 moves up.
    CHECK(ClrMgrRemoveDuplicateEntries(entries.data(), 5) == 4);
    CHECK(std::vector(entries.begin(), entries.begin() + 4) == std::vector<uint32_t>{8, 7, 0xC0C0C0, 9});
    CHECK(ClrMgrStripSystemColors(entries.data(), 4) == 3);
    CHECK(std::vector(entries.begin(), entries.begin() + 3) == std::vector<uint32_t>{8, 7, 9});

    // The stock colours are all among the system's, once their bytes are turned.
    std::vector<COLORREF> base(32);
    ClrMgrGetBaseColors(base.data());
    std::vector<uint32_t> quads(16);
    ClrMgrConvertRGBtoPE(quads.data(), base.data(), 16);
    CHECK(ClrMgrIsStockPalette(quads.data(), 16));
    // The part needn't start at the first colour: nine entries from the fourth on are known as
    // well.
    CHECK(ClrMgrIsStockPaletteSubset(quads.data() + 3, 9));
    // This empties the list, so it has to come after the conversion that reads it.
    CHECK(ClrMgrStripSystemColors(base.data(), 16) == 0);
    // Entry 4 lies in the whole list and also in the part from 3 to 11, so one change spoils both.
    quads[4]++;
    CHECK(!ClrMgrIsStockPalette(quads.data(), 16));
    CHECK(!ClrMgrIsStockPaletteSubset(quads.data() + 3, 9));
}

TEST_CASE("stock colours are known whatever their top byte is")
{
    CHECK(ClrMgrIsStockColor(0x01C0C0C0));
    CHECK(ClrMgrIsUpperStockColor(0x02C0C0C0));
    CHECK(!ClrMgrIsUpperStockColor(0x808080));
    const uint32_t blackWhite[] = {0, 0xFFFFFF}, other[] = {0, 0x01FFFFFF};
    CHECK(ClrMgrIsStockPalette(blackWhite, 2));
    // A whole list is compared with its top bytes, unlike a single colour, so the flag on white is
    // enough to refuse it.
    CHECK(!ClrMgrIsStockPalette(other, 2));
}

TEST_CASE("palettes keep the system's colours in their places and take what fits between")
{
    const auto entriesOf = [](HPALETTE palette) {
        // Asked without a buffer, the function only tells the number of entries. The palette is
        // deleted after the reading, so its handle is of no use to the caller any more.
        std::vector<PALETTEENTRY> entries(GetPaletteEntries(palette, 0, 0, nullptr));
        GetPaletteEntries(palette, 0, uint32_t(entries.size()), entries.data());
        CHECK(DeleteObject(palette));
        return entries;
    };
    CHECK(ClrMgrBuildPalette(nullptr, 0) == 0);
    // White is a system colour whatever flags it bears.
    const COLORREF colours[] = {0x02FFFFFF, 0x02030201};
    std::vector<PALETTEENTRY> entries = entriesOf(ClrMgrBuildPalette(colours, 2));
    REQUIRE(entries.size() == 256);
    CHECK(entries[9] == PALETTEENTRY{0xA4, 0xC8, 0xF0, 0});
    // White is left out because it already has place 255, so the second colour gets place 10, the
    // first that is free. Its flag byte 2 is gone, and unused places stay zero.
    CHECK(entries[10] == PALETTEENTRY{1, 2, 3, 0});
    CHECK(entries[11] == PALETTEENTRY{});
    CHECK(entries[246] == PALETTEENTRY{0xFF, 0xFC, 0xF0, 0});
    CHECK(entries[255] == PALETTEENTRY{0xFF, 0xFF, 0xFF, 0});

    std::vector<uint32_t> many(300);
    for (uint32_t i = 0; i < many.size(); i++)
        many[i] = 0x04000000 | i;
    const HPALETTE full = ClrMgrCreateIdentityPalette(many.data(), uint16_t(many.size()));
    entries = entriesOf(ClrMgrDuplicatePalette(full, 244, 300));
    // The copy starts at 244 and is cut at the end: 256 - 244 = 12 entries instead of 300. Its
    // entry 1 is therefore place 245, and entry 2 is the first of the upper system colours.
    REQUIRE(entries.size() == 12);
    CHECK(entries[1] == PALETTEENTRY{235, 0, 0, 4});
    CHECK(entries[2] == PALETTEENTRY{0xFF, 0xFC, 0xF0, 0});
    // A start behind the last entry leaves nothing to copy, and no palette is made.
    CHECK(ClrMgrDuplicatePalette(full, 256, 1) == 0);
    CHECK(DeleteObject(full));
}
