// Milliseconds that ticks, timers and sleeps go by: the machine's, or a test's.
#pragma once

#include <cstdint>

namespace platform {

#pragma GCC visibility push(default)

// Never wraps and never goes back.
uint64_t ClockTime();
// Whether a test moves the clock. Nobody may wait for a time then: it comes by
// TestClock or Sleep only.
bool IsTestClock();

#pragma GCC visibility pop

}
