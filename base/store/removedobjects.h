// What was above an object that is no longer there: a script that has removed its own object still runs.
#pragma once

#include "common/types.h"

namespace base {

#pragma GCC visibility push(default)

// Whether the object, page or background that it names has gone. Loads nothing.
bool isRemovedObject(VALUE reference);
// A new reference of the nearest group, page, background or book around it that is left.
VALUE formerParentOf(STATUS* status, VALUE removed);

#pragma GCC visibility pop

}
