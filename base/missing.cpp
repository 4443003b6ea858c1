// Functions that others call and that have no body: each fails when it is called.

#include "base/value/missing.h"

#include "base/store/builtins.h"

MISSING(OCXObjGetProp)
MISSING(OCXObjMsgProc)
MISSING(OCXObjSetProp)
