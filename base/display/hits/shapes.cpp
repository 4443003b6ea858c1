// Closed shapes are hit inside too, filled or not.

#include "base/model/hitrules.h"

#include "base/display/geometry.h"
#include "base/display/inner/objects.h"
#include "base/display/inner/rects.h"
#include "base/display/inner/shapes.h"
#include "base/display/pens.h"
#include "util/units.h"

#include <cmath>

namespace base {
namespace {

// Decides whether a point lies on the drawn form of a shape, not just in its bounds. The rules
// take an object and a probe in page units and rely on isNearBounds having passed. Lines, polygons
// and sweeps are measured in page units with the vertices mapped to where the object lies now,
// while ellipses and rounded corners are compared in pixels. Lines, polylines and arcs are also
// hit on their line ends.
constexpr int fullTurn = 360 * 128;

// A style that isn't valid gives 0, which leaves only what the caller adds as tolerance.
int penWidthTwips(OP object)
{
    const int style = penStyleOf(object, ClassRowOfObject(object));
    return IsValidPenStyle(style) ? FmCXTtoPXT(PenStyleWidth(style)) : 0;
}

bool isOnPolyline(std::span<const POINT> points, POINT point, int width)
{
    const auto holds = [&](POINT a, POINT b) { return PtOnLine(a.x, a.y, b.x, b.y, point.x, point.y, width) != 0; };
    // The search for neighbours serves as a loop over the segments: holds gets each point with its
    // successor. The last point isn't joined to the first, and fewer than two points never match.
    return std::ranges::adjacent_find(points, holds) != points.end();
}

// Where the line through two points crosses a height.
int64_t xAtHeight(POINT a, POINT b, int y) { return a.x + (int64_t{y} - a.y) * (b.x - a.x) / (b.y - a.y); }

// Measures sideways only, so a level edge never matches. PointInPolygonTol asks again with x and y
// exchanged to cover those.
bool isBesideEdge(POINT a, POINT b, POINT point, int tolerance)
{
    return a.y != b.y && point.y >= std::min(a.y, b.y) && point.y <= std::max(a.y, b.y)
        && std::abs(point.x - xAtHeight(a, b, point.y)) <= tolerance;
}

bool PointInPolygonTol(POINT point, std::span<const POINT> corners, int tolerance)
{
    const auto turned = [](POINT p) { return POINT{p.y, p.x}; };
    bool inside = false;
    // Counts the edges crossed to the left of the point; an odd number means inside. In a square
    // from (0,0) to (10,10), the point (5,5) passes only the edge at x 0. The remainder joins the
    // last corner to the first.
    for (size_t i = 0; i < corners.size(); i++) {
        const POINT a = corners[i], b = corners[(i + 1) % corners.size()];
        if (isBesideEdge(a, b, point, tolerance) || isBesideEdge(turned(a), turned(b), turned(point), tolerance))
            return true;
        // A corner at the point's height belongs to one of its two edges only.
        if ((a.y <= point.y) != (b.y <= point.y) && point.x > xAtHeight(a, b, point.y))
            inside = !inside;
    }
    return inside;
}

// Pixels. Counted in halves, so that the middle of an even width needs no rounding.
bool PointInEllipse(POINT point, const RECT& frame)
{
    const int64_t width = frame.right - frame.left, height = frame.bottom - frame.top;
    const int64_t dx = 2 * point.x + 1 - frame.left - frame.right, dy = 2 * point.y + 1 - frame.top - frame.bottom;
    // The ellipse equation multiplied out, so nothing is divided and the edge counts as inside. In
    // a frame from 0 to 10 both ways, pixel (5,5) gives 9900 >= 100, a hit, and pixel (0,0) gives
    // 1900 >= 8100, a miss.
    return (height * height - dy * dy) * width * width >= height * height * dx * dx;
}

bool isOnLineEnd(const std::vector<PlacedLineEnd>& ends, POINT point, int width)
{
    constexpr int reachPerSize = 20;
    return std::ranges::any_of(ends, [&](const PlacedLineEnd& placed) {
        const auto& [end, from, tip] = placed;
        POINT vector;
        // A rough test around the tip comes first: a line end of size 3 is looked at only within
        // 60 units either way.
        if (std::max(std::abs(point.x - tip.x), std::abs(point.y - tip.y)) > reachPerSize * end.size
            || !ArrowVector(end.size, from, tip, &vector))
            return false;
        const Arrowhead head = ArrowPoints({tip.x - vector.x, tip.y - vector.y}, tip, end.kind);
        // An open head is hit on its strokes alone, a closed one inside as well.
        return head.isOpen() ? isOnPolyline(head.points(), point, width)
                             : PointInPolygonTol(point, head.points(), width / 2);
    });
}

// Between its two directions, and no further than `depth` inside the ellipse.
bool isOnSweep(const Sweep& sweep, const Probe& probe, double depth)
{
    const auto turnFromStart = [&](POINT16 point) {
        // Adding a full turn keeps the difference from going negative. In degrees, with the start
        // at 270 and the end at 0, the end is 90 on; a point at 315 is 45 on and inside, one at 90
        // is 180 on and outside.
        return (LineAngle(sweep.centre, point) - LineAngle(sweep.centre, sweep.start) + fullTurn) % fullTurn;
    };
    const auto distance = [&](POINT16 point) { return std::hypot(point.x - sweep.centre.x, point.y - sweep.centre.y); };
    const POINT16 point = narrowed(probe.point);
    const double radius =
        distance(GdiEllipsePointFromAngle(sweep.centre, sweep.radii.x, sweep.radii.y, LineAngle(sweep.centre, point)));
    return distance(point) <= radius + probe.tolerance.cx && distance(point) >= radius - depth
        && turnFromStart(point) <= turnFromStart(sweep.end);
}

}

bool isNearBounds(OP object, const Probe& probe)
{
    const int halfPen = penWidthTwips(object) / 2;
    return holdsWithEdges(
        grown(widened(graphicOf(object).bounds), halfPen + probe.tolerance.cx, halfPen + probe.tolerance.cy),
        probe.point);
}

bool HitEllipse(OP object, const Probe& probe)
{
    return PointInEllipse(pageToClientPoint(probe.point), PageRect16ToClient(graphicOf(object).bounds));
}

bool HitRoundRect(OP object, const Probe& probe)
{
    const RoundedRecord& rounded = roundedOf(object);
    const RECT bounds = widened(rounded.bounds);
    // The bounds less their corners, as two crossing rectangles. With bounds of 100 by 60 and
    // corners of 20 by 20, they run from 10 to 90 across and from 10 to 50 down.
    if (holdsWithEdges(grown(bounds, -rounded.cornerWidth / 2, 0), probe.point)
        || holdsWithEdges(grown(bounds, 0, -rounded.cornerHeight / 2), probe.point))
        return true;

    const RECT frame = PageRectToClient(bounds);
    const int width = FmPXTtoCXT(rounded.cornerWidth), height = FmPYTtoCYT(rounded.cornerHeight);
    const POINT pixel = pageToClientPoint(probe.point);
    for (const int left : {frame.left, frame.right - width}) {
        for (const int top : {frame.top, frame.bottom - height}) {
            // Without this check a corner of no width and no height would hold any pixel, since
            // both sides of the comparison in PointInEllipse are 0.
            if (width > 0 && height > 0 && PointInEllipse(pixel, {left, top, left + width, top + height}))
                return true;
        }
    }
    return false;
}

bool HitLine(OP object, const Probe& probe)
{
    const std::vector<POINT> ends = GraphicMapVertices(object);
    const int width = penWidthTwips(object) + 2 * probe.tolerance.cx;
    return isOnPolyline(ends, probe.point, width) || isOnLineEnd(lineEndsOn(object, ends), probe.point, width);
}

// Angled lines and curves.
bool HitPolyline(OP object, const Probe& probe)
{
    const std::vector<POINT> vertices = GraphicMapVertices(object);
    const int width = penWidthTwips(object) + probe.tolerance.cx;
    // A curve is tested along its flattened course, but its line ends are placed by its own
    // vertices.
    return isOnPolyline(classOf(object) == ObjectClass::Curve ? flattenCurve(vertices) : vertices, probe.point, width)
        || isOnLineEnd(lineEndsOn(object, vertices), probe.point, width);
}

bool isOnPolygon(OP object, std::span<const POINT> corners, const Probe& probe)
{
    // Half the pen, rounded up: a width of 15 reaches 8 beyond the edge.
    return PointInPolygonTol(probe.point, corners, (penWidthTwips(object) + 1) / 2);
}

bool HitPolygon(OP object, const Probe& probe) { return isOnPolygon(object, GraphicMapVertices(object), probe); }

bool HitPie(OP object, const Probe& probe)
{
    const Sweep sweep = mappedSweep(object);
    // The centre has no direction to compare, so it is accepted beforehand. The endless depth
    // makes everything between the two directions count, down to the centre.
    return probe.point == widened(sweep.centre) || isOnSweep(sweep, probe, HUGE_VAL);
}

bool HitArc(OP object, const Probe& probe)
{
    const Sweep sweep = mappedSweep(object);
    const int pen = penWidthTwips(object);
    // The tolerance is the least depth, so that an arc with a thin pen can still be hit from
    // inside.
    return (probe.point != widened(sweep.centre) && isOnSweep(sweep, probe, std::max(pen, probe.tolerance.cx)))
        || isOnLineEnd(lineEndsOn(object, sweep), probe.point, pen + 2 * probe.tolerance.cx);
}

// As a class's rule this ends the matter in isHit, whereas a null rule would let it go on to its
// other tests.
bool HitNothing(OP, const Probe&) { return false; }

bool HitRectObject(OP object, const Probe& probe)
{
    const RECT bounds = widened(graphicOf(object).bounds);
    // Bounds without any extent are never hit, although the tolerance would otherwise give them
    // some.
    const bool isPoint = bounds.left == bounds.right && bounds.top == bounds.bottom;
    return !isPoint && holdsWithEdges(grown(bounds, probe.tolerance.cx, probe.tolerance.cy), probe.point);
}

}
