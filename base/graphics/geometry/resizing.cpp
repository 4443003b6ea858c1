// Where the bounds of an object go while one of its handles is dragged.
//
// A wide outline and arrowheads need room. Once what they leave of the bounds is
// used up, the dragged side stays while the pointer goes on, until that has passed
// the opposite side too: from there on the drag holds the opposite handle.

#include "base/model/transform.h"

#include "base/display/geometry.h"
#include "base/display/pens.h"
#include "base/tables/classkinds.h"
#include "util/config.h"

#include <optional>

namespace base {
namespace {

// Where the pointer is along an axis while the side doesn't follow it. They last from step to step.
std::optional<int> pointerAcross, pointerDown;

// One axis of the bounds, of which `room` is not taken up by outline and arrowheads. Answers the
// side that is held afterwards.
int dragSide(int side, int by, LONG& low, LONG& high, int room, std::optional<int>& pointer)
{
    if (side == 0)
        return 0;
    LONG& dragged = side < 0 ? low : high;
    LONG& opposite = side < 0 ? high : low;
    dragged += by;
    const int lacking = -(room + side * by);
    if (lacking <= 0) {
        pointer.reset();
        return side;
    }

    pointer = pointer ? *pointer + by : dragged;
    const bool passed = side * (opposite - *pointer) > 0;
    if (passed)
        pointer.reset();
    opposite = side < 0 ? std::max(opposite, dragged) : std::min(opposite, dragged);
    dragged += side * lacking;
    return passed ? -side : side;
}

ResizeHandle handleAt(int sideX, int sideY)
{
    return ResizeHandle(std::ranges::find(handleSides, POINT16{int16_t(sideX), int16_t(sideY)}) - handleSides);
}

}

int GraphicPenWidth(OP object)
{
    const ShapePen* const pen = penOf(object);
    return pen && factsOf(classOf(object)).pen & PenPlace::InBounds ? displayWidthOfPen(pen->style) : 0;
}

ResizeHandle ResizeByHandle(OP object, ResizeHandle handle, int dx, int dy, RECT16* bounds, int penWidth)
{
    RECT rect = widened(*bounds);
    const int outline = 2 * std::max(penWidth - 1, 0);
    const SIZE pixel = pixelInPageUnits();
    const RECT ends = LineEndMargins(object);
    const int roomAcross = rect.right - rect.left - outline * pixel.cx - (ends.right - ends.left);
    const int roomDown = rect.bottom - rect.top - outline * pixel.cy - (ends.bottom - ends.top);

    const POINT16 side = handleSides[size_t(handle)];
    const int sideY = dragSide(side.y, dy, rect.top, rect.bottom, roomDown, pointerDown);
    const int sideX = dragSide(side.x, dx, rect.left, rect.right, roomAcross, pointerAcross);
    *bounds = clamped(*OrientRect(&rect));
    return handleAt(sideX, sideY);
}

ResizeHandle ResizeByHandleCentred(OP object, ResizeHandle handle, int dx, int dy, RECT16* bounds)
{
    const POINT16 side = handleSides[size_t(handle)];
    if (side.x == 0 || side.y == 0) {
        internalError(442);
        return handle;
    }

    // The quarter at that corner is resized, and the other three mirror it.
    RECT16 quarter = *bounds;
    (side.x < 0 ? quarter.right : quarter.left) = int16_t(bounds->left + (bounds->right - bounds->left) / 2);
    (side.y < 0 ? quarter.bottom : quarter.top) = int16_t(bounds->top + (bounds->bottom - bounds->top) / 2);
    const ResizeHandle next = ResizeByHandle(object, handle, dx, dy, &quarter, 0);

    RECT whole = widened(quarter);
    const POINT16 nextSide = handleSides[size_t(next)];
    (nextSide.x < 0 ? whole.right : whole.left) -= nextSide.x * (quarter.right - quarter.left);
    (nextSide.y < 0 ? whole.bottom : whole.top) -= nextSide.y * (quarter.bottom - quarter.top);
    *bounds = clamped(whole);
    return next;
}

}
