// System variables: they belong to no handler and live as long as the runtime.
// Letters' case doesn't matter in their names.
//
// Compiled code names a variable by a key and keeps a handle beside it, so that
// most accesses need no search.
#pragma once

#include "base/value/value.h"

namespace runtime {

struct NamedValues;

#pragma GCC visibility push(default)

// Each makes the table when there is none yet. The key is as compiled: u8 class
// (0 any, 1 number, 2 logical, 3 point), u8, u16, u16, name, NUL. A handle
// begins as 0xFFFFFFFF. False or noValue: no memory, or too many variables.
bool NamedValueFind(NamedValues** table, const void* key, uint32_t* handle);
VALUE NamedValueGet(NamedValues** table, const void* key, uint32_t* handle);
bool NamedValueSet(NamedValues** table, const void* key, uint32_t* handle, VALUE value);
bool NamedValueSetByKey(NamedValues** table, const void* key, VALUE value);

// All variables are as if never named.
void NamedValueClear(NamedValues* table);
void freeNamedValue(NamedValues** table);

// For the collection of frame 0.
void markVariables();
// A sorted list of those that hold something; emptyValue: none does.
VALUE NamedValueNames(const NamedValues* table);

#pragma GCC visibility pop

}
