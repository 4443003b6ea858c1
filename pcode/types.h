// The types of script values that the compiler tells apart and that compiled
// code names. A type id n stands for the script value, -n for its native form.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>

namespace pcode {

// For a table in which rows are found by their numbers.
constexpr size_t roomFor(std::initializer_list<size_t> numbers)
{
    size_t highest = 0;
    for (const size_t number : numbers)
        highest = number > highest ? number : highest;
    return highest + 1;
}

namespace type {
enum : int16_t {
#define VALUETYPE(id, name, text, family, code, bytes, range) name = id,
#include "pcode/types.def"
};
}

enum class TypeClass : uint8_t { Plain, Number, Floating, Integer, String, Enumeration, Object };

// What a native integer may hold; the numbers are operands of OP_CONVERT_NATIVE.
enum class Range : uint8_t { Unsigned = 0, NonNegative = 1, Positive = 2, Signed = 255 };

struct ValueTypeDescriptor {
    const char* name = nullptr;  // null: no type has this id
    TypeClass family = TypeClass::Plain;
    int16_t code = -1;  // names the type in conversion instructions
    uint8_t bytes = 0;  // of the native form in a variable
    Range range = Range::Signed;

    // A stack word has 4 bytes.
    constexpr unsigned stackBytes() const { return bytes == 2 ? 4 : bytes; }
    constexpr bool numeric() const
    {
        return family == TypeClass::Number || family == TypeClass::Floating || family == TypeClass::Integer;
    }
};

inline constexpr auto valueTypes = [] {
    constexpr size_t count = roomFor({
#define VALUETYPE(id, ...) id,
#include "pcode/types.def"
    });
    std::array<ValueTypeDescriptor, count> all;
#define VALUETYPE(id, name, text, family, code, bytes, range) \
    all[id] = {text, TypeClass::family, code, bytes, Range::range};
#include "pcode/types.def"
    return all;
}();

constexpr const ValueTypeDescriptor& valueType(int id) { return valueTypes[size_t(id < 0 ? -id : id)]; }

// Bytes on the stack: the native form has its own size, a script value 4.
constexpr unsigned stackBytes(int id) { return id < 0 ? valueType(id).stackBytes() : id == type::Void ? 0 : 4; }

}
