// Where a window's procedure must tell its own process from the user's other ones.
#pragma once

#include "platform/types.h"

namespace platform {

struct COPYDATASTRUCT;

#pragma GCC visibility push(default)

// A registered message travels between processes as two numbers. One whose parameters are addresses must
// not: from now on it isn't delivered when another process sends or posts it.
void RefuseFromOtherProcesses(uint32_t message);

// Of a message that the window is handling: whether another thread has sent it, which all other processes do by one.
bool IsFromElsewhere(HWND window, uint32_t message);
// Of lParam of a WM_COPYDATA that is being handled.
bool IsFromOtherProcess(const COPYDATASTRUCT& data);

#pragma GCC visibility pop

}
