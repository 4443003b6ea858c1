// Handlers of the classes that every book has, and the properties that they list.
// The bodies lie in the folder of each class.
#pragma once

#include "base/model/classes.h"

namespace base {

#pragma GCC visibility push(default)

// All that classes.def names for a class that scripts know.
#define CLASS(number, name, word, kind, draw, pen, record, hit, messages, gets, sets) \
    std::remove_pointer_t<MessageHandler> messages; \
    std::remove_pointer_t<PropertyHandler> gets, sets;
#define RECORD(...)
#define WORD(...)
#include "base/tables/classes.def"

// Tables of layers.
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

}
