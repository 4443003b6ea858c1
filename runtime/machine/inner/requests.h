// The request of an extension that scripts are answering now.
#pragma once

#include "common/types.h"

namespace runtime {

// The innermost one is this message to this reference.
bool isRequestUnderWay(VALUE object, const char* name);

}
