// Arrays of one or more dimensions, indexes from 1. A fixed one has its sizes
// from the start; a dynamic one grows to the largest index written.
#pragma once

#include "base/value/heap.h"
#include "base/value/value.h"

#include <vector>

namespace base {

struct ArrayInfo {
    uint16_t dynamic = 0;
    uint16_t valueElements = 0;  // 1: the elements are VALUEs, not raw numbers
    uint16_t type = 0;
    uint16_t elementSize = 0;
    std::vector<uint16_t> sizes;
};

// Beside the number of indexes: a missing element of a dynamic array is an error.
constexpr uint16_t arrayElementMustExist = 0x100;

#pragma GCC visibility push(default)

// Element sizes are 1, 2, 4, 8 or 16. Without sizes the array is dynamic.
int VALUEnewArray(ENVPACKET* packet, VALUE* out, uint16_t type, uint16_t elementSize, uint16_t dimensions,
                  const uint16_t* sizes);
int ValueArrayInfo(ENVPACKET* packet, VALUE array, ArrayInfo* out);
// type -1: only the number of dimensions counts; -2: all elements are as at first, and a dynamic array is empty.
int ValueArrayChkDims(ENVPACKET* packet, VALUE array, int16_t type, uint16_t dimensions, const uint16_t* sizes);

// The element as it is stored: a VALUE, or elementSize bytes.
int ValueArrayGet(ENVPACKET* packet, void* out, VALUE array, uint16_t indexCount, const uint16_t* indexes);
int ValueArrayGetValue(ENVPACKET* packet, VALUE* out, VALUE array, uint16_t indexCount, const uint16_t* indexes);
int ValueArraySet(ENVPACKET* packet, VALUE array, uint16_t indexCount, const uint16_t* indexes, const void* element);

#pragma GCC visibility pop

// How an array lies in the heap, for findArrayElement.

constexpr uint32_t arrayBlockBytes = 8192;

struct [[gnu::packed, gnu::aligned(2)]] ARRAYROW {
    uint32_t count;    // elements
    uint32_t room;     // bytes in its blocks
    uint16_t listed;   // how many blocks this object can name
    Addr32 blocks[1];  // all but the last have arrayBlockBytes
};

struct [[gnu::packed, gnu::aligned(2)]] ARRAYHEAD {
    Addr32 row;                // the elements, or the first of several levels; 0: none yet
    uint16_t plainDimensions;  // all of them while one row holds all elements, else 0
    uint8_t shift;             // log2 of the bytes per element
    bool valueElements;
    bool dynamic;
    uint8_t dimensions;
    uint16_t type;
    uint16_t sizes[1];
};

// The place of an element, for loops that can't afford a call. Null unless the elements
// have that size, and this one is there and not behind several levels: then the functions
// above do the work or tell what is wrong. The place holds until the array grows or is
// freed. Where valueElements says so, it takes nothing but a VALUE that isImmediate.
inline std::byte* findArrayElement(const ENVPACKET* packet, VALUE array, uint32_t elementSize, uint16_t indexCount,
                                   const uint16_t* indexes)
{
    if (kindOf(array) != KindArray)
        return nullptr;
    const auto* const object = static_cast<const ARRAYHEAD*>(HeapFindObject(packet->heap, array));
    if (!object)
        return nullptr;
    const ARRAYHEAD& head = *object;
    if (head.plainDimensions != indexCount || 1u << head.shift != elementSize)
        return nullptr;
    uint32_t number = 0;
    for (uint32_t i = 0; i < indexCount; i++) {
        const uint32_t index = indexes[i] - 1u;
        if (index >= head.sizes[i])
            return nullptr;
        number = number * head.sizes[i] + index;
    }
    const uint32_t at = number * elementSize;
    const auto* const row = reinterpret_cast<const ARRAYROW*>(regionBase + head.row);
    return regionBase + row->blocks[at / arrayBlockBytes] + at % arrayBlockBytes;
}

}
