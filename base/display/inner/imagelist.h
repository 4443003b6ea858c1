// What storing and restoring share: a layer's list of its stored images.
#pragma once

#include "base/display/storedimages.h"

#include <span>

namespace base {

// Of a bitmap of the screen.
size_t imageRowBytes(int width);

// Afterwards no list is out of date but by its stamp: a background that has changed gets a new
// one, and a layer that has changed loses its images.
void settleChanges(OP layer, OP background);
// In place of the one for this screen. A failure leaves the list as it was.
Status enterImage(OP layer, uint32_t stamp, SIZE pixels, std::span<const std::byte> packed);

}
