// Where a running handler stands.
#pragma once

#include "runtime/machine/frames.h"
#include "runtime/shared/errorbox.h"

namespace runtime {

ScriptPlace placeOf(const ScriptFrame& frame);

}
