// The straight line. Its two points are kept where they lie on the page, and it has
// a handle at each, named after the corner of the bounds that the point is in.

#include "base/model/shapes.h"

#include "base/display/draw.h"
#include "base/display/geometry.h"
#include "base/graphics/inner/linelike.h"
#include "base/model/vertices.h"
#include "base/tables/storemessage.h"

namespace base {
namespace {

std::array<POINT, 2> pointsOf(OP line)
{
    return {widened(lineOf(line).points[0].get()), widened(lineOf(line).points[1].get())};
}

// Of the first or second point; -1 for none.
int handleOfPoint(OP line, int point)
{
    // The second point's handle comes from the corner bits of direction, and the first point has
    // the opposite corner: what is left of BottomRight when these bits are taken away. If the
    // second is at BottomRight itself, the first one's handle is 0. A point of -1, when no handle
    // was hit, passes through.
    const int ofSecond = lineOf(line).direction & int(ResizeHandle::BottomRight);
    return point < 0 ? -1 : point == 1 ? ofSecond : int(ResizeHandle::BottomRight) - ofSecond;
}

Status place(OP line, const POINT* points)
{
    LineRecord& record = lineOf(line);
    if (points) {
        record.bounds = boundsBetween(points);
        TRY(setProperty(line, Property::Vertices, points, 2));
        record.lowFlag = false;
    } else {
        // Without points the line runs from the top left of its bounds to the bottom right.
        record.points[0] = POINT16{record.bounds->left, record.bounds->top};
        record.points[1] = POINT16{record.bounds->right, record.bounds->bottom};
    }
    return Status::Ok;
}

Result<ARG> dragPoint(OP line, POINT16 by, ARG heldHandle)
{
    const int index = LOWORD(heldHandle) == lineOf(line).direction;
    // The movement is added to the point as it is stored now, so it must hold only what has come
    // since the last call.
    const POINT point = pointsOf(line)[index];
    TRY(GraphicReshapeVertices(line, index, point.x + by.x, point.y + by.y));
    touch(line);
    // Asked again after the reshape, since the point may have crossed the other one and lie in a
    // different corner. The high word goes back as it came.
    return MAKELONG(handleOfPoint(line, index), HIWORD(heldHandle));
}

void draw(DRAWPASS& pass, OP line)
{
    const std::array<POINT, 2> points = pointsOf(line);
    const POINT from = pageToClientPoint(points[0]), to = pageToClientPoint(points[1]);
    MoveToEx(pass.ctx->hdc, from.x, from.y, nullptr);
    LineTo(pass.ctx->hdc, to.x, to.y);
    drawLineEnds(pass, line, lineEndsOn(line, points));
}

}

ARG LineMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    switch (message) {
    case StoreMessage::GetResizeHandles:
        return listHandles(status, pointsOf(record), first, second);
    case StoreMessage::HitResizeHandle:
        // findHandle tells which point was hit, not which corner, so its index is turned into a
        // handle first.
        return answerResizeHit(record, handleOfPoint(record, findHandle(pointsOf(record), unpackPoint(first))), second);
    case StoreMessage::ResizeByHandle:
        return answer(status, [&] { return dragPoint(record, unpackPoint(first), second); });
    // A line has two points, neither more nor fewer.
    case StoreMessage::InsertVertex:
    case StoreMessage::DeleteVertex:
        return succeeded(status, Status::NotSupported);
    default:
        return answerAs({place, draw}, status, record, message, first, second);
    }
}

ARG LineSetProp(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    if (property != Property::Direction)
        return GraphicVertexSetProp(status, record, property, first, second);
    lineOf(record).direction = first & 0x3F;
    touch(record);
    return 1;
}

}
