// Pictures as files, resources and programs hold them, and what bitmaps, icons and
// the functions that copy pictures share.
#pragma once

#include "platform/image.h"
#include "platform/inner/surface.h"

#include <array>
#include <cstring>
#include <unordered_map>

namespace platform {

constexpr int mostPixels = 32767;  // across and down

// Memory that a header makes claims about. Nothing is read before has() allows it.
class Bytes {
public:
    Bytes(const void* start, size_t size) : start_(static_cast<const uint8_t*>(start)), size_(size) {}
    // In the address region it ends with its live block. Other memory is the
    // program's own, and so are the claims about it.
    explicit Bytes(const void* start) : start_(static_cast<const uint8_t*>(start)) {}

    bool has(size_t count) const;
    // Only where has() allowed that many.
    Bytes from(size_t offset) const { return size_ ? Bytes(start_ + offset, *size_ - offset) : Bytes(start_ + offset); }
    const uint8_t* data() const { return start_; }
    template<class T> T at(size_t offset) const
    {
        T value;
        std::memcpy(&value, start_ + offset, sizeof value);
        return value;
    }

private:
    const uint8_t* start_;
    std::optional<size_t> size_;
};

// What a header tells, checked.
struct Dib {
    int width = 0, height = 0;
    bool topDown = false;
    int bits = 0;
    uint32_t compression = BI_RGB;
    std::array<uint32_t, 3> masks = {};  // red, green, blue of 16 and 32 bits
    std::vector<uint32_t> colours;       // 0xFFrrggbb, up to 8 bits
    size_t table = 0;                    // where the colour table begins
    size_t headerBytes = 0;              // with masks and colour table
    size_t packedBytes = 0;              // of run-length encoded rows

    // Nothing with the last error set when it is damaged or cut short.
    static std::optional<Dib> read(const Bytes& info);

    bool isPacked() const { return compression == BI_RLE8 || compression == BI_RLE4; }
    size_t rowBytes() const { return (size_t(width) * size_t(bits) + 31) / 32 * 4; }
    size_t imageBytes() const { return isPacked() ? packedBytes : rowBytes() * size_t(height); }
};

// So many rows from the first in memory on, the topmost first in the result. Null
// with the last error set.
std::shared_ptr<Surface> unpackRows(const Dib& dib, const Bytes& rows, int count);

// The number of the nearest colour in a list.
class NearestColour {
public:
    explicit NearestColour(std::span<const uint32_t> colours) : colours_(colours) {}
    int of(uint32_t pixel);

private:
    std::span<const uint32_t> colours_;
    std::unordered_map<uint32_t, int> known_;
};

// Pixels become a row of an uncompressed picture.
void packRow(const Dib& dib, NearestColour& nearest, const uint32_t* pixels, int count, uint8_t* row);

// Rows of a bitmap that a program reads where they lie.
struct Section {
    Dib format;
    std::vector<uint8_t> rows;
};

// 2, 16 or 256 colours for pictures that bring none.
std::vector<uint32_t> standardColours(int bits);

// Black, or null with the last error set: too large, or no memory.
std::shared_ptr<Surface> makePixels(int width, int height, bool mono);
HBITMAP addBitmap(std::shared_ptr<Surface> surface, std::shared_ptr<Section> section = nullptr);

// Rows as device bitmaps have them, of 1 or 32 bits.
size_t deviceRowBytes(int width, bool oneBit);
void readDeviceRow(uint32_t* pixels, int width, const uint8_t* row, bool oneBit);

// The picture itself, or a copy in black and white for a context that has no more.
std::shared_ptr<Surface> suitedTo(const Context& target, std::shared_ptr<Surface> picture);

// A picture as the source of BitBlt and StretchBlt.
class SourceContext {
public:
    explicit SourceContext(std::shared_ptr<Surface> picture);
    ~SourceContext() { DeleteDC(handle_); }
    SourceContext(const SourceContext&) = delete;
    SourceContext& operator=(const SourceContext&) = delete;

    operator HDC() const { return handle_; }

private:
    HDC handle_;
};

// One unit is one pixel, and stretching drops and repeats pixels, for as long as it
// lives.
class PlainUnits {
public:
    explicit PlainUnits(Context& context)
        : context_(context),
          mapping_(std::exchange(context.mapping, Mapping())),
          stretch_(std::exchange(context.stretch, COLORONCOLOR))
    {
    }
    ~PlainUnits()
    {
        context_.mapping = mapping_;
        context_.stretch = stretch_;
    }
    PlainUnits(const PlainUnits&) = delete;
    PlainUnits& operator=(const PlainUnits&) = delete;

    // A place in the units before, in those that hold now.
    POINT place(int x, int y) const { return mapping_.toDevice({x, y}); }

private:
    Context& context_;
    Mapping mapping_;
    int stretch_;
};

}
