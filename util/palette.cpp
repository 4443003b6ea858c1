// Palettes of 256 colours and the colours that every screen has.

#include "util/palette.h"

#include "platform/image.h"

#include <algorithm>
#include <array>
#include <bit>
#include <span>
#include <unordered_set>
#include <vector>

namespace util {
namespace {

// Builds palettes whose two ends hold the system's colours, shortens lists of entries, and tells
// whether colours belong to a fixed set of 16. Lists are compared as whole 32-bit values, so the
// forms of colour must be made alike first: this mask clears the top byte of a COLORREF, and
// colourOfQuad also swaps red and blue.
constexpr uint32_t colourBits = 0xFFFFFF;
constexpr size_t stockCount = 16, firstUpper = 8;

// The order counts. The first 16 are the stock colours, which ClrMgrIsStockPalette compares place
// by place, and callers get the list in parts of 20 and 12.
constexpr std::array<COLORREF, 32> baseColours = {
    0x000000, 0x000080, 0x008000, 0x008080, 0x800000, 0x800080, 0x808000, 0x808080, 0xC0C0C0, 0x0000FF, 0x00FF00,
    0x00FFFF, 0xFF0000, 0xFF00FF, 0xFFFF00, 0xFFFFFF, 0x0000BF, 0x00BF00, 0x00BFBF, 0xBF0000, 0xBF00BF, 0xBFBF00,
    0xC0DCC0, 0xF0C8A4, 0xF0FCFF, 0xA4A0A0, 0x000060, 0x006000, 0x006060, 0x600000, 0x600060, 0x606000,
};
constexpr std::span stockColours = std::span(baseColours).first<stockCount>();
// From 0xC0C0C0 to 0xFFFFFF.
constexpr std::span upperColours = stockColours.subspan<firstUpper>();

bool holds(std::span<const COLORREF> colours, uint32_t colour)
{
    return std::ranges::find(colours, colour) != colours.end();
}

// Swaps red and blue and drops the top byte: 0xFF8040 becomes 0x4080FF.
COLORREF colourOfQuad(uint32_t quad) { return (quad >> 16 & 0xFF) | (quad & 0xFF00) | (quad & 0xFF) << 16; }

// What every screen shows at 0 to 9 and at 246 to 255 of a palette.
constexpr uint16_t systemCount = 20, lowerCount = systemCount / 2;
using SystemColours = std::array<uint32_t, systemCount>;

SystemColours systemColours()
{
    std::array<PALETTEENTRY, systemCount> entries;
    GetPaletteEntries(GetStockObject(DEFAULT_PALETTE), 0, systemCount, entries.data());
    // Compiles only if an entry is as large as a uint32_t. The values then compare directly with
    // those in the callers' lists.
    return std::bit_cast<SystemColours>(entries);
}

constexpr uint16_t paletteSize = 256;
using Entries = std::array<PALETTEENTRY, paletteSize>;

}
}

using namespace util;

int ClrMgrGetBaseColors(COLORREF* colours)
{
    std::ranges::copy(baseColours, colours);
    return 1;
}

int ClrMgrGetBaseFirst20(COLORREF* colours)
{
    std::copy_n(baseColours.begin(), 20, colours);
    return 1;
}

int ClrMgrGetBaseLast12(COLORREF* colours)
{
    std::copy_n(baseColours.begin() + 20, 12, colours);
    return 1;
}

HPALETTE ClrMgrBuildPalette(const COLORREF* colours, uint16_t count)
{
    if (count == 0)
        return 0;
    // A copy, because stripping shortens the list where it lies and the caller's colours are
    // const.
    std::vector<uint32_t> entries(count);
    std::transform(colours, colours + count, entries.begin(), [](COLORREF c) { return c & colourBits; });
    // The system's colours are taken out because the new palette holds them anyway, and they would
    // use up places in the middle.
    return ClrMgrCreateIdentityPalette(entries.data(), ClrMgrStripSystemColors(entries.data(), count));
}

