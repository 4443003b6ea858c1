// Functions that others call and that have no body: each fails when it is called.

#include "base/value/missing.h"

#include "base/graphics/dataproxy.h"
#include "base/store/builtins.h"

MISSING(DataProxyGetDataObject)
MISSING(OCXObjGetProp)
MISSING(OCXObjMsgProc)
MISSING(OCXObjSetProp)
