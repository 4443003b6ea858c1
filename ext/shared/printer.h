// The printer that the user's profile names as the default.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

namespace ext {

// For measuring only, and the caller's to delete. 0: there is none.
HDC defaultPrinterContext();

}

#pragma GCC visibility pop
