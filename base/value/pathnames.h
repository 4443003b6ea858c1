// Small questions about paths and names that the object store asks.
#pragma once

#include "common/types.h"

namespace base {

#pragma GCC visibility push(default)

// At most so many characters, without regard to case. The sign is that of second minus first.
int ANSIlstrncmpi(const char* first, const char* second, size_t count);

int PathIsURL(const char* path);

#pragma GCC visibility pop

}
