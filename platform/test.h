// What tests do in place of the user, the machine and its accidents.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// Lets the n-th allocation from now on fail: heaps, global blocks and slots. 0:
// none.
void TestFailAllocation(int n);

// Bytes that all files together may still grow by; negative: as many as fit.
void TestFullDisk(int64_t bytes);

// Moves the clock of ticks, timers and sleeps on; from the first call on only
// this and Sleep do so. Negative: the machine's clock again.
void TestClock(int64_t milliseconds);

#pragma GCC visibility pop

}
