// What geometry, reshaping and hit tests all need to know of shapes.
#pragma once

#include "base/graphics/shapes.h"

#include <span>
#include <vector>

namespace display {

inline LineRecord& lineOf(OP line) { return *static_cast<LineRecord*>(line); }
inline SweepRecord& sweepOf(OP arcOrPie) { return *static_cast<SweepRecord*>(arcOrPie); }
bool isSweep(OP object);

constexpr POINT widened(POINT16 point) { return {point.x, point.y}; }
constexpr POINT16 narrowed(POINT point) { return {clamp16(point.x), clamp16(point.y)}; }
using ::widened;

// Where the vertices lie now: the bounds less the room that line ends need.
RECT16 innerBounds(OP object);

// An arc or pie as it lies on the page.
struct Sweep {
    POINT16 centre, radii, start, end;
};
Sweep mappedSweep(OP arcOrPie);

// A line end, and the piece of line that leads to it.
struct PlacedLineEnd {
    LineEnd end;
    POINT from, tip;
};
// Those that the object has, on a line through these points or on this arc.
std::vector<PlacedLineEnd> lineEndsOn(OP object, std::span<const POINT> points);
std::vector<PlacedLineEnd> lineEndsOn(OP object, const Sweep& sweep);

}
