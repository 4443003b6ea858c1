// A part of a book's pages or backgrounds.
#pragma once

#include "base/model/book.h"
#include "common/result.h"

namespace base {

// Second argument of Property::Pages and Property::Backgrounds of a book; null stands for all.
struct LayerRange {
    uint32_t count = UINT32_MAX;  // at most
    uint32_t start = 0;
};

#pragma GCC visibility push(default)

// As listBookLayers. Only these layers are loaded.
Result<VALUE> listLayerRange(OP book, ENVPACKET* packet, LayerList list, const LayerRange* range);

#pragma GCC visibility pop

}
