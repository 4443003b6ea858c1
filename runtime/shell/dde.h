// Conversations with other programs.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

// WM_DDE_INITIATE of the main frame.
void DdeAnswerInitiate(HWND client, ATOM application, ATOM topic);

#pragma GCC visibility pop
