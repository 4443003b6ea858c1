// Instructions of compiled scripts: their numbers, sizes and effect on the
// stack, for the emitter, the machine and whoever walks through code.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace pcode {

enum Opcode : uint8_t {
#define OPCODE(number, name, operands, takes, leaves) name = number,
#include "pcode/opcodes.def"
};

// What follows the opcode byte, packed and little-endian. A frame offset is a
// signed word added to the frame pointer. A label is the signed distance from
// the end of its own two bytes to the target; a name lies in the literal pool
// behind the code, so its distance is unsigned.
enum class Operands : uint8_t {
    None,
    Byte,
    Type,  // conversion code of a type
    Word,
    Dword,
    Qword,
    Frame,
    StackOffset,  // signed word
    Label,
    PoolLabel,
    SizesAndCheck,   // 2 bytes
    FrameAndOffset,  // frame offset of a base address, signed word added to it
    FrameAndName,
    FrameOffsetAndName,
    Routine,
    RoutineAndBytes,  // routine id, byte: bytes to drop after the call
    ModeAndNumber,    // byte, word: message number
    NameAndMode,
    NameModeAndBytes,  // name, byte, word: bytes of the arguments
    Native,            // dword: number of a linked function
};

constexpr unsigned operandBytes(Operands operands)
{
    constexpr uint8_t bytes[] = {0, 1, 1, 2, 4, 8, 2, 2, 2, 2, 2, 4, 4, 6, 2, 3, 3, 3, 5, 4};
    static_assert(std::size(bytes) == std::size_t(Operands::Native) + 1);
    return bytes[size_t(operands)];
}

// Stack effects that the instruction itself decides; opcodes.def explains them.
enum StackRule : int8_t {
    ByOperand = -1,
    ByCount = -2,
    ByCall = -3,
    ByRoutine = -4,
    ByNative = -5,
    ByType = -6,
    ByAccessor = -7,
    ByConversion = -8,
};

struct OpcodeInfo {
    const char* name;
    Operands operands;
    int8_t takes;  // bytes, or a StackRule
    int8_t leaves;

    // Of the whole instruction.
    constexpr unsigned length() const { return 1 + operandBytes(operands); }
};

inline constexpr OpcodeInfo opcodes[] = {
#define OPCODE(number, name, operands, takes, leaves) {#name, Operands::operands, takes, leaves},
#include "pcode/opcodes.def"
};

static_assert(
    [] {
        int next = 0;
#define OPCODE(number, name, operands, takes, leaves) \
    if (number != next++) \
        return false;
#include "pcode/opcodes.def"
        return next == 127;
    }(),
    "row n describes opcode n");

}
