// From any colours to a table of 256. The space of the colours is cut in two, where it is
// widest and half of its pixels lie on each side, until there are enough parts.

#include "filter/inner/pixels.h"

#include "common/guards.h"
#include "platform/image.h"

#include <algorithm>
#include <unordered_map>

namespace filter {
namespace {

constexpr size_t mostColors = 256;
constexpr int channels[] = {0, 1, 2};

struct Used {
    COLORREF color;
    uint64_t times;
};

int channelOf(COLORREF color, int channel) { return int(color >> 8 * channel & 0xFF); }

struct Box {
    explicit Box(std::span<Used> all) : colors(all)
    {
        for (const Used& used : colors)
            pixels += used.times;
        for (const int channel : channels) {
            const auto [least, most] =
                std::ranges::minmax(colors, {}, [&](const Used& used) { return channelOf(used.color, channel); });
            if (const int extent = channelOf(most.color, channel) - channelOf(least.color, channel); extent > width) {
                width = extent;
                widest = channel;
            }
        }
    }

    // 0 when it has one colour.
    uint64_t needToSplit() const { return pixels * uint64_t(width * width); }

    std::pair<Box, Box> split() const
    {
        std::ranges::sort(colors, {},
                          [&](const Used& used) { return std::pair(channelOf(used.color, widest), used.color); });
        size_t cut = 1;
        for (uint64_t before = colors[0].times; cut + 1 < colors.size() && before < pixels / 2; cut++)
            before += colors[cut].times;
        return {Box(colors.first(cut)), Box(colors.subspan(cut))};
    }

    COLORREF mean() const
    {
        COLORREF color = 0;
        for (const int channel : channels) {
            uint64_t sum = pixels / 2;
            for (const Used& used : colors)
                sum += used.times * uint64_t(channelOf(used.color, channel));
            color |= COLORREF(sum / pixels) << 8 * channel;
        }
        return color;
    }

    std::span<Used> colors;
    uint64_t pixels = 0;
    int widest = 0, width = 0;
};

uint8_t nearestIn(std::span<const COLORREF> table, COLORREF color)
{
    const auto distance = [&](COLORREF other) {
        int sum = 0;
        for (const int channel : channels) {
            const int apart = channelOf(color, channel) - channelOf(other, channel);
            sum += apart * apart;
        }
        return sum;
    };
    return uint8_t(std::ranges::min_element(table, {}, distance) - table.begin());
}

}

Result<Pixels> pixelsOf(const DibView& dib)
{
    TRY_SET(const HBITMAP bitmap, CreateDDBFromDIB(dib, dib.size));
    const AtExit release([&] { DeleteObject(bitmap); });
    Pixels pixels{dib.size, std::vector<COLORREF>(size_t(dib.size.cx) * size_t(dib.size.cy))};
    GetBitmapBits(bitmap, LONG(pixels.colors.size() * sizeof(COLORREF)), pixels.colors.data());
    // A bitmap has blue first.
    for (COLORREF& color : pixels.colors)
        color = RGB(uint8_t(color >> 16), uint8_t(color >> 8), uint8_t(color));
    return pixels;
}

std::vector<COLORREF> bestColorsFor(const Pixels& pixels)
{
    std::unordered_map<COLORREF, uint64_t> times;
    for (const COLORREF color : pixels.colors)
        times[color]++;
    std::vector<Used> used;
    for (const auto& [color, count] : times)
        used.push_back({color, count});

    std::vector<Box> boxes = {Box(used)};
    while (boxes.size() < std::min(mostColors, used.size())) {
        Box& next = *std::ranges::max_element(boxes, {}, &Box::needToSplit);
        const auto [lower, upper] = next.split();
        next = lower;
        boxes.push_back(upper);
    }
    std::vector<COLORREF> table;
    for (const Box& box : boxes)
        table.push_back(box.mean());
    return table;
}

IndexedPicture withTable(const Pixels& pixels, std::vector<COLORREF> table)
{
    IndexedPicture picture{pixels.size, std::move(table), {}};
    picture.indexes.reserve(pixels.colors.size());
    std::unordered_map<COLORREF, uint8_t> known;
    for (const COLORREF color : pixels.colors) {
        const auto [place, isNew] = known.try_emplace(color);
        if (isNew)
            place->second = nearestIn(picture.table, color);
        picture.indexes.push_back(place->second);
    }
    return picture;
}

}
