// Whether a point lies on an object: a rule for each shape, which its row in base/tables/classes.def names.
// The bodies lie in base/display/hits/.
#pragma once

#include "common/types.h"

#include <span>

namespace base {

// Page units.
struct Probe {
    POINT point;
    SIZE tolerance;
};

// Within its bounds, half its pen and the tolerance. The rules count on that.
bool isNearBounds(OP object, const Probe& probe);

#define CLASS(number, name, word, kind, draw, pen, record, hit, ...) bool hit(OP object, const Probe& probe);
#define RECORD(...)
#define WORD(...)
#include "base/tables/classes.def"

// For the rules of shapes with corners: inside them, or on the object's pen along them.
bool isOnPolygon(OP object, std::span<const POINT> corners, const Probe& probe);

}
