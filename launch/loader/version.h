// Which version of the system wrote a book. The loader chooses a program by it.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

// The number in the book's header; its high word is the version. Status 73:
// there is no such file, 119: somebody uses it, 3: it is no book, 11: it can't be
// read.
uint32_t ReadBookFileType(STATUS* status, const char* fileName);

// The version word, or 0xFFFF after a message to the user. The texts are those of
// the instance.
uint16_t CheckBookVersion(HMODULE instance, const char* fileName, STATUS* status);

#pragma GCC visibility pop
