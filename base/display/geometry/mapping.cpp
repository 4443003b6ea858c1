// Where the vertices of a shape lie. They stay in the frame in which they were
// drawn, and are mapped into the bounds whenever they are used.

#include "base/display/geometry.h"

#include "base/display/inner/shapes.h"
#include "base/model/vertices.h"

namespace base {
namespace {

// Works on one axis. Place 25 in a frame from 0 to 100, mapped to 10 to 210, gives 10 + 50 = 60.
// Equal lengths only shift, which avoids rounding.
int mapped(int place, int fromStart, int fromEnd, int toStart, int toEnd)
{
    const int fromLength = fromEnd - fromStart, toLength = toEnd - toStart;
    // A frame without extent can't be stretched.
    if (fromLength == toLength || fromLength == 0)
        return toStart + place - fromStart;
    // MulDiv multiplies in 64 bits and rounds to the nearest. The clamp keeps a point far outside
    // a tiny frame from growing until later sums overflow.
    const int distance = MulDiv(place - fromStart, toLength, fromLength);
    return toStart + std::clamp(distance, -2 * UINT16_MAX, 2 * UINT16_MAX);
}

POINT mapped(POINT16 point, RECT16 from, RECT16 to)
{
    return {mapped(point.x, from.left, from.right, to.left, to.right),
            mapped(point.y, from.top, from.bottom, to.top, to.bottom)};
}

// No more than its block holds.
std::span<const Stored<POINT16>> storedList(OP object, const VertexList& list)
{
    const OP block = ObjNearToOP(object, list.block);
    // Without a block the room is 0 and the list comes out empty. Otherwise the smaller of the
    // stored count and what fits in the block wins, so reading stops at its end.
    const size_t room = block ? storedBytesFrom(block) / sizeof(POINT16) : 0;
    return {static_cast<const Stored<POINT16>*>(block), std::min<size_t>(list.count, room)};
}

// The start comes before the end in the answer, and an end of no known kind is left out, so the
// result has none, one or two entries.
std::vector<PlacedLineEnd> placed(OP object, POINT beforeStart, POINT start, POINT beforeEnd, POINT end)
{
    std::vector<PlacedLineEnd> result;
    const LINENDINFO* ends = lineEndsOf(object);
    if (ends && ends->present && isLineEndKind(ends->start.kind))
        result.push_back({ends->start, beforeStart, start});
    if (ends && ends->present && isLineEndKind(ends->end.kind))
        result.push_back({ends->end, beforeEnd, end});
    return result;
}

// Must use the stored points and never the mapped ones. Mapping needs innerBounds, which needs
// LineEndMargins, which calls this: mapped points would recurse without end.
std::vector<PlacedLineEnd> storedLineEnds(OP object)
{
    if (isSweep(object)) {
        const SweepRecord& arc = sweepOf(object);
        return lineEndsOn(object, Sweep{arc.centre, arc.radii, arc.points[0], arc.points[1]});
    }
    return lineEndsOn(object, storedPoints(object));
}

}

// Two empty frames have equal lengths and starts of 0, so the mapping changes no number and merely
// widens the points.
std::vector<POINT> storedPoints(OP object) { return MapPointsBetweenRects(GraphicGetVertices(object), {}, {}); }

RECT16 innerBounds(OP object)
{
    // Works on a copy; the bounds of the object stay as they are.
    RECT16 inner = graphicOf(object).bounds;
    RectInsetByLineEnds(object, &inner);
    return inner;
}

RECT16 BoundsOfPoints16(std::span<const POINT16> points)
{
    // Needed because minmax must not be given an empty range.
    if (points.empty())
        return {};
    const auto [left, right] = std::ranges::minmax(points, {}, &POINT16::x);
    const auto [top, bottom] = std::ranges::minmax(points, {}, &POINT16::y);
    return {left.x, top.y, right.x, bottom.y};
}

std::vector<POINT> MapPointsBetweenRects(std::span<const POINT16> points, RECT16 from, RECT16 to)
{
    std::vector<POINT> result(points.size());
    std::ranges::transform(points, result.begin(), [&](POINT16 point) { return mapped(point, from, to); });
    return result;
}

std::vector<POINT16> GraphicGetVertices(OP object)
{
    if (classOf(object) == ObjectClass::Line)
        return {lineOf(object).points[0], lineOf(object).points[1]};
    if (isSweep(object))
        return {sweepOf(object).points[0], sweepOf(object).points[1]};
    // The points are copied out, so the answer stays valid when the object is changed or moved
    // afterwards.
    if (const VertexList* const list = vertexListOf(object)) {
        const auto points = storedList(object, *list);
        return {points.begin(), points.end()};
    }
    const RECT16 bounds = graphicOf(object).bounds;
    return {{bounds.left, bounds.top}, {bounds.right, bounds.bottom}};
}

int GraphicGetVertexCount(OP object)
{
    const VertexList* const list = vertexListOf(object);
    // Takes the size of the limited list and not list->count, so that an index checked against it
    // also exists in the vector from GraphicGetVertices.
    return list ? int(storedList(object, *list).size()) : 2;
}

RECT16 GraphicVertexFrame(OP object)
{
    if (classOf(object) == ObjectClass::Line) {
        const POINT16 ends[] = {lineOf(object).points[0], lineOf(object).points[1]};
        return BoundsOfPoints16(ends);
    }
    if (isSweep(object)) {
        const POINT16 centre = sweepOf(object).centre, radii = sweepOf(object).radii;
        // The frame is that of the whole ellipse, not of the part that is drawn, so the ends of an
        // arc may lie well inside it.
        return clamped({centre.x - radii.x, centre.y - radii.y, centre.x + radii.x, centre.y + radii.y});
    }
    const VertexList* const list = vertexListOf(object);
    // Without a list the frame is the bounds themselves, so mapping moves nothing unless line ends
    // take room.
    return list ? list->frame : graphicOf(object).bounds;
}

std::vector<POINT> GraphicMapVertices(OP object)
{
    return MapPointsBetweenRects(GraphicGetVertices(object), GraphicVertexFrame(object), innerBounds(object));
}

POINT GraphicMapVertex(OP object, int index)
{
    const std::vector<POINT> vertices = GraphicMapVertices(object);
    // A negative index becomes a huge size_t and fails the same test as one past the end; both
    // give (0, 0).
    return size_t(index) < vertices.size() ? vertices[size_t(index)] : POINT{};
}

Sweep mappedSweep(OP arcOrPie)
{
    const SweepRecord& sweep = sweepOf(arcOrPie);
    const RECT16 from = GraphicVertexFrame(arcOrPie), to = innerBounds(arcOrPie);
    // The radii come from the size of the inner bounds and aren't mapped like points, so they are
    // never negative. A width of 101 gives a radius of 50.
    return {.centre = narrowed(mapped(sweep.centre, from, to)),
            .radii = narrowed({std::abs(to.right - to.left) / 2, std::abs(to.bottom - to.top) / 2}),
            .start = narrowed(mapped(sweep.points[0], from, to)),
            .end = narrowed(mapped(sweep.points[1], from, to))};
}

std::vector<PlacedLineEnd> lineEndsOn(OP object, std::span<const POINT> points)
{
    // One point has no direction. With exactly two, each is the point from which the other's line
    // end comes.
    if (points.size() < 2)
        return {};
    return placed(object, points[1], points.front(), points[points.size() - 2], points.back());
}

std::vector<PlacedLineEnd> lineEndsOn(OP object, const Sweep& sweep)
{
    // An arc has no neighbouring vertex to come from, so a point on the tangent stands in for it.
    const auto tangent = [&](POINT16 point, Along along) {
        return widened(LineEndOffsetPoint(sweep.centre, sweep.radii, point, along));
    };
    return placed(object, tangent(sweep.start, Along::CounterClockwise), widened(sweep.start),
                  tangent(sweep.end, Along::Clockwise), widened(sweep.end));
}

RECT LineEndMargins(OP object)
{
    RECT margins;
    if (const LINENDINFO* ends = lineEndsOf(object); !ends || !ends->present)
        return margins;
    const RECT16 frame = GraphicVertexFrame(object);
    for (const auto& [end, from, tip] : storedLineEnds(object)) {
        POINT vector;
        // An end whose two points coincide has no direction and asks for no room.
        if (!ArrowVector(end.size, from, tip, &vector))
            continue;
        // The base is set back from the tip by the vector, so a head points at the vertex while a
        // tail reaches beyond it.
        const Arrowhead head = ArrowPoints({tip.x - vector.x, tip.y - vector.y}, tip, end.kind);
        for (const POINT corner : head.points()) {
            // Corners are measured against the same side of the frame: a corner at x 110 with the
            // frame's right at 100 asks for 10 on the right.
            margins = {std::min(margins.left, corner.x - frame.left), std::min(margins.top, corner.y - frame.top),
                       std::max(margins.right, corner.x - frame.right),
                       std::max(margins.bottom, corner.y - frame.bottom)};
        }
    }
    return margins;
}

void RectInsetByLineEnds(OP object, RECT16* rect)
{
    const RECT16 outer = *rect;
    // Left and top margins are 0 or less, so subtracting moves every side inwards: margins of -10
    // and 10 turn 0 to 200 into 10 to 190.
    const RECT margins = LineEndMargins(object);
    *rect = clamped({outer.left - margins.left, outer.top - margins.top, outer.right - margins.right,
                     outer.bottom - margins.bottom});
    // One that is smaller than the line ends has no room left. Nothing may be drawn outside it.
    rect->left = std::min(rect->left, outer.right);
    // Left and top are held inside first, and then right and bottom are raised to them, so neither
    // can pass the outer side. A width of 0 to 15 with margins of -10 and 10 gives 10 to 5, which
    // ends as 10 to 10.
    rect->top = std::min(rect->top, outer.bottom);
    rect->right = std::max(rect->right, rect->left);
    rect->bottom = std::max(rect->bottom, rect->top);
}

}
