// Files that others have open, too.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// Lets a file be written that was opened to be read. Nobody can have changed it meanwhile. False, with the last error
// set, while others are reading it, or when this user may not write it. Others may only read it from then on.
bool TakeForWriting(HANDLE file);

#pragma GCC visibility pop

}
