// The properties of objects as scripts read and set them. The compiler knows each property's type and calls the
// function of that type; these decide who answers (the store, a viewer's window, a resource, one of the runtime's
// own bars) and convert where scripts and store think differently.
//
// Objects are values of scripts or references; a setter takes a list of them too. Failures are script errors, and a
// getter's answer counts only while none is pending.
#pragma once

#include "common/types.h"

namespace base {
struct FDESC;
}

namespace runtime {

bool PropGetBool(Property property, VALUE object);
uint16_t PropGetWord(Property property, VALUE object);
VALUE PropGetRect(Property property, VALUE object);
VALUE PropGetString(Property property, VALUE object);
VALUE PropGetStack(Property property, VALUE object);
uint32_t PropGetDword(Property property, VALUE object);
POINT PropGetPoint(Property property, VALUE object);
VALUE PropGetValue(Property property, VALUE object);
// Of the types that only extensions have.
VALUE PropGetNumberText(Property property, VALUE object);
VALUE PropGetResource(Property property, VALUE object);
int16_t PropGetInt(Property property, VALUE object);
int32_t PropGetLong(Property property, VALUE object);
VALUE PropGetReal(Property property, VALUE object);
VALUE PropGetValueSlot(Property property, VALUE object);
VALUE PropGetRaw(Property property, VALUE object);
VALUE PropGetColor(Property property, VALUE object);

void PropSetBool(Property property, bool value, VALUE objects);
void PropSetWord(Property property, uint16_t value, VALUE objects);
void PropSetRect(Property property, VALUE value, VALUE objects);
void PropSetString(Property property, const char* text, VALUE objects);
void PropSetStack(Property property, VALUE value, VALUE objects);
void PropSetDword(Property property, uint32_t value, VALUE objects);
void PropSetPoint(Property property, POINT value, VALUE objects);
void PropSetValue(Property property, VALUE value, VALUE objects);
void PropSetNumberText(Property property, VALUE value, VALUE objects);
void PropSetResource(Property property, VALUE value, VALUE objects);
void PropSetInt(Property property, int16_t value, VALUE objects);
void PropSetLong(Property property, int32_t value, VALUE objects);
void PropSetReal(Property property, VALUE value, VALUE objects);
void PropSetValueSlot(Property property, VALUE value, VALUE objects);
void PropSetRaw(Property property, VALUE value, VALUE objects);
void PropSetColor(Property property, VALUE value, VALUE objects);

// What the object belongs to; emptyValue for a book. One that has removed itself while its script runs still has what
// was above it.
VALUE parentOfObject(VALUE object);
bool hasRemovedItself(VALUE object);

// An object, the text that names one, or a list of one of these.
enum class ResolvedObject { Failed = 0, Object = 1, SharedScript = 2 };
ResolvedObject ObjectArgResolve(VALUE value, VALUE* out, bool sharedScriptsToo);
// In place, without regard to case. False: it is empty, or holds something else than texts.
bool SortStringStack(VALUE stack);

}
