// Calls of the object store for running scripts: a failure becomes a script
// error. Objects may be references or the values in which scripts hold them.
#pragma once

#include "base/store/numbers.h"
#include "common/types.h"

// Answer 1, or 0 with the error recorded. *out is the store's answer.
int ZaCdbGetVALUEex(ARG* out, VALUE object, Property property, ARG first = 0, ARG second = 0);
int ZaCdbSetVALUEex(ARG* out, VALUE object, Property property, ARG first, ARG second = 0);
int ZaCdbSendVALUEex(ARG* out, VALUE object, StoreMessage message, ARG first = 0, ARG second = 0);

namespace interp {

// What a script's value refers to in the store; other values as they are.
VALUE storeReference(VALUE object);

constexpr uint32_t packedRange(uint16_t start, uint16_t length) { return uint32_t{length} << 16 | start; }

}
