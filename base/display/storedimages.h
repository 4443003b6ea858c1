// Stored images: ready-made pictures of a page or background that a book keeps,
// so that the layer can be shown without drawing its objects.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

// Copies the layer's image to the corner of a level image. False: it has none that
// is up to date, of this size and for this screen.
bool LevelImageFromStored(STATUS* status, HDC image, OP layer, SIZE pixels);

#pragma GCC visibility pop
