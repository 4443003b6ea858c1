// Conversion to the type that a caller wants, which is a TypeCode.
#pragma once

#include "base/value/typecodes.h"

namespace base {

class ExtendedObject;

#pragma GCC visibility push(default)

// The value itself when it fits, else a new one; as C++ data.
int VALUEas(ENVPACKET* packet, uint16_t type, VALUE* out, VALUE value);
int VALUEasC(ENVPACKET* packet, uint16_t type, CDatum* out, VALUE value);
// Always a new value; as C++ data, through text when needed.
int VALUEconvert(ENVPACKET* packet, uint16_t type, VALUE* out, VALUE value);
int VALUEconvertToC(ENVPACKET* packet, uint16_t type, CDatum* out, VALUE value);

// The same for type 34, with an object that says how.
int VALUEasEx(ENVPACKET* packet, uint16_t type, ExtendedObject* object, VALUE* out, VALUE value);
int VALUEasCEx(ENVPACKET* packet, uint16_t type, ExtendedObject* object, CDatum* out, VALUE value);
int VALUEconvertEx(ENVPACKET* packet, uint16_t type, ExtendedObject* object, VALUE* out, VALUE value);
int VALUEconvertToCEx(ENVPACKET* packet, uint16_t type, ExtendedObject* object, CDatum* out, VALUE value);

// Last step of all of them: the value has a kind that the type accepts; is it
// in range? asValue not 0: the result is in out->reference, else C++ data.
int VALUEcheck(ENVPACKET* packet, uint16_t type, CDatum* out, VALUE value, int asValue);

#pragma GCC visibility pop

}
