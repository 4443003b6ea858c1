// Named constants, and words of a fixed vocabulary.

#include "base/value/keywords.h"

#include "base/value/inner/kinds.h"

namespace value {

const Kind constant = {.copy = copyWord, .streamSize = wordStreamSize, .load = loadWord, .store = storeWord};
const Kind keyword = {.copy = copyWord, .streamSize = wordStreamSize, .load = loadWord, .store = storeWord};

}
