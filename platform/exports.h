// All that a module offers to GetProcAddress.
#pragma once

#include "platform/module.h"

namespace platform {

#pragma GCC visibility push(default)

// Valid while it is loaded. None for a library from outside.
std::span<const ExportItem> ModuleExports(HMODULE module);

#pragma GCC visibility pop

}
