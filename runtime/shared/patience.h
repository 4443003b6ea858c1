// A book that the user doesn't trust could keep him for ever with one dialog, box or window after the other. Once he
// has closed three in a row its scripts end, and bring no other one until he has clicked or pressed a key on such a
// page, or some seconds have passed. In secure mode he trusts none.
#pragma once

#include "common/types.h"

namespace base {
enum class ViewerState : uint8_t;
}

namespace runtime {

#pragma GCC visibility push(default)

// Asked before a window holds him up.
bool mayHoldUp();
void noteClosedByUser(bool hasComeSoon);  // after the last that he has closed
// Whether a window may be minimised, maximised or brought back now. Some script that he doesn't trust may have asked
// for it before.
bool mayChangeState(ViewerState wanted);

#pragma GCC visibility pop

}
