// A PCX file is a header, rows from the top with their planes one after the other, and perhaps 256 colours. A pixel has
// 1, 4, 8 or 24 bits.

#include "platform/inner/image.h"

#include "common/stored.h"

#include <span>

namespace platform {
namespace {

// Turns the bytes of a PCX file into a QImage, or a null image when they don't fit together.
// imageOfPcx checks the header, finds the colours, unpacks all rows into one buffer and then has
// pixelAt gather each pixel from its planes. Pictures with a depth of up to 8 bits keep their
// colour table; those with three planes of 8 bits become RGB.
struct Color {
    uint8_t red, green, blue;
};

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
// The header is read by laying this struct over the file, so its members must add up without gaps:
// 4 + 8 + 4 + 48 + 2 + 2 + 60 = 128.
static_assert(liesInPlace<PcxHeader>(128));

struct ColorTable {
    static constexpr uint8_t tableMark = 12;

    uint8_t mark;
    Color colors[256];
};

// Fewer than wanted when the file ends too soon.
std::vector<uint8_t> unpack(std::span<const uint8_t> bytes, bool isPacked, size_t wanted)
{
    constexpr uint8_t runMark = 0xC0;
    std::vector<uint8_t> planes;
    // A run may go up to 62 bytes past what is wanted, so the result can be longer, too.
    for (size_t at = 0; at < bytes.size() && planes.size() < wanted; at++) {
        const uint8_t byte = bytes[at];
        // A packed byte from 0xC0 on holds a run length in its low six bits, and the next byte is
        // the value: 0xC5 0x07 gives five sevens. A run cut off by the end of the file adds
        // nothing.
        if (!isPacked || byte < runMark)
            planes.push_back(byte);
        else if (++at < bytes.size())
            planes.insert(planes.end(), byte - runMark, bytes[at]);
    }
    return planes;
}

// The bits of all planes, those of the first lowest.
uint32_t pixelAt(const PcxHeader& header, const uint8_t* row, size_t x)
{
    // Bits per plane are 1, 2, 4 or 8 here, so a pixel never straddles two bytes. With 1 bit, x =
    // 10 lies in byte 1, shifted down by 5.
    const size_t bits = header.bitsPerPlane, bit = x * bits;
    uint32_t pixel = 0;
    for (size_t plane = 0; plane < header.planes; plane++)
        pixel |= (row[plane * header.bytesPerPlane + bit / 8] >> (8 - bits - bit % 8) & ((1u << bits) - 1))
            << plane * bits;
    return pixel;
}

std::span<const Color> colorsOf(const PcxHeader& header, int depth, std::span<const uint8_t> behind)
{
    // Static, because the span that is returned points into it. The other spans point into the
    // file.
    static constexpr Color blackAndWhite[] = {{0, 0, 0}, {255, 255, 255}};
    if (depth == 1)
        return blackAndWhite;
    if (depth <= 4)
        return header.colors;
    if (depth != 8 || behind.size() < sizeof(ColorTable))
        return {};
    // The table is sought from the end of the file, 769 bytes back, and counts only with its mark
    // in front.
    const auto* const table = reinterpret_cast<const ColorTable*>(behind.last(sizeof(ColorTable)).data());
    return table->mark == ColorTable::tableMark ? table->colors : std::span<const Color>();
}

}

QImage imageOfPcx(std::span<const uint8_t> file)
{
    const auto* const header = reinterpret_cast<const PcxHeader*>(file.data());
    // The size is tested first, as the header may not be read before. A single set bit also rules
    // out 0.
    if (file.size() < sizeof *header || header->mark != PcxHeader::pcxMark
        || !std::has_single_bit(header->bitsPerPlane))
        return {};
    const std::span<const uint8_t> behind = file.subspan(sizeof *header);
    // Both edges belong to the picture: 0 to 639 is 640 wide. Swapped edges give 0 or less and are
    // refused below.
    const int width = header->right - header->left + 1, height = header->bottom - header->top + 1;
    const int depth = header->bitsPerPlane * header->planes;
    const std::span<const Color> colors = colorsOf(*header, depth, behind);
    const bool isTrueColor = depth == 24 && header->planes == 3;
    // A row must fit into its plane, or pixelAt would read beyond it: 10 pixels of 1 bit need 2
    // bytes.
    if (width <= 0 || height <= 0 || !isSmallPicture(width, height) || depth == 0
        || width * header->bitsPerPlane > header->bytesPerPlane * 8 || (colors.empty() && !isTrueColor))
        return {};
    const size_t lineBytes = size_t{header->bytesPerPlane} * header->planes;
    const auto planes = unpack(behind, header->isPacked, lineBytes * size_t(height));
    if (planes.size() < lineBytes * size_t(height))
        return {};

    QImage image(width, height, isTrueColor ? QImage::Format_RGB32 : QImage::Format_Indexed8);
    if (image.isNull())
        return {};
    QList<QRgb> table;
    for (const Color color : colors)
        table.push_back(qRgb(color.red, color.green, color.blue));
    image.setColorTable(table);
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++) {
            const uint32_t pixel = pixelAt(*header, &planes[size_t(y) * lineBytes], size_t(x));
            // The first plane is lowest, so 0x030201 is red 1, green 2, blue 3.
            if (isTrueColor)
                reinterpret_cast<QRgb*>(image.scanLine(y))[x] = qRgb(pixel & 0xFF, pixel >> 8 & 0xFF, pixel >> 16);
            else
                image.scanLine(y)[x] = uint8_t(pixel);
        }
    return image;
}

}
