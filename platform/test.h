// What tests do in place of the user, the machine and its accidents.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// Lets the n-th allocation from now on fail: heaps, global blocks and slots. 0:
// none.
void TestFailAllocation(int n);

#pragma GCC visibility pop

}
