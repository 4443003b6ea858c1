// Pictures copied to and from bitmaps and contexts.

#include "platform/inner/dib.h"
#include "platform/inner/image.h"

namespace platform {
namespace {

// Moves pixels between device-independent bitmaps in a caller's memory and the 32-bit surfaces
// behind bitmaps and contexts. The copying functions check handles and arguments, read the
// caller's header into a Dib, then either pack surface rows into the caller's format or unpack the
// caller's rows into a temporary surface. That surface goes through suitedTo, which makes it black
// and white for a monochrome target, and is then copied row by row or drawn by way of a
// SourceContext. Bottom-up pictures count rows from the lowest, while surfaces have the top row
// first, so much of the arithmetic translates between the two.
int refused(uint32_t error)
{
    SetLastError(error);
    return 0;
}

// Weighs red, green and blue 3 to 6 to 1, so the sum runs from 0 to 2550. suitedTo takes 1275 and
// more as white: pure green gives 1530 and turns white, pure red gives 765 and turns black.
constexpr int colourSum(uint32_t pixel)
{
    return int(pixel >> 16 & 0xFF) * 3 + int(pixel >> 8 & 0xFF) * 6 + int(pixel & 0xFF);
}

// The rows of a bitmap from the first in memory on, that the picture's rows are.
struct Rows {
    // With 10 rows on both sides, first 2 and wanted 3, count is 3. Top-down that means surface
    // rows 2 to 4; bottom-up, top is 10 - 2 - 3 = 5, so rows 5 to 7.
    Rows(const Dib& dib, const Surface& surface, uint32_t first, uint32_t wanted)
    {
        const uint32_t most = uint32_t(std::min(dib.height, surface.height));
        // A first past the end gives no rows; testing that before subtracting keeps the unsigned
        // difference from wrapping.
        count = first < most ? int(std::min(wanted, most - first)) : 0;
        top = dib.topDown ? int(first) : surface.height - int(first) - count;
    }

