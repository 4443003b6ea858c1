// Palettes as lists of colours. Their flags make no difference between two of them.

#include "graph/graph.h"

#include "platform/image.h"

#include <algorithm>
#include <vector>

namespace {

constexpr size_t mostColors = 256;

// None for what is no palette.
std::vector<PALETTEENTRY> entriesOf(HPALETTE palette)
{
    std::vector<PALETTEENTRY> entries(GetPaletteEntries(palette, 0, 0, nullptr));
    GetPaletteEntries(palette, 0, uint32_t(entries.size()), entries.data());
    return entries;
}

COLORREF colorOf(const PALETTEENTRY& entry) { return RGB(entry.peRed, entry.peGreen, entry.peBlue); }

}

int vlkPalAppend(HPALETTE palette, HPALETTE colors)
{
    std::vector<PALETTEENTRY> entries = entriesOf(palette);
    const std::vector<PALETTEENTRY> more = entriesOf(colors);
    if (entries.empty() || more.empty())
        return 0;
    for (const PALETTEENTRY& entry : more)
        if (entries.size() < mostColors && std::ranges::count(entries, colorOf(entry), colorOf) == 0)
            entries.push_back(entry);
    const auto count = uint32_t(entries.size());
    return ResizePalette(palette, count) && SetPaletteEntries(palette, 0, count, entries.data()) == count;
}

int vlkPalIsEqual(HPALETTE one, HPALETTE other)
{
    const std::vector<PALETTEENTRY> entries = entriesOf(one);
    return !entries.empty() && std::ranges::equal(entries, entriesOf(other), {}, colorOf, colorOf);
}

int vlkPalDelete(HPALETTE palette) { return GetObjectType(palette) == OBJ_PAL && DeleteObject(palette); }

int vlkBitmapPalAppend(HPALETTE, HWND) { return 1; }

int vlkBitmapPalNotify(HWND, uint32_t) { return 0; }

OSSTRING32 vlkGraphicFX(const char*, ARG, ARG) { return OSSTRING32_Create("", libraryMissing, nullptr); }

uint32_t vlkGetGraphicID(const char*) { return 0; }

int MSFRegisterMScroll(HMODULE, uint32_t) { return 0; }
