// What automation objects tell scripts about themselves. Each answers a new list, or noValue with a script error.
#pragma once

#include "base/value/extended.h"

#pragma GCC visibility push(default)

VALUE CValExtObj_GetPropertyList(ENVPACKET* packet, ExtendedObject* object);
VALUE CValExtObj_GetMethodList(ENVPACKET* packet, ExtendedObject* object);
VALUE CValExtObj_GetEventList(ENVPACKET* packet, ExtendedObject* object);
VALUE CValExtObj_GetPropertyInfo(ENVPACKET* packet, ExtendedObject* object, const char* name);
VALUE CValExtObj_GetMethodEventInfo(ENVPACKET* packet, ExtendedObject* object, const char* name, int isEvent);

// Calls a method with a list of arguments. 0: it has failed, and with report the script error says how.
int CValExtObj_Invoke(ENVPACKET* packet, ExtendedObject* object, const char* name, VALUE* out, VALUE arguments,
                      int report);

#pragma GCC visibility pop
