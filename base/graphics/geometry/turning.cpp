// Turns and flips objects about the middle of their bounds.

#include "base/graphics/transform.h"

#include "base/classes/containers.h"
#include "base/display/geometry.h"
#include "base/display/vertices.h"
#include "base/store/classes.h"

namespace {

// Each is a mirroring in the falling diagonal or not, followed by flips.
struct Steps {
    bool swapsAxes = false, flipsX = false, flipsY = false;

    bool mirrors() const { return swapsAxes ^ flipsX ^ flipsY; }
};

Steps stepsOf(TransformKind kind)
{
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
    return size_t(kind) < std::size(steps) ? steps[size_t(kind)] : Steps{};
}

// The sum of opposite sides is twice the middle, which may lie between two units.
POINT transformed(POINT point, Steps steps, POINT sum)
{
    if (!steps.swapsAxes)
        return {steps.flipsX ? sum.x - point.x : point.x, steps.flipsY ? sum.y - point.y : point.y};

    const auto half = [&](int twice) { return (twice + (sum.x % 2 == 0)) >> 1; };
    if (steps.flipsY) {
        const int h = half(sum.x + sum.y);
        return {steps.flipsX ? h - point.y : point.y - h + sum.x, h - point.x};
    }
    const int h = half(sum.x - sum.y);
    return {steps.flipsX ? sum.x - point.y - h : point.y + h, point.x - h};
}

RECT withAxesSwapped(const RECT& rect)
{
    const int shift = (rect.left + rect.right) / 2 - (rect.top + rect.bottom) / 2;
    return {rect.top + shift, rect.left - shift, rect.bottom + shift, rect.right - shift};
}

// Where the top left corner of a member goes when its group is transformed.
POINT placeInGroup(const RECT& member, const RECT& group, Steps steps)
{
    const POINT fromStart{member.left - group.left, member.top - group.top};
    const POINT fromEnd{group.right - member.right, group.bottom - member.bottom};
    if (!steps.swapsAxes)
        return {group.left + (steps.flipsX ? fromEnd : fromStart).x,
                group.top + (steps.flipsY ? fromEnd : fromStart).y};
    const RECT turned = withAxesSwapped(group);
    return {turned.left + (steps.flipsX ? fromEnd : fromStart).y, turned.top + (steps.flipsY ? fromEnd : fromStart).x};
}

Status transformMember(OP member, const RECT& group, TransformKind kind)
{
    const POINT place = placeInGroup(widened(graphicOf(member).bounds), group, stepsOf(kind));
    TRY(sendMessage(member, StoreMessage::Transform, kind));
    if (!fits16(place.x) || !fits16(place.y))
        return Status::OutOfRange;
    return setProperty(member, Property::Position, packPoint(place.x, place.y)).status();
}

}

int TransformBounds(STATUS* status, OP object, TransformKind kind)
{
    return answer(status, [&]() -> Result<int> {
        if (!stepsOf(kind).swapsAxes)
            return 0;
        const RECT turned = withAxesSwapped(widened(graphicOf(object).bounds));
        if (widened(clamped(turned)) != turned)
            return Status::OutOfRange;
        TRY(setProperty(object, Property::Bounds, packPoint(turned.left, turned.top),
                        packPoint(turned.right, turned.bottom)));
        return 1;
    });
}

int TransformVertices(STATUS* status, OP object, TransformKind kind)
{
    return answer(status, [&]() -> Result<int> {
        const RECT16 bounds = graphicOf(object).bounds;
        std::vector<POINT> points = GraphicMapVertices(object);
        for (POINT& point : points)
            point = transformed(point, stepsOf(kind), {bounds.left + bounds.right, bounds.top + bounds.bottom});
        TRY(setProperty(object, Property::Vertices, points.data(), points.size()));
        return 1;
    });
}

int TransformArcEnds(OP object, TransformKind kind)
{
    SweepRecord& arc = *static_cast<SweepRecord*>(object);
    const Steps steps = stepsOf(kind);
    const Sweep sweep = mappedSweep(object);
    const POINT16 centre = sweep.centre;
    POINT16 radii = sweep.radii;
    if (steps.swapsAxes)
        std::swap(radii.x, radii.y);

    arc.centre = centre;
    arc.radii = radii;
    for (size_t end = 0; end < 2; ++end) {
        const POINT16 towards =
            narrowed(transformed(widened(end == 0 ? sweep.start : sweep.end), steps, {2 * centre.x, 2 * centre.y}));
        arc.points[end] = GdiEllipsePointFromAngle(centre, radii.x, radii.y, LineAngle(centre, towards));
    }
    // An arc always runs against the clock, so that its mirror image begins at the other end.
    if (steps.mirrors()) {
        std::swap(arc.points[0], arc.points[1]);
        if (LINENDINFO* const lineEnds = GraphicLineEnds(object))
            std::swap(lineEnds->start, lineEnds->end);
    }
    GraphicRecalcBounds(object);
    touch(object);
    return 1;
}

int TransformGroupMembers(STATUS* status, OP group, TransformKind kind)
{
    return answer(status, [&]() -> Result<int> {
        const GroupNesting nesting;
        TRY(nesting.status());
        const RECT bounds = widened(graphicOf(group).bounds);
        TRY_SET(const std::vector<OP> members, ContainerObjects(group));
        for (const OP member : members)
            TRY(transformMember(member, bounds, kind));
        return !members.empty();
    });
}
