// Dithering and masks, pixel by pixel, and icons and cursors of the data of resources.

#include "util/dibs.h"

#include "common/globalblock.h"
#include "common/guards.h"
#include "common/records.h"
#include "common/result.h"
#include "platform/image.h"
#include "platform/window.h"

#include <algorithm>
#include <bit>

namespace {

// Source gives pictures with either kind of header one form and hands out their pixels as
// 0x00rrggbb, or raw for 32 bits. Dithering, masks and blackening walk through it and write into
// buffers of the caller, and answerWith turns their outcome into the status and the answer.
// DIB24toDIB8_32 instead lets GDI match the colours and returns a block of its own. The icon and
// cursor entries skip the resource header and pass the rest on.
constexpr int cubeSide = 6, cubeStep = 51, cubeColours = cubeSide * cubeSide * cubeSide;
// Compared with remainders from 0 to 50. A remainder of 0 exceeds none of them, so 255, which is 5
// * 51, stays at step 5 and within the cube.
constexpr uint8_t ditherThresholds[4][4] = {{10, 30, 13, 36}, {26, 3, 33, 50}, {13, 40, 10, 43}, {46, 20, 50, 25}};
constexpr size_t resourceHeaderBytes = 8;

// What the functions of this file answer for a form that they don't take.
constexpr Status wrongForm = Status::NoHandler;

// Copies instead of casting, since a header in raw bytes need not be aligned for T.
template<class T> T loaded(const void* from)
{
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

// 0x00rrggbb, as a colour table has it.
uint32_t quadOf(COLORREF colour) { return RGB(GetBValue(colour), GetGValue(colour), GetRValue(colour)); }

// Rows are padded to 4 bytes: 3 pixels of 24 bits are 72 bits, which take 12 bytes. A negative
// width counts as 0.
size_t rowBytes(int width, int bitCount) { return (size_t(std::max(width, 0)) * size_t(bitCount) + 31) / 32 * 4; }

// A picture with either kind of header.
struct Source {
    Source(const void* start, const void* rows)
        : info(static_cast<const uint8_t*>(start)), bits(static_cast<const uint8_t*>(rows))
    {
        // The first field tells the two headers apart. The older one is widened, but biSize keeps
        // its own size so that entryAt finds the colour table right behind it, with entries of 3
        // bytes.
        if (const auto core = loaded<BITMAPCOREHEADER>(info); core.bcSize == sizeof core) {
            header = {core.bcSize, core.bcWidth, core.bcHeight, core.bcPlanes, core.bcBitCount};
            entryBytes = sizeof(RGBTRIPLE);
        } else {
            header = loaded<BITMAPINFOHEADER>(info);
        }
    }

    // A negative height marks a picture stored from the top down. INT32_MIN has no positive
    // counterpart, so it counts as no rows.
    int rows() const { return header.biHeight == INT32_MIN ? 0 : std::abs(header.biHeight); }
    uint32_t colourCount() const
    {
        // A count of 0 means a full table up to 8 bits, such as 16 colours for 4 bits, and no
        // table above that.
        return header.biClrUsed ? header.biClrUsed : header.biBitCount <= 8 ? 1u << header.biBitCount : 0;
    }
    size_t entryAt(size_t index) const { return header.biSize + index * entryBytes; }
    // Rows count in the order of memory, whichever way up the picture is.
    size_t rowAt(int y) const { return size_t(y) * rowBytes(header.biWidth, header.biBitCount); }
    // biSizeImage may be 0 for BI_RGB, so the size is worked out there; compressed data has no
    // other measure.
    size_t imageBytes() const { return header.biCompression == BI_RGB ? rowAt(rows()) : header.biSizeImage; }

    static uint32_t colourIn(const uint8_t* place, size_t bytes)
    {
        uint32_t colour = 0;
        // Blue comes first in memory, so on a little-endian machine 3 bytes give 0x00rrggbb, the
        // form that quadOf makes of a key. A fourth byte lands on top and takes part in
        // comparisons.
        std::memcpy(&colour, place, bytes);
        return colour;
    }

    Result<uint32_t> pixel(int x, int y) const
    {
        const size_t depth = header.biBitCount, bit = size_t(x) * depth;
        const uint8_t* const place = bits + rowAt(y) + bit / 8;
        if (depth > 8)
            return colourIn(place, depth / 8);
        // The leftmost pixel is in the highest bits. With 4 bits and x = 3, bit 12 lies in byte 1
        // and the shift is 0, which picks the low half.
        const uint32_t index = *place >> (8 - depth - bit % 8) & ((1u << depth) - 1);
        // An index beyond the table fails here instead of reading the bytes behind it.
        if (index >= colourCount())
            return Status::BadColorDepth;
        return colourIn(info + entryAt(index), entryBytes);
    }

    // The visit gets x, y and the colour.
    Status forPixels(auto visit) const
    {
        for (int y = 0; y < rows(); y++) {
            for (int x = 0; x < header.biWidth; x++) {
                // The first bad pixel ends the walk, and what the visit wrote before it remains.
                TRY_SET(const uint32_t colour, pixel(x, y));
                visit(x, y, colour);
            }
        }
        return Status::Ok;
    }

    bool hasDepth(std::initializer_list<int> depths) const { return std::ranges::count(depths, header.biBitCount) > 0; }

    // The height keeps its sign, so the rows of the result run the same way as those of the
    // source.
    BITMAPINFOHEADER headerLike(uint16_t bitCount, uint32_t colours) const
    {
        return {.biWidth = header.biWidth, .biHeight = header.biHeight, .biBitCount = bitCount, .biClrUsed = colours};
    }

    // Borrowed from the caller, whose memory must outlast the Source.
    const uint8_t *info, *bits;
    BITMAPINFOHEADER header;
    size_t entryBytes = sizeof(RGBQUAD);
};

int answerWith(STATUS* status, Status outcome)
{
    // A success leaves the status as it was, so an error from an earlier call still makes the
    // answer 0.
    if (outcome != Status::Ok)
        *status = STATUS(outcome);
    return *status == 0;
}

Status dither(const Source& source, uint8_t* bits)
{
    if (source.header.biPlanes != 1 || !source.hasDepth({8, 24}) || source.header.biCompression != BI_RGB)
        return wrongForm;
    if (!source.bits || !bits)
        return Status::Failed;
    return source.forPixels([&](int x, int y, uint32_t colour) {
        const auto step = [&](int shift) {
            const int value = uint8_t(colour >> shift);
            // A value of 100 is step 1 with remainder 49: a threshold of 10 raises it to 2, one of
            // 50 leaves it at 1.
            return value / cubeStep + (value % cubeStep > ditherThresholds[y % 4][x % 4]);
        };
        // The same order as in CopyDithered8BitPalette32: red 5, green 0 and blue 2 give (5 * 6 +
        // 0) * 6 + 2 = 182.
        bits[size_t(y) * rowBytes(source.header.biWidth, 8) + size_t(x)] =
            uint8_t((step(16) * cubeSide + step(8)) * cubeSide + step(0));
    });
}

Status makeMask(const Source& source, uint8_t* mask, uint32_t key)
{
    if (source.header.biCompression != BI_RGB && source.header.biCompression != BI_BITFIELDS)
        return wrongForm;
    if (!source.hasDepth({1, 4, 8, 24, 32}))
        return Status::BadColorDepth;
    // Laid out as the mask begins: the header, then its two colours, then the bits.
    const struct {
        BITMAPINFOHEADER header;
        uint32_t black = 0, white = 0xFFFFFF;
    } info{source.headerLike(1, 2)};
    TRY(source.forPixels([&](int x, int y, uint32_t colour) {
        // Bits are only ever set, never cleared. For x = 10 the bit is 0x80 >> 2 in byte 1 of the
        // row.
        if (colour == key)
            mask[sizeof info + size_t(y) * rowBytes(source.header.biWidth, 1) + size_t(x / 8)] |=
                uint8_t(0x80 >> x % 8);
    }));
    // Written after the walk, so a bad pixel leaves this part of the mask untouched.
    std::memcpy(mask, &info, sizeof info);
    return Status::Ok;
}

Status blacken(const Source& source, uint8_t* copy, uint32_t key)
{
    if (!source.hasDepth({1, 4, 8, 24}) || (source.header.biBitCount == 24 && source.header.biCompression != BI_RGB))
        return wrongForm;
    // copy_n returns the end of what it wrote, which is where the bits of a packed picture belong.
    uint8_t* const bits = std::copy_n(source.info, source.entryAt(source.colourCount()), copy);
    std::copy_n(source.bits, source.imageBytes(), bits);
    // Pixels of 24 bits are changed one by one. Pictures with a table need only their entries
    // changed, so their bits may even be compressed.
    if (source.header.biBitCount == 24) {
        return source.forPixels([&](int x, int y, uint32_t colour) {
            if (colour == key)
                std::fill_n(bits + source.rowAt(y) + size_t(x) * 3, 3, 0);
        });
    }
    // Each entry that equals the key turns black, duplicates included.
    for (size_t i = 0; i < source.colourCount(); i++)
        if (uint8_t* const entry = copy + source.entryAt(i); Source::colourIn(entry, source.entryBytes) == key)
            std::fill_n(entry, source.entryBytes, 0);
    return Status::Ok;
}

std::span<const std::byte> fileIn(const LockedGlobal& data)
{
    // Data shorter than the header gives an empty span. The span points into the locked block, so
    // the lock must outlast it.
    return data.bytes().subspan(std::min(resourceHeaderBytes, data.bytes().size()));
}

bool hasImageOfSize(std::span<const std::byte> file, SIZE size)
{
    constexpr size_t countAt = 4, entriesAt = 6, entryBytes = 16;
    // Two images end at 6 + 2 * 16 = 38. A file too short for the count has no entries.
    const size_t end = file.size() < entriesAt ? 0 : entriesAt + loadNumber<uint16_t>(&file[countAt]) * entryBytes;
    // A count larger than the file can hold stops at the last whole entry.
    for (size_t at = entriesAt; at + entryBytes <= std::min(end, file.size()); at += entryBytes)
        if (int(file[at]) == size.cx && int(file[at + 1]) == size.cy)
            return true;
    return false;
}

}

void CopyDithered8BitPalette32(void* colours, int count)
{
    const auto level = [](int step) { return uint8_t(step % cubeSide * cubeStep); };
    // Entry 182 gets blue 102, green 0 and red 255. A count above 216 is cut and a negative one
    // writes nothing.
    for (int i = 0; i < std::min(count, cubeColours); i++)
        static_cast<RGBQUAD*>(colours)[i] = {level(i), level(i / cubeSide), level(i / cubeSide / cubeSide), 0};
}

// Needs room for 904 bytes at info: a header of 40 and 216 colours of 4.
void CreateDitheredHeader_8Bit(void* info, const void* sourceHeader)
{
    const BITMAPINFOHEADER header = Source(sourceHeader, nullptr).headerLike(8, cubeColours);
    std::memcpy(info, &header, sizeof header);
    CopyDithered8BitPalette32(static_cast<std::byte*>(info) + sizeof header, cubeColours);
}

int PatternDither_8Bit(STATUS* status, const void* sourceHeader, const void* sourceBits, void* bits)
{
    return answerWith(status, dither({sourceHeader, sourceBits}, static_cast<uint8_t*>(bits)));
}

int CreateDIBMask(STATUS* status, const void* sourceHeader, void* mask, const void* sourceBits, COLORREF colour)
{
    return answerWith(status, makeMask({sourceHeader, sourceBits}, static_cast<uint8_t*>(mask), quadOf(colour)));
}

int CreateMaskedDIB(STATUS* status, const void* sourceHeader, void* copy, const void* sourceBits, COLORREF colour)
{
    return answerWith(status, blacken({sourceHeader, sourceBits}, static_cast<uint8_t*>(copy), quadOf(colour)));
}

HGLOBAL DIB24toDIB8_32(const void* sourceHeader, const void* sourceBits, HPALETTE palette)
{
    // A palette with room for the system's colours gets the first of them.
    constexpr uint32_t fewestWithoutRoom = 237, systemColours[] = {0, 0x800000, 0x008000, 0x808000, 0x000080};
    const Source source(sourceHeader, sourceBits);
    struct {
        BITMAPINFOHEADER header;
        uint32_t colours[256] = {};
    } info{source.headerLike(8, 0)};
    PALETTEENTRY entries[std::size(info.colours)];
    // Without entries no section is made and the answer is 0.
    const uint32_t count = GetPaletteEntries(palette, 0, std::size(entries), entries);
    for (uint32_t i = 0; i < count; i++)
        info.colours[i] = quadOf(std::bit_cast<COLORREF>(entries[i]));
    // At most 236 + 5 = 241 places are filled, so the copy stays within the table.
    if (count < fewestWithoutRoom)
        std::ranges::copy(systemColours, info.colours + count);
    info.header.biSizeImage = uint32_t(rowBytes(info.header.biWidth, 8) * size_t(source.rows()));

    const HDC screen = GetDC(0);
    void* bits = nullptr;
    const HBITMAP section = count ? CreateDIBSection(screen, &info, DIB_RGB_COLORS, &bits, 0, 0) : 0;
    // Runs on each return below, and only after the bits of the section have been copied.
    const AtExit release([&] {
        DeleteObject(section);
        ReleaseDC(0, screen);
    });
    // SetDIBits converts each pixel to the section's table and returns the number of rows, so a
    // picture without rows also answers 0.
    if (!section || !SetDIBits(screen, section, 0, uint32_t(source.rows()), sourceBits, sourceHeader, DIB_RGB_COLORS))
        return 0;
    GlobalBlock block(GlobalAlloc(GHND, sizeof info + info.header.biSizeImage));
    if (block) {
        std::memcpy(block.bytes().data(), &info, sizeof info);
        std::memcpy(block.bytes().data() + sizeof info, bits, info.header.biSizeImage);
    }
    // Hands the block over to the caller.
    return block.release();
}

HICON IconCreate32(HMODULE, HGLOBAL data)
{
    // The temporary lock lasts until the end of the full expression, and so through the creation
    // of the icon.
    return CreateIconFromFile(fileIn(LockedGlobal(data)), {GetSystemMetrics(SM_CXICON), GetSystemMetrics(SM_CYICON)});
}

HCURSOR CursorCreate32(HMODULE, HGLOBAL data)
{
    const LockedGlobal block(data);
    const SIZE size{GetSystemMetrics(SM_CXCURSOR), GetSystemMetrics(SM_CYCURSOR)};
    // A cursor without an image of exactly this size answers 0; icons aren't tested in this way.
    return hasImageOfSize(fileIn(block), size) ? CreateIconFromFile(fileIn(block), size) : 0;
}
