// VLREG: the registry for scripts. A path begins with the name of a root; the value "@", or none, is a key's default
// value. Failures are the negative codes of inner/keys.h, as numbers or as bare results (util/resultblocks.h).
//
// Buffers are blocks of the process heap, which scripts get from getMemBlock.
#pragma once

#include "util/resultblocks.h"

// Options of the two setters.
enum RegistryOption : uint32_t {
    RegistryOverwrite = 1,
    RegistryKeyMustExist = 2,
    RegistryValueMustExist = 4,
    RegistryVolatileKey = 8,
    RegistryLongData = 16,
};

#pragma GCC visibility push(default)

// Of texts and of numbers.
OSSTRING32 RegistryGetKey(const char* path, const char* name);
// The bytes copied; without a buffer, those needed.
int32_t RegistryGetBinaryKey(const char* path, const char* name, Addr32 buffer, uint16_t size);
int32_t RegistryGetValueSize(const char* path, const char* name);
// "REG_SZ" and its like.
OSSTRING32 RegistryGetValueType(const char* path, const char* name);

// Names, with commas between them.
OSSTRING32 RegistryKeyList(const char* path);
OSSTRING32 RegistryValueList(const char* path);

// These answer 0 when done. Without data the default value goes.
int32_t RegistrySetKey(const char* path, const char* name, const char* type, const char* text, uint32_t options);
int32_t RegistrySetBinaryKey(const char* path, const char* name, const char* type, Addr32 data, uint16_t size,
                             uint32_t options);
int32_t RegistryRemoveValue(const char* path, const char* name);
// withSubkeys is "true", "t" or "1", or their opposites.
int32_t RegistryRemoveKey(const char* path, const char* withSubkeys);

#pragma GCC visibility pop
