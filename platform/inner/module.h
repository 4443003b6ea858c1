// Where the files of modules lie.
#pragma once

#include "platform/types.h"

namespace platform {

// The name under which a module is known: "vlutil" and "C:\X\VLUTIL" have the
// ending ".DLL" added, "x." loses its dot.
std::string libraryName(std::string_view name);

// Native path of an existing file; "" with the last error set.
std::string libraryFile(const std::string& name);

}
