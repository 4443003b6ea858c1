// Directions: the angle of a line, the tangent of an ellipse, and the arrowheads
// that point along them.

#include "base/display/geometry.h"

#include "base/model/graphic.h"

#include <cmath>

namespace base {
namespace {

// A line end of size 3 is therefore 30 units long.
constexpr int twipsPerLineEndSize = 10;
constexpr uint16_t straightUp = 90 * 128, straightDown = 270 * 128;

// About 28 per cent of the length.
int notchDepth(int64_t length)
{
    // The terms come to 13/47 of the length. For 100, part is 625 and the result 8125 * 100 /
    // 29375 = 27. A negative length gives a negative depth, so the notch follows the direction.
    const int64_t square = length * length, part = square / 16;
    return length == 0 ? 0 : int((square - 3 * part) * length / (3 * square - part));
}

}

uint16_t LineAngle(POINT16 from, POINT16 to)
{
    // Vertical lines are answered here, and two equal points count as straight up. Page y grows
    // downwards, which is why a larger to.y means down, and why the call below swaps the y terms.
    if (from.x == to.x)
        return from.y < to.y ? straightDown : straightUp;
    return GdiAtan2(from.y - to.y, to.x - from.x);
}

POINT16 LineEndOffsetPoint(POINT16 centre, POINT16 radii, POINT16 point, Along along)
{
    // Clockwise on a circle first.
    const int64_t dx = point.x - centre.x, dy = point.y - centre.y;
    // This holds right above or below the centre, where dx is 0 and can't divide. At the top dy is
    // negative, so the step goes right, which is clockwise.
    int64_t stepX = -dy, stepY = 0;
    if (dx != 0) {
        // True in the upper right and lower left quarters. With dx 30 and dy -40 the step is (53,
        // 40), to the right and down, square to the radius but for rounding.
        const bool risingSide = (dy < 0) != (dx < 0);
        stepX = (risingSide ? dy : -dy) * dy / dx;
        stepY = dy == 0 ? dx : risingSide ? -dy : dy;
    }
    if (along == Along::CounterClockwise) {
        stepX = -stepX;
        stepY = -stepY;
    }
    // Stretches the tangent of the circle to that of the ellipse. Equal radii change nothing, and
    // a radius of 0 is skipped because it would divide by zero.
    if (radii.x != 0 && radii.y != 0) {
        if (dx != 0)
            stepX = stepX * radii.x / radii.y;
        if (dy != 0)
            stepY = stepY * radii.y / radii.x;
    }
    // Near the top and the bottom the step is far longer than a page. Only its direction counts.
    while (!fits16(point.x + stepX) || !fits16(point.y + stepY)) {
        // Both parts are halved together to keep the direction. The loop must end, since the point
        // itself fits 16 bits and the step shrinks to 0.
        stepX /= 2;
        stepY /= 2;
    }
    return {int16_t(point.x + stepX), int16_t(point.y + stepY)};
}

bool ArrowVector(uint8_t size, POINT from, POINT tip, POINT* vector)
{
    *vector = {};
    if (from == tip)
        return false;
    // The arguments are x, y and not the usual y, x, so sine belongs to x and cosine to y. Size 3
    // from (0, 0) towards (0, 50) gives angle 0 and the vector (0, 30).
    const double angle = std::atan2(tip.x - from.x, tip.y - from.y), length = twipsPerLineEndSize * size;
    *vector = {LONG(std::sin(angle) * length), LONG(std::cos(angle) * length)};
    return true;
}

Arrowhead ArrowPoints(POINT base, POINT tip, int kind)
{
    if (!isLineEndKind(kind))
        return {};
    POINT along{tip.x - base.x, tip.y - base.y};
    // A tail is built as a head whose base lies as far beyond the tip: base (0, 0) and tip (40, 0)
    // become base (80, 0) and along (-40, 0).
    if (kind == LINEEND_FILLED_TAIL || kind == LINEEND_OPEN_TAIL || kind == LINEEND_SOLID_TAIL) {
        base = {tip.x + along.x, tip.y + along.y};
        along = {-along.x, -along.y};
    }
    // A quarter of the length to either side makes the head half as wide as it is long. From (0,
    // 0) to (40, 0) the barbs are (0, 10) and (0, -10), and the notch is (11, 0).
    const POINT across{-along.y / 4, along.x / 4};
    const bool open = kind == LINEEND_OPEN_HEAD || kind == LINEEND_OPEN_TAIL;
    // The notch is filled in for open heads too, but a count of 3 keeps it out of points().
    return {{{base.x + across.x, base.y + across.y},
             tip,
             {base.x - across.x, base.y - across.y},
             ArrowNotchPoint(base, along)},
            uint8_t(open ? 3 : 4)};
}

POINT ArrowNotchPoint(POINT base, POINT vector)
{
    return {base.x + notchDepth(vector.x), base.y + notchDepth(vector.y)};
}

}
