// Where a script has failed, in words.
#pragma once

#include "runtime/machine/frames.h"

#include <string>

namespace runtime {

// The line at which the handler begins (0 when its text is gone), its name and its object.
std::string describePlace(const ScriptFrame& frame);

}
