// The book that a reader opens when none is named. Its setting is read in any code page: until a book is open, that of
// the desktop's language counts.
#pragma once

#include "common/types.h"

#include <string>

#pragma GCC visibility push(default)

std::string StartupBook();
bool SetStartupBook(const std::string& name);

#pragma GCC visibility pop
