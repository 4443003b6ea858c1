// Palettes. They are lists of colours that programs keep and compare; every screen
// shows all colours.

#include "platform/image.h"

#include "platform/inner/dib.h"
#include "platform/inner/handle.h"
#include "platform/inner/image.h"

namespace platform {
namespace {

// Keeps lists of colours behind handles and supplies the fixed colour tables for pictures of few
// bits. A handle leads through one shared table to a vector that its owner can resize or overwrite
// in place. Functions that only read go through paletteOf, which also accepts the default palette;
// those that change a list ask the table directly. Failures are told by a zero or false result,
// for a bad handle or description with a last error.
constexpr size_t mostEntries = 256, firstUpper = 246;

using Palette = std::vector<PALETTEENTRY>;

Table<Palette, Kind::Palette>& palettes() { return Table<Palette, Kind::Palette>::lasting(); }

constexpr Palette::value_type staticColours[20] = {
    {0, 0, 0},          {0x80, 0, 0},       {0, 0x80, 0},       {0x80, 0x80, 0},    {0, 0, 0x80},
    {0x80, 0, 0x80},    {0, 0x80, 0x80},    {0xC0, 0xC0, 0xC0}, {0xC0, 0xDC, 0xC0}, {0xA4, 0xC8, 0xF0},
    {0xFF, 0xFC, 0xF0}, {0xA0, 0xA0, 0xA4}, {0x80, 0x80, 0x80}, {0xFF, 0, 0},       {0, 0xFF, 0},
    {0xFF, 0xFF, 0},    {0, 0, 0xFF},       {0xFF, 0, 0xFF},    {0, 0xFF, 0xFF},    {0xFF, 0xFF, 0xFF}};

uint32_t pixelOf(const PALETTEENTRY& entry)
{
    // Alpha is always full and the flags of the entry are dropped: {0x80, 0, 0} becomes
    // 0xFF800000.
    return 0xFF000000 | uint32_t(entry.peRed) << 16 | uint32_t(entry.peGreen) << 8 | entry.peBlue;
}

std::shared_ptr<Palette> paletteOf(HPALETTE handle)
{
    // The default palette is built anew for each call, so a caller never holds a list that others
    // share.
    std::shared_ptr<Palette> palette = handle == defaultPalette
        ? std::make_shared<Palette>(std::begin(staticColours), std::end(staticColours))
        : palettes().get(handle);
    if (!palette)
        SetLastError(ERROR_INVALID_HANDLE);
    return palette;
}

uint32_t copyEntries(const Palette& palette, uint32_t first, uint32_t count, PALETTEENTRY* entries)
{
    // Without a buffer the caller asks for the size; first and count then don't matter.
    if (!entries)
        return uint32_t(palette.size());
    if (first >= palette.size())
        return 0;
    // The test above keeps this subtraction from wrapping. Of 20 entries, first 15 and count 10
    // give 5.
    count = std::min(count, uint32_t(palette.size()) - first);
    std::copy_n(palette.begin() + first, count, entries);
    return count;
}

}

int PaletteSize(HPALETTE handle)
{
    const std::shared_ptr<Palette> palette = paletteOf(handle);
    return palette ? int(palette->size()) : 0;
}

std::vector<uint32_t> standardColours(int bits)
{
    if (bits == 1)
        return {0xFF000000, 0xFFFFFFFF};
    std::vector<uint32_t> colours;
    if (bits == 4) {
        // Entry 7 is the dark grey (12) and entry 8 the light one (7); colours 8 to 11 are left
        // out.
        for (const int i : {0, 1, 2, 3, 4, 5, 6, 12, 7, 13, 14, 15, 16, 17, 18, 19})
            colours.push_back(pixelOf(staticColours[i]));
        return colours;
    }
    // The static colours in their places, and six steps of each colour between.
    for (int i = 0; i < 10; i++)
        colours.push_back(pixelOf(staticColours[i]));
    // Red changes slowest, blue fastest: 100 gives steps 2, 4, 4, which is 102, 204, 204.
    for (uint32_t i = 0; i < 216; i++)
        colours.push_back(0xFF000000 | i / 36 * 51 << 16 | i / 6 % 6 * 51 << 8 | i % 6 * 51);
    // 10 and 216 colours make 226; black fills up to 246, so that the last ten end at 256.
    colours.resize(firstUpper, 0xFF000000);
    for (int i = 10; i < 20; i++)
        colours.push_back(pixelOf(staticColours[i]));
    return colours;
}

HPALETTE CreatePalette(const LOGPALETTE* description)
{
    constexpr size_t header = offsetof(LOGPALETTE, palPalEntry);
    const Bytes bytes(description);
    // The order matters: the version and the count may be read only once the header is known to be
    // there, and the count then tells how many bytes must follow. A count of 0 passes here and is
    // refused by the other overload.
    if (!bytes.has(header) || bytes.at<uint16_t>(0) != 0x300
        || !bytes.has(header + bytes.at<uint16_t>(2) * sizeof(PALETTEENTRY))) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    return CreatePalette(std::span(description->palPalEntry, description->palNumEntries));
}

HPALETTE CreatePalette(std::span<const PALETTEENTRY> entries)
{
    if (entries.empty() || entries.size() > mostEntries) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    return palettes().add(std::make_shared<Palette>(entries.begin(), entries.end()));
}

bool ResizePalette(HPALETTE handle, uint32_t count)
{
    const std::shared_ptr<Palette> palette = palettes().get(handle);
    if (!palette || count == 0 || count > mostEntries) {
        SetLastError(palette ? ERROR_INVALID_PARAMETER : ERROR_INVALID_HANDLE);
        return false;
    }
    // Resized in place, so the handle stays valid. Shrinking drops the last entries.
    palette->resize(count);
    return true;
}

uint32_t GetPaletteEntries(HPALETTE handle, uint32_t first, uint32_t count, PALETTEENTRY* entries)
{
    const std::shared_ptr<Palette> palette = paletteOf(handle);
    return palette ? copyEntries(*palette, first, count, entries) : 0;
}

uint32_t SetPaletteEntries(HPALETTE handle, uint32_t first, uint32_t count, const PALETTEENTRY* entries)
{
    const std::shared_ptr<Palette> palette = palettes().get(handle);
    if (!palette) {
        SetLastError(ERROR_INVALID_HANDLE);
        return 0;
    }
    // A start behind the end writes nothing and sets no error; a count that reaches too far is
    // cut.
    if (first >= palette->size())
        return 0;
    count = std::min(count, uint32_t(palette->size()) - first);
    std::copy_n(entries, count, palette->begin() + first);
    return count;
}

}
