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
// He has answered a dialog or chosen from a menu: what comes next is for him.
void noteAnswer();
// ForgetInput, of what he has done in that window. 0: in all.
int forgetInputOf(HWND window);

// Whether he is heard there. Else he meant what was there before. The time is the desktop's; 0: just now.
bool hearsClick(HWND window, uint64_t timestamp);
bool hearsKey(HWND window, bool isLetter, uint64_t timestamp = 0);

}