HPALETTE ClrMgrCreateIdentityPalette(const uint32_t* entries, uint16_t count)
{
    const SystemColours system = systemColours();
    // Places that get no entry stay 0, which is black.
    std::array<uint32_t, paletteSize> palette = {};
    std::copy_n(system.begin(), lowerCount, palette.begin());
    // The middle has 256 - 20 = 236 places, from 10 to 245. Entries beyond that are left out.
    std::copy_n(entries, std::min<uint16_t>(count, paletteSize - systemCount), palette.begin() + lowerCount);
    std::copy_n(system.end() - lowerCount, lowerCount, palette.end() - lowerCount);
    return CreatePalette(std::bit_cast<Entries>(palette));
}

HPALETTE ClrMgrDuplicatePalette(HPALETTE palette, uint16_t first, uint16_t count)
{
    Entries entries;
    // Limited to 256 so that the read stays within the array. A palette may have fewer entries
    // from first on, so only those really read go into the copy.
    const uint32_t read = GetPaletteEntries(palette, first, std::min(count, paletteSize), entries.data());
    return read ? CreatePalette(std::span(entries).first(read)) : 0;
}

uint16_t ClrMgrStripSystemColors(uint32_t* entries, uint16_t count)
{
    const SystemColours system = systemColours();
    return ClrMgrRemoveCommonEntries(system.data(), systemCount, entries, count);
}

uint16_t ClrMgrRemoveCommonEntries(const uint32_t* reference, uint16_t referenceCount, uint32_t* entries,
                                   uint16_t count)
{
    const std::span common(reference, referenceCount);
    // The entries that stay keep their order, and duplicates among them stay too. An entry that
    // differs from the reference only in its flags isn't removed. What lies behind the new length
    // is left over and has no meaning.
    return uint16_t(std::remove_if(entries, entries + count, [&](uint32_t e) { return holds(common, e); }) - entries);
}

uint16_t ClrMgrRemoveDuplicateEntries(uint32_t* entries, uint16_t count)
{
    // The last of equal entries stays, so the list is filled from its end.
    std::unordered_set<uint32_t> seen;
    // Everything from first on is kept already. It never passes the entry being read, so no unread
    // entry is overwritten. A B A C becomes B A C, with length 3.
    uint32_t* first = entries + count;
    for (uint32_t* entry = first; entry-- != entries;)
        if (seen.insert(*entry).second)
            *--first = *entry;
    // Moves the kept entries from the end of the list to its beginning. std::copy may do this
    // although the ranges overlap, since it goes forward to a lower place.
    return uint16_t(std::copy(first, entries + count, entries) - entries);
}

void ClrMgrAppendEntries(uint32_t* to, uint16_t start, const uint32_t* from, uint16_t count)
{
    // The target must have room for start + count entries.
    std::copy_n(from, count, to + start);
}

uint16_t ClrMgrConvertRGBtoPE(uint32_t* entries, const uint32_t* quads, uint16_t count)
{
    // Each value is read before its place is written, so both pointers may name the same list.
    std::transform(quads, quads + count, entries, colourOfQuad);
    return count;
}

int ClrMgrIsStockPaletteSubset(const uint32_t* quads, int count)
{
    // Order and repetition don't matter here. An empty list counts as a subset, and the max makes
    // a negative count an empty list too.
    return count <= int(stockColours.size()) && std::all_of(quads, quads + std::max(count, 0), [](uint32_t q) {
               return holds(stockColours, colourOfQuad(q));
           });
}

int ClrMgrIsStockPalette(const uint32_t* quads, uint16_t count)
{
    // Black and white read the same in either byte order, so nothing is converted. The top byte
    // must be 0 here, while the comparison below ignores it.
    if (count == 2)
        return quads[0] == 0 && quads[1] == 0xFFFFFF;
    // A list that hasn't exactly 16 colours is unequal from the start.
    return std::ranges::equal(std::span(quads, count), stockColours, {}, colourOfQuad);
}

int ClrMgrIsStockColor(COLORREF colour) { return holds(stockColours, colour & colourBits); }

int ClrMgrIsUpperStockColor(COLORREF colour) { return holds(upperColours, colour & colourBits); }

// Nothing is checked and nothing is written.
int ClrMgrVerifyPalette(ARG, ARG, ARG) { return 1; }
void ClrMgrDumpPalette(ARG, ARG) {}
void ClrMgrDumpRGBQUADList(ARG, ARG) {}
