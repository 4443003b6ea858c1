// Handlers of the classes that every book has, as far as no header of their own has them.
#pragma once

#include "base/model/classes.h"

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

#pragma GCC visibility pop

// The properties that they list.
std::span<const PropertyListEntry> bookProperties();
std::span<const PropertyListEntry> viewerProperties();
std::span<const PropertyListEntry> controlProperties(ObjectClass control);
// Whether pcode/properties.def gives it to a class.
bool hasStandardProperty(ObjectClass objectClass, Property property);
