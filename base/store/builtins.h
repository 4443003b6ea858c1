// The classes that every book has: the handlers that the store enters into a new
// class table, and the functions by which the other classes enter themselves.
#pragma once

#include "base/store/classes.h"

#pragma GCC visibility push(default)

// Layers and their tables.
ARG PageMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG PageGetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG PageSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG BackgroundMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG BackgroundGetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG BackgroundSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG ObjTableMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG ObjTableGetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG ObjTableSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG IdTableMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);

// Resources.
ARG IconResTabMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG IconResSegMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG IconResMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG IconResGetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG IconResSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);

// What is drawn.
ARG GraphicMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG GraphicGetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG GraphicSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG RectangleMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG EllipseMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG RoundedRectangleMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG ArcMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG ArcGetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG ArcSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG PolygonMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG PolygonSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG LineMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG LineGetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG LineSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG AngledLineMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG AngledLineGetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG AngledLineSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG CurveMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG CurveSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG PictureMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG PictureGetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG PictureSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG GroupMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG GroupGetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG GroupSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG StageMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG StageGetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG StageSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);

// Objects that host a control.
ARG OCXObjMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG OCXObjGetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG OCXObjSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);

// The base of all classes of extensions, and all that is left of a class whose
// library is missing: a crossed rectangle.
ARG LinkDefSend(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG LinkDefGet(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG LinkDefSet(STATUS* status, OP record, Property property, ARG first, ARG second);

// Each calls CdbRegisterBuiltinClass with `desc` and answers what that answers. One
// that ends with NotSupported leaves its row empty.
int BookRegisterClass(STATUS* status, CLASSDESC* desc);
int ButtonRegisterClass(STATUS* status, CLASSDESC* desc);
int ViewerRegisterClass(STATUS* status, CLASSDESC* desc);
int ComboBoxRegisterClass(STATUS* status, CLASSDESC* desc);
int FieldRegisterClass(STATUS* status, CLASSDESC* desc);
int RecordFieldRegisterClass(STATUS* status, CLASSDESC* desc);
int HotwordRegisterClass(STATUS* status, CLASSDESC* desc);
int RecordHotwordRegisterClass(STATUS* status, CLASSDESC* desc);

#pragma GCC visibility pop
