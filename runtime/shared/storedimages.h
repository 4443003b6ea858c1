// The ready-made images that a page or background keeps of itself.
#pragma once

#include "common/result.h"
#include "common/types.h"

namespace runtime {

#pragma GCC visibility push(default)

// A new string with a line for each image, or emptyValue. 0: see the script error.
int StoredImagesText(VALUE layer, VALUE* out, bool detailed);

// Stores the image of the current viewer's page or background, or discards it. Unless
// told to be quiet it shows how far it has come, and the user may call it off.
Result<void> StoreImagesWithProgress(bool store, bool background, bool quiet);

#pragma GCC visibility pop

}
