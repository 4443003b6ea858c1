// Lists of values.

#include "base/value/stack.h"

#include "base/value/inner/kinds.h"

namespace value {

const Kind stack = {.validate = validHeapValue, .streamSize = textStreamSize, .load = loadText, .store = storeText};

}
