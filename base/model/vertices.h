// Changing the shapes that are made of points: lines, arcs, pies, polygons, angled
// lines and curves. Their classes pass messages and properties on to these
// handlers, which pass what is not theirs to those of all drawn objects.
// The bodies lie in base/display/geometry/.
#pragma once

#include "base/value/typecodes.h"
#include "common/result.h"
#include "common/types.h"
#include "util/numbers.h"

#include <span>

namespace base {

struct LINENDINFO;
struct SweepRecord;
class Walk;

#pragma GCC visibility push(default)

// Vertices: get with an ENVPACKET*; set with POINT* and their count.
// Vertex: get with the index as second argument; set with the packed point and the index.
// LineEnds: two LineEnd*, for start and end; a set leaves alone what is null.
// LineEndStyle, LineEndSize: get with an ENVPACKET*; set with a stack of two and the ENVPACKET*.
ARG GraphicVertexGetProp(STATUS* status, OP object, Property property, ARG first, ARG second);
ARG GraphicVertexSetProp(STATUS* status, OP object, Property property, ARG first, ARG second);
ARG GraphicReshapeMsg(STATUS* status, OP object, StoreMessage message, ARG first, ARG second);

// After the stored points changed: they become the vertex frame, and that, with
// the room for line ends, the bounds. Damages where the object was and is, and
// tells its group.
void GraphicRecalcBounds(OP object);
// Moves one vertex to a point of the page; an arc's or pie's stays on its ellipse.
Result<void> GraphicReshapeVertices(OP object, int index, int x, int y);
// 1 to 511 points of the page.
Result<void> GraphicSetVertexList(OP object, std::span<const POINT> points);

// An arc or pie gets back the shape and place that a copy of its record has, and notes the present one for undo.
Result<void> restoreSweep(OP arcOrPie, const SweepRecord& copy, const LINENDINFO& ends);

// Null for a class without line ends.
LINENDINFO* lineEndsOf(OP object);
// A step of the book's check.
Status CheckLineEndInfo(const Walk& walk, const LINENDINFO& ends);

// Stacks for scripts. An empty one gets the empty value as its only element.
Result<VALUE> listOfPoints(ENVPACKET* packet, std::span<const POINT> points);
Result<VALUE> listOfWords(ENVPACKET* packet, std::span<const uint16_t> words);
Result<VALUE> listOfKeywords(ENVPACKET* packet, TypeCode type, std::span<const uint16_t> keywords);

#pragma GCC visibility pop

}
