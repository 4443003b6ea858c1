// What geometry, reshaping and hit tests all need to know of shapes.
#pragma once

#include "base/display/geometry.h"
#include "base/tables/classkinds.h"

namespace base {

inline LineRecord& lineOf(OP line) { return *static_cast<LineRecord*>(line); }
inline SweepRecord& sweepOf(OP arcOrPie) { return *static_cast<SweepRecord*>(arcOrPie); }
inline bool isSweep(OP object) { return isSweep(classOf(object)); }

// Where the vertices lie now: the bounds less the room that line ends need.
RECT16 innerBounds(OP object);

}
