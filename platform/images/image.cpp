// Bitmaps: making, loading, and their bits as the device has them.

#include "platform/image.h"

#include "platform/inner/dib.h"
#include "platform/inner/handle.h"
#include "platform/inner/image.h"
#include "platform/inner/memory.h"
#include "platform/module.h"
#include "platform/screenscale.h"
#include "platform/window.h"

namespace platform {
namespace {

// Makes bitmaps from raw bits, resources or a drawn arrow, keeps them in a lasting table, and
// gives their bits back in device form. Inside, pixels are 32 bits with full opacity even in
// monochrome bitmaps; readDeviceRow and writeDeviceRow translate to and from rows of one or 32
// bits. New surfaces here come from makePixels or from unpackRows, and addBitmap turns them into
// handles. A surface may also carry a finer copy of itself, which KeepShownPixels can fold back
// into it.
Table<Bitmap, Kind::Bitmap>& bitmaps() { return Table<Bitmap, Kind::Bitmap>::lasting(); }

// Unlike BitmapOf, sets the last error, for functions that have no other failure to report for a
// handle.
std::shared_ptr<Bitmap> bitmapOf(HBITMAP handle)
{
    std::shared_ptr<Bitmap> bitmap = BitmapOf(handle);
    if (!bitmap)
        SetLastError(ERROR_INVALID_HANDLE);
    return bitmap;
}

size_t deviceBytes(const Surface& surface)
{
    return deviceRowBytes(surface.width, surface.mono) * size_t(surface.height);
}

void writeDeviceRow(const uint32_t* pixels, int width, uint8_t* row, bool oneBit)
{
    // Needed because one-bit pixels are merely ORed in, and so that padding at the end of a row is
    // 0.
    std::memset(row, 0, deviceRowBytes(width, oneBit));
    // The leftmost pixel is the highest bit: x = 10 sets 0x80 >> 2 = 0x20 in byte 1. For one bit,
    // whatever isn't black counts as set.
    for (int x = 0; x < width; x++) {
        const uint32_t pixel = pixels[x] & 0xFFFFFF;
        if (!oneBit)
            std::memcpy(row + 4 * size_t(x), &pixel, 4);
        else if (pixel)
            row[x / 8] |= uint8_t(0x80 >> x % 8);
    }
}

HBITMAP loadBitmap(HMODULE module, HRSRC resource)
{
    Bytes data(LockResource(LoadResource(module, resource)), SizeofResource(module, resource));
    if (!data.has(1))
        return 0;
    // A whole file has 14 bytes in front, which end with the place of the rows.
    constexpr size_t fileHeader = 14;
    // 0 means that the place of the rows isn't known yet.
    size_t rows = 0;
    if (data.has(fileHeader) && data.at<uint16_t>(0) == 0x4D42) {
        rows = data.at<uint32_t>(10);
        if (rows < fileHeader || !data.has(rows)) {
            SetLastError(ERROR_INVALID_DATA);
            return 0;
        }
        // From here on places count from the header behind the file's 14 bytes, so rows at 54 in
        // the file become 40.
        rows -= fileHeader;
        data = data.from(fileHeader);
    }
    const std::optional<Dib> dib = Dib::read(data);
    if (!dib)
        return 0;
    // Without a file header, or when the file puts the rows right at its end, they are taken to
    // follow the bitmap's header.
    if (rows == 0)
        rows = dib->headerBytes;
    if (!data.has(rows)) {
        SetLastError(ERROR_INVALID_DATA);
        return 0;
    }
    std::shared_ptr<Surface> picture = unpackRows(*dib, data.from(rows), dib->height);
    if (!picture)
        return 0;
    // Two colours other than the standard pair make an ordinary colour bitmap, since a monochrome
    // one couldn't keep them.
    picture->mono = dib->bits == 1 && dib->colours == standardColours(1);
    return addBitmap(std::move(picture));
}

HBITMAP comboArrow()
{
    constexpr int side = 9;
    std::shared_ptr<Surface> picture = makePixels(side, side, false);
    if (!picture)
        return 0;
    const auto pixel = [](int which) {
        // A COLORREF has red in its lowest byte, a surface pixel has blue there, so the parts are
        // put together anew.
        const COLORREF colour = GetSysColor(which);
        return 0xFF000000 | uint32_t(GetRValue(colour)) << 16 | uint32_t(GetGValue(colour)) << 8 | GetBValue(colour);
    };
    std::fill(picture->bits.begin(), picture->bits.end(), pixel(COLOR_BTNFACE));
    // Rows 3 to 6 get 7, 5, 3 and 1 dark pixels, starting at x = 1, 2, 3 and 4, which gives a
    // triangle pointing down.
    for (int row = 0; row < 4; row++)
        std::fill_n(picture->row(3 + row) + 1 + row, 7 - 2 * row, pixel(COLOR_BTNTEXT));
    return addBitmap(std::move(picture));
}

}

std::shared_ptr<Bitmap> BitmapOf(HBITMAP bitmap) { return bitmaps().get(bitmap); }

// Gives opaque black pixels, or null with the last error set. A side of 0 is allowed.
std::shared_ptr<Surface> makePixels(int width, int height, bool mono)
{
    if (width < 0 || height < 0 || width > mostPixels || height > mostPixels) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    // The system hands out more than there is, and ends the program that uses it.
    constexpr uint64_t large = 64 << 20;
    const uint64_t bytes = uint64_t(width) * uint64_t(height) * 4;
    MEMORYSTATUS memory;
    // The free memory is asked for just above 64 MB, and the test below reads dwAvailPhys in that
    // case alone. 4096 by 4096 is exactly 64 MB and goes without asking.
    if (bytes > large)
        GlobalMemoryStatus(&memory);
    std::shared_ptr<Surface> surface;
    if (!allocationFails() && (bytes <= large || bytes < memory.dwAvailPhys))
        surface = MakeSurface(width, height, mono);
    if (surface)
        std::fill(surface->bits.begin(), surface->bits.end(), 0xFF000000);
    else
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
    return surface;
}

// Takes over the surface and, for a bitmap whose memory the program shares, its section.
HBITMAP addBitmap(std::shared_ptr<Surface> surface, std::shared_ptr<Section> section)
{
    auto bitmap = std::make_shared<Bitmap>();
    bitmap->surface = std::move(surface);
    bitmap->section = std::move(section);
    const HBITMAP handle = bitmaps().add(std::move(bitmap));
    if (!handle)
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
    return handle;
}

// One-bit rows are padded to 2 bytes, not to 4 as in a device-independent bitmap: a width of 17
// takes 4 bytes, a width of 16 takes 2.
size_t deviceRowBytes(int width, bool oneBit) { return oneBit ? (size_t(width) + 15) / 16 * 2 : size_t(width) * 4; }

void readDeviceRow(uint32_t* pixels, int width, const uint8_t* row, bool oneBit)
{
    // Copied as bytes, since the caller's row needn't be aligned for 32-bit access; the loop then
    // sets the opacity.
    if (!oneBit)
        std::memcpy(pixels, row, size_t(width) * 4);
    for (int x = 0; x < width; x++)
        pixels[x] = 0xFF000000 | (!oneBit ? pixels[x] : row[x / 8] >> (7 - x % 8) & 1 ? 0xFFFFFF : 0);
}

HBITMAP CreateBitmap(int width, int height, uint32_t planes, uint32_t bitsPerPixel, const void* bits)
{
    const uint64_t depth = uint64_t(planes) * bitsPerPixel;
    // A side of 0 gives a monochrome bitmap of 1 by 1, and the bits are then ignored.
    const bool empty = width == 0 || height == 0, mono = depth == 1 || empty;
    std::shared_ptr<Surface> surface = empty ? makePixels(1, 1, mono) : makePixels(width, height, mono);
    if (!surface)
        return 0;
    if (bits && !empty) {
        // The depth matters only when there are bits to read; without them, other depths also give
        // a colour bitmap.
        if ((!mono && depth != 32) || !Bytes(bits).has(deviceBytes(*surface))) {
            SetLastError(ERROR_INVALID_PARAMETER);
            return 0;
        }
        const auto* row = static_cast<const uint8_t*>(bits);
        for (int y = 0; y < height; y++, row += deviceRowBytes(width, mono))
            readDeviceRow(surface->row(y), width, row, mono);
    }
    return addBitmap(std::move(surface));
}

HBITMAP CreateCompatibleBitmap(HDC like, int width, int height)
{
    const std::shared_ptr<Context> context = ContextOf(like);
    if (!context) {
        SetLastError(ERROR_INVALID_HANDLE);
        return 0;
    }
    // Monochrome just for a memory context whose own surface is so; a window or other context
    // gives 32 bits.
    return CreateBitmap(width, height, 1, context->kind == Context::Kind::Memory && context->surface->mono ? 1 : 32,
                        nullptr);
}

HBITMAP LoadBitmap(HMODULE module, uint32_t id)
{
    if (!module && id == OBM_COMBO)
        return comboArrow();
    return loadBitmap(module, FindResource(module, int(id), RT_BITMAP));
}

HBITMAP LoadBitmap(HMODULE module, const char* name)
{
    return loadBitmap(module, FindResource(module, name, RT_BITMAP));
}

// Without a buffer it returns the size needed, otherwise the number of bytes written.
LONG GetBitmapBits(HBITMAP handle, LONG size, void* bits)
{
    const std::shared_ptr<Bitmap> bitmap = bitmapOf(handle);
    if (!bitmap)
        return 0;
    Surface& surface = *bitmap->surface;
    const size_t all = deviceBytes(surface), rowBytes = deviceRowBytes(surface.width, surface.mono);
    // A negative size counts as 0.
    const size_t wanted = bits ? std::min(all, size_t(std::max(size, 0))) : 0;
    std::vector<uint8_t> row(rowBytes);
    // Goes by way of a row of its own because the last one may be cut short: with rows of 12 bytes
    // and a size of 20, the second gives 8. A bitmap of no width has nothing wanted, so the step
    // of 0 can't loop forever.
    for (size_t done = 0; done < wanted; done += rowBytes) {
        writeDeviceRow(surface.row(int(done / rowBytes)), surface.width, row.data(), surface.mono);
        std::memcpy(static_cast<uint8_t*>(bits) + done, row.data(), std::min(rowBytes, wanted - done));
    }
    return LONG(std::min<size_t>(bits ? wanted : all, INT32_MAX));
}

// Makes the finer copy the bitmap's own pixels. That works at a scale of 1, where both have the
// same number of pixels; a larger scale is left as it is.
void KeepShownPixels(HBITMAP handle)
{
    const std::shared_ptr<Bitmap> bitmap = bitmapOf(handle);
    if (!bitmap || !bitmap->surface->fine || bitmap->surface->fine->scale > 1)
        return;
    std::ranges::copy(bitmap->surface->fine->bits, bitmap->surface->bits.begin());
    bitmap->surface->fine = nullptr;
}

}
