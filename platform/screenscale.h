// What people see of a drawing beyond the pixels that a program counts: smooth edges, and on some screens more pixels.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// Pixels of the finest screen for each that a program counts, along a side. What is drawn is kept in so many; bits
// that a program has kept by itself look coarse beside it.
int ScreenScale();
// From now on the bitmap's own pixels have the smooth edges that people see. Not on scaled screens, which have no such
// pixels.
void KeepShownPixels(HBITMAP bitmap);

#pragma GCC visibility pop

}
