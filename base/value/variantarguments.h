// The arguments with which a control calls a script, in the form that SCRIPTREQUEST has them.
#pragma once

#include "base/value/errors.h"
#include "platform/variant.h"

struct VLXARGINFO;

constexpr size_t variantSize = 16, variantDataOffset = 8;

#pragma GCC visibility push(default)

// Null when one can't be converted.
const void** VARIANTARGStoVellumiaArgs(ENVPACKET* packet, uint16_t count, VARIANT* arguments, int mode,
                                       uint16_t typeCount, const VLXARGINFO* types);
void FreeVellumiaArgs(ENVPACKET* packet, const void** converted, uint16_t count, uint16_t typeCount,
                      const VLXARGINFO* types, VARIANT* arguments, int mode);

// Of a value of kind 34.
uint16_t VALUEextendedSubType(ENVPACKET* packet, VALUE value);
void* VALUEidispatchGetIDispatch(ENVPACKET* packet, VALUE value);

#pragma GCC visibility pop
