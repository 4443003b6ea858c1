// Properties of the system, for native code.
#pragma once

#include "common/types.h"
#include "pcode/systemproperties.h"

namespace runtime {

// Of one that is neither a number nor a text: a date, a list ...
VALUE systemValue(SystemProperty property);

}
