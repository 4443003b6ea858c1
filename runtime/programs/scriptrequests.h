// Script text that other libraries and other programs of the user send to a viewer's
// windows, to be run or evaluated with the page on show as self and target.
#pragma once

#include "base/value/value.h"
#include "runtime/viewers/needs.h"

namespace runtime {

#pragma GCC visibility push(default)

// A script's result as native code wants it; the kind is no text. A point is one number, x in its upper half.
// Nothing: a script error.
std::optional<CDatum> numberResultOf(VALUE value, ResultKind kind);

#pragma GCC visibility pop

}
