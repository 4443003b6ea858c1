// Headers, colour tables and rows of pictures. Whatever they claim is checked
// against the memory that they lie in.

#include "platform/inner/dib.h"

#include "platform/inner/image.h"
#include "platform/memory.h"

#include <bit>

namespace platform {
namespace {

// Turns pictures in memory into 32-bit pixels with full alpha, and such pixels back into rows.
// Dib::read checks a header and collects its masks and colours; unpackRows takes that description
// and the rows behind it, and sends them through expandRuns or unpackRow. packRow goes the other
// way, with NearestColour choosing indexes for up to 8 bits. Sizes are put to Bytes::has before
// the memory is read, and damaged input ends in ERROR_INVALID_DATA.
constexpr uint32_t black = 0xFF000000;

std::nullopt_t damaged()
{
    SetLastError(ERROR_INVALID_DATA);
    return std::nullopt;
}

// One colour of a pixel whose bits lie anywhere in it.
struct Channel {
    // A mask of 0 gets shift 0, as a shift by 32 would be undefined. The members must stay
    // declared in this order, because most is computed from shift: 0x7C00 gives shift 10 and most
    // 31.
    explicit Channel(uint32_t bits) : mask(bits), shift(bits ? std::countr_zero(bits) : 0), most(bits >> shift) {}

    // Scales 0..most to 0..255, so 16 of 31 becomes 131. The product needs 64 bits when a mask is
    // wide.
    uint32_t read(uint32_t pixel) const { return most ? uint32_t(uint64_t((pixel & mask) >> shift) * 255 / most) : 0; }
    // Adding 127 rounds to the nearest step, so 131 goes back to 16 of 31.
    uint32_t write(uint32_t value) const { return uint32_t((uint64_t(value) * most + 127) / 255 << shift) & mask; }

    uint32_t mask;
    int shift;
    uint32_t most;
};

struct Channels {
    explicit Channels(const Dib& dib) : red(dib.masks[0]), green(dib.masks[1]), blue(dib.masks[2]) {}

    uint32_t read(uint32_t pixel) const
    {
        return black | red.read(pixel) << 16 | green.read(pixel) << 8 | blue.read(pixel);
    }
    uint32_t write(uint32_t pixel) const
    {
        return red.write(pixel >> 16 & 0xFF) | green.write(pixel >> 8 & 0xFF) | blue.write(pixel & 0xFF);
    }

