// Functions that others call and that have no body: each fails when it is called.

#include "base/value/missing.h"

#include "runtime/interp/needs.h"

MISSING(CallLinkedFunction)
MISSING(DeferCall)
MISSING(FindLinkedFunction)
MISSING(IsLinkedStubPointer)
MISSING(NotifyStep)
MISSING(PropFallbackGetArgs)
MISSING(PropFallbackSetArgs)
MISSING(SetCurrentViewer)
MISSING(SetTargetWindow)
