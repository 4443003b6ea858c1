// Functions that others call and that have no body: each fails when it is called.

#include "base/value/missing.h"

#include "base/classes/book.h"
#include "base/classes/requests.h"
#include "base/classes/root.h"
#include "base/classes/sharedscript.h"
#include "base/classes/userproperties.h"
#include "base/display/bitmaps.h"
#include "base/display/resources.h"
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
#include "base/store/stored.h"
#include "base/store/undo.h"
#include "base/text/engine.h"
#include "base/text/records.h"
#include "base/value/handlercache.h"
#include "base/value/handlers.h"
#include "base/value/pathnames.h"
#include "base/value/references.h"
#include "base/value/scripts.h"
#include "base/value/widgetlists.h"

MISSING(ANSIlstrncmpi)
MISSING(BookCountPagesOf)
MISSING(BookListLayers)
MISSING(BookRecordOfFile)
MISSING(CDBbreakpointState)
MISSING(CdbAddToWidgetLists)
MISSING(CdbCheckWidgetList)
MISSING(CdbDerefVALUE)
MISSING(CdbDropObjScriptSource)
MISSING(CdbEnumLayerObjects)
MISSING(CdbEnumObjHandlers)
MISSING(CdbFreeWidgetLists)
MISSING(CdbGetObjHandlerList)
MISSING(CdbGetObjScript)
MISSING(CdbGetVALUEex)
MISSING(CdbGlobalAlloc)
MISSING(CdbLayerWidgetListToStack)
MISSING(CdbObjectToVALUE)
MISSING(CdbParentVALUE)
MISSING(CdbRebuildWidgetLists)
MISSING(CdbRefOfObject)
MISSING(CdbRefVALUE)
MISSING(CdbRemoveFromWidgetLists)
MISSING(CdbRemoveObjScript)
MISSING(CdbScriptSearch)
MISSING(CdbSendVALUEex)
MISSING(CdbSetObjScript)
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
MISSING(FocusResetForObject)
MISSING(GdiRegAdd)
MISSING(GdiRegDeleteObject)
MISSING(GraphicGetProp)
MISSING(GraphicIsShown)
MISSING(GraphicMsgProc)
MISSING(GraphicNewRecord)
MISSING(GraphicRefMarkStale)
MISSING(GraphicRefMarkStaleRecordField)
MISSING(GraphicRefRevive)
MISSING(GraphicSetProp)
MISSING(GroupFreeAlone)
MISSING(GroupMembers)
MISSING(GroupRecomputeBounds)
MISSING(GroupSetMembers)
MISSING(HCachePurge)
MISSING(ImageListCheck)
MISSING(ImageListCopy)
MISSING(ImageListDiscard)
MISSING(InstFindByViewer)
MISSING(InstNotifyClient)
MISSING(InstNotifyCurBookViewers)
MISSING(LevelImageFromStored)
MISSING(NameTableRename)
MISSING(NotifyParentGroupBounds)
MISSING(OBJECTname)
MISSING(ObjSendMsgNear)
MISSING(ObjSendMsgOH)
MISSING(ObjSendMsgOP)
MISSING(ObjectInsertInContainer)
MISSING(ObjectUnlinkFromParent)
MISSING(PictureDIBToGlobal)
MISSING(ResMgrAssignRef)
MISSING(ResMgrExtractGDI)
MISSING(ResMgrLockObjectGDI)
MISSING(ResMgrMakeRef)
MISSING(ResMgrReleaseRef)
MISSING(ResMgrRemapRef)
MISSING(ResMgrUnlockObjectGDI)
MISSING(RootAddClassUse)
MISSING(RootDefaultGetProp)
MISSING(RootDefaultMsgProc)
MISSING(RootDefaultSetProp)
MISSING(RootGetProp)
MISSING(RootMsgProc)
MISSING(RootRebindClass)
MISSING(RootReleaseClass)
MISSING(RootSetProp)
MISSING(SelContains)
MISSING(SelEnteredGroup)
MISSING(SelNotifyChanged)
MISSING(SelRemove)
MISSING(SelSortIn)
MISSING(SelSyncScreens)
MISSING(StrCopyToBuffer)
MISSING(TransformArcEnds)
MISSING(TransformBounds)
MISSING(TransformVertices)
MISSING(UndoFlush)
MISSING(UndoRecordBeforeSet)
MISSING(UndoRecordChange)
MISSING(UndoRecordOrder)
MISSING(UndoRecordProperty)
MISSING(UndoSaveObjectState)
MISSING(UndoSaveOrder)
MISSING(UndoSuspend)
MISSING(UserPropAnswerGet)
MISSING(UserPropAnswerSet)
MISSING(UserPropDeleteAll)
MISSING(UserPropListFree)
MISSING(UserPropListFreeHandle)
MISSING(UserPropListToHandle)
MISSING(VALUEnewGRAPHIC)
MISSING(VALUEnewLAYER)
MISSING(ViewLayerOfSelection)
MISSING(allInstances)
MISSING(allThreads)
MISSING(findInstance)
MISSING(findThread)
MISSING(freeSharedScript)
MISSING(getSharedScript)
MISSING(setSharedScript)
MISSING(wwFreeTextBlock)
MISSING(wwGetTextRect)
MISSING(wwHasRuns)
MISSING(wwHitTestPoint)
MISSING(wwLockText)
MISSING(wwRegisterHotwords)
MISSING(wwTextBlockToHandle)
MISSING(wwTextBlockToNear)
MISSING(wwUnlockText)
MISSING(wwWalkTextBlock)
