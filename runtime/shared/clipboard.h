// What the book on show can paste.
#pragma once

#include <cstdint>

namespace runtime {

// The clipboard's own number for a format, as the current viewer's book finds it there.
uint32_t formatOnClipboard(uint32_t format);
bool isOnClipboard(uint32_t format);

}
