// Polygons whose line may cross itself.
#pragma once

#include "platform/types.h"

#include <span>

namespace platform {

struct Context;

// What counts as inside: what the line encloses an odd number of times, or all that it winds round.
enum class FillRule { OddEven, Winding };

// In logical units, with the context's pen and brush. False for less than two points.
bool drawPolygon(Context& context, std::span<const POINT> points, FillRule rule);

}
