// Dates and times.

#include "base/value/dates.h"

#include "base/value/inner/kinds.h"

namespace value {

const Kind date = {.validate = validHeapValue, .streamSize = textStreamSize, .load = loadText, .store = storeText};
const Kind time = {.validate = validHeapValue, .streamSize = textStreamSize, .load = loadText, .store = storeText};

}
