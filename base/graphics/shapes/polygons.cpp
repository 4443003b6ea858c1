// Polygons: the regular one, which is drawn from its centre outwards, and the one
// that is drawn corner by corner. Once they are made they differ only in name.

#include "base/model/shapes.h"

#include "base/display/draw.h"
#include "base/display/geometry.h"
#include "base/graphics/parts.h"
#include "base/model/handlers.h"
#include "base/model/transform.h"
#include "base/model/undo.h"
#include "base/model/vertices.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "util/units.h"

namespace base {
namespace {

// Of the regular polygon that is being drawn: its corners tell it only up to their rounding.
POINT16 drawingCentre;

Status storeCorners(OP polygon, std::span<const POINT16> corners)
{
    std::vector<POINT> points(corners.size());
    CopyPOINT16toPOINT(points.data(), corners.data(), int(corners.size()));
    // Having no corners is no error: the polygon is left as it is.
    return points.empty() ? Status::Ok : storeVertices(polygon, points);
}

Status dragFirstCorner(OP polygon, POINT16 by, bool starts)
{
    std::vector<POINT16> corners = GraphicGetVertices(polygon);
    if (corners.empty())
        return Status::Ok;
    // When the drag starts, centre and first corner lie together at the top left of the bounds.
    // With that at (100,100) and a movement of (0,-50), the first corner goes to (100,50) and the
    // others are set round (100,100).
    if (starts)
        corners[0] = drawingCentre = {graphicOf(polygon).bounds->left, graphicOf(polygon).bounds->top};
    // Later movements start from the corner stored last time, while the centre stays in
    // drawingCentre.
    const POINT16 first = narrowed(POINT{corners[0].x + by.x, corners[0].y + by.y});
    ComputePolyPoints(drawingCentre, first, uint16_t(corners.size()), corners.data());
    return storeCorners(polygon, corners);
}

void draw(HDC dc, OP polygon)
{
    // The mapped vertices are a copy, which is turned into pixels in place; the stored ones don't
    // change.
    std::vector<POINT> points = GraphicMapVertices(polygon);
    PageToClientPoints(points.data(), points.data(), points.size());
    if (!points.empty())
        Polygon(dc, points.data(), int(points.size()));
}

}

ARG PolygonMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    using enum StoreMessage;
    switch (message) {
    case DragNewStart:
    case DragNewStartCentred:
    case DragNew:
    case DragNewCentred:
        // Other polygons leave these messages to the general handler.
        if (classOf(record) == ObjectClass::Polygon) {
            const bool starts = message == DragNewStart || message == DragNewStartCentred;
            return succeeded(status, dragFirstCorner(record, unpackPoint(first), starts)) ? second : 0;
        }
        break;
    case Transform:
        return answer(status, [&] { return TransformVertices(record, TransformKind(first)); });
    case Draw:
        draw(pointerIn<DRAWPASS>(first)->ctx->hdc, record);
        return 1;
    default:
        break;
    }
    return GraphicMsgProc(status, record, message, first, second);
}

ARG PolygonSetProp(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    // The old state is saved before anything changes; if that fails, the polygon is left
    // untouched.
    if (!succeeded(status, UndoSaveObjectState(record, property, 0)))
        return 0;
    // Lives until the function returns, and so spans whichever setter runs below.
    const ChangeRecorded recorded;
    switch (property) {
    case Property::Vertices:
        return GraphicVertexSetProp(status, record, property, first, second);
    case Property::Polysides:
        // The low word of the first argument counts the corners that the second one points to, in
        // 16-bit coordinates.
        return succeeded(status, storeCorners(record, {pointerIn<const POINT16>(second), LOWORD(first)}));
    default:
        return GraphicSetProp(status, record, property, first, second);
    }
}

}