    Channel red, green, blue;
};

constexpr std::array<uint32_t, 3> masks16 = {0x7C00, 0x03E0, 0x001F}, masks32 = {0xFF0000, 0x00FF00, 0x0000FF};

// Indexes aren't checked here: for up to 8 bits dib.colours must hold an entry for each possible
// index, which unpackRows sees to.
void unpackRow(const Dib& dib, const Channels& channels, const uint8_t* row, uint32_t* pixels)
{
    const int width = dib.width;
    switch (dib.bits) {
    case 1:
        // The leftmost pixel is the highest bit: x = 10 is bit 5 of byte 1.
        for (int x = 0; x < width; x++)
            pixels[x] = dib.colours[row[x / 8] >> (7 - x % 8) & 1];
        break;
    case 4:
        for (int x = 0; x < width; x++)
            pixels[x] = dib.colours[x % 2 ? row[x / 2] & 15 : row[x / 2] >> 4];
        break;
    case 8:
        for (int x = 0; x < width; x++)
            pixels[x] = dib.colours[row[x]];
        break;
    case 16:
        for (int x = 0; x < width; x++)
            pixels[x] = channels.read(uint32_t(row[2 * x] | row[2 * x + 1] << 8));
        break;
    case 24:
        for (int x = 0; x < width; x++, row += 3)
            pixels[x] = black | uint32_t(row[2] << 16 | row[1] << 8 | row[0]);
        break;
    case 32:
        // Copied first, since the row may lie at an address that isn't aligned for uint32_t.
        std::memcpy(pixels, row, size_t(width) * 4);
        if (dib.masks == masks32)
            std::transform(pixels, pixels + width, pixels, [](uint32_t pixel) { return pixel | black; });
        else
            std::transform(pixels, pixels + width, pixels, [&](uint32_t pixel) { return channels.read(pixel); });
        break;
    }
}

// Runs of equal pixels, pixels as they are, ends of rows and jumps. Pixels that are
// jumped over have the first colour. The bottom row comes first.
bool expandRuns(const Dib& dib, const uint8_t* data, size_t size, Surface& picture)
{
    const bool halves = dib.compression == BI_RLE4;
    const int width = dib.width, height = dib.height;
    std::fill(picture.bits.begin(), picture.bits.end(), dib.colours[0]);
    int x = 0, y = 0;
    size_t at = 0;
    // Some programs encode what fills a row up, too.
    const int filledWidth = int(dib.rowBytes()) * (halves ? 2 : 1);
    const auto fits = [&](int count) { return y < height && x + count <= filledWidth; };
    // x may pass width up to filledWidth, and such pixels are counted but not drawn. A row of 5
    // pixels with 4 bits fills 4 bytes, so 8 pixels are let through.
    const auto put = [&](int index) {
        if (x < width)
            picture.row(height - 1 - y)[x] = dib.colours[size_t(index)];
        x++;
    };
    while (at + 2 <= size) {
        const int count = data[at], value = data[at + 1];
        at += 2;
        if (count > 0) {
            if (!fits(count))
                return false;
            for (int i = 0; i < count; i++)
                put(!halves ? value : i % 2 ? value & 15 : value >> 4);
        } else if (value == 0) {
            x = 0;
            // y may reach height here; fits then refuses further pixels.
            y++;
        } else if (value == 1) {
            return true;
        } else if (value == 2) {
            if (at + 2 > size)
                return false;
            x += data[at];
            y += data[at + 1];
            at += 2;
            // Landing right on the edge is no error, as nothing is drawn by a jump.
            if (x > filledWidth || y > height)
                return false;
        } else {
            const size_t bytes = size_t(halves ? (value + 1) / 2 : value);
            if (!fits(value) || at + bytes > size)
                return false;
            for (int i = 0; i < value; i++) {
                const int byte = data[at + size_t(halves ? i / 2 : i)];
                put(!halves ? byte : i % 2 ? byte & 15 : byte >> 4);
            }
            // Literal pixels are padded to an even number of bytes: 5 pixels with 4 bits take 3
            // bytes and move on by 4. If the last pad is absent, at passes size and the loop ends.
            at += bytes + bytes % 2;
        }
    }
    // Some programs leave out the mark of the end.
    return y >= height || (y == height - 1 && x >= width);
}

}

bool Bytes::has(size_t count) const
{
    if (!start_)
        return false;
    if (size_)
        return count <= *size_;
    // Without a known size, only addresses within 4 GB above regionBase are looked up in the
    // region. An address below the base wraps round to a huge distance, so one test covers both
    // sides.
    const auto distance = reinterpret_cast<uintptr_t>(start_) - reinterpret_cast<uintptr_t>(regionBase);
    return distance >> 32 != 0 || InRegion(AddrOf(start_), count);
}

std::optional<Dib> Dib::read(const Bytes& info)
{
    constexpr uint32_t coreSize = sizeof(BITMAPCOREHEADER), usualSize = sizeof(BITMAPINFOHEADER),
                       masksEnd = usualSize + 12, largestSize = 124;
    // With fewer than 4 bytes the size counts as 0, which the next test refuses.
    const uint32_t size = info.has(4) ? info.at<uint32_t>(0) : 0;
    const bool core = size == coreSize;
    if ((!core && size != usualSize && (size < masksEnd || size > largestSize)) || !info.has(size))
        return damaged();

    Dib dib;
    // 64 bits wide, so that std::abs can take the lowest 32-bit height; it is narrowed only after
    // the range check.
    int64_t height;
    uint32_t used = 0;
    if (core) {
        dib.width = info.at<uint16_t>(4);
        height = info.at<uint16_t>(6);
        dib.bits = info.at<uint16_t>(10);
    } else {
        const auto header = info.at<BITMAPINFOHEADER>(0);
        dib.width = header.biWidth;
        height = header.biHeight;
        dib.bits = header.biBitCount;
        dib.compression = header.biCompression;
        dib.packedBytes = header.biSizeImage;
        used = header.biClrUsed;
    }
    dib.topDown = height < 0;
    if (dib.width < 1 || dib.width > mostPixels || height == 0 || std::abs(height) > mostPixels)
        return damaged();
    dib.height = int(std::abs(height));

    constexpr int depths[] = {1, 4, 8, 16, 24, 32};
    // Runs are taken only bottom row first, the one order that expandRuns writes.
    const bool fits = dib.compression == BI_RGB || (dib.compression == BI_RLE8 && dib.bits == 8 && !dib.topDown)
        || (dib.compression == BI_RLE4 && dib.bits == 4 && !dib.topDown)
        || (dib.compression == BI_BITFIELDS && (dib.bits == 16 || dib.bits == 32));
    if (!fits || std::find(std::begin(depths), std::end(depths), dib.bits) == std::end(depths))
        return damaged();

    dib.table = size;
    dib.masks = dib.bits == 16 ? masks16 : masks32;
    if (dib.compression == BI_BITFIELDS) {
        // Behind the usual header, inside the longer ones.
        if (!info.has(masksEnd))
            return damaged();
        dib.masks = info.at<std::array<uint32_t, 3>>(usualSize);
        // The masks lie at offset 40 either way: a 40-byte header has its table at 52, a 108-byte
        // one at 108.
        dib.table = std::max(size, masksEnd);
    }

    const size_t entry = core ? 3 : 4;
    // A count of 0 means a full table for up to 8 bits. Deeper pictures may carry colours too;
    // they are not read, but headerBytes counts them so that the rows are found behind them.
    const size_t colourCount = used ? used : dib.bits <= 8 ? size_t{1} << dib.bits : 0;
    dib.headerBytes = dib.table + colourCount * entry;
    if (dib.bits > 8)
        return dib;
    if (colourCount > 256 || !info.has(dib.headerBytes))
        return damaged();
    for (size_t i = 0; i < std::min(colourCount, size_t{1} << dib.bits); i++) {
        const Bytes colour = info.from(dib.table + i * entry);
        // Only three bytes of an entry are read, which suits entries of 3 and of 4 bytes: 1, 2, 3
        // becomes 0xFF030201.
        dib.colours.push_back(black | uint32_t(colour.at<uint8_t>(2)) << 16 | uint32_t(colour.at<uint16_t>(0)));
    }
    return dib;
}

std::shared_ptr<Surface> unpackRows(const Dib& dib, const Bytes& rows, int count)
{
    // Packed rows have no fixed length, so they can only be expanded as a whole picture.
    const size_t bytes = dib.isPacked() ? dib.packedBytes : dib.rowBytes() * size_t(count);
    if (!rows.has(bytes) || (dib.isPacked() && count != dib.height)) {
        SetLastError(ERROR_INVALID_DATA);
        return nullptr;
    }
    std::shared_ptr<Surface> picture = makePixels(dib.width, count, false);
    if (!picture)
        return nullptr;

    // An index beyond the colour table is black.
    Dib known = dib;
    // A table of 10 colours with 4 bits grows by 6 black ones. This is done in the copy, and dib
    // keeps its own list.
    if (dib.bits <= 8)
        known.colours.resize(size_t{1} << dib.bits, black);
    if (dib.isPacked()) {
        if (expandRuns(known, rows.data(), bytes, *picture))
            return picture;
        SetLastError(ERROR_INVALID_DATA);
        return nullptr;
    }
    const Channels channels(dib);
    // Rows are flipped within the count asked for, not the whole height: of 3 rows bottom up, the
    // first in memory becomes row 2.
    for (int i = 0; i < count; i++)
        unpackRow(known, channels, rows.data() + size_t(i) * dib.rowBytes(),
                  picture->row(dib.topDown ? i : count - 1 - i));
    return picture;
}

// Compares squared distances of red, green and blue, leaving alpha out. The first of equally near
// colours wins, and an empty list gives 0. Answers are kept in known_, so they hold only while
// colours_ stays the same.
int NearestColour::of(uint32_t pixel)
{
    const auto [place, isNew] = known_.try_emplace(pixel, 0);
    if (!isNew)
        return place->second;
    int64_t least = INT64_MAX;
    for (size_t i = 0; i < colours_.size() && least > 0; i++) {
        int64_t distance = 0;
        for (int shift = 0; shift < 24; shift += 8) {
            const int difference = int(pixel >> shift & 0xFF) - int(colours_[i] >> shift & 0xFF);
            distance += difference * difference;
        }
        if (distance < least) {
            least = distance;
            place->second = int(i);
        }
    }
    return place->second;
}

void packRow(const Dib& dib, NearestColour& nearest, const uint32_t* pixels, int count, uint8_t* row)
{
    // Clears the padding, and the bits that indexes are ORed into below.
    std::memset(row, 0, dib.rowBytes());
    const Channels channels(dib);
    for (int x = 0; x < count; x++)
        switch (dib.bits) {
        case 1:
        case 4:
        case 8: {
            const int inByte = 8 / dib.bits;
            // With 4 bits, pixel 3 goes to the low half of byte 1. An index must fit into
            // dib.bits, or it would spill into its neighbours.
            row[x / inByte] |= uint8_t(nearest.of(pixels[x]) << (inByte - 1 - x % inByte) * dib.bits);
            break;
        }
        case 16:
        case 32: {
            const uint32_t pixel = channels.write(pixels[x]);
            std::memcpy(row + x * (dib.bits / 8), &pixel, size_t(dib.bits) / 8);
            break;
        }
        case 24:
            // The low three bytes are blue, green and red in memory; alpha is left behind.
            std::memcpy(row + 3 * x, &pixels[x], 3);
            break;
        }
}

}
