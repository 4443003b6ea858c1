// Lists of values. Index 0 is the top, the value pushed last.
#pragma once

#include "base/value/value.h"

namespace base {

#pragma GCC visibility push(default)

int VALUEnewSTACK(ENVPACKET* packet, VALUE* out, uint16_t count);
uint32_t STACKgetSize(ENVPACKET* packet, VALUE stack);
int STACKelement(ENVPACKET* packet, VALUE* out, VALUE stack, uint32_t index);
int STACKsetElement(ENVPACKET* packet, VALUE stack, uint32_t index, VALUE value);

// Pushes what the value consists of: a text its items, a point x and y.
int STACKpush(ENVPACKET* packet, VALUE stack, VALUE value);
int STACKpushOne(ENVPACKET* packet, VALUE stack, VALUE value);
int STACKpushFront(ENVPACKET* packet, VALUE stack, VALUE value);
int STACKpop(ENVPACKET* packet, VALUE stack, VALUE* out);
// Takes the value that was pushed first.
int STACKslip(ENVPACKET* packet, VALUE stack, VALUE* out);
int STACKfree(ENVPACKET* packet, VALUE stack);

// Arrays of bytes (size 1) or of 32-bit numbers (size 4).
int VALUEstackFromIntegerArray(ENVPACKET* packet, VALUE* out, const void* array, uint16_t count, uint16_t size,
                               int isSigned);
int VALUEstackToIntegerArray(ENVPACKET* packet, VALUE stack, void* array, uint16_t size, int isSigned,
                             uint16_t capacity);

#pragma GCC visibility pop

}
