// The book that a reader opens when none is named, and the last one. The setting of the first is read in any code page:
// until a book is open, that of the desktop's language counts.
#pragma once

#include "common/types.h"

#include <string>

#pragma GCC visibility push(default)

std::string StartupBook();
bool SetStartupBook(const std::string& name);

// Where the user's last book lies: a native path, which holds for readers in every code page. "": he has read none yet.
std::string LastBookPlace();
bool SetLastBookPlace(const std::string& place);

#pragma GCC visibility pop
