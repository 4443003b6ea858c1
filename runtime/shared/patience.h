// A guest's book could keep the user for ever with one dialog, box or window after the other. Once he has closed several
// in a row he is asked whether he wants more of them.
#pragma once

namespace runtime {

#pragma GCC visibility push(default)

// Asked before a window holds him up.
bool mayHoldUp();
// Whether a window may be minimised, maximised or brought back now: not while he is in another program.
bool mayChangeState();

#pragma GCC visibility pop

}
