// Instructions for single types: conversions and routines that are done in the loop, or without a frame in the heap.

#include "runtime/machine/inner/calls.h"

#include "pcode/routinecalls.h"

#include <algorithm>

using namespace pcode;

namespace runtime {
namespace {

// Routines that run no scripts, follow no script values and make at most one text.
bool isLight(Routine routine)
{
    using enum Routine;
    // Named one by one because their arguments or results aren't all numbers, or so that they are
    // taken in any case. The second test below finds the routines that only compute without a
    // list.
    constexpr Routine light[] = {CharCount,  WordCount,  ItemCount, TextlineCount, Offset,
                                 CharToAnsi, AnsiToChar, Uppercase, Lowercase,     Contains,
                                 IsIn,       IsNotIn,    Random,    TextsLess,     TextsNotGreater};
    const Cfun& row = getCfun(routine);
    // Number in and number out, with the result by address. A routine that receives nothing passes
    // as well, since all_of holds for an empty range.
    const bool onlyComputes = row.result == -type::Number && (row.flags & CFUN_RESULT_BY_ADDRESS)
        && std::ranges::all_of(row.received(), [](int type) { return type == -type::Number; });
    // Without an entry in routineFunctions there is nothing to call directly, so even a listed
    // routine keeps its general call.
    return routineFunctions[size_t(routine)] && (onlyComputes || std::ranges::count(light, routine));
}

// Picks by type alone. What has neither a case of its own nor a range keeps OP_TO_NATIVE, so each
// type gets an instruction.
uint16_t specialToNative(int type)
{
    switch (type) {
    case TypeCode::Real:
        return OP_AS_NUMBER;
    case KindString:
        return OP_AS_TEXT;
    case TypeCode::Logical:
        return OP_AS_LOGICAL;
    default:
        return rangeOfType(type) != NoRange ? uint16_t{OP_AS_WHOLE} : uint16_t{OP_TO_NATIVE};
    }
}

// effectOf reads this operand as two sizes, the source in bits 2 and 3 and the target in bits 0
// and 1: 6 takes 4 bytes and leaves 8. Pairs without a short form stay general.
uint16_t specialConversion(int sizes)
{
    if (sizes == numberToWord || sizes == numberToLong)
        return OP_NUMBER_TO_WHOLE;
    if (sizes == wordToNumber || sizes == longToNumber)
        return OP_WHOLE_TO_NUMBER;
    if (sizes <= wordToLong || sizes == longToWord || sizes == longToWord + 1)
        return OP_WHOLE_TO_WHOLE;
    return OP_CONVERT_NATIVE;
}

}

Instruction specialise(Instruction i)
{
    // Only the opcode changes; both operands go along.
    const auto as = [&](int op) { return Instruction{uint16_t(op), i.a, i.value}; };
    switch (i.op) {
    case OP_TO_NATIVE:
        // The range goes into the first operand, while the type stays in the second for the
        // general form.
        return {specialToNative(i.value), rangeOfType(i.value), i.value};
    case OP_CONVERT: {
        // The flag is masked for the test only. The new instruction still carries it in its value.
        const int type = i.value & ~mayBeLeftOut;
        return type == TypeCode::Real || rangeOfType(type) != NoRange
            ? Instruction{OP_STAYS_NUMBER, rangeOfType(type), i.value}
            : i;
    }
    case OP_CONVERT_NATIVE:
        return as(specialConversion(i.a));
    case OP_FROM_NATIVE32:
        return i.value == TypeCode::Long || i.value == TypeCode::Dword ? as(OP_VALUE_OF_LONG) : i;
    case OP_FROM_NATIVE16:
        return i.value == TypeCode::Int    ? as(OP_VALUE_OF_INT)
            : i.value == TypeCode::Word    ? as(OP_VALUE_OF_WORD)
            : i.value == TypeCode::Logical ? as(OP_VALUE_OF_LOGICAL)
                                           : i;
    case OP_FROM_NUMBER:
        return as(OP_VALUE_OF_NUMBER);
    case OP_CALL_ROUTINE_CALLEE_POPS:
        return isLight(Routine(i.value)) ? as(OP_CALL_LIGHT_ROUTINE) : i;
    case OP_CALL_FUNCTION_CALLEE_POPS:
    case OP_CALL_FUNCTION_CALLEE_POPS_B:
        // Both function variants end in the same light instruction; the value is still the
        // routine's number.
        return isLight(Routine(i.value)) ? as(OP_CALL_LIGHT_FUNCTION) : i;
    default:
        return i;
    }
}

}
