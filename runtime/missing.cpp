// Functions that others call and that have no body: each fails when it is called.

#include "base/value/missing.h"

#include "runtime/services/controldialogs.h"

MISSING(InsertObjectDialog)
MISSING(InsertObjectFromFile)
MISSING(PasteSpecialDialog)
