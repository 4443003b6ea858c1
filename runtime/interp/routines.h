// What built-in routines share.
#pragma once

#include "common/types.h"

#include <functional>

namespace interp {

// Calls back for each item of a list, or of a text, until an answer is false.
// False also when the value is no list.
bool ForEachListItem(VALUE list, const std::function<bool(VALUE)>& callback);

}
