// Arcs and pies. Their bounds hold the whole ellipse, of which they show the part
// from the first end to the second, against the clock.

#include "base/model/shapes.h"

#include "base/display/draw.h"
#include "base/display/geometry.h"
#include "base/graphics/inner/linelike.h"
#include "base/model/vertices.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"

namespace base {
namespace {

// A quarter of an ellipse from the first of three points to the last. It sets off along the axis
// in which the second one lies farther from the first.
Status place(OP object, const POINT* points)
{
    SweepRecord& arc = sweepOf(object);
    const POINT16 corner{arc.bounds->left, arc.bounds->top};
    // Without points all three fall together in the top left corner of the bounds, which gives
    // radii of 0.
    const auto point = [&](int index) { return points ? narrowed(points[index]) : corner; };
    const POINT16 start = point(0), via = point(1), end = point(2);
    const int dx = end.x - start.x, dy = end.y - start.y;

    using enum ResizeHandle;
    // A tie, as when there are no points, counts as wide.
    arc.wide = std::abs(via.x - start.x) >= std::abs(via.y - start.y);
    arc.direction = uint8_t(dy > 0 ? (dx > 0 ? BottomRight : BottomLeft) : (dx > 0 ? TopRight : TopLeft));
    // True if the way from start to end runs with the clock, so that the ends have to be stored
    // swapped. From (0,0) over (10,0) to (10,10), dx and dy have the same sign and the arc is
    // wide, which makes it reversed: points[0] becomes (10,10) and points[1] becomes (0,0), and
    // that runs against the clock round the centre (0,10).
    arc.reversed = ((dx < 0) != (dy < 0)) != arc.wide;
    // A wide arc leaves its start horizontally, so the centre is straight above or below the start
    // and level with the end. Otherwise the two change roles.
    arc.centre = arc.wide ? POINT16{start.x, end.y} : POINT16{end.x, start.y};
    arc.radii = narrowed(POINT{std::abs(dx), std::abs(dy)});
    arc.points[arc.reversed] = start;
    arc.points[!arc.reversed] = end;
    // Without points the bounds stay those that the object already has.
    if (points)
        arc.bounds = GraphicVertexFrame(object);
    return Status::Ok;
}

std::array<POINT, 2> endsOnPage(OP arc)
{
    // Taken after mapping, so that the handles sit where draw puts the ends of the curve.
    const Sweep sweep = mappedSweep(arc);
    return {widened(sweep.start), widened(sweep.end)};
}

void draw(DRAWPASS& pass, OP object)
{
    const HDC dc = pass.ctx->hdc;
    const Sweep sweep = mappedSweep(object);
    // A copy, so that making room for the line ends leaves the stored bounds alone.
    RECT16 ellipse = graphicOf(object).bounds;
    RectInsetByLineEnds(object, &ellipse);
    const RECT rect = PageRect16ToClient(ellipse);
    // Compared in pixels, because two ends that differ on the page can still fall on one pixel.
    const POINT from = pageToClientPoint(widened(sweep.start)), to = pageToClientPoint(widened(sweep.end));
    const bool isPie = classOf(object) == ObjectClass::Pie;

    // A device would take two ends in one place for the whole ellipse.
    if (from == to && isPie) {
        // An empty pie shrinks to the radius from its centre to that place.
        const POINT centre = pageToClientPoint(widened(sweep.centre));
        MoveToEx(dc, centre.x, centre.y, nullptr);
        LineTo(dc, to.x, to.y);
    } else if (from == to) {
        SetPixel(dc, to.x, to.y, graphicOf(object).stroke());
    } else if (isPie) {
        Pie(dc, rect.left, rect.top, rect.right, rect.bottom, from.x, from.y, to.x, to.y);
    } else {
        Arc(dc, rect.left, rect.top, rect.right, rect.bottom, from.x, from.y, to.x, to.y);
        drawLineEnds(pass, object, lineEndsOn(object, sweep));
    }
}

bool lacks(OP object, Property property)
{
    // Getter and setter both ask this, so that a pie refuses the same properties in either
    // direction.
    return classOf(object) == ObjectClass::Pie
        && (property == Property::LineEnds || property == Property::LineEndStyle || property == Property::LineEndSize);
}

}

ARG ArcMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    switch (message) {
    case StoreMessage::GetVertexHandles:
        return listHandles(status, endsOnPage(record), first, second);
    case StoreMessage::HitVertexHandle:
        return answerVertexHit(record, findHandle(endsOnPage(record), unpackPoint(first)), second);
    default:
        return answerAs({place, draw}, status, record, message, first, second);
    }
}

ARG ArcGetProp(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    if (lacks(record, property))
        return succeeded(status, Status::NotSupported);
    return GraphicVertexGetProp(status, record, property, first, second);
}

ARG ArcSetProp(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    SweepRecord& arc = sweepOf(record);
    if (lacks(record, property))
        return succeeded(status, Status::NotSupported);
    if (property == Property::Direction) {
        // Six bits of direction are kept, and the lowest bit of the second argument says whether
        // the arc is wide.
        arc.direction = first & 0x3F;
        arc.wide = second & 1;
    } else if (property == Property::ArcAngles) {
        // Centre and radii stay as they are; the two ends move along the ellipse to the angles in
        // the low words.
        arc.points[0] = GdiEllipsePointFromAngle(arc.centre, arc.radii->x, arc.radii->y, LOWORD(first));
        arc.points[1] = GdiEllipsePointFromAngle(arc.centre, arc.radii->x, arc.radii->y, LOWORD(second));
    } else {
        return GraphicVertexSetProp(status, record, property, first, second);
    }
    touch(record);
    return 1;
}

}
