// Screens that show more pixels than programs count.
#pragma once

namespace platform {

#pragma GCC visibility push(default)

// Pixels of the finest screen for each that a program counts, along a side. What is drawn is kept in so many; bits
// that a program has kept by itself look coarse beside it.
int ScreenScale();

#pragma GCC visibility pop

}
