// What lines, arcs, pies, angled lines and curves share.
#pragma once

#include "base/graphics/parts.h"

namespace base {

struct DRAWPASS;
struct PlacedLineEnd;

// What one of these classes does in its own way.
struct LineLike {
    // From the points that a new one is drawn through, which may be null. Null: they are set later.
    Status (*place)(OP shape, const POINT* points);
    void (*draw)(DRAWPASS& pass, OP shape);
};

// The messages that a class has no answer of its own to.
ARG answerAs(const LineLike& kind, STATUS* status, OP shape, StoreMessage message, ARG first, ARG second);

void drawLineEnds(DRAWPASS& pass, OP shape, std::span<const PlacedLineEnd> ends);

}
