// Functions that others call and that have no body: each fails when it is called.

#include "base/value/missing.h"

#include "base/graphics/dataproxy.h"
#include "base/store/builtins.h"
#include "base/value/automation.h"
#include "base/value/variantarguments.h"

MISSING(CValExtObj_GetEventList)
MISSING(CValExtObj_GetMethodEventInfo)
MISSING(CValExtObj_GetMethodList)
MISSING(CValExtObj_GetPropertyInfo)
MISSING(CValExtObj_GetPropertyList)
MISSING(CValExtObj_Invoke)
MISSING(DataProxyGetDataObject)
MISSING(FreeVellumiaArgs)
MISSING(OCXObjGetProp)
MISSING(OCXObjMsgProc)
MISSING(OCXObjSetProp)
MISSING(VALUEextendedSubType)
MISSING(VALUEidispatchGetIDispatch)
MISSING(VARIANTARGStoVellumiaArgs)
