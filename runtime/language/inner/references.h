// Finding what scripts name, for the routines that do so on the way.
#pragma once

#include "common/result.h"
#include "common/types.h"

namespace runtime {

// The container is a book or a background. noValue with a script error when there is no such page.
VALUE pageById(uint32_t id, VALUE book);
// Less than 65536: a number from 1. Else the address of a text.
VALUE pageInContainer(uint32_t numberOrText, VALUE container);
// From 1, or that of "last", "any", "middle"; for the second "next" and "previous".
VALUE pageByOrdinal(uint16_t word, VALUE container);
VALUE pageRelative(uint16_t word, VALUE container);

// Under which resources know the book; 0: it is none.
uint16_t bookNumberOf(VALUE book);

// UnknownClass: the book has none of this name.
Result<ObjectClass> findClass(VALUE book, const char* name);

}
