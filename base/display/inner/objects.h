// The objects of a layer as the display finds them: in their order, through
// groups, and no further than a damaged book can be trusted.
#pragma once

#include "base/display/levels.h"
#include "base/model/classes.h"
#include "base/model/graphic.h"

#include <vector>

namespace base {

struct PlacedObject {
    OP object;  // holds all of its class's record
    const CLASSROW* row;
    bool shows;  // it and the groups round it are visible
};

// From the lowest up, groups replaced by their members.
std::vector<PlacedObject> objectsOfLayer(OP layer);
std::vector<PlacedObject> objectsOfGroup(OP group);

// The group round it that is in no other; null when it is in none.
OP outermostGroup(OP object);

// For the innermost loops. The offset is not 0.
inline OP objectAt(OP anyOfSegment, uint16_t nearOffset)
{
    return static_cast<std::byte*>(anyOfSegment) - nearOffsetOf(anyOfSegment) + nearOffset;
}

// A field at the offset that a class's row gives.
template<class T> T& fieldAt(OP object, uint8_t offset)
{
    static_assert(alignof(T) == 1);
    return *reinterpret_cast<T*>(static_cast<std::byte*>(object) + offset);
}

// 0 for a class without a pen.
inline int penStyleOf(OP object, const CLASSROW& row)
{
    return row.constants.penStyle ? fieldAt<uint8_t>(object, row.constants.penStyle) : 0;
}

// Its text is drawn into the window, its frame and ground perhaps not.
bool drawsTextDirect(OP object, const CLASSROW& row);

}
