// One pass of the main loop, for whoever waits for the user.
#pragma once

#include "common/types.h"

namespace platform {
struct MSG;
}

namespace runtime {

#pragma GCC visibility push(default)

// Takes the next message, waiting for it, and delivers it. A message that is given
// instead is a key that an object active in place has passed back.
int PumpMessage(const MSG* given = nullptr);
// Carries out what the menus have put on a key. False: it means something else.
bool takeReaderKey(const MSG& key);

#pragma GCC visibility pop

}
