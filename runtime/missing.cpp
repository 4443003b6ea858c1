// Functions that others call and that have no body: each fails when it is called.

#include "base/value/missing.h"

#include "runtime/services/clips.h"
#include "runtime/services/commanddialogs.h"
#include "runtime/services/controldialogs.h"
#include "runtime/services/exchange.h"
#include "runtime/services/graphicimport.h"
#include "runtime/services/importgraphic.h"
#include "runtime/services/mediapaths.h"
#include "runtime/services/resourcedialogs.h"
#include "runtime/shell/dde.h"
#include "runtime/shell/translation.h"

MISSING(CallPreviousWindowProc)
MISSING(ChooseGraphicOfFocus)
MISSING(ChooseResource)
MISSING(ClipResourceQuery)
MISSING(DdeAnswerInitiate)
MISSING(ImportExportTextCommand)
MISSING(ImportGraphicCommand)
MISSING(ImportGraphicFile)
MISSING(ImportTextFile)
MISSING(InsertObjectDialog)
MISSING(InsertObjectFromFile)
MISSING(LoadGraphicFile)
MISSING(MergeBookFile)
MISSING(OLEAddExtensionsDialogBox)
MISSING(PasteSpecialDialog)
MISSING(PrepareClipExport)
MISSING(RegisterNewClip)
MISSING(RunTranslatedMessage)
