// What each kind of value can do. Everything generic goes through this table:
// value.cpp calls the operation of the kind, or does what its comment here says
// when there is none. A kind's row stands in the file that knows the kind.
//
// An operation answers 1, or 0 with a script error recorded; the caller sets
// the output to noValue beforehand.
#pragma once

#include "base/value/heap.h"
#include "base/value/value.h"

namespace base {

struct Kind {
    int (*toString)(ENVPACKET*, VALUE* out, VALUE value) = nullptr;  // 0
    // keywordType says which vocabulary a word belongs to; 0 for other kinds.
    int (*fromString)(ENVPACKET*, VALUE* out, VALUE text, uint16_t keywordType) = nullptr;  // 0
    // The value itself as C++ data: the member of CDatum that belongs to the kind.
    int (*data)(ENVPACKET*, CDatum* out, VALUE value) = nullptr;  // 0
    // The same from a text.
    int (*toC)(ENVPACKET*, CDatum* out, VALUE text, uint16_t keywordType) = nullptr;  // 0
    // A copy in that frame, which is a real one here. copyWord: the value itself.
    int (*copy)(ENVPACKET*, uint16_t frame, VALUE* out, VALUE value) = nullptr;  // 0
    int (*validate)(ENVPACKET*, VALUE value) = nullptr;                          // 0: never valid

    // The stream form behind the word that gives the kind.
    uint32_t (*streamSize)(ENVPACKET*, VALUE value) = nullptr;                   // 0: can't be stored
    VALUE (*load)(ENVPACKET*, std::span<const std::byte> body) = nullptr;        // noValue
    int (*store)(ENVPACKET*, VALUE value, std::span<std::byte> body) = nullptr;  // 0

    // For kinds whose objects consist of several, or hold something outside.
    int (*mark)(ENVPACKET*, VALUE value) = nullptr;  // a heap value: marks its object
    int (*free)(ENVPACKET*, VALUE value) = nullptr;  // a heap value: frees its object
};

// One row for each kind, by number.
extern const Kind* const kinds[kindCount];

// strings.cpp
extern const Kind litStr, cStr, string;
// simple.cpp
extern const Kind integer, color, litDbl, cDbl, cPoint, doubleNumber, longNumber, point, rect, colorTable, icon,
    rgbColor, propEnum;
// stack.cpp, array.cpp, dates.cpp, and in base/store/ classes/keywords.cpp and automation/extended.cpp
extern const Kind stack, array, date, time, constant, keyword, extended;
// base/store/references/kinds.cpp
extern const Kind book, layer, graphic, resource, cdbBook, cdbLayer, cdbGraphic;

// Operations that several kinds share.

int copyWord(ENVPACKET*, uint16_t frame, VALUE* out, VALUE value);
int validWord(ENVPACKET*, VALUE value);  // always
int validHeapValue(ENVPACKET*, VALUE value);
int validConstantPlace(ENVPACKET*, VALUE value);  // kinds 4 to 8

// Stream form of immediates: the word.
uint32_t wordStreamSize(ENVPACKET*, VALUE value);
VALUE loadWord(ENVPACKET*, std::span<const std::byte> body);
int storeWord(ENVPACKET*, VALUE value, std::span<std::byte> body);

// Stream form of most others: u16 length, the text of the value, NUL. They
// come back as strings.
uint32_t textStreamSize(ENVPACKET*, VALUE value);
VALUE loadText(ENVPACKET*, std::span<const std::byte> body);
int storeText(ENVPACKET*, VALUE value, std::span<std::byte> body);

// The same for references, and for lists in which there may be some: they were stored seen from the book that
// holds them.
template<bool isList> VALUE loadReferences(ENVPACKET*, std::span<const std::byte> body);

// A new object in that frame, and its value. Null, noValue and error 8058 or 8191
// when the heap has no room for it.
void* newObject(ENVPACKET*, VALUE* out, uint16_t frame, KIND kind, uint32_t size);
// The same from bytes: 1 or 0.
int newObject(ENVPACKET*, VALUE* out, uint16_t frame, KIND kind, const void* bytes, uint32_t size);
// For the makers of numbers in simple.h, which report nothing: their answer, with the heap's error where it is 0.
int orHeapError(ENVPACKET*, int done);

// Lists and arrays hold others, but only so deep that all can be visited by
// functions that call themselves.
class Nesting {
public:
    Nesting() { depth_++; }
    ~Nesting() { depth_--; }
    Nesting(const Nesting&) = delete;
    Nesting& operator=(const Nesting&) = delete;

    // With so many more around them.
    bool isTooDeep(int more = 0) const { return depth_ + more > 200; }

private:
    static inline int depth_ = 0;
};

// What a value becomes as an element of a list or an array in that frame. Lists
// and arrays are copied: what a script changes is only the one it names, and
// none can come to hold itself.
int copyElement(ENVPACKET*, uint16_t frame, VALUE* out, VALUE value);

// What the value names: in the heap, on the machine's stack, or in the code of
// its frame's handler.
inline std::byte* inHeap(const ENVPACKET* packet, VALUE value)
{
    return static_cast<std::byte*>(HeapValueToPointer(packet->heap, value));
}
const std::byte* constantOf(const ENVPACKET*, VALUE value);

}
