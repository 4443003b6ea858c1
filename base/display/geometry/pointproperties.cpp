// The properties that shapes made of points have in common: vertices and line ends.

#include "base/model/vertices.h"

#include "base/display/geometry.h"
#include "base/display/inner/reshape.h"
#include "base/model/handlers.h"
#include "base/model/undo.h"
#include "base/model/walk.h"
#include "base/store/keywords.h"
#include "base/value/convert.h"
#include "base/value/simple.h"
#include "base/value/stack.h"
#include "pcode/property.h"

namespace base {
namespace {

// makeElement(index, VALUE*) answers whether it could.
Result<VALUE> newStack(ENVPACKET* packet, size_t count, auto makeElement)
{
    VALUE stack;
    // An empty list still asks for a stack with room for one element.
    bool made = VALUEnewSTACK(packet, &stack, uint16_t(std::max<size_t>(count, 1)));
    // The loop stops at the first element that can't be made or stored, and the caller then gets
    // NoMemory, whatever the cause.
    for (uint32_t i = 0; made && i < count; i++) {
        VALUE element;
        made = makeElement(i, &element) && STACKsetElement(packet, stack, i, element);
    }
    return made ? stack : Result<VALUE>(Status::NoMemory);
}

// The arguments change meaning with the property. For LineEnds they are two places to fill, either
// of which may be null, and the answer is 1; for kinds and sizes the first is the packet and the
// answer is a new stack.
Result<ARG> getLineEnds(const LINENDINFO& ends, Property property, ARG first, ARG second)
{
    if (property == Property::LineEnds) {
        if (LineEnd* start = pointerIn<LineEnd>(first))
            *start = ends.start;
        if (LineEnd* end = pointerIn<LineEnd>(second))
            *end = ends.end;
        return 1;
    }
    ENVPACKET* const packet = pointerIn<ENVPACKET>(first);
    // The start is element 0 and the end element 1, the order in which changedLineEnds reads them
    // back.
    const uint16_t kinds[] = {ends.start.kind, ends.end.kind}, sizes[] = {ends.start.size, ends.end.size};
    TRY_SET(const VALUE stack,
            property == Property::LineEndStyle ? listOfKeywords(packet, TypeCode::LineEndStyle, std::span(kinds))
                                               : listOfWords(packet, std::span(sizes)));
    return toArg(stack);
}

Result<uint8_t> byteOfStack(ENVPACKET* packet, VALUE stack, uint32_t index, TypeCode type)
{
    VALUE element;
    CDatum datum;
    if (!STACKelement(packet, &element, stack, index) || !VALUEasC(packet, type, &datum, element))
        return Status::Failed;
    // A number that doesn't survive the cut to 8 bits is refused and not wrapped: 300 would become
    // 44, and -1 would become 255.
    if (datum.number != uint8_t(datum.number))
        return Status::OutOfRange;
    return uint8_t(datum.number);
}

// Works on its own copy of the line ends, so when one element is bad the object still has its old
// ones.
Result<LINENDINFO> changedLineEnds(LINENDINFO ends, Property property, ARG first, ARG second)
{
    if (property == Property::LineEnds) {
        // A null pointer leaves that end as it was, so a caller can change one end alone.
        if (const LineEnd* start = pointerIn<const LineEnd>(first))
            ends.start = *start;
        if (const LineEnd* end = pointerIn<const LineEnd>(second))
            ends.end = *end;
    } else {
        const bool kinds = property == Property::LineEndStyle;
        // Picks the field to write, so that kinds and sizes share the two lines below. Here the
        // value is in first and the packet in second, unlike when reading.
        const auto part = kinds ? &LineEnd::kind : &LineEnd::size;
        const TypeCode type = kinds ? TypeCode::LineEndStyle : TypeCode::Long;
        TRY_SET(ends.start.*part, byteOfStack(pointerIn<ENVPACKET>(second), valueIn(first), 0, type));
        TRY_SET(ends.end.*part, byteOfStack(pointerIn<ENVPACKET>(second), valueIn(first), 1, type));
    }
    // Derived from the kinds alone: an end with a size but no kind doesn't count as present.
    ends.present = ends.start.kind != LINEEND_NONE || ends.end.kind != LINEEND_NONE;
    return ends;
}

bool hasKnownKinds(const LINENDINFO& ends)
{
    // Refuses the numbers 1 to 11 and those above LINEEND_SOLID_TAIL, for which ArrowPoints would
    // give no corners.
    const auto known = [](LineEnd end) { return end.kind == LINEEND_NONE || isLineEndKind(end.kind); };
    return known(ends.start) && known(ends.end);
}

// The line stays where it is; the bounds make room.
Result<void> setLineEnds(OP object, Property property, ARG first, ARG second)
{
    LINENDINFO* const ends = lineEndsOf(object);
    if (!ends)
        return Status::NotSupported;
    // Everything that can be refused is refused before the object is touched.
    TRY_SET(const LINENDINFO changed, changedLineEnds(*ends, property, first, second));
    if (!hasKnownKinds(changed))
        return Status::BadValue;
    // No line end is shown before or after, so the margins don't change, and the vertices and
    // bounds can stay. Sizes are still kept for later.
    if (!changed.present && !ends->present) {
        *ends = changed;
        return Status::Ok;
    }
    // Has to run while the old line ends are in place: they decide the inner bounds, and through
    // them where the vertices lie. Once the new ones are stored, the same vertices would map
    // elsewhere.
    storeMappedVertices(object);
    *ends = changed;
    boundsFromVertices(object, TellGroup::Yes);
    return Status::Ok;
}

Result<void> setVertices(OP object, std::span<const POINT> points)
{
    // A list may change its length, and is then replaced as a whole. With the same count the
    // points are moved below.
    if (vertexListOf(object) && points.size() != size_t(GraphicGetVertexCount(object)))
        return GraphicSetVertexList(object, points);
    // Classes without a list have two points and take exactly two. An empty set is refused for
    // lists as well.
    if (points.empty() || points.size() != size_t(GraphicGetVertexCount(object)))
        return Status::OutOfRange;
    if (isSweep(object)) {
        storeMappedVertices(object);
        // The ends of an arc or pie can't lie just anywhere, so both points are passed through
        // onEllipse before either vertex is moved.
        const POINT ends[] = {onEllipse(object, points[0]), onEllipse(object, points[1])};
        moveVertices(object, ends);
    } else {
        moveVertices(object, points);
    }
    GraphicRecalcBounds(object);
    return Status::Ok;
}

Result<ARG> getProp(OP object, Property property, ARG first, ARG second)
{
    switch (property) {
    case Property::Vertices: {
        // Gives the vertices where they lie now, with the bounds and line ends taken into account,
        // and not as they are stored.
        TRY_SET(const VALUE stack, listOfPoints(pointerIn<ENVPACKET>(first), GraphicMapVertices(object)));
        return toArg(stack);
    }
    case Property::Vertex:
        // LOWORD can't be negative, so the upper limit is the one test needed.
        if (LOWORD(second) >= GraphicGetVertexCount(object))
            return Status::OutOfRange;
        // A single vertex is narrowed to 16 bits to fit the packed answer, while the list above
        // keeps its full numbers.
        return packPoint(narrowed(GraphicMapVertex(object, LOWORD(second))));
    case Property::LineEnds:
    case Property::LineEndStyle:
    case Property::LineEndSize:
        if (const LINENDINFO* ends = lineEndsOf(object))
            return getLineEnds(*ends, property, first, second);
        return Status::NotSupported;
    default:
        return ask(GraphicGetProp, object, property, first, second);
    }
}

Result<ARG> setProp(OP object, Property property, ARG first, ARG second)
{
    // Comes before any change, since the record needs the old state. When changeRecorded is
    // already set, no second record is made for the same change.
    if (!changeRecorded)
        TRY(UndoRecordBeforeSet(object, property, second, 0));
    const ChangeRecorded recorded;
    switch (property) {
    case Property::Bounds:
    case Property::Position:
    case Property::Size:
    case Property::PlainBounds: {
        // The general handler sets the bounds first, and followBounds then works from the new
        // ones. This case returns its result directly and doesn't reach the touch at the end.
        TRY_SET(const ARG result, ask(GraphicSetProp, object, property, first, second));
        followBounds(object, property == Property::PlainBounds ? TellGroup::No : TellGroup::Yes);
        return result;
    }
    case Property::Vertices:
        // The first argument points to the points, and the second is their count.
        TRY(setVertices(object, {pointerIn<const POINT>(first), uint32_t(second)}));
        break;
    case Property::Vertex:
        TRY(GraphicReshapeVertices(object, LOWORD(second), unpackPoint(first).x, unpackPoint(first).y));
        break;
    case Property::LineEnds:
    case Property::LineEndStyle:
    case Property::LineEndSize:
        TRY(setLineEnds(object, property, first, second));
        break;
    default:
        return ask(GraphicSetProp, object, property, first, second);
    }
    // Reached after vertices or line ends were set with success; the other cases have returned by
    // now.
    touch(object);
    return 1;
}

}

ARG GraphicVertexGetProp(STATUS* status, OP object, Property property, ARG first, ARG second)
{
    return answer(status, [&] { return getProp(object, property, first, second); });
}

ARG GraphicVertexSetProp(STATUS* status, OP object, Property property, ARG first, ARG second)
{
    return answer(status, [&] { return setProp(object, property, first, second); });
}

// The place of the line ends within the object comes from its class row. Callers test the answer
// for null and take that to mean that the class has none.
LINENDINFO* lineEndsOf(OP object) { return partAt<LINENDINFO>(object, ClassRowOfObject(object).constants.lineEnds); }

Status CheckLineEndInfo(const Walk& walk, const LINENDINFO& ends)
{
    // Kinds are checked only when the line ends are marked present, so unused ones may hold other
    // numbers.
    return walk.in("LINENDINFO").require(!ends.present || hasKnownKinds(ends));
}

Result<VALUE> listOfPoints(ENVPACKET* packet, std::span<const POINT> points)
{
    // Coordinates alternate, x before y: the points (1, 2) and (3, 4) become the four elements 1,
    // 2, 3, 4.
    return newStack(packet, 2 * points.size(), [&](size_t i, VALUE* out) {
        return VALUEnewFromLong(packet, out, i % 2 == 0 ? points[i / 2].x : points[i / 2].y);
    });
}

Result<VALUE> listOfWords(ENVPACKET* packet, std::span<const uint16_t> words)
{
    return newStack(packet, words.size(),
                    [&](size_t i, VALUE* out) { return VALUEnewFromLong(packet, out, words[i]); });
}

Result<VALUE> listOfKeywords(ENVPACKET* packet, TypeCode type, std::span<const uint16_t> keywords)
{
    return newStack(packet, keywords.size(),
                    [&](size_t i, VALUE* out) { return VALUEnewKEYWORD(packet, out, type, keywords[i]); });
}

}
