// Named locks between the scripts of all processes.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

int CreateMutex32(const char* name);
int ReleaseMutex32(const char* name);
int WaitForSingleObject32(const char* name, uint32_t milliseconds);

#pragma GCC visibility pop
