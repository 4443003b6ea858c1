// Changes to the stored vertices of shapes, and the bounds that follow from them.

#include "base/display/inner/reshape.h"

#include "base/display/damage.h"
#include "base/display/geometry.h"
#include "base/model/blocks.h"
#include "base/model/handlers.h"
#include "base/model/transform.h"
#include "base/model/undo.h"
#include "base/model/vertices.h"
#include "base/tables/storemessage.h"

namespace base {
namespace {

// Rewrites the stored points of lines, arcs, pies and vertex lists, or the bare bounds of shapes
// without any, and brings direction and bounds into line with them. GraphicReshapeMsg either drags
// points itself or lets GraphicMsgProc change the bounds and then repairs what depends on them.
// When points are dragged or set, they are written first, then the direction is stored, then
// boundsFromVertices works out the bounds and invalidates the old and new places. A line's ends
// are later rebuilt from its stored direction, so the two must agree.
constexpr size_t mostVerticesAtOnce = 511;

bool isLine(OP object) { return classOf(object) == ObjectClass::Line; }

// The corner of their bounds at which the second point lies.
ResizeHandle directionOf(POINT16 first, POINT16 second)
{
    // Equal heights count as top and equal x as left: a level line from (0,0) to (10,0) is
    // TopRight, and two equal points give TopLeft.
    if (first.y < second.y)
        return first.x < second.x ? ResizeHandle::BottomRight : ResizeHandle::BottomLeft;
    return first.x < second.x ? ResizeHandle::TopRight : ResizeHandle::TopLeft;
}

void setDirection(OP object)
{
    if (isLine(object)) {
        LineRecord& line = lineOf(object);
        line.direction = uint8_t(directionOf(line.points[0], line.points[1]));
    } else if (isSweep(object)) {
        SweepRecord& sweep = sweepOf(object);
        sweep.direction = uint8_t(directionOf(sweep.points[0], sweep.points[1]));
    }
}

// The line end styles change places together with the points, so each stays at the spot where it
// was.
void swapEnds(OP arcOrPie)
{
    std::swap(sweepOf(arcOrPie).points[0], sweepOf(arcOrPie).points[1]);
    if (LINENDINFO* ends = lineEndsOf(arcOrPie))
        std::swap(ends->start, ends->end);
}

// While it is being drawn, an arc whose end passes into another quarter runs the other way round.
void keepSweep(OP arcOrPie)
{
    SweepRecord& sweep = sweepOf(arcOrPie);
    const ResizeHandle direction = directionOf(sweep.points[0], sweep.points[1]);
    // The stored direction is still that of the step before, because dragNew calls setDirection
    // only after dragArc.
    if (uint8_t(direction) == sweep.direction)
        return;
    // For ends that differ in both axes, swapping turns TopLeft into BottomRight and back, so this
    // holds for either order of the ends.
    const bool falling = direction == ResizeHandle::TopLeft || direction == ResizeHandle::BottomRight;
    const bool reversed = falling ? sweep.wide : !sweep.wide;
    if (reversed != sweep.reversed)
        swapEnds(arcOrPie);
    sweep.reversed = reversed;
}

// One step of drawing a new shape.
struct Drag {
    // Relative to the step before: it is added to the points as they are stored now.
    POINT16 by;
    bool first, centred;
};

// A new arc is a quarter of an ellipse between its ends.
void dragArc(OP arcOrPie, Drag drag)
{
    SweepRecord& sweep = sweepOf(arcOrPie);
    const auto [dx, dy] = drag.by;
    // The first movement settles the form. With dx 30 and dy -10 it is rising and wide, so
    // reversed is false unless centred. Later steps never change wide.
    if (drag.first) {
        const bool rising = (dx < 0) != (dy < 0);
        sweep.wide = std::abs(dy) < std::abs(dx);
        sweep.reversed = (rising == sweep.wide) == drag.centred;
    }
    // At first both ends begin at the first point, because the second still holds the far corner
    // of the bounds that dragNew put there.
    POINT start = widened(sweep.points[0]), end = widened(sweep.points[drag.first ? 0 : 1]);
    const bool startGoesAcross = drag.centred ? !sweep.wide : sweep.reversed;
    const bool startGoesDown = drag.centred ? sweep.wide : sweep.reversed;
    (startGoesAcross ? start : end).x += dx;
    (startGoesDown ? start : end).y += dy;

    const POINT16 a = narrowed(start), b = narrowed(end);
    // One coordinate comes from each end, so both ends lie on an axis of the ellipse. With the
    // movement above, not centred, from (100,100): the end goes to (130,90), the centre is
    // (100,90), the radii are 30 and 10.
    const POINT16 centre = sweep.wide != sweep.reversed ? POINT16{a.x, b.y} : POINT16{b.x, a.y};
    sweep.points[0] = a;
    sweep.points[1] = b;
    sweep.centre = centre;
    sweep.radii = narrowed({std::abs(b.x - a.x), std::abs(b.y - a.y)});
    if (drag.first)
        return;

    // Against the clock it runs down on the left, and up on the right.
    const bool onLeft = (a.x < centre.x && a.y == centre.y) || (b.x < centre.x && b.y == centre.y);
    if ((b.y <= a.y) == onLeft) {
        // Swap and flip belong together: the rule for the centre then still gives the same corner,
        // and an arc that isn't centred goes on moving the same end in the next step.
        swapEnds(arcOrPie);
        sweep.reversed = !sweep.reversed;
    }
    keepSweep(arcOrPie);
}

void dragLastVertex(OP object, Drag drag)
{
    std::vector<POINT> points = storedPoints(object);
    if (points.size() < 2)
        return;
    // In the first step dragNew has set just the first two vertices, so the second is taken even
    // if the list is longer.
    POINT& dragged = drag.first ? points[1] : points.back();
    dragged = {dragged.x + drag.by.x, dragged.y + drag.by.y};
    // The first end moves as far the other way, which keeps the middle in place: by (10,5), two
    // ends at (100,100) become (90,95) and (110,105).
    if (drag.centred && isLine(object))
        points[0] = {points[0].x - drag.by.x, points[0].y - drag.by.y};
    moveVertices(object, points);
}

void dragNew(OP object, Drag drag)
{
    if (drag.first && GraphicGetVertexCount(object) >= 2) {
        const RECT16 bounds = graphicOf(object).bounds;
        const POINT corners[] = {{bounds.left, bounds.top}, {bounds.right, bounds.bottom}};
        moveVertices(object, corners);
    }
    if (isSweep(object))
        dragArc(object, drag);
    else
        dragLastVertex(object, drag);
    setDirection(object);
    boundsFromVertices(object, drag.first ? TellGroup::No : TellGroup::Yes);
    touch(object);
}

// A handle that is dragged across the opposite side turns the arc over.
void flipForHandle(OP arcOrPie, uint16_t before, uint16_t now)
{
    if (before >= std::size(handleSides) || now >= std::size(handleSides))
        return;
    SweepRecord& sweep = sweepOf(arcOrPie);
    const bool across = handleSides[before].x != handleSides[now].x;
    const bool down = handleSides[before].y != handleSides[now].y;
    // Mirrored about the centre: with the centre at x 100, a point at x 130 goes to 70.
    for (Stored<POINT16>& point : sweep.points) {
        point = narrowed(
            {across ? 2 * sweep.centre->x - point->x : point->x, down ? 2 * sweep.centre->y - point->y : point->y});
    }
    // One mirroring reverses the sense in which the arc runs, and the swap restores it. Two make a
    // half turn, which keeps the sense.
    if (across != down)
        swapEnds(arcOrPie);
    setDirection(arcOrPie);
}

Result<int> transform(OP object, TransformKind kind)
{
    if (isSweep(object))
        return TransformArcEnds(object, kind);
    return isLine(object) || vertexListOf(object) ? TransformVertices(object, kind) : TransformBounds(object, kind);
}

}

void boundsFromVertices(OP object, TellGroup tell)
{
    GraphicRecord& graphic = graphicOf(object);
    if (VertexList* const list = vertexListOf(object))
        list->frame = BoundsOfPoints16(GraphicGetVertices(object));
    const RECT frame = widened(GraphicVertexFrame(object)), margins = LineEndMargins(object);

    // The old area must be invalidated before the bounds are overwritten, and the new one
    // afterwards, or the old picture would stay on the screen.
    if (graphic.visible)
        InvalidateObject(object);
    // The margins are added with their sign, so room on the left or at the top has to come as
    // negative numbers.
    graphic.bounds = clamped({frame.left + margins.left, frame.top + margins.top, frame.right + margins.right,
                              frame.bottom + margins.bottom});
    if (tell == TellGroup::Yes)
        NotifyParentGroupBounds(object);
    if (graphic.visible)
        InvalidateObject(object);
}

// Bounds, direction and a list's frame are left as they were, so the caller has to work them out
// again, as GraphicReshapeVertices does.
void storeMappedVertices(OP object)
{
    if (!isSweep(object)) {
        moveVertices(object, GraphicMapVertices(object));
        return;
    }
    const Sweep mapped = mappedSweep(object);
    SweepRecord& sweep = sweepOf(object);
    sweep.centre = mapped.centre;
    sweep.radii = mapped.radii;
    sweep.points[0] = mapped.start;
    sweep.points[1] = mapped.end;
}

// Writes as many points as it is given without checking the room: a list's block must already hold
// them, a line or sweep takes at most two, and an object with bounds alone needs two. A list's
// count and frame don't change.
void moveVertices(OP object, std::span<const POINT> points)
{
    if (const VertexList* const list = vertexListOf(object)) {
        std::ranges::transform(points, static_cast<Stored<POINT16>*>(ObjNearToOP(object, list->block)), narrowed);
    } else if (isLine(object) || isSweep(object)) {
        std::ranges::transform(points, isLine(object) ? lineOf(object).points : sweepOf(object).points, narrowed);
    } else {
        // The bounds are all that it has: the old place is known only now.
        if (graphicOf(object).visible)
            InvalidateObject(object);
        const POINT16 corners[] = {narrowed(points[0]), narrowed(points[1])};
        graphicOf(object).bounds = BoundsOfPoints16(corners);
    }
}

// Keeps the angle from the centre to the point but takes the distance from the ellipse, so a
// dragged end slides along it and the radii stay.
POINT onEllipse(OP arcOrPie, POINT point)
{
    const POINT16 centre = sweepOf(arcOrPie).centre, radii = sweepOf(arcOrPie).radii;
    return widened(GdiEllipsePointFromAngle(centre, radii.x, radii.y, LineAngle(centre, narrowed(point))));
}

void followBounds(OP object, TellGroup tell)
{
    if (!isLine(object))
        return;
    const RECT16 inner = innerBounds(object);
    // The remainder keeps the index inside the table. For a side of (1,-1) the line runs from the
    // left bottom corner to the right top one.
    const POINT16 side = handleSides[lineOf(object).direction % std::size(handleSides)];
    const POINT ends[] = {{side.x > 0 ? inner.left : inner.right, side.y > 0 ? inner.top : inner.bottom},
                          {side.x > 0 ? inner.right : inner.left, side.y > 0 ? inner.bottom : inner.top}};
    moveVertices(object, ends);
    // At another angle the arrowheads need other room. The direction stays, for when it is stretched again.
    if (lineOf(object).ends.present)
        boundsFromVertices(object, tell);
}

ARG GraphicReshapeMsg(STATUS* status, OP object, StoreMessage message, ARG first, ARG second)
{
    switch (message) {
    case StoreMessage::MoveBy:
    case StoreMessage::ResizeByHandle: {
        // The bounds change here first. After a failure neither the arc nor the line is adjusted.
        const ARG result = GraphicMsgProc(status, object, message, first, second);
        if (*status != 0)
            return result;
        // The low word of the second argument is the handle before the step, that of the result
        // the handle after it.
        if (message == StoreMessage::ResizeByHandle && isSweep(object))
            flipForHandle(object, LOWORD(second), LOWORD(result));
        followBounds(object, TellGroup::No);
        return result;
    }
    case StoreMessage::DragNewStart:
    case StoreMessage::DragNewStartCentred:
        dragNew(object, {unpackPoint(first), true, message == StoreMessage::DragNewStartCentred});
        return second;
    case StoreMessage::DragNew:
    case StoreMessage::DragNewCentred:
        dragNew(object, {unpackPoint(first), false, message == StoreMessage::DragNewCentred});
        return second;
    case StoreMessage::DragVertex:
    case StoreMessage::EndDragVertex:
        *status =
            STATUS(GraphicReshapeVertices(object, LOWORD(second), unpackPoint(first).x, unpackPoint(first).y).status());
        if (*status == 0)
            touch(object);
        return 0;
    case StoreMessage::Transform:
        return answer(status, [&] { return transform(object, TransformKind(first)); });
    default:
        return GraphicMsgProc(status, object, message, first, second);
    }
}

void GraphicRecalcBounds(OP object)
{
    setDirection(object);
    boundsFromVertices(object, TellGroup::Yes);
}

Result<void> GraphicReshapeVertices(OP object, int index, int x, int y)
{
    if (index < 0 || index >= GraphicGetVertexCount(object))
        return Status::OutOfRange;
    // The other vertices must be in the same coordinates as the new point, and onEllipse needs the
    // present centre and radii.
    storeMappedVertices(object);
    std::vector<POINT> points = storedPoints(object);
    points[size_t(index)] = isSweep(object) ? onEllipse(object, {x, y}) : POINT{x, y};
    moveVertices(object, points);
    GraphicRecalcBounds(object);
    return Status::Ok;
}

Result<void> GraphicSetVertexList(OP object, std::span<const POINT> points)
{
    VertexList* const list = vertexListOf(object);
    if (!list || points.empty() || points.size() > mostVerticesAtOnce)
        return Status::OutOfRange;
    const auto size = uint32_t(points.size() * sizeof(POINT16));
    // The block gets its size before the count and the points are written. If that fails, the old
    // count stays.
    TRY_SET(list->block, list->block ? resizeNearBlock(object, list->block, size) : newNearBlock(object, size));
    list->count = uint16_t(points.size());
    moveVertices(object, points);
    GraphicRecalcBounds(object);
    return Status::Ok;
}

Result<void> restoreSweep(OP arcOrPie, const SweepRecord& copy, const LINENDINFO& ends)
{
    // Must come before the first change, so that the present shape is what gets recorded. If it
    // fails, the arc stays as it was.
    TRY(UndoRecordShape(nullptr, arcOrPie));
    SweepRecord& arc = sweepOf(arcOrPie);
    if (arc.visible)
        InvalidateObject(arcOrPie);
    // Copied field by field, so the arc keeps its own visible flag. The bounds come from the copy
    // too and aren't worked out again.
    std::ranges::copy(copy.points, arc.points);
    arc.centre = copy.centre;
    arc.radii = copy.radii;
    arc.wide = copy.wide;
    arc.reversed = copy.reversed;
    arc.direction = copy.direction;
    arc.bounds = copy.bounds;
    if (LINENDINFO* const own = lineEndsOf(arcOrPie))
        *own = ends;
    NotifyParentGroupBounds(arcOrPie);
    if (arc.visible)
        InvalidateObject(arcOrPie);
    touch(arcOrPie);
    return {};
}

}
