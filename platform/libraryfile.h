// What the file of a library tells without being run.
#pragma once

#include <optional>

namespace platform {

#pragma GCC visibility push(default)

// The file is found as by LoadLibrary. No answer: it isn't there, or is no library.
std::optional<bool> FileExportsFunction(const char* file, const char* function);

#pragma GCC visibility pop

}
