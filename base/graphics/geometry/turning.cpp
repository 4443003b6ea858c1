// Turns and flips objects about the middle of their bounds.

#include "base/model/transform.h"

#include "base/display/geometry.h"
#include "base/model/classes.h"
#include "base/model/containers.h"
#include "base/model/undo.h"
#include "base/model/vertices.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"

namespace base {
namespace {

// Each is a mirroring in the falling diagonal or not, followed by flips.
struct Steps {
    // The swap exchanges x and y, and the flips act on its result. For TurnLeft a point 5 to the
    // right of the middle goes to 5 below it, then to 5 above.
    bool swapsAxes = false, flipsX = false, flipsY = false;

    // Each step reverses the sense of rotation, so an odd number of them leaves a mirror image:
    // TurnLeft has two steps and gives false, MirrorRising has three and gives true.
    bool mirrors() const { return swapsAxes ^ flipsX ^ flipsY; }
};

Steps stepsOf(TransformKind kind)
{
    // Indexed by the value of the kind, so the rows must keep the order of the enumeration. The
    // assertion checks their number, not their order.
    constexpr Steps steps[] = {
        {false, true, false},  // FlipHorizontal
        {false, false, true},  // FlipVertical
        {true, true, true},    // MirrorRising
        {true, false, false},  // MirrorFalling
        {true, false, true},   // TurnLeft
        {false, true, true},   // HalfTurn
        {true, true, false},   // TurnRight
    };
    static_assert(std::size(steps) == size_t(TransformKind::TurnRight) + 1);
    // A kind beyond the table gets no steps, which leaves a shape as it is.
    return size_t(kind) < std::size(steps) ? steps[size_t(kind)] : Steps{};
}

// The sum of opposite sides is twice the middle, which may lie between two units.
POINT transformed(POINT point, Steps steps, POINT sum)
{
    if (!steps.swapsAxes)
        return {steps.flipsX ? sum.x - point.x : point.x, steps.flipsY ? sum.y - point.y : point.y};

    // An odd sum is rounded up if sum.x is even and down if it is odd: with sums 30 and 11, 41
    // becomes 21, but with 31 and 10 it becomes 20.
    const auto half = [&](int twice) { return (twice + (sum.x % 2 == 0)) >> 1; };
    // TurnLeft with the sums 30 and 10, so about (15, 5): h is 20, and the point (20, 5) goes to
    // (15, 0).
    if (steps.flipsY) {
        const int h = half(sum.x + sum.y);
        return {steps.flipsX ? h - point.y : point.y - h + sum.x, h - point.x};
    }
    const int h = half(sum.x - sum.y);
    return {steps.flipsX ? sum.x - point.y - h : point.y + h, point.x - h};
}

// Exchanges width and height about the middle: 10, 0, 30, 10 has a shift of 15 and becomes 15, -5,
// 25, 15.
RECT withAxesSwapped(const RECT& rect)
{
    const int shift = (rect.left + rect.right) / 2 - (rect.top + rect.bottom) / 2;
    return {rect.top + shift, rect.left - shift, rect.bottom + shift, rect.right - shift};
}

// Where a member goes when its group is transformed.
RECT placeInGroup(const RECT& member, const RECT& group, Steps steps)
{
    // A flip turns the distance from the far edge into that from the near one. In a group from 0
    // to 100, a member from 10 to 30 goes to 70 to 90.
    const POINT fromStart{member.left - group.left, member.top - group.top};
    const POINT fromEnd{group.right - member.right, group.bottom - member.bottom};
    const int width = member.right - member.left, height = member.bottom - member.top;
    if (!steps.swapsAxes) {
        const int left = group.left + (steps.flipsX ? fromEnd : fromStart).x;
        const int top = group.top + (steps.flipsY ? fromEnd : fromStart).y;
        return {left, top, left + width, top + height};
    }
    // The distances change axes too: what was vertical in the old group now counts from the left
    // of the turned one.
    const RECT turned = withAxesSwapped(group);
    const int left = turned.left + (steps.flipsX ? fromEnd : fromStart).y;
    const int top = turned.top + (steps.flipsY ? fromEnd : fromStart).x;
    return {left, top, left + height, top + width};
}

Status moveTo(OP member, int left, int top)
{
    return setProperty(member, Property::Position, packPoint(left, top)).status();
}

// About the middle of the page's coordinates, where there is room for any object.
Status transformMember(OP member, POINT place, TransformKind kind)
{
    const RECT bounds = widened(graphicOf(member).bounds);
    // Half the negative width puts the middle at 0, so that an object 30 wide stands from -15 to
    // 15. Only after turning does it have the size for which its place was worked out.
    TRY(moveTo(member, (bounds.left - bounds.right) / 2, (bounds.top - bounds.bottom) / 2));
    TRY(sendMessage(member, StoreMessage::Transform, kind));
    return moveTo(member, place.x, place.y);
}

}

Result<int> TransformBounds(OP object, TransformKind kind)
{
    // Flips alone map the bounds onto themselves.
    if (!stepsOf(kind).swapsAxes)
        return 0;
    const RECT turned = withAxesSwapped(widened(graphicOf(object).bounds));
    // Clamping to 16 bits changes the rectangle if a side doesn't fit, and then nothing has been
    // set yet.
    if (widened(clamped(turned)) != turned)
        return Status::OutOfRange;
    TRY(setProperty(object, Property::Bounds, packPoint(turned.left, turned.top),
                    packPoint(turned.right, turned.bottom)));
    return 1;
}

Result<int> TransformVertices(OP object, TransformKind kind)
{
    // Copied before the vertices are set, so that every point is mapped about the same middle.
    const RECT16 bounds = graphicOf(object).bounds;
    std::vector<POINT> points = GraphicMapVertices(object);
    for (POINT& point : points)
        point = transformed(point, stepsOf(kind), {bounds.left + bounds.right, bounds.top + bounds.bottom});
    TRY(setProperty(object, Property::Vertices, points.data(), points.size()));
    return 1;
}

Result<int> TransformArcEnds(OP object, TransformKind kind)
{
    TRY(UndoRecordShape(nullptr, object));
    SweepRecord& arc = sweepOf(object);
    const Steps steps = stepsOf(kind);
    // Read before the record is overwritten below, since both ends are worked out from the old
    // shape.
    const Sweep sweep = mappedSweep(object);
    const POINT16 centre = sweep.centre;
    POINT16 radii = sweep.radii;
    if (steps.swapsAxes)
        std::swap(radii.x, radii.y);

    arc.centre = centre;
    arc.radii = radii;
    for (size_t end = 0; end < 2; ++end) {
        // The doubled centre is even in both coordinates, so nothing is rounded here. The mapped
        // end gives just a direction; the point itself is found anew on the ellipse with the new
        // radii.
        const POINT16 towards =
            narrowed(transformed(widened(end == 0 ? sweep.start : sweep.end), steps, {2 * centre.x, 2 * centre.y}));
        arc.points[end] = GdiEllipsePointFromAngle(centre, radii.x, radii.y, LineAngle(centre, towards));
    }
    // An arc always runs against the clock, so that its mirror image begins at the other end.
    if (steps.mirrors()) {
        std::swap(arc.points[0], arc.points[1]);
        // The line ends belong to the points and must change places with them, or an arrow would
        // jump to the other end.
        if (LINENDINFO* const lineEnds = lineEndsOf(object))
            std::swap(lineEnds->start, lineEnds->end);
    }
    GraphicRecalcBounds(object);
    touch(object);
    return 1;
}

Result<int> TransformGroupMembers(OP group, TransformKind kind)
{
    const GroupNesting nesting;
    TRY(nesting.status());
    const RECT bounds = widened(graphicOf(group).bounds);
    TRY_SET(const std::vector<OP> members, objectsOfContainer(group));
    std::vector<POINT> places;
    for (const OP member : members) {
        const RECT place = placeInGroup(widened(graphicOf(member).bounds), bounds, stepsOf(kind));
        // All places are checked before the first member is touched, so that one that doesn't fit
        // leaves the whole group as it was.
        if (widened(clamped(place)) != place)
            return Status::OutOfRange;
        places.push_back({place.left, place.top});
    }
    for (size_t i = 0; i < members.size(); i++)
        TRY(transformMember(members[i], places[i], kind));
    return !members.empty();
}

}
