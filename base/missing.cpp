// Functions that others call and that have no body: each fails when it is called.

#include "base/value/missing.h"

#include "base/classes/layer.h"
#include "base/display/bitmaps.h"
#include "base/display/storedimages.h"
#include "base/graphics/group.h"
#include "base/graphics/handlers.h"
#include "base/graphics/picture.h"
#include "base/graphics/transform.h"
#include "base/store/classes.h"
#include "base/store/context.h"
#include "base/store/focus.h"
#include "base/store/instance.h"
#include "base/store/loaded.h"
#include "base/store/screen.h"
#include "base/store/selection.h"
#include "base/store/store.h"
#include "base/store/undo.h"
#include "base/text/engine.h"
#include "base/value/handlercache.h"
#include "base/value/handlers.h"
#include "base/value/references.h"

MISSING(BackgroundSyncRecordFields)
MISSING(BookRecordOfFile)
MISSING(CDBbreakpointState)
MISSING(CdbDerefVALUE)
MISSING(CdbGetVALUEex)
MISSING(CdbParentVALUE)
MISSING(CdbRefVALUE)
MISSING(CdbScriptSearch)
MISSING(CdbSendVALUEex)
MISSING(CdbSetVALUEex)
MISSING(ClassRowOfObject)
MISSING(CtxEnter)
MISSING(CtxRestore)
MISSING(CtxSave)
MISSING(DIBHeaderSize)
MISSING(DIBStretchToDC)
MISSING(DrawDIBTransparent)
MISSING(DrawResource)
MISSING(FieldOnLayerNotify)
MISSING(FocusIsObject)
MISSING(GdiRegAdd)
MISSING(GdiRegDeleteObject)
MISSING(GraphicGetProp)
MISSING(GraphicMsgProc)
MISSING(GraphicSetProp)
MISSING(GroupMembers)
MISSING(InstNotifyClient)
MISSING(LayerBackdropSlot)
MISSING(LayerMembers)
MISSING(LevelImageFromStored)
MISSING(NotifyParentGroupBounds)
MISSING(OBJECTname)
MISSING(ObjSendMsgOP)
MISSING(PictureDIBToGlobal)
MISSING(SelContains)
MISSING(TransformArcEnds)
MISSING(TransformBounds)
MISSING(TransformVertices)
MISSING(UndoRecordBeforeSet)
MISSING(VALUEnewGRAPHIC)
MISSING(VALUEnewLAYER)
MISSING(allInstances)
MISSING(findInstance)
MISSING(wwGetTextRect)
MISSING(wwHasRuns)
MISSING(wwHitTestPoint)
MISSING(wwLockText)
MISSING(wwUnlockText)
