// What the routines about objects and the selection lend to others. Failures are script errors.
#pragma once

#include "common/types.h"

namespace runtime {

struct VIEWER;

// A new list; emptyValue when nothing is selected.
VALUE SelectionAsStack(VIEWER& viewer);
// An object, a viewer or one of the runtime's bars: its top left corner goes there.
void moveTargetTo(VALUE target, POINT position);

// The text of a shared script as a new string, and compiling another into its place.
VALUE resourceScriptText(VALUE resource);
void setResourceScript(VALUE resource, const char* text);

}
