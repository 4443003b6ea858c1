// Texts without regard to case, the order of people's names, and whole numbers in texts.
#pragma once

#include "common/types.h"

namespace base {

#pragma GCC visibility push(default)

// First place of the pattern, without regard to case; null: none.
const char* VALUEstrstri(const char* text, const char* pattern);
// By the same letters; otherwise in the order of their bytes.
int compareStringValues(const char* a, const char* b);
// Without the blanks at both ends. A length of 0 means up to the NUL.
char* VALUEcleanSTRING(char* out, uint32_t size, const char* text, uint32_t length);
// 0 for what is no whole number.
int32_t VALUEatol(const char* text);
// By last, first and middle name.
int CompareAsNAME(const char* a, const char* b);

#pragma GCC visibility pop

}
