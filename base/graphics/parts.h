// What the base classes and the shapes share: changes of place, size and vertices, and
// the handles by which an author drags an object.
#pragma once

#include "base/model/classes.h"
#include "base/model/shapes.h"
#include "pcode/property.h"

#include <span>

namespace base {

class Walk;

// Those that ScriptedObjSetProp sets.
constexpr bool isScriptedProperty(Property property)
{
    using enum Property;
    return property == Script || property == SharedScript || property == DefaultAllowDrag
        || property == DefaultAllowDrop || property == DragImage || property == NoDropImage;
}

// A handler's answer where there is nothing to tell but whether it worked.
inline ARG succeeded(STATUS* status, Result<void> done)
{
    *status = STATUS(done.status());
    return bool(done);
}

// Changes of place and size (placing.cpp). Each damages where the object was.

// Also where it is afterwards, and touches it. The second is one step of a drag, and answers the
// message's second argument with the handle that the drag goes on with.
Status moveBy(OP object, int dx, int dy);
enum class FixedPoint { OppositeSide, Centre };
ARG dragHandle(OP object, POINT16 by, ARG heldHandle, FixedPoint fixed);

Status setBounds(OP object, const RECT& bounds);
Status setBoundsFromList(OP object, ENVPACKET* packet, VALUE list);

// Changes of a vertex list (vertexlists.cpp). Points are those of the page; the bounds follow them.

Status storeVertices(OP object, std::span<const POINT> points);
void beginVertexDrag(OP object, POINT16 by);
Status moveLastVertex(OP object, POINT16 by);
Status appendVertex(OP object);
Status insertVertex(OP object, uint16_t behind);
Status deleteVertex(OP object, uint16_t index);

// Handles (handles.cpp).

std::array<POINT, 8> resizeHandlePoints(RECT16 bounds);
// The answer to GetResizeHandles and GetVertexHandles.
ARG listHandles(STATUS* status, std::span<const POINT> points, ARG buffer, ARG room);
// The first whose square holds the point, or -1.
int findHandle(std::span<const POINT> points, POINT16 point);
// The answers to HitVertexHandle and HitResizeHandle, for a handle that may be -1.
ARG answerVertexHit(OP object, int vertex, ARG hitRecord);
ARG answerResizeHit(OP object, int handle, ARG hitRecord);

// A new bitmap that shows the object on a ground of that colour (rendering.cpp). Others of its layer may be named by
// their references: they are drawn over it, in their order.
Result<HBITMAP> renderObject(OP object, COLORREF ground, const std::vector<VALUE>* others);

// The walk's steps for a shape: those of any drawn object, and its pen, pattern,
// vertex list and line ends as far as it has them (walking.cpp).
Status walkShape(const Walk& walk);

}
