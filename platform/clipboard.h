// The clipboard.
#pragma once

#include "platform/window.h"

namespace platform {

// The same number for the same name; 0 when there can be none. Formats and registered
// messages share one table of names.
inline uint32_t RegisterClipboardFormat(const char* name)
{
    return RegisterWindowMessage(name);
}

}
