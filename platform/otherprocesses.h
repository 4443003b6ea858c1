// Where a window's procedure must tell its own process from the user's other ones.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// A registered message travels between processes as two numbers. One whose parameters are addresses must
// not: from now on it isn't delivered when another process sends or posts it.
void RefuseFromOtherProcesses(uint32_t message);

// Whether one has sent that message, which the window is handling.
bool IsFromOtherProcess(HWND window, uint32_t message);

#pragma GCC visibility pop

}
