// Arrays of one or more dimensions, indexes from 1. A fixed one has its sizes
// from the start; a dynamic one grows to the largest index written.
#pragma once

#include "base/value/value.h"

#include <vector>

struct ARRAYINFO {
    uint16_t dynamic = 0;
    uint16_t valueElements = 0;     // 1: the elements are VALUEs, not raw numbers
    uint16_t type = 0;
    uint16_t elementSize = 0;
    std::vector<uint16_t> sizes;
};

// Beside the number of indexes: a missing element of a dynamic array is an error.
constexpr uint16_t arrayElementMustExist = 0x100;

#pragma GCC visibility push(default)

// Element sizes are 1, 2, 4 or 16. Without sizes the array is dynamic.
int VALUEnewArray(ENVPACKET* packet, VALUE* out, uint16_t type, uint16_t elementSize, uint16_t dimensions,
                  const uint16_t* sizes);
int ValueArrayInfo(ENVPACKET* packet, VALUE array, ARRAYINFO* out);
// type -1: only the number of dimensions counts; -2: empties a dynamic array.
int ValueArrayChkDims(ENVPACKET* packet, VALUE array, int16_t type, uint16_t dimensions, const uint16_t* sizes);

// The element as it is stored: a VALUE, or elementSize bytes.
int ValueArrayGet(ENVPACKET* packet, void* out, VALUE array, uint16_t indexCount, const uint16_t* indexes);
int ValueArrayGetValue(ENVPACKET* packet, VALUE* out, VALUE array, uint16_t indexCount, const uint16_t* indexes);
int ValueArraySet(ENVPACKET* packet, VALUE array, uint16_t indexCount, const uint16_t* indexes, const void* element);

#pragma GCC visibility pop
