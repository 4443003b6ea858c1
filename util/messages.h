// Texts by message number: 0 to 255 status texts of the store, 1000 to 9999
// tables of the language library and of this one, 10000 to 15999 errors of
// multimedia.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

// 1 when the text was copied, cut to the buffer if need be; else the buffer is
// as it was.
int LoadResStr(int number, char* buffer, int size);
int GetStrMgrString(uint16_t table, uint16_t id, char* buffer, uint32_t size);

// "" when there is none.
std::string messageText(int number);

#pragma GCC visibility pop
