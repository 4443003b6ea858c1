// Results of functions that scripts call: a text with an error number, in 4
// bytes.
#pragma once

#include "common/types.h"

// An error number below 0x10000, or the address of a record with texts.
using OSSTRING32 = Addr32;

enum ResultError : uint16_t {
    libraryMissing = 10011,
    blockNotLocked = 10101,
    resultWithoutMemory = 10107,
};

#pragma GCC visibility push(default)

// Without texts only the error. Texts are copied.
OSSTRING32 OSSTRING32_Create(const char* first, uint16_t error, const char* second);
// Of the text in a global block, which stays the caller's.
OSSTRING32 OSSTRING32_CreateHandle(HGLOBAL text, uint16_t error);
// The first text, or null.
const char* OSSTRING32_GetString(OSSTRING32 value);
uint16_t OSSTRING32_GetError(OSSTRING32 value);
void OSSTRING32_Free(OSSTRING32 value);

// Told when a library that a script names, or a function in it, is missing:
// error 8108 or 8169, and two texts for its message.
using ThunkingLayersErrorFunc = void (*)(uint16_t error, const char* first, const char* second);
int SetThunkingLayersErrorFunc(ThunkingLayersErrorFunc function);
ThunkingLayersErrorFunc GetThunkingLayersErrorFunc();

#pragma GCC visibility pop
