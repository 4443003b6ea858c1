// The user's hands: native input, put straight into the reader's queue, or with a real desktop sent through its X
// server, as the machine's own mouse and keyboard send theirs.
#pragma once

#include "platform/types.h"

namespace scenarios {

// The message is one of WM_MOUSEMOVE, WM_LBUTTONDOWN, WM_LBUTTONUP ...; the place is on the screen.
void sendMouse(uint32_t message, platform::POINT place);
void sendWheel(int notches, platform::POINT place);  // below 0: towards the user
void sendKey(int key, bool down);
void sendLetter(char letter);

}
