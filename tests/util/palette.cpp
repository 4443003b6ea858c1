#include "util/palette.h"

#include <doctest/doctest.h>

#include <vector>

TEST_CASE("lists of colours lose what the system has and what they hold twice")
{
    std::vector<uint32_t> entries = {7, 8, 7, 0xC0C0C0, 9};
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
    CHECK(ClrMgrIsStockPaletteSubset(quads.data() + 3, 9));
    CHECK(ClrMgrStripSystemColors(base.data(), 16) == 0);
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
    CHECK(!ClrMgrIsStockPalette(other, 2));
}