    int count, top;
};

// Repacks the whole surface into the section's memory, so that a program reading it through its
// own pointer sees what SetDIBits has changed.
void writeSection(Bitmap& bitmap)
{
    const Dib& format = bitmap.section->format;
    NearestColour nearest(format.colours);
    for (int y = 0; y < format.height; y++)
        packRow(format, nearest, bitmap.surface->row(format.topDown ? y : format.height - 1 - y), format.width,
                &bitmap.section->rows[size_t(y) * format.rowBytes()]);
}

// What there is to know about a bitmap, for a program that will ask for its rows.
void describe(const Surface& surface, void* info)
{
    BITMAPINFOHEADER header;
    header.biWidth = surface.width;
    header.biHeight = surface.height;
    header.biBitCount = surface.mono ? 1 : 32;
    // Rows of one bit are padded to 4 bytes: a width of 33 takes (33 + 31) / 32 * 4 = 8 bytes.
    header.biSizeImage =
        uint32_t(surface.mono ? (surface.width + 31) / 32 * 4 : surface.width * 4) * uint32_t(surface.height);
    std::memcpy(info, &header, sizeof header);
}

// Replaces the colours in the Dib as well as in the caller's table, so the indexes GetDIBits packs
// afterwards match the table it hands out. The number of entries stays as the header had it.
void writeColours(Dib& dib, bool core, void* info)
{
    const size_t count = dib.colours.size(), entry = core ? 3 : 4;
    dib.colours = standardColours(dib.bits);
    dib.colours.resize(count);
    for (size_t i = 0; i < count; i++) {
        // The top byte is cleared because an entry of 4 bytes has no opacity there; a core table
        // copies just the lower 3.
        const uint32_t colour = dib.colours[i] & 0xFFFFFF;
        std::memcpy(static_cast<uint8_t*>(info) + dib.table + i * entry, &colour, entry);
    }
}

}

// Hands back the same surface when nothing has to change, so the result may be shared. Null goes
// through as null, which lets callers test once, after unpacking and converting.
std::shared_ptr<Surface> suitedTo(const Context& target, std::shared_ptr<Surface> picture)
{
    if (!target.surface->mono || !picture || picture->mono)
        return picture;
    std::shared_ptr<Surface> result = makePixels(picture->width, picture->height, true);
    if (result)
        std::transform(picture->bits.begin(), picture->bits.end(), result->bits.begin(),
                       [](uint32_t pixel) { return colourSum(pixel) >= 1275 ? 0xFFFFFFFF : 0xFF000000; });
    return result;
}

SourceContext::SourceContext(std::shared_ptr<Surface> picture)
{
    // Has to be taken before the picture is moved away in the next step.
    const Region whole = picture->rect();
    handle_ = MakeContext(std::move(picture), {}, whole, {});
}

int GetDIBits(HDC, HBITMAP handle, uint32_t first, uint32_t rows, void* bits, void* info, uint32_t colourUse)
{
    const std::shared_ptr<Bitmap> bitmap = BitmapOf(handle);
    const Bytes header(info);
    if (!bitmap)
        return refused(ERROR_INVALID_HANDLE);
    Surface& surface = *bitmap->surface;
    const bool usual = header.has(sizeof(BITMAPINFOHEADER)) && header.at<uint32_t>(0) >= sizeof(BITMAPINFOHEADER);
    // A bit count of 0 without a buffer is a question about the bitmap itself, so it is answered
    // before Dib::read sees the header.
    if (usual && !bits && header.at<BITMAPINFOHEADER>(0).biBitCount == 0) {
        describe(surface, info);
        return surface.height;
    }
    std::optional<Dib> dib = Dib::read(header);
    if (!dib)
        return 0;
    const Rows part(*dib, surface, first, rows);
    if (colourUse != DIB_RGB_COLORS || dib->isPacked()
        || (bits && !Bytes(bits).has(dib->rowBytes() * size_t(part.count))))
        return refused(ERROR_INVALID_PARAMETER);
    writeColours(*dib, !usual, info);
    // A core header has no field for the image size; writing there would hit its colour table.
    if (usual) {
        const auto size = uint32_t(dib->imageBytes());
        std::memcpy(static_cast<uint8_t*>(info) + offsetof(BITMAPINFOHEADER, biSizeImage), &size, 4);
    }
    if (!bits)
        return surface.height;
    NearestColour nearest(dib->colours);
    // The first row in memory is the lowest of the part when the picture is bottom-up, so i = 0
    // then reads row top + count - 1.
    for (int i = 0; i < part.count; i++)
        packRow(*dib, nearest, surface.row(part.top + (dib->topDown ? i : part.count - 1 - i)),
                std::min(dib->width, surface.width), static_cast<uint8_t*>(bits) + size_t(i) * dib->rowBytes());
    return part.count;
}

int SetDIBits(HDC, HBITMAP handle, uint32_t first, uint32_t rows, const void* bits, const void* info,
              uint32_t colourUse)
{
    const std::shared_ptr<Bitmap> bitmap = BitmapOf(handle);
    if (!bitmap || colourUse != DIB_RGB_COLORS)
        return refused(bitmap ? ERROR_INVALID_PARAMETER : ERROR_INVALID_HANDLE);
    const std::optional<Dib> dib = Dib::read(Bytes(info));
    if (!dib)
        return 0;
    Surface& surface = *bitmap->surface;
    const Rows part(*dib, surface, first, rows);
    if (part.count == 0)
        return 0;
    // Serves just to tell suitedTo whether the bitmap is monochrome.
    Context target;
    target.surface = bitmap->surface;
    const std::shared_ptr<Surface> picture =
        suitedTo(target, unpackRows(*dib, Bytes(bits), dib->isPacked() ? dib->height : part.count));
    if (!picture)
        return 0;
    // Run-length encoded rows come all at once.
    const int skipped = dib->isPacked() ? picture->height - int(first) - part.count : 0;
    // Both sides have the top row first here. For run-length rows with height 10, first 2 and
    // count 3, skipped is 5, so rows 5 to 7 of the picture are taken.
    for (int y = 0; y < part.count; y++)
        std::copy_n(picture->row(skipped + y), std::min(picture->width, surface.width), surface.row(part.top + y));
    // The finer copy would still show the old pixels.
    surface.fine = nullptr;
    if (bitmap->section)
        writeSection(*bitmap);
    return part.count;
}

int SetDIBitsToDevice(HDC to, int x, int y, uint32_t width, uint32_t height, int fromX, int fromY, uint32_t first,
                      uint32_t rows, const void* bits, const void* info, uint32_t colourUse)
{
    const std::shared_ptr<Context> target = ContextOf(to);
    // The limits keep the sums below within an int. Widening before std::abs matters for the
    // lowest int, which has no positive counterpart.
    if (!target || colourUse != DIB_RGB_COLORS || width > mostPixels || height > mostPixels
        || std::abs(int64_t(fromX)) > mostPixels || std::abs(int64_t(fromY)) > mostPixels)
        return refused(target ? ERROR_INVALID_PARAMETER : ERROR_INVALID_HANDLE);
    const std::optional<Dib> dib = Dib::read(Bytes(info));
    // Also guarantees that the subtraction for count can't wrap.
    if (!dib || first >= uint32_t(dib->height))
        return 0;
    const int count = int(std::min(rows, uint32_t(dib->height) - first));
    const std::shared_ptr<Surface> picture = suitedTo(*target, unpackRows(*dib, Bytes(bits), count));
    if (!picture)
        return 0;
    // Both are counted from the top of the whole picture. Bottom-up with height 100, first 20 and
    // 30 rows, the band starts at row 50; asked for from row 0, the source begins at -50, which
    // puts the band 50 rows down.
    const int top = dib->topDown ? fromY : dib->height - fromY - int(height);
    const int firstRow = dib->topDown ? int(first) : dib->height - int(first) - count;
    const PlainUnits plain(*target);
    // Just the corner is converted; width and height go on as they came.
    const POINT corner = plain.place(x, y);
    const SourceContext source(picture);
    return BitBlt(to, corner.x, corner.y, int(width), int(height), source, fromX, top - firstRow, SRCCOPY) ? count : 0;
}

int StretchDIBits(HDC to, int x, int y, int width, int height, int fromX, int fromY, int fromWidth, int fromHeight,
                  const void* bits, const void* info, uint32_t colourUse, uint32_t operation)
{
    const std::shared_ptr<Context> target = ContextOf(to);
    const int part[] = {fromX, fromY, fromWidth, fromHeight};
    const bool fits =
        std::all_of(std::begin(part), std::end(part), [](int64_t n) { return std::abs(n) <= mostPixels; });
    if (!target || colourUse != DIB_RGB_COLORS || !fits)
        return refused(target ? ERROR_INVALID_PARAMETER : ERROR_INVALID_HANDLE);
    const std::optional<Dib> dib = Dib::read(Bytes(info));
    if (!dib)
        return 0;
    const std::shared_ptr<Surface> picture = suitedTo(*target, unpackRows(*dib, Bytes(bits), dib->height));
    if (!picture)
        return 0;
    const SourceContext source(picture);
    // Bottom-up, fromY counts from the lower edge: height 100, fromY 10 and fromHeight 30 give a
    // top of 60.
    const int top = dib->topDown ? fromY : dib->height - fromY - fromHeight;
    return StretchBlt(to, x, y, width, height, source, fromX, top, fromWidth, fromHeight, operation) ? dib->height : 0;
}

HBITMAP CreateDIBSection(HDC, const void* info, uint32_t colourUse, void** bits, HANDLE file, uint32_t)
{
    *bits = nullptr;
    std::optional<Dib> dib = Dib::read(Bytes(info));
    if (!dib)
        return 0;
    if (colourUse != DIB_RGB_COLORS || file || dib->isPacked())
        return HBITMAP(refused(ERROR_INVALID_PARAMETER));
    std::shared_ptr<Surface> surface = makePixels(dib->width, dib->height, false);
    if (!surface)
        return 0;
    // Makes the surface agree with section rows that are all zero, where each pixel has index 0.
    // Without a table it keeps the black of makePixels.
    if (!dib->colours.empty())
        std::fill(surface->bits.begin(), surface->bits.end(), dib->colours[0]);
    auto section = std::make_shared<Section>();
    // The size must be asked for before the Dib is moved into the section.
    section->rows.resize(dib->imageBytes());
    section->format = std::move(*dib);
    *bits = section->rows.data();
    // Moving the shared pointer leaves the rows where they are, so the address given out holds as
    // long as the section does.
    return addBitmap(std::move(surface), std::move(section));
}

}
