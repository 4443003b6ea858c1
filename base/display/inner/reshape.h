// The steps of which all changes to vertices are made.
#pragma once

#include "base/display/inner/shapes.h"
#include "common/result.h"

namespace base {

enum class TellGroup : bool { No, Yes };

// The vertex frame and the room for line ends become the bounds.
void boundsFromVertices(OP object, TellGroup tell);

// Writes down the vertices where they lie now, so that points of the page can be
// put among them. The bounds stay until boundsFromVertices.
void storeMappedVertices(OP object);

// Over the stored ones; there are no more than of those.
void moveVertices(OP object, std::span<const POINT> points);

// Where a ray from the centre through the point meets the stored ellipse.
POINT onEllipse(OP arcOrPie, POINT point);

// After the base has changed the bounds: a line's ends go with its corners. Other shapes are mapped.
void followBounds(OP object, TellGroup tell);

}
