// The style bits of a font, as the list of words in which scripts hold them.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

// noValue: see the script error.
VALUE FontStyleList(uint8_t style);
// Bits that have no word stay. False: see the script error.
bool FontStyleFromList(uint8_t* style, VALUE list);

#pragma GCC visibility pop
