// Cursors and icons: a mask that keeps or clears the ground, and a picture that is
// XORed onto it.

#include "platform/inner/dib.h"
#include "platform/inner/handle.h"
#include "platform/inner/image.h"
#include "platform/module.h"

#include <map>
#include <ranges>

#include <QBuffer>
#include <QImageReader>
#include <QPixmap>

namespace platform {
namespace {

// Makes icons and cursors from raw bits, icon files, module resources or pairs of bitmaps, and
// draws them or turns them into Qt pictures. Whatever the source, the result is an Icon with two
// surfaces of 32-bit pixels: a black mask pixel lets the picture show, a white one keeps the
// ground. Files go through readFile, which picks one entry and decodes it as PNG or as a bitmap
// with its mask. New icons enter a lasting table through addIcon, and the handles given out refer
// to that table. Icons from resources are made once and shared, so destroying them leaves them in
// place.
constexpr int iconSide = 32, largestSide = 256;
// Opacity is all or nothing here: 128 of 255 shows the pixel, 127 drops it.
constexpr int leastOpacity = 128;
constexpr uint32_t black = 0xFF000000, white = 0xFFFFFFFF;

struct Icon {
    std::shared_ptr<Surface> mask, picture;  // in colours, of one size
    // In pixels from the upper left corner of the picture.
    POINT hot;
    bool isCursor = false;
    bool stays = false;  // made from a module's resource, for all who ask
};

Table<Icon, Kind::Icon>& icons() { return Table<Icon, Kind::Icon>::lasting(); }

// For callers that report a bad handle. PictureOf and ShapeOf ask the table directly and answer
// with an empty picture or an arrow instead.
std::shared_ptr<Icon> iconOf(HICON handle)
{
    std::shared_ptr<Icon> icon = icons().get(handle);
    if (!icon)
        SetLastError(ERROR_INVALID_HANDLE);
    return icon;
}

// Reads rows as CreateBitmap's callers have them, with one-bit rows padded to 2 bytes. The result
// has 32-bit pixels even for one-bit input, and is null with the last error set when the size or
// the buffer doesn't do.
std::shared_ptr<Surface> pixelsOf(int width, int height, const void* bits, bool oneBit)
{
    std::shared_ptr<Surface> surface = makePixels(width, height, false);
    const size_t rowBytes = deviceRowBytes(width, oneBit);
    if (surface && !Bytes(bits).has(rowBytes * size_t(height))) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    for (int y = 0; surface && y < height; y++)
        readDeviceRow(surface->row(y), width, static_cast<const uint8_t*>(bits) + size_t(y) * rowBytes, oneBit);
    return surface;
}

// The one way into the table, which is why an icon found there has both surfaces. A missing half
// gives 0, and the error stays as the step that failed left it.
HICON addIcon(Icon icon)
{
    return icon.mask && icon.picture ? icons().add(std::make_shared<Icon>(std::move(icon))) : 0;
}

// The depth is that of the picture; the mask has one bit per pixel in either case.
HICON create(int width, int height, uint64_t depth, const void* mask, const void* picture, POINT hot, bool isCursor)
{
    if (width < 1 || height < 1 || (depth != 1 && depth != 32)) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    return addIcon(
        {pixelsOf(width, height, mask, true), pixelsOf(width, height, picture, depth == 1), hot, isCursor, false});
}

// An entry of a file's directory.
struct Entry {
    uint8_t width, height, colours, unused;  // 0 stands for 256
    // For a cursor these hold the hot spot, for an icon the planes and bits per pixel. So
    // bestEntry compares bitsOrY for icons alone, and readFile takes the hot spot from here for
    // cursors alone.
    uint16_t planesOrX, bitsOrY;
    uint32_t size, offset;
};
// Entries are copied straight out of the file's bytes, so padding would shift the fields.
static_assert(sizeof(Entry) == 16);

// The image that is nearest to that size, of equal ones that with most colours.
std::optional<Entry> bestEntry(const Bytes& file, bool isCursor, SIZE wanted)
{
    constexpr size_t header = 6;
    // In a file too short for its header the count is 0, and the next test then refuses it.
    const uint16_t count = file.has(header) ? file.at<uint16_t>(4) : 0;
    if (!file.has(header + count * sizeof(Entry)))
        return std::nullopt;
    // Lower is better, and distance counts before depth. With 32 by 32 wanted, 32 by 32 at 32 bits
    // ranks (0, -32) and beats (0, -8); 48 by 48 has distance 32 and loses to both.
    const auto rank = [&](const Entry& e) {
        const auto off = [](uint8_t side, int from) { return std::abs((side ? side : largestSide) - from); };
        return std::pair(off(e.width, wanted.cx) + off(e.height, wanted.cy), isCursor ? 0 : -int(e.bitsOrY));
    };
    std::optional<Entry> best;
    for (size_t i = 0; i < count; i++) {
        const auto entry = file.at<Entry>(header + i * sizeof(Entry));
        // Of entries with equal rank the first one stays.
        if (!best || rank(entry) < rank(*best))
            best = entry;
    }
    return best;
}

// Where pixels of 32 bits tell how opaque they are, that counts in place of the mask: what is less than
// half so lets the ground through, whatever its colour.
void maskByOpacity(Icon& icon, const Dib& picture, const uint8_t* rows)
{
    // The opacity is the last of a pixel's 4 bytes. Rows of 32 bits need no padding, so pixels can
    // be counted straight through.
    const auto opacity = [&](size_t pixel) { return rows[4 * pixel + 3]; };
    const size_t width = size_t(picture.width), count = width * size_t(picture.height);
    // If all opacities are 0 the picture doesn't use them, and the mask from the file stands. One
    // byte above 0 is enough to replace the mask throughout.
    if (picture.bits != 32 || std::ranges::none_of(std::views::iota(size_t{0}, count), opacity))
        return;
    for (size_t pixel = 0; pixel < count; pixel++) {
        // The lowest row comes first in memory: at 32 by 32, pixel 33 is x = 1 in row 30.
        const int y = picture.height - 1 - int(pixel / width);
        const bool shows = opacity(pixel) >= leastOpacity;
        icon.mask->row(y)[pixel % width] = shows ? black : white;
        // XOR with black leaves the ground alone; any other colour would invert parts of it.
        if (!shows)
            icon.picture->row(y)[pixel % width] = black;
    }
}

// The picture lies above the mask, under one header for both.
std::optional<Icon> readBitmaps(const Bytes& image)
{
    std::optional<Dib> picture = Dib::read(image);
    // The height covers picture and mask together, so it must be even. The reckoning of rows in
    // maskByOpacity relies on bottom-up order.
    if (!picture || picture->isPacked() || picture->topDown || picture->height % 2)
        return std::nullopt;
    // Must come before imageBytes is asked, which would otherwise count twice the picture's rows.
    picture->height /= 2;
    if (picture->width > largestSide || picture->height > largestSide)
        return std::nullopt;
    // The mask has no header of its own, so its format is put together here: one bit, with 0 for
    // black, which shows the picture, and 1 for white.
    Dib mask;
    mask.width = picture->width;
    mask.height = picture->height;
    mask.bits = 1;
    mask.colours = {black, white};
    // At 32 by 32 with 32 bits, the mask's 128 bytes follow 4096 bytes of picture.
    const size_t maskPlace = picture->headerBytes + picture->imageBytes();
    if (!image.has(maskPlace + mask.imageBytes()))
        return std::nullopt;
    Icon icon;
    icon.picture = unpackRows(*picture, image.from(picture->headerBytes), picture->height);
    icon.mask = unpackRows(mask, image.from(maskPlace), mask.height);
    if (!icon.picture || !icon.mask)
        return std::nullopt;
    // Comes last, since it overwrites pixels in both finished surfaces.
    maskByOpacity(icon, *picture, image.data() + picture->headerBytes);
    return icon;
}

// The form of large images.
std::optional<Icon> readPng(QByteArray data)
{
    data = pictureOfPng(data);
    QBuffer buffer(&data);
    QImageReader reader(&buffer, "png");
    // Of a cut one the reader complains to the user's terminal.
    const QSize size = data.isEmpty() ? QSize() : reader.size();
    // The size is checked before decoding, so an oversized image is turned away without being
    // unpacked. An empty QSize ends here too.
    if (size.isEmpty() || size.width() > largestSide || size.height() > largestSide)
        return std::nullopt;
    const QImage image = reader.read().convertToFormat(QImage::Format_ARGB32);
    Icon icon;
    icon.picture = makePixels(size.width(), size.height(), false);
    icon.mask = makePixels(size.width(), size.height(), false);
    // A failed read gives a null image, whose size differs from the one announced, so damaged data
    // is caught here.
    if (image.size() != size || !icon.picture || !icon.mask)
        return std::nullopt;
    for (int y = 0; y < size.height(); y++) {
        for (int x = 0; x < size.width(); x++) {
            const QRgb colour = image.pixel(x, y);
            const bool shows = qAlpha(colour) >= leastOpacity;
            icon.mask->row(y)[x] = shows ? black : white;
            // Visible pixels become fully opaque, since the mask has no steps in between; the
            // others turn black so that XOR does nothing.
            icon.picture->row(y)[x] = shows ? colour | black : black;
        }
    }
    return icon;
}

std::optional<Icon> readFile(const Bytes& file, SIZE wanted = {iconSide, iconSide})
{
    constexpr uint16_t cursorFile = 2;
    const bool isCursor = file.has(4) && file.at<uint16_t>(2) == cursorFile;
    const std::optional<Entry> entry = bestEntry(file, isCursor, wanted);
    // The sum is formed as size_t, so that two large 32-bit numbers don't wrap where that type is
    // wider.
    if (!entry || !file.has(size_t{entry->offset} + entry->size))
        return std::nullopt;
    const QByteArrayView image(file.data() + entry->offset, entry->size);
    std::optional<Icon> icon =
        image.startsWith("\x89PNG") ? readPng(image.toByteArray()) : readBitmaps(Bytes(image.data(), entry->size));
    if (!icon)
        return std::nullopt;
    icon->isCursor = isCursor;
    // An icon gets its middle, reckoned from the decoded picture and not from the directory: 32 by
    // 32 gives 16, 16.
    icon->hot =
        isCursor ? POINT{entry->planesOrX, entry->bitsOrY} : POINT{icon->picture->width / 2, icon->picture->height / 2};
    return icon;
}

// A shared icon counts as destroyed but stays, because others may hold the same handle.
bool destroy(HICON handle)
{
    const std::shared_ptr<Icon> icon = iconOf(handle);
    return icon && (icon->stays || icons().remove(handle));
}

}

HICON iconOfResource(HMODULE module, HRSRC resource)
{
    static std::mutex lock;
    static std::map<HRSRC, HICON> made;
    const Bytes file(LockResource(LoadResource(module, resource)), SizeofResource(module, resource));
    if (!file.has(1))
        return 0;
    // Held while the icon is decoded, so that two threads asking for one resource can't both make
    // it.
    std::lock_guard hold(lock);
    if (const auto found = made.find(resource); found != made.end())
        return found->second;
    std::optional<Icon> icon = readFile(file);
    if (!icon) {
        SetLastError(ERROR_INVALID_DATA);
        return 0;
    }
    // Has to be set before the icon is moved into the table.
    icon->stays = true;
    const HICON handle = addIcon(std::move(*icon));
    // Failures aren't remembered, so a later call tries again.
    if (handle)
        made[resource] = handle;
    return handle;
}

// Turns mask and picture into one image with opacity. A black mask pixel takes the picture's
// colour, and white over black becomes fully transparent.
QImage PictureOf(HICON handle)
{
    const std::shared_ptr<Icon> icon = icons().get(handle);
    if (!icon)
        return QImage();
    QImage result(icon->mask->width, icon->mask->height, QImage::Format_ARGB32);
    for (int y = 0; y < result.height(); y++) {
        auto* const to = reinterpret_cast<uint32_t*>(result.scanLine(y));
        const uint32_t* const mask = icon->mask->row(y);
        const uint32_t* const picture = icon->picture->row(y);
        // Nothing can invert what lies below; such pixels are black.
        for (int x = 0; x < result.width(); x++)
            to[x] = mask[x] == black ? picture[x] : picture[x] == black ? 0 : black;
    }
    return result;
}

QCursor ShapeOf(HCURSOR handle)
{
    const std::shared_ptr<Icon> icon = icons().get(handle);
    return icon ? QCursor(QPixmap::fromImage(PictureOf(handle)), icon->hot.x, icon->hot.y) : QCursor(Qt::ArrowCursor);
}

HICON CreateIcon(HMODULE, int width, int height, uint32_t planes, uint32_t bitsPerPixel, const void* mask,
                 const void* picture)
{
    // The product is formed in 64 bits: 0xFFFFFFFF planes of 0xFFFFFFFF bits would wrap to 1 in 32
    // bits and pass for a valid depth.
    return create(width, height, uint64_t(planes) * bitsPerPixel, mask, picture, {width / 2, height / 2}, false);
}

HICON CreateIconFromFile(std::span<const std::byte> file, SIZE wanted)
{
    std::optional<Icon> icon = readFile(Bytes(file.data(), file.size()), wanted);
    if (!icon)
        SetLastError(ERROR_INVALID_DATA);
    return icon ? addIcon(std::move(*icon)) : 0;
}

HICON CreateIconIndirect(const ICONINFO* description)
{
    const std::shared_ptr<Bitmap> mask = BitmapOf(description->hbmMask);
    // Without a colour bitmap the mask bitmap holds both halves, mask above picture, so 32 by 64
    // makes an icon of 32 by 32.
    const std::shared_ptr<Bitmap> colour = description->hbmColor ? BitmapOf(description->hbmColor) : mask;
    if (!mask || !colour) {
        SetLastError(ERROR_INVALID_HANDLE);
        return 0;
    }
    const int width = colour->surface->width, height = colour->surface->height / (colour == mask ? 2 : 1);
    // A mask may be taller than needed, and its lower rows are ignored. Height 0 arises when a
    // double bitmap has a single row, as 1 / 2 is 0.
    if (mask->surface->width != width || mask->surface->height < height || height == 0) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    // Copies pixels, so the icon doesn't depend on the caller's bitmaps. One copy_n covers all
    // rows because they lie behind one another.
    const auto part = [&](Surface& from, int top) {
        std::shared_ptr<Surface> copy = makePixels(width, height, false);
        if (copy)
            std::copy_n(from.row(top), copy->bits.size(), copy->bits.begin());
        return copy;
    };
    Icon icon{
        part(*mask->surface, 0), part(*colour->surface, colour == mask ? height : 0), {}, !description->fIcon, false};
    icon.hot =
        icon.isCursor ? POINT{LONG(description->xHotspot), LONG(description->yHotspot)} : POINT{width / 2, height / 2};
    return addIcon(std::move(icon));
}

HICON LoadIcon(HMODULE module, uint32_t id)
{
    return iconOfResource(module, FindResource(module, int(id), RT_GROUP_ICON));
}

HICON LoadIcon(HMODULE module, const char* name)
{
    return iconOfResource(module, FindResource(module, name, RT_GROUP_ICON));
}

bool DrawIcon(HDC handle, int x, int y, HICON which)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    const std::shared_ptr<Icon> icon = iconOf(which);
    if (!context || !icon) {
        SetLastError(ERROR_INVALID_HANDLE);
        return false;
    }
    const PlainUnits plain(*context);
    const POINT corner = plain.place(x, y);
    // Stretches to 32 by 32 whatever the icon's own size, after converting for a monochrome
    // context.
    const auto draw = [&](const std::shared_ptr<Surface>& part, uint32_t operation) {
        const std::shared_ptr<Surface> picture = suitedTo(*context, part);
        return picture
            && StretchBlt(handle, corner.x, corner.y, iconSide, iconSide, SourceContext(picture), 0, 0, part->width,
                          part->height, operation);
    };
    // The mask has to go first: AND blackens the ground where the picture shows, and XOR then puts
    // the colours there. The other way round, AND would wipe out the picture.
    return draw(icon->mask, SRCAND) && draw(icon->picture, SRCINVERT);
}

bool GetIconInfo(HICON handle, ICONINFO* description)
{
    const std::shared_ptr<Icon> icon = iconOf(handle);
    if (!icon)
        return false;
    // Makes new bitmaps that belong to the caller, so deleting them doesn't touch the icon.
    const auto copy = [](const Surface& from, bool mono) -> HBITMAP {
        std::shared_ptr<Surface> to = makePixels(from.width, from.height, mono);
        if (!to)
            return 0;
        std::copy(from.bits.begin(), from.bits.end(), to->bits.begin());
        return addBitmap(std::move(to));
    };
    *description = {!icon->isCursor, uint32_t(icon->hot.x), uint32_t(icon->hot.y), copy(*icon->mask, true),
                    copy(*icon->picture, false)};
    // The call succeeds with both bitmaps or not at all; a single one is deleted again.
    if (description->hbmMask && description->hbmColor)
        return true;
    DeleteObject(description->hbmMask);
    DeleteObject(description->hbmColor);
    return false;
}

bool DestroyIcon(HICON icon) { return destroy(icon); }

bool DestroyCursor(HCURSOR cursor) { return destroy(cursor); }

}
