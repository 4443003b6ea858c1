// Whether a point lies on an object: a rule for each shape, which its row in base/tables/classes.def names.
#pragma once

#include "common/types.h"

#include <span>

namespace display {

// Page units.
struct Probe {
    POINT point;
    SIZE tolerance;
};

// Within its bounds, half its pen and the tolerance. The rules count on that.
bool isNearBounds(OP object, const Probe& probe);

bool HitRectObject(OP object, const Probe& probe);
bool HitEllipse(OP object, const Probe& probe);
bool HitRoundRect(OP object, const Probe& probe);
bool HitLine(OP object, const Probe& probe);
bool HitPolyline(OP object, const Probe& probe);  // angled lines and curves
bool HitPolygon(OP object, const Probe& probe);
bool HitArc(OP object, const Probe& probe);
bool HitPie(OP object, const Probe& probe);

// For the rules of other shapes with corners: inside them, or on the object's pen along them.
bool isOnPolygon(OP object, std::span<const POINT> corners, const Probe& probe);

}
