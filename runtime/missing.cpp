// Functions that others call and that have no body: each fails when it is called.

#include "base/value/missing.h"

#include "runtime/services/controldialogs.h"
#include "runtime/shell/dde.h"
#include "runtime/shell/translation.h"

MISSING(CallPreviousWindowProc)
MISSING(DdeAnswerInitiate)
MISSING(InsertObjectDialog)
MISSING(InsertObjectFromFile)
MISSING(PasteSpecialDialog)
MISSING(RunTranslatedMessage)
