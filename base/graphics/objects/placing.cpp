// Moves drawn objects and changes their size. Only the bounds change: vertices are
// mapped into them when they are used.

#include "base/graphics/parts.h"

#include "base/display/damage.h"
#include "base/model/handlers.h"
#include "base/model/transform.h"
#include "base/tables/objectclass.h"
#include "base/value/convert.h"
#include "base/value/stack.h"

namespace base {
namespace {

// Needs the new bounds already in the record: setBounds has invalidated the old place, and this
// adds the new one with whatever overlaps it there.
void damageNewPlace(OP object)
{
    if (graphicOf(object).visible)
        ObjRedrawByFlags(object, REDRAW_OBJECT | DAMAGE_OVERLAPS);
    touch(object);
}

Result<int32_t> numberIn(ENVPACKET* packet, VALUE list, uint32_t index)
{
    VALUE element;
    CDatum datum;
    if (!STACKelement(packet, &element, list, index) || !VALUEasC(packet, KindLong, &datum, element))
        return Status::Failed;
    return int32_t(datum.number);
}

// A rectangle that clamping changes had a side outside the 16-bit range. A right side of 40000
// comes back as another number, so the two differ and the answer is false.
bool fits16(const RECT& rect) { return widened(clamped(rect)) == rect; }

}

Status moveBy(OP object, int dx, int dy)
{
    // Widened first because abs of the lowest int would overflow. 65535 is the greatest distance
    // between two 16-bit coordinates, and the limit keeps the additions in OffsetRect from
    // overflowing; setBounds still judges where the object ends up.
    if (std::abs(int64_t{dx}) > UINT16_MAX || std::abs(int64_t{dy}) > UINT16_MAX)
        return Status::OutOfRange;
    RECT bounds = widened(graphicOf(object).bounds);
    OffsetRect(&bounds, dx, dy);
    TRY(setBounds(object, bounds));
    damageNewPlace(object);
    return Status::Ok;
}

// Takes and returns the same layout: the handle in the low word, while the high word passes
// through unchanged.
ARG dragHandle(OP object, POINT16 by, ARG heldHandle, FixedPoint fixed)
{
    // Points that all lie in a row can't be spread across it.
    if (const VertexList* const vertices = vertexListOf(object)) {
        const RECT16 frame = vertices->frame;
        by.x = frame.left == frame.right ? 0 : by.x;
        by.y = frame.top == frame.bottom ? 0 : by.y;
    }
    // A low word that names no handle is given back as it came, and the object stays where it is.
    if (LOWORD(heldHandle) >= std::size(handleSides))
        return heldHandle;

    RECT16 bounds = graphicOf(object).bounds;
    const ResizeHandle held = ResizeHandle(LOWORD(heldHandle));
    const ResizeHandle next = fixed == FixedPoint::Centre
        ? ResizeByHandleCentred(object, held, by.x, by.y, &bounds)
        : ResizeByHandle(object, held, by.x, by.y, &bounds, GraphicPenWidth(object));
    setBounds(object, widened(bounds));
    damageNewPlace(object);
    return MAKELONG(uint16_t(next), HIWORD(heldHandle));
}

Status setBounds(OP object, const RECT& bounds)
{
    // Checked before anything is touched, so a refused rectangle leaves bounds and display as they
    // were.
    if (!fits16(bounds))
        return Status::OutOfRange;
    GraphicRecord& record = graphicOf(object);
    // Must come before the bounds change, since the object's old place is found from them.
    if (record.visible)
        InvalidateObject(object);
    // A side can be dragged past the opposite one. The stored bounds need left <= right and top <=
    // bottom, which the walk through a book also demands.
    RECT16 inOrder = clamped(bounds);
    record.bounds = *OrientRect16(&inOrder);
    if (classOf(object) == ObjectClass::RoundedRectangle)
        roundedOf(object).fitCorners();
    return Status::Ok;
}

// The list holds a 4, a count, and that many sides.
Status setBoundsFromList(OP object, ENVPACKET* packet, VALUE list)
{
    // Starts from the present bounds, so sides the list leaves out keep their values: a count of 2
    // changes only left and top.
    RECT bounds = widened(graphicOf(object).bounds);
    LONG* const sides[] = {&bounds.left, &bounds.top, &bounds.right, &bounds.bottom};
    TRY_SET(const int32_t mark, numberIn(packet, list, 0));
    TRY_SET(const uint32_t count, numberIn(packet, list, 1));
    // A negative count turns into a huge unsigned number and fails here too.
    if (mark != std::ssize(sides) || count > std::size(sides))
        return Status::Failed;
    for (uint32_t side = 0; side < count; ++side) {
        TRY_SET(*sides[side], numberIn(packet, list, 2 + side));
    }
    if (!fits16(bounds))
        return Status::OutOfRange;
    // Packed points have room for 16 bits a coordinate, hence the check before this call.
    return setProperty(object, Property::Bounds, packPoint(bounds.left, bounds.top),
                       packPoint(bounds.right, bounds.bottom))
        .status();
}

}
