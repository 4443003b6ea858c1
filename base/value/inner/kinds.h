// What each kind of value can do. Everything generic goes through this table:
// value.cpp calls the operation of the kind, or does what its comment here says
// when there is none. A kind's row stands in the file that knows the kind.
//
// An operation answers 1, or 0 with a script error recorded; the caller sets
// the output to noValue beforehand.
#pragma once

#include "base/value/value.h"

namespace value {

struct Kind {
    int (*toString)(ENVPACKET*, VALUE* out, VALUE value) = nullptr;                             // 0
    // keywordType says which vocabulary a word belongs to; 0 for other kinds.
    int (*fromString)(ENVPACKET*, VALUE* out, VALUE text, uint16_t keywordType) = nullptr;      // 0
    // Address of what the value names, or the datum itself when the word holds it.
    ARG (*dataPointer)(ENVPACKET*, VALUE value) = nullptr;                                      // 0
    // The C++ form of a text: the member of CDATUM that belongs to the kind.
    int (*toC)(ENVPACKET*, CDATUM* out, VALUE text, uint16_t keywordType) = nullptr;            // 0
    // A copy in that frame, which is a real one here. copyWord: the value itself.
    int (*copy)(ENVPACKET*, uint16_t frame, VALUE* out, VALUE value) = nullptr;                 // 0
    int (*validate)(ENVPACKET*, VALUE value) = nullptr;                                         // 0: never valid

    // The stream form behind the word that gives the kind.
    uint32_t (*streamSize)(ENVPACKET*, VALUE value) = nullptr;                                  // 0: can't be stored
    VALUE (*load)(ENVPACKET*, std::span<const std::byte> body) = nullptr;                       // noValue
    int (*store)(ENVPACKET*, VALUE value, std::span<std::byte> body) = nullptr;                 // 0
};

// One row for each kind, by number.
extern const Kind* const kinds[kindCount];

// strings.cpp
extern const Kind litStr, cStr, string;
// simple.cpp
extern const Kind integer, color, litDbl, cDbl, cPoint, doubleNumber, longNumber, point, rect, colorTable, icon,
    rgbColor, propEnum;
// stack.cpp, array.cpp, dates.cpp, keywords.cpp, extended.cpp
extern const Kind stack, array, date, time, constant, keyword, extended;
// references.cpp
extern const Kind book, layer, graphic, resource, cdbBook, cdbLayer, cdbGraphic;

// Operations that several kinds share.

int copyWord(ENVPACKET*, uint16_t frame, VALUE* out, VALUE value);
int validWord(ENVPACKET*, VALUE value);             // always
int validHeapValue(ENVPACKET*, VALUE value);

// Stream form of immediates: the word.
uint32_t wordStreamSize(ENVPACKET*, VALUE value);
VALUE loadWord(ENVPACKET*, std::span<const std::byte> body);
int storeWord(ENVPACKET*, VALUE value, std::span<std::byte> body);

// Stream form of most others: u16 length, the text of the value, NUL. They
// come back as strings.
uint32_t textStreamSize(ENVPACKET*, VALUE value);
VALUE loadText(ENVPACKET*, std::span<const std::byte> body);
int storeText(ENVPACKET*, VALUE value, std::span<std::byte> body);

// Marks and frees what the kind's objects consist of, the object itself too.
int markStack(ENVPACKET*, VALUE stack);             // stack.cpp
int markArray(ENVPACKET*, VALUE array);             // array.cpp
int freeArray(ENVPACKET*, VALUE array);

// A new object of the kind in the current frame; null and error 8058 when the
// heap is full, 8191 when it is too large.
void* newObject(ENVPACKET*, VALUE* out, KIND kind, uint32_t size);
// The same from bytes, in any frame.
int newObject(ENVPACKET*, VALUE* out, uint16_t frame, KIND kind, const void* bytes, uint32_t size);

// Memory on the machine's stack, and in the code of the handler of a frame.
const void* onStack(const ENVPACKET*, VALUE value);
const void* inHandler(const ENVPACKET*, VALUE value);

}
