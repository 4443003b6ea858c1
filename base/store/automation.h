// Automation objects as script values. The calls are made by the library that hosts controls; copies
// of a value share one object there. variants.h tells how arguments and results are converted.
//
// Where a function takes report, a failure is recorded as a script error when that isn't 0.
// A null name means the object's default member.
#pragma once

#include "base/value/extended.h"
#include "util/dispatchresults.h"

namespace platform {
struct IDispatch;
}

namespace base {

// Objects of one don't go into the calls of the other. Scripts make and get only those that are Forwarded.
enum AutomationSubType : uint16_t { AutomationBound = 2, AutomationForwarded = 3 };

constexpr uint16_t hasProperties = 1, hasMethods = 2;  // special abilities

#pragma GCC visibility push(default)

// In the packet's frame. Without an interface it is an object that can't be called. 0 and emptyValue when it fails.
int VALUEnewEXTENDED(ENVPACKET* packet, VALUE* out, uint16_t subType, IDispatch* const* object, int = 0);
// Of a class with that name; emptyValue when it fails. The reference, or noValue, gets the events.
VALUE CreateAutomationObject(ENVPACKET* packet, const char* className, uint16_t instance, VALUE eventTarget);

// These answer 0, and give 0, for what is no living value of kind 34.
int VALUEextendedSubType(ENVPACKET* packet, VALUE value, uint16_t* subType);
uint16_t VALUEextSubType(ENVPACKET* packet, VALUE value);
int VALUEextendedSpecialAbilities(ENVPACKET* packet, VALUE value, uint16_t* abilities);
// Without a count.
int VALUEidispatchGetIDispatch(ENVPACKET* packet, VALUE value, IDispatch** object);

// Arguments are a list with the last one on top; a new value lies below the indexes.
DispatchResult CValExtObj_Get(ENVPACKET* packet, ExtendedObject* object, const char* name, VALUE* out, int report);
DispatchResult CValExtObj_GetArray(ENVPACKET* packet, ExtendedObject* object, const char* name, VALUE* out,
                                   VALUE arguments, int report);
DispatchResult CValExtObj_SetArray(ENVPACKET* packet, ExtendedObject* object, const char* name, VALUE arguments,
                                   int report);
// A name that is only a property's is read. noValue after a failure.
DispatchResult CValExtObj_Invoke(ENVPACKET* packet, ExtendedObject* object, const char* name, VALUE* out,
                                 VALUE arguments, int report);
int CValExtObj_IsProp(ENVPACKET* packet, ExtendedObject* object, const char* name);
int CValExtObj_IsMethod(ENVPACKET* packet, ExtendedObject* object, const char* name);

// For the runtime, which has the arguments side by side, the first one first. These report.
VALUE callAutomationMethod(ENVPACKET* packet, ExtendedObject* object, const char* name,
                           std::span<const VALUE> arguments);
void setAutomationProperty(ENVPACKET* packet, ExtendedObject* object, const char* name, VALUE value,
                           std::span<const VALUE> indexes);

// What an object tells about itself: a new list, or emptyValue.
VALUE CValExtObj_GetPropertyList(ENVPACKET* packet, ExtendedObject* object);
VALUE CValExtObj_GetMethodList(ENVPACKET* packet, ExtendedObject* object);
VALUE CValExtObj_GetEventList(ENVPACKET* packet, ExtendedObject* object);
VALUE CValExtObj_GetPropertyInfo(ENVPACKET* packet, ExtendedObject* object, const char* name);
VALUE CValExtObj_GetMethodEventInfo(ENVPACKET* packet, ExtendedObject* object, const char* name, int isEvent);

#pragma GCC visibility pop

}
