// Pictures from files.
#pragma once

#include "base/model/resources.h"

namespace runtime {

enum class ImportAs : bool { New, Replacement };

#pragma GCC visibility push(default)

// A new object on the current viewer's layer. A book that has no room for it is a script error; all other
// failures are told in sysError.
void ImportGraphicCommand(const char* file);

// A bitmap resource of the book that the reference names, which gets its id. Nothing: the file is of a kind
// that the resource manager reads itself.
std::optional<Status> ImportGraphicFile(RESREF* resource, const char* file, const char* name, ImportAs as);

#pragma GCC visibility pop

}
