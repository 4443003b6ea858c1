// What the user wants of a program that he starts, and another process does.
#pragma once

#include "platform/types.h"

#include <string>

#pragma GCC visibility push(default)

namespace platform {

// For that process: by it the desktop knows his click or key, and lets a window come forward.
std::string StartByUser();
// That process has taken over: the desktop waits for no window of this one.
void LeaveStart();

// As if he had chosen the window in the desktop's list, whatever this program may do by itself.
void ComeForward(HWND window, const std::string& start);

}

#pragma GCC visibility pop
