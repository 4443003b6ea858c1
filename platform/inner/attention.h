// What the user does while something comes up that he hasn't asked for. User-interface thread only.
#pragma once

#include "platform/attention.h"

namespace platform {

// A window may hold the mouse though he presses another program's.
bool mayHoldMouse();
// As of now, though he may have gone on in another program.
bool mayAskForKeys();
// Whether he has asked for what comes up now.
bool hasAsked();
// A box has come up in front of all. What he did before wasn't meant for it. Where it answers nothing of his, he is
// heard there after a short rest.
void letUserLook();
// He has answered a dialog or chosen from a menu: what comes next is for him.
void noteAnswer();

// Whether he is heard. Else he meant what was there before. The time is the desktop's; 0: just now. Who insists has let
// go of a key that wasn't heard, and presses it anew.
bool hearsClick(uint64_t timestamp);
bool hearsKey(bool isLetter, uint64_t timestamp = 0, bool insists = false);

}
