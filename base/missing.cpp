// Functions that others call and that have no body: each fails when it is called.

#include "base/value/missing.h"

#include "base/store/store.h"
#include "base/value/handlercache.h"
#include "base/value/handlers.h"
#include "base/value/references.h"

MISSING(CDBbreakpointState)
MISSING(CdbDerefVALUE)
MISSING(CdbGetVALUEex)
MISSING(CdbParentVALUE)
MISSING(CdbRefVALUE)
MISSING(CdbScriptSearch)
MISSING(CdbSendVALUEex)
MISSING(CdbSetVALUEex)
MISSING(OBJECTname)
MISSING(VALUEnewGRAPHIC)
MISSING(VALUEnewLAYER)
