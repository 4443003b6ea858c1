// What automation objects tell scripts about themselves. Each answers a new list, or noValue with a script error.
#pragma once

#include "base/value/extended.h"

#pragma GCC visibility push(default)

VALUE CValExtObj_GetPropertyList(ENVPACKET* packet, ExtendedObject* object);
VALUE CValExtObj_GetMethodList(ENVPACKET* packet, ExtendedObject* object);
VALUE CValExtObj_GetEventList(ENVPACKET* packet, ExtendedObject* object);
VALUE CValExtObj_GetPropertyInfo(ENVPACKET* packet, ExtendedObject* object, const char* name);
VALUE CValExtObj_GetMethodEventInfo(ENVPACKET* packet, ExtendedObject* object, const char* name, int isEvent);

#pragma GCC visibility pop
