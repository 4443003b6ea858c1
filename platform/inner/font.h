// Text drawn for the other areas of the layer.
#pragma once

#include "platform/inner/surface.h"

namespace platform {

#pragma GCC visibility push(default)

// Device pixels; x and y are the cell's top left. Without advances the font's
// own widths hold.
void DrawRun(Context& context, int x, int y, std::string_view bytes, const int* advances);

#pragma GCC visibility pop

}
