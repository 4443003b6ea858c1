// Types that all libraries of the system share. Read common/result.h and
// common/records.h next.
#pragma once

#include "common/status.h"
#include "platform/types.h"

#include <cstdint>

using namespace platform;

// A script value: bits 26 to 31 give its kind, the others hold it or say where
// it lies. A struct, so that nobody takes it for a number.
struct VALUE {
    uint32_t word = 0;
    friend constexpr bool operator==(VALUE, VALUE) = default;
};

// What is known by a number has it in one table. A header needs no more than these; a source file includes the tables
// whose names it uses.
namespace base {
enum class ObjectClass : uint16_t;   // base/tables/objectclass.h
enum class StoreMessage : uint16_t;  // base/tables/storemessage.h
enum class Notice : uint16_t;        // base/tables/notice.h
}
using namespace base;
enum class Property : uint16_t;       // pcode/properties.def
enum class ScriptError : uint16_t;    // lang/enu/resources/script-errors.txt
enum class ScriptMessage : uint16_t;  // util/resources/symbols.txt

// A record of a book: its stable name (segment << 16 | offset), and its address
// while its segment is locked.
using OH = uint32_t;
using OP = void*;
