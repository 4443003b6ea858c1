// Making the record of a new object.
#pragma once

#include "base/authoring/inner/authoring.h"
#include "base/model/attributes.h"

namespace base {

// The fewest points from which an object of the class can be made.
size_t pointsNeeded(ObjectClass objectClass);

// In front of all in the layer, or in the entered group. The class is a drawn one of the layer's book.
// The points are none, or at least as many as it needs.
Result<OP> makeObject(OP layer, ObjectClass objectClass, POINT16 position, std::span<const POINT> points,
                      OBJATTRS attributes);
// Takes it from its layer and frees it.
void discardObject(OP object);

}
