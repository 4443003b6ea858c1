// Where drawn objects lie: page units and pixels, what an object covers, and the
// arithmetic of angles, arrowheads and curves. Nothing here changes a record;
// base/model/vertices.h does. Everything is in page units unless it says pixels.
#pragma once

#include "base/model/shapes.h"

#include <span>
#include <vector>

namespace base {

enum LineEndKinds : uint8_t {
    LINEEND_NONE = 0,
    LINEEND_FILLED_HEAD = 12,  // in the fill colour; each "tail" is its head turned round
    LINEEND_FILLED_TAIL,
    LINEEND_OPEN_HEAD,
    LINEEND_OPEN_TAIL,
    LINEEND_SOLID_HEAD,  // in the stroke colour
    LINEEND_SOLID_TAIL,
};

constexpr bool isLineEndKind(int kind) { return kind >= LINEEND_FILLED_HEAD && kind <= LINEEND_SOLID_TAIL; }

// Barb, tip, barb and, unless the head is open, the notch between the barbs.
struct Arrowhead {
    POINT corners[4];
    uint8_t count = 0;

    std::span<const POINT> points() const { return {corners, count}; }
    bool isOpen() const { return count == 3; }
};

// Which way along an ellipse.
enum class Along { Clockwise, CounterClockwise };

// An arc or pie as it lies on the page.
struct Sweep {
    POINT16 centre, radii, start, end;
};

// A line end, and the piece of line that leads to it.
struct PlacedLineEnd {
    LineEnd end;
    POINT from, tip;
};

#pragma GCC visibility push(default)

// To pixels of the present output. The two may be the same points.
void PageToClientPoints(POINT* pixels, const POINT* points, size_t count);
POINT pageToClientPoint(POINT point);
// Right and bottom of the answer lie outside.
RECT PageRectToClient(const RECT& rect);
RECT PageRect16ToClient(RECT16 rect);
// One pixel of the screen.
SIZE pixelInPageUnits();

RECT16 BoundsOfPoints16(std::span<const POINT16> points);
std::vector<POINT> MapPointsBetweenRects(std::span<const POINT16> points, RECT16 from, RECT16 to);

// The bounds and what the pen adds to them; right and bottom lie outside.
RECT GraphicGetBounds(OP object);
// What the object covers when it is drawn.
RECT GraphicGetDrawRect(OP object);

// As they are stored, in the vertex frame. Lines, arcs and pies have their two
// ends, other classes without a list the corners of their bounds.
std::vector<POINT16> GraphicGetVertices(OP object);
int GraphicGetVertexCount(OP object);
RECT16 GraphicVertexFrame(OP object);
// Where they lie now: in the bounds, less the room that line ends need.
std::vector<POINT> GraphicMapVertices(OP object);
POINT GraphicMapVertex(OP object, int index);
Sweep mappedSweep(OP arcOrPie);
// Those that the object has, on a line through these points or on this arc.
std::vector<PlacedLineEnd> lineEndsOn(OP object, std::span<const POINT> points);
std::vector<PlacedLineEnd> lineEndsOn(OP object, const Sweep& sweep);
// How far line ends reach beyond each side of the vertex frame: left and top are 0 or less.
RECT LineEndMargins(OP object);
void RectInsetByLineEnds(OP object, RECT16* rect);

// In 1/128 degree, against the clock from the right.
uint16_t LineAngle(POINT16 from, POINT16 to);
// A point on the tangent of an ellipse at one of its points. A line end at the
// start of an arc comes from CounterClockwise, one at its end from Clockwise.
POINT16 LineEndOffsetPoint(POINT16 centre, POINT16 radii, POINT16 point, Along along);
// As long as a line end of that size, from the one point towards the other. False when they are the same.
bool ArrowVector(uint8_t size, POINT from, POINT tip, POINT* vector);
Arrowhead ArrowPoints(POINT base, POINT tip, int kind);
POINT ArrowNotchPoint(POINT base, POINT vector);

// The same as one line through these points; none for less than two.
std::vector<POINT> flattenCurve(std::span<const POINT> points);

#pragma GCC visibility pop

}
