// The picture that stands for a class of embedded objects.
#pragma once

#include "platform/com.h"

namespace platform {

#pragma GCC visibility push(default)

// A new block with a METAFILEPICT of 32 by 32 pixels; 0 when the class has none. Its key DefaultIcon names a
// library and, behind a comma, the number of an icon in it.
HGLOBAL OleGetIconOfClass(const GUID& classId);

#pragma GCC visibility pop

}
