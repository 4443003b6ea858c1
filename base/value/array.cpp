// Arrays.

#include "base/value/array.h"

#include "base/value/inner/kinds.h"

namespace value {

const Kind array = {.validate = validHeapValue};

}
