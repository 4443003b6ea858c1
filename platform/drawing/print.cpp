// Printers. This machine has none.

#include "platform/inner/draw.h"
#include "platform/inner/made.h"

namespace platform {

HDC PrinterContext(const char*, const char*, const void*, bool) { return 0; }

int Escape(HDC, int, int, const void*, void*) { return 0; }

}
