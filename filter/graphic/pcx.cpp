// A PCX file is a header, rows from the top with their planes one after the other, and perhaps 256 colours.

#include "filter/graphic/inner/pcx.h"

#include "base/model/resourcedata.h"

namespace graphic {
namespace {

// As for the other formats. Runs unpack to many times the file.
constexpr int64_t mostPixels = 64 << 20;

struct Color {
    uint8_t red, green, blue;
};

// Lies over the first 128 bytes of the file, so the order and size of the fields must stay.
struct PcxHeader {
    static constexpr uint8_t pcxMark = 10;

    uint8_t mark, version, isPacked, bitsPerPlane;
    Stored<uint16_t> left, top, right, bottom;  // inclusive
    uint8_t resolution[4];
    Color colors[16];
    uint8_t reserved, planes;
    Stored<uint16_t> bytesPerPlane;
    uint8_t unused[60];
};
static_assert(liesInPlace<PcxHeader>(128));

// Lies over the last 769 bytes of a file with 256 colours.
struct ColorTable {
    static constexpr uint8_t tableMark = 12;

    uint8_t mark;
    Color colors[256];
};

// Fewer than wanted when the file ends too soon.
std::vector<uint8_t> unpack(std::span<const std::byte> bytes, bool isPacked, size_t wanted)
{
    constexpr uint8_t runMark = 0xC0;
    std::vector<uint8_t> planes;
    // A byte from 0xC0 up holds a count in its low six bits: 0xC5 0x07 gives five sevens. The last
    // run goes in whole, so up to 62 bytes more than wanted can come back.
    for (size_t at = 0; at < bytes.size() && planes.size() < wanted; at++) {
        const auto byte = uint8_t(bytes[at]);
        if (!isPacked || byte < runMark)
            planes.push_back(byte);
        else if (++at < bytes.size())
            planes.insert(planes.end(), byte - runMark, uint8_t(bytes[at]));
    }
    return planes;
}

// The bits of all planes, those of the first lowest.
uint32_t pixelAt(const PcxHeader& header, const uint8_t* row, size_t x)
{
    // Pixels start at the high end of a byte. With 1 bit and four planes, pixel 10 is in byte 1 of
    // each plane, shifted down by 5, and the third plane gives bit 2 of the result.
    const size_t bits = header.bitsPerPlane, bit = x * bits;
    uint32_t pixel = 0;
    for (size_t plane = 0; plane < header.planes; plane++)
        pixel |= (row[plane * header.bytesPerPlane + bit / 8] >> (8 - bits - bit % 8) & ((1u << bits) - 1))
            << plane * bits;
    return pixel;
}

std::span<const Color> colorsOf(const PcxHeader& header, int depth, std::span<const std::byte> file)
{
    static constexpr Color blackAndWhite[] = {{0, 0, 0}, {255, 255, 255}};
    if (depth == 1)
        return blackAndWhite;
    if (depth <= 4)
        return header.colors;
    const auto* const table = depth == 8 ? recordIn<ColorTable>(file, file.size() - sizeof(ColorTable)) : nullptr;
    // Without the mark there are no colours, and dibOfPcx refuses the file.
    return table && table->mark == ColorTable::tableMark ? table->colors : std::span<const Color>();
}

}

std::vector<std::byte> dibOfPcx(std::span<const std::byte> file)
{
    const auto* const header = recordIn<PcxHeader>(file);
    if (!header || header->mark != PcxHeader::pcxMark || !std::has_single_bit(header->bitsPerPlane))
        return {};
    const int width = header->right - header->left + 1, height = header->bottom - header->top + 1;
    const int depth = header->bitsPerPlane * header->planes;
    const std::span<const Color> colors = colorsOf(*header, depth, file);
    const bool isTrueColor = depth == 24 && header->planes == 3;
    // What passes has a depth of 1 to 4, 8 or 24, and the pixels of a row end inside each plane,
    // which pixelAt relies on. The product is taken in 64 bits because both sides can reach 65536.
    if (width <= 0 || height <= 0 || int64_t{width} * height > mostPixels || depth == 0
        || width * header->bitsPerPlane > header->bytesPerPlane * 8 || (colors.empty() && !isTrueColor))
        return {};
    const size_t lineBytes = size_t{header->bytesPerPlane} * header->planes;
    const auto planes = unpack(file.subspan(sizeof *header), header->isPacked, lineBytes * size_t(height));
    if (planes.size() < lineBytes * size_t(height))
        return {};

    DibHeader info;
    info.width = width;
    info.height = height;
    // 8 bits even for depths of 1 to 4: each index then takes a whole byte.
    info.bitCount = isTrueColor ? 24 : 8;
    info.colorsUsed = uint32_t(colors.size());
    std::vector dib(bytesOfRecord(info).begin(), bytesOfRecord(info).end());
    const auto add = [&](auto... bytes) { (dib.push_back(std::byte(bytes)), ...); };
    for (const Color color : colors)
        add(color.blue, color.green, color.red, 0);
    // A DIB starts with the bottom row.
    for (size_t y = size_t(height); y-- > 0;) {
        // Taken before the pixels are added, so that the resize fills the row up with zeros.
        const size_t end = dib.size() + dibRowBytes(width, info.bitCount);
        for (size_t x = 0; x < size_t(width); x++) {
            const uint32_t pixel = pixelAt(*header, &planes[y * lineBytes], x);
            // pixelAt has red, the first plane, lowest, while a DIB stores blue first. The cast in
            // add keeps the low eight bits of each value.
            isTrueColor ? add(pixel >> 16, pixel >> 8, pixel) : add(pixel);
        }
        dib.resize(end);
    }
    return dib;
}

}
