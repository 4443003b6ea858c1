// Draws a picture straight from its header and bits, as printers want it.

#include "base/display/bitmaps.h"

#include "base/display/inner/rects.h"
#include "base/model/dib.h"
#include "common/guards.h"
#include "platform/image.h"

namespace base {
namespace {

// The caller vouches that there is as much as the header claims.
Result<DibView> viewOf(const void* header, const void* bits)
{
    constexpr size_t unknownLength = UINT32_MAX;
    return readDibApart({static_cast<const std::byte*>(header), DIBHeaderSize(header)},
                        {static_cast<const std::byte*>(bits), unknownLength});
}

struct Placing {
    RECT target;  // in the device's pixels
    SIZE part;    // of the picture, from its upper left corner
};

Placing place(SIZE pixels, Stretch stretch, SIZE whole, RECT rect)
{
    if (stretch == Stretch::Yes)
        return {toPixels(rect), pixels};
    rect.right = std::min(rect.right, rect.left + whole.cx);
    rect.bottom = std::min(rect.bottom, rect.top + whole.cy);
    // With less than a page unit for each pixel, all of them are squeezed in.
    const auto shown = [](int all, int units, int room) {
        return units < all ? all : std::min(all, room / (units / all));
    };
    return {toPixels(rect),
            {shown(pixels.cx, whole.cx, rect.right - rect.left), shown(pixels.cy, whole.cy, rect.bottom - rect.top)}};
}

}

Result<void> DIBStretchToDC(HDC hdc, const void* header, const void* bits, Stretch stretch, SIZE size, const RECT* rect,
                            uint32_t operation)
{
    TRY_SET(const DibView dib, viewOf(header, bits));
    const auto [to, part] = place(dib.size, stretch, size, *rect);
    if (part.cx <= 0 || part.cy <= 0 || isEmpty(to))
        return {};
    SetStretchBltMode(hdc, COLORONCOLOR);
    const int rows = StretchDIBits(hdc, to.left, to.top, to.right - to.left, to.bottom - to.top, 0,
                                   dib.isTopDown ? 0 : dib.size.cy - part.cy, part.cx, part.cy, bits, header,
                                   DIB_RGB_COLORS, operation);
    return rows ? Status::Ok : Status::NoDrawingMemory;
}

Result<void> DrawDIBTransparent(HDC hdc, const void* header, const void* bits, Stretch stretch, SIZE size,
                                const RECT* rect, COLORREF colour)
{
    TRY_SET(const DibView dib, viewOf(header, bits));
    const auto [to, part] = place(dib.size, stretch, size, *rect);
    if (part.cx <= 0 || part.cy <= 0 || isEmpty(to))
        return {};
    TRY_SET(const MaskedBitmap picture, makeMaskedBitmap(dib, dib.size, colour));
    const AtExit free([&] { deleteBitmaps(picture); });
    return drawMaskedBitmap(hdc, to, picture, part);
}

}
