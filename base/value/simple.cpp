// Numbers, points, rectangles, colours, icons and property enumerations.

#include "base/value/simple.h"

#include "base/value/inner/kinds.h"

namespace value {

const Kind integer = {.copy = copyWord, .validate = validWord,
                      .streamSize = wordStreamSize, .load = loadWord, .store = storeWord};
const Kind color = {.copy = copyWord, .validate = validWord,
                    .streamSize = wordStreamSize, .load = loadWord, .store = storeWord};
const Kind rgbColor = {.copy = copyWord, .validate = validWord,
                       .streamSize = wordStreamSize, .load = loadWord, .store = storeWord};
const Kind litDbl = {.validate = validWord};
const Kind cDbl = {.validate = validWord};
const Kind doubleNumber = {.validate = validHeapValue};
const Kind longNumber = {.validate = validHeapValue};
const Kind cPoint = {.validate = validWord, .streamSize = textStreamSize, .load = loadText, .store = storeText};
const Kind point = {.validate = validHeapValue, .streamSize = textStreamSize, .load = loadText, .store = storeText};
const Kind rect = {.validate = validHeapValue, .streamSize = textStreamSize, .load = loadText, .store = storeText};
const Kind colorTable = {.validate = validHeapValue,
                         .streamSize = textStreamSize, .load = loadText, .store = storeText};
const Kind icon = {.validate = validHeapValue, .streamSize = textStreamSize, .load = loadText, .store = storeText};
const Kind propEnum = {};

}
