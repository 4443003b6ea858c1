// Functions that others call and that have no body: each fails when it is called.

#include "base/value/missing.h"

#include "base/display/bitmaps.h"
#include "base/display/storedimages.h"
#include "base/graphics/dataproxy.h"
#include "base/graphics/picture.h"
#include "base/store/builtins.h"
#include "base/value/automation.h"
#include "base/value/variantarguments.h"

MISSING(CValExtObj_GetEventList)
MISSING(CValExtObj_GetMethodEventInfo)
MISSING(CValExtObj_GetMethodList)
MISSING(CValExtObj_GetPropertyInfo)
MISSING(CValExtObj_GetPropertyList)
MISSING(CValExtObj_Invoke)
MISSING(CdbImageStore)
MISSING(DIBHeaderSize)
MISSING(DIBNumColors)
MISSING(DIBStretchToDC)
MISSING(DataProxyGetDataObject)
MISSING(DrawDIBTransparent)
MISSING(FreeVellumiaArgs)
MISSING(ImageListCheck)
MISSING(ImageListCopy)
MISSING(ImageListDiscard)
MISSING(LevelImageFromStored)
MISSING(NewPaintObject)
MISSING(NewPictureFromMetaFile)
MISSING(OCXObjGetProp)
MISSING(OCXObjMsgProc)
MISSING(OCXObjSetProp)
MISSING(PictureDIBToGlobal)
MISSING(PictureGetProp)
MISSING(PictureMsgProc)
MISSING(PictureSetProp)
MISSING(StageGetProp)
MISSING(StageMsgProc)
MISSING(StageSetProp)
MISSING(VALUEextendedSubType)
MISSING(VALUEidispatchGetIDispatch)
MISSING(VARIANTARGStoVellumiaArgs)
