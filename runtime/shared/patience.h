// A book that the user doesn't trust could keep him for ever with one dialog, box or window after the other. Once he has
// closed three in a row its scripts end, and bring no other one until he has clicked or pressed a key on such a page, or some
// seconds have passed. He can also end them with both Shift keys. In secure mode he trusts none.
#pragma once

#include "common/types.h"

namespace base {
enum class ViewerState : uint8_t;
}

namespace runtime {

#pragma GCC visibility push(default)

// Asked before a window holds him up.
bool mayHoldUp();
extern bool sessionEnds;  // the user has agreed, and may not be there any more
// False until the main loop is reached again, once he has found no other way to close their books: none begins.
extern bool mayScriptsFromAfarBegin;
void noteClosedByUser();
// Whether a window may be minimised, maximised or brought back now. Some script that he doesn't trust may have asked for it
// before.
bool mayChangeState(ViewerState wanted);

// By both Shift keys. What they have started ends, too.
void stopUntrustedScripts();
// Whether the user wants the running script to end: by both Shift keys, and one that he doesn't trust also by closing a window,
// if it keeps him from that for some seconds. The keys take all along that such scripts have started.
bool mustScriptEnd(bool isFromAfar);
// Without a word, whatever it does with errors.
[[noreturn]] void endByUser(bool isFromAfar);
// Asked by whatever takes long within one statement.
void endIfUserWants();

#pragma GCC visibility pop

}
