// What geometry, reshaping and hit tests all need to know of shapes.
#pragma once

#include "base/display/geometry.h"
#include "base/tables/classkinds.h"

namespace base {

inline bool isSweep(OP object) { return isSweep(classOf(object)); }

// GraphicGetVertices, ready for being moved.
std::vector<POINT> storedPoints(OP object);
// Where the vertices lie now: the bounds less the room that line ends need.
RECT16 innerBounds(OP object);

}
