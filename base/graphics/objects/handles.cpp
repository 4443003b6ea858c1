// The small squares by which an author drags the sides or the vertices of a
// selected object: where they lie, and which of them is at a point.

#include "base/graphics/parts.h"

#include "base/display/hit.h"
#include "base/model/transform.h"
#include "base/store/screen.h"

namespace base {
namespace {

// Five pixels wide and high, with the point in the middle one.
RECT squareRound(POINT point)
{
    const StoreScreen& screen = storeScreen;
    return {point.x - screen.twoPixelsX, point.y - screen.twoPixelsY, point.x + screen.threePixelsX,
            point.y + screen.threePixelsY};
}

int along(int side, int low, int high) { return side < 0 ? low : side > 0 ? high : low + (high - low) / 2; }

}

std::array<POINT, 8> resizeHandlePoints(RECT16 bounds)
{
    std::array<POINT, 8> points;
    std::ranges::transform(handleSides, points.begin(), [&](POINT16 side) {
        return POINT{along(side.x, bounds.left, bounds.right), along(side.y, bounds.top, bounds.bottom)};
    });
    return points;
}

ARG listHandles(STATUS* status, std::span<const POINT> points, ARG buffer, ARG room)
{
    if (!buffer || LOWORD(room) < points.size())
        *status = STATUS(Status::BufferTooSmall);
    else
        std::ranges::transform(points, pointerIn<RECT>(buffer), squareRound);
    return std::ssize(points);
}

int findHandle(std::span<const POINT> points, POINT16 point)
{
    const auto found = std::ranges::find_if(points, [&](POINT handle) {
        const RECT square = squareRound(handle);
        return PtInRect(&square, widened(point));
    });
    return found == points.end() ? -1 : int(found - points.begin());
}

ARG answerVertexHit(OP object, int vertex, ARG hitRecord)
{
    if (vertex < 0)
        return 0;
    if (HITINFO* const hit = pointerIn<HITINFO>(hitRecord)) {
        hit->objectClass = classOf(object);
        hit->objectId = scriptedOf(object).id;
    }
    return MAKELONG(vertex, nearOffsetOf(object));
}

ARG answerResizeHit(OP object, int handle, ARG hitRecord)
{
    if (handle >= 0 && hitRecord)
        pointerIn<HITINFO>(hitRecord)->bounds = widened(graphicOf(object).bounds);
    return answerVertexHit(object, handle, hitRecord);
}

}
