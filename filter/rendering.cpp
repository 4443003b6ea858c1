// Pictures of resources in a rectangle of somebody's device: in lists, on paper.

#include "filter/inner/filters.h"

#include "common/guards.h"

namespace filter {
namespace {

// In its proportions.
RECT centered(SIZE size, const RECT& within)
{
    const SIZE room{within.right - within.left, within.bottom - within.top};
    // Only shrinks. 100 by 200 in a room of 50 by 50 becomes 50 by 100, then 25 by 50; a thin
    // picture keeps at least one pixel.
    if (size.cx > room.cx)
        size = {room.cx, std::max(1, MulDiv(size.cy, room.cx, size.cx))};
    if (size.cy > room.cy)
        size = {std::max(1, MulDiv(size.cx, room.cy, size.cy)), room.cy};
    const POINT corner{within.left + (room.cx - size.cx) / 2, within.top + (room.cy - size.cy) / 2};
    return {corner.x, corner.y, corner.x + size.cx, corner.y + size.cy};
}

}

Result<ARG> render(const FILTERPARAM& call, const MaskedBitmap& picture, SIZE size, uint32_t imageOperation)
{
    // Set up first, so that the bitmaps go even when TRY returns early.
    const AtExit release([&] { deleteBitmaps(picture); });
    const RECT& rect = *pointerIn<const RECT>(call.second);
    // An empty rectangle is no failure: drawing is skipped and the answer is still 1.
    if (rect.right > rect.left && rect.bottom > rect.top)
        TRY(drawMaskedBitmap(HDC(call.first), call.message == FilterMessage::Preview ? centered(size, rect) : rect,
                             picture, size, imageOperation));
    return 1;
}

}
