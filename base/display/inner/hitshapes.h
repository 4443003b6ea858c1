// Whether a point lies on a shape.
#pragma once

#include "common/types.h"

namespace display {

// Page units.
struct Probe {
    POINT point;
    SIZE tolerance;
};

using ShapeRule = bool (*)(OP object, const Probe& probe);

// Within its bounds, half its pen and the tolerance. The rules count on that.
bool isNearBounds(OP object, const Probe& probe);
// Null for a class that has none of its own.
ShapeRule ruleOfClass(ObjectClass objectClass);
bool HitRectObject(OP object, const Probe& probe);

}
