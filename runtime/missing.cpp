// Functions that others call and that have no body: each fails when it is called.

#include "base/value/missing.h"

#include "runtime/interp/objects.h"
#include "runtime/interp/storerequests.h"
#include "runtime/services/clipproperties.h"
#include "runtime/services/clips.h"
#include "runtime/services/controldialogs.h"
#include "runtime/services/graphicimport.h"
#include "runtime/services/importgraphic.h"
#include "runtime/services/mediapaths.h"
#include "runtime/services/passwords.h"
#include "runtime/services/preview.h"
#include "runtime/services/printsettings.h"
#include "runtime/services/prompts.h"
#include "runtime/services/resourcedialogs.h"
#include "runtime/services/spooler.h"
#include "runtime/services/transitions.h"
#include "runtime/shell/dde.h"
#include "runtime/shell/translation.h"

MISSING(AskPassword)
MISSING(AskPrompt)
MISSING(ChooseGraphicOfFocus)
MISSING(ClipGetProperty)
MISSING(ClipOfEngineHandle)
MISSING(ClipQueryForWindows)
MISSING(ClipResourceQuery)
MISSING(ClipSetProperty)
MISSING(DdeAnswerInitiate)
MISSING(EjectScriptPage)
MISSING(EndScriptSpooler)
MISSING(FileServiceRequest)
MISSING(FindEffect)
MISSING(HeaderNotifyProc)
MISSING(ImportGraphicCommand)
MISSING(ImportGraphicFile)
MISSING(InsertObjectDialog)
MISSING(IsClipOpen)
MISSING(LoadGraphicFile)
MISSING(MediaEngineHandle)
MISSING(MediaGetSystemProperty)
MISSING(MediaSetSystemProperty)
MISSING(PasteSpecialDialog)
MISSING(PrepareClipExport)
MISSING(PreviewClientProc)
MISSING(PreviewFrameProc)
MISSING(PreviewNotifyProc)
MISSING(PrintBandText)
MISSING(PrintFromScript)
MISSING(PrinterGetProperty)
MISSING(PrinterSetProperty)
MISSING(RegisterNewClip)
MISSING(RequestPrompt)
MISSING(ResourceScriptText)
MISSING(RunTranslatedMessage)
MISSING(SetPrintBandText)
MISSING(SetResourceScript)
MISSING(StartScriptSpooler)
