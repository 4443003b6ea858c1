// The object store as its clients call it. Each function sets *status to 0
// first; its result counts only while *status is still 0.
//
// Objects are named by counted references (kinds 26 to 28). Whoever is given a
// new one gives it back with CdbDerefVALUE. noValue and emptyValue name nothing
// and are never counted.
#pragma once

#include "base/value/message.h"

#pragma GCC visibility push(default)

// Adds a count and answers the reference; noValue for what is none.
VALUE CdbRefVALUE(VALUE reference);
void CdbDerefVALUE(VALUE reference);

// A new reference of what the object belongs to: group, page or background; the
// background of a page; the book of a background or viewer. noValue for a book.
VALUE CdbParentVALUE(STATUS* status, VALUE reference);

// Properties and messages by number, of the object that the reference names. The
// instance is that of the client's window.
ARG CdbGetVALUEex(STATUS* status, uint16_t instance, VALUE reference, uint16_t property, ARG first, ARG second);
ARG CdbSetVALUEex(STATUS* status, uint16_t instance, VALUE reference, uint16_t property, ARG first, ARG second);
ARG CdbSendVALUEex(STATUS* status, uint16_t instance, VALUE reference, uint16_t message, ARG first, ARG second);

// Looks for the handler that answers a message, in the scripts of searchFrom and
// of the objects above it, then in the system books. 1: the packet tells where.
// Nothing found is status 0 or 3. The owner is not a counted reference, except
// with ScriptTooOld, which tells whose script to compile again.
int CdbScriptSearch(STATUS* status, uint16_t instance, MSGPACKET* packet);

// The object's name as a new text. Forms: 0 plain, 7 for messages to the user, 8
// with the book, 10 unique.
int OBJECTname(ENVPACKET* packet, VALUE* out, VALUE object, uint16_t form);

#pragma GCC visibility pop
