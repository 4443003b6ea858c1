// The letters of books that aren't open.
#pragma once

#include "common/types.h"

namespace base {

#pragma GCC visibility push(default)

// Whether the texts of the book read right in this process.
bool hasOurLetters(const char* path);

#pragma GCC visibility pop

}
