// The clipboard.
#pragma once

#include "platform/window.h"

namespace platform {

// The same number, from 0xC000 on, for all processes of the user that give this name.
inline uint32_t RegisterClipboardFormat(const char* name) { return RegisterWindowMessage(name); }

}
