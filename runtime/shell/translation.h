// Window messages that scripts have asked to get as messages of their own.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

// ShellTranslated and ShellTranslated32: runs the handler, and answers what the window is to answer.
LRESULT RunTranslatedMessage(uint32_t message, WPARAM wParam, LPARAM lParam);

#pragma GCC visibility pop
