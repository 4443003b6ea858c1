// How arrays lie in the heap, for the files that work on them.
#pragma once

#include "base/value/array.h"
#include "base/value/kinds.h"
#include "common/records.h"

#include <algorithm>
#include <functional>
#include <vector>

namespace base {

constexpr uint16_t mostDimensions = 255;
constexpr uint8_t levelShift = 2;  // a level consists of addresses

inline ARRAYROW* rowAt(Addr32 address) { return static_cast<ARRAYROW*>(PtrOf(address)); }

// An array while it is worked on.
struct Array {
    ENVPACKET* packet;
    uint16_t frame;
    ARRAYHEAD& head;

    Array(ENVPACKET* packet, VALUE value)
        : packet(packet),
          frame(HeapValueToFrame(packet->heap, value)),
          head(*reinterpret_cast<ARRAYHEAD*>(inHeap(packet, value)))
    {
    }

    uint32_t levels() const { return head.plainDimensions ? 1 : head.dimensions; }
    bool isLast(uint32_t level) const { return level + 1 == levels(); }
    uint8_t shift(uint32_t level) const { return isLast(level) ? head.shift : levelShift; }
    // Elements that nobody has written yet.
    uint32_t blank(uint32_t level) const { return isLast(level) && head.valueElements ? emptyValue.word : 0; }
    std::byte* root() const { return reinterpret_cast<std::byte*>(&head.row); }
};

inline std::byte* place(const ARRAYROW* row, uint32_t index, uint8_t shift)
{
    const uint32_t at = index << shift;
    return static_cast<std::byte*>(PtrOf(row->blocks[at / arrayBlockBytes])) + at % arrayBlockBytes;
}

// The elements from one number to another, as far as they lie side by side each time.
template<class Visit> void forEachPiece(const ARRAYROW* row, uint32_t from, uint32_t to, uint8_t shift, Visit visit)
{
    while (from < to) {
        const uint32_t inBlock = arrayBlockBytes >> shift;
        const uint32_t count = std::min(to - from, inBlock - from % inBlock);
        visit(place(row, from, shift), count);
        from += count;
    }
}

// The stored form of an array with other elements in it. What is damaged stays as it is.
using EditStored = std::function<std::vector<std::byte>(std::span<const std::byte> element)>;
std::vector<std::byte> editArrayElements(std::span<const std::byte> body, const EditStored& edit);

// Whether the elements are VALUEs.
bool areValues(uint16_t type, uint32_t elementSize);
// Elements that sizes stand for; more than 32 bits when they are too many.
uint64_t product(std::span<const uint16_t> sizes);
// An array without elements; noValue and an error when there is no memory.
VALUE newArray(ENVPACKET*, uint16_t frame, uint16_t type, uint32_t elementSize, bool dynamic,
               std::span<const uint16_t> sizes);
// Gives the row that this place names so many elements. False: no memory, with an error.
bool grow(const Array&, std::byte* slot, uint32_t count, uint32_t level);

// The stored form.
uint32_t arrayStreamSize(ENVPACKET*, VALUE value);
int storeArray(ENVPACKET*, VALUE value, std::span<std::byte> body);
VALUE loadArray(ENVPACKET*, std::span<const std::byte> body);

}
