// Joins frequent sequences of instructions: counting, elements of arrays, calls and
// texts; calculations are in formulas.cpp. What they look like is decided by the
// compiler's code generation; a sequence that isn't here runs as it is.

#include "runtime/interp/inner/calls.h"

#include <initializer_list>

using namespace pcode;

namespace interp {

namespace {

bool matches(std::span<const Instruction> code, size_t from, std::initializer_list<int> ops)
{
    if (code.size() < from + ops.size())
        return false;
    for (const int op : ops)
        if (code[from++].op != op)
            return false;
    return true;
}

// With operands that calls have left on the stack.
size_t joinArithmetic(std::span<const Instruction> code, Instruction* made)
{
    if (code.size() > 1 && code[0].op == OP_PUSH_STACK_ADDRESS && code[0].a == 32 && code[1].op >= OP_ADD
        && code[1].op <= OP_MULTIPLY) {
        const bool asValue = matches(code, 2, {OP_FROM_NUMBER});
        *made = {.op = uint16_t(OP_TOP_ADD + code[1].op - OP_ADD), .a = asValue};
        return size_t{2} + asValue;
    }
    if (matches(code, 0, {OP_CONVERT_NATIVE, OP_PUSH_NUMBER_BYTE, OP_EQUAL, OP_JUMP_IF_FALSE})
        && code[0].a == wordToNumber) {
        *made = {.op = OP_UNLESS_WORD_EQUAL,
                 .a = int16_t(code[0].value & 0x80),
                 .value = Instruction::pair(code[1].value, code[3].value)};
        return 4;
    }
    return 0;
}

// The end of a loop that counts: the variable goes up, and if it has not passed
// the bound, back to the top.
size_t joinStep(std::span<const Instruction> code, Instruction* made)
{
    const auto step = [&](Joined op, int variable, int bound, size_t used) {
        *made = {.op = op, .a = int16_t(variable), .value = Instruction::pair(bound, code[used - 1].value)};
        return used;
    };
    if (matches(code, 0, {OP_INCREMENT_LOCAL, OP_LOAD_LOCAL32, OP_LOAD_LOCAL32, OP_AT_LEAST, OP_JUMP_IF_TRUE})
        && code[1].a == code[0].a)
        return step(OP_STEP_LONG, code[0].a, code[2].a, 5);

    // By any number: the bound, the step and its direction have slots side by side.
    if (matches(code, 0,
                {OP_LOAD_LOCAL32, OP_LOAD_LOCAL32, OP_ADD_LONGS, OP_STORE_LOCAL32, OP_LOAD_LOCAL32, OP_LOAD_LOCAL32,
                 OP_LOAD_LOCAL16, OP_LONG_REACHES, OP_JUMP_IF_TRUE})
        && code[3].a == code[0].a && code[4].a == code[0].a && code[1].a == code[5].a - 4 && code[6].a == code[5].a - 8)
        return step(OP_STEP_BY, code[0].a, code[5].a, 9);

    if (matches(code, 0,
                {OP_LOAD_LOCAL128, OP_CONVERT_NATIVE, OP_INCREMENT_TOP, OP_CONVERT_NATIVE, OP_STORE_LOCAL128,
                 OP_LOAD_LOCAL128, OP_CONVERT_NATIVE, OP_LOAD_LOCAL32, OP_AT_LEAST, OP_JUMP_IF_TRUE})
        && code[4].a == code[0].a && code[5].a == code[0].a && code[1].a == numberToLong && code[3].a == longToNumber
        && code[6].a == numberToLong && code[1].value == signedCheck && code[3].value == signedCheck
        && code[6].value == signedCheck)
        return step(OP_STEP_WHOLE, code[0].a, code[7].a, 10);

    if (matches(code, 0,
                {OP_ADJUST_STACK, OP_LOAD_LOCAL128, OP_PUSH_STACK_ADDRESS, OP_NEXT_NUMBER, OP_DUPLICATE,
                 OP_STORE_LOCAL128, OP_LOAD_LOCAL128, OP_NOT_GREATER, OP_JUMP_IF_TRUE})
        && code[0].a == -16 && code[2].a == 16 && code[4].value == 16 && code[5].a == code[1].a)
        return step(OP_STEP_NUMBER, code[1].a, code[6].a, 9);

    if (matches(code, 0,
                {OP_ADJUST_STACK, OP_LOAD_LOCAL128, OP_LOAD_LOCAL128, OP_PUSH_STACK_ADDRESS, OP_ADD, OP_DUPLICATE,
                 OP_STORE_LOCAL128, OP_LOAD_LOCAL128, OP_LOAD_LOCAL16, OP_NUMBER_REACHES, OP_JUMP_IF_TRUE})
        && code[0].a == -16 && code[3].a == 32 && code[5].value == 16 && code[6].a == code[1].a
        && code[2].a == code[7].a - 16 && code[8].a == code[7].a - 20)
        return step(OP_STEP_NUMBER_BY, code[1].a, code[7].a, 11);
    return 0;
}

// Elements of arrays with one index. The index is converted, then come the number
// of indexes and the array; whoever writes keeps the array in a slot meanwhile.
size_t joinElement(std::span<const Instruction> code, Instruction* made)
{
    if (matches(code, 0, {OP_LOAD_LOCAL32, OP_SET_WORD}) || matches(code, 0, {OP_LOAD_LOCAL32, OP_SET_DWORD})
        || matches(code, 0, {OP_LOAD_LOCAL32, OP_SET_VALUE})) {
        const int kind = code[1].op == OP_SET_WORD ? 0 : code[1].op == OP_SET_DWORD ? 1 : 2;
        *made = {.op = uint16_t(OP_SET_WORD_IN + kind), .a = code[0].a};
        return 2;
    }
    const bool isLong = matches(code, 0, {OP_LOAD_LOCAL32, OP_CONVERT_NATIVE}) && code[1].a == longToWord;
    const bool isNumber = matches(code, 0, {OP_LOAD_LOCAL128, OP_CONVERT_NATIVE}) && code[1].a == numberToWord;
    if ((!isLong && !isNumber) || code[1].value != positiveCheck || code.size() < 5
        || (code[2].op != OP_PUSH_BYTE && code[2].op != OP_PUSH_WORD) || uint8_t(code[2].value) != 1
        || code[3].op != OP_LOAD_LOCAL32)
        return 0;
    const int16_t index = code[0].a, array = code[3].a;
    // A small constant into an element.
    if (matches(code, 4, {OP_STORE_LOCAL32, OP_PUSH_BYTE, OP_LOAD_LOCAL32}) && code[2].value == 0x101 && code.size() > 7
        && (code[7].op == OP_SET_WORD || code[7].op == OP_SET_DWORD) && code[6].a == code[4].a) {
        *made = {.op = uint16_t((isLong ? OP_PUT_WORD_LONG : OP_PUT_WORD_NUMBER) + (code[7].op == OP_SET_DWORD)),
                 .a = index,
                 .value = Instruction::pair(array, code[5].value)};
        return 8;
    }
    if (code[4].op == OP_STORE_LOCAL32 && code[2].value == 0x101) {
        *made = {.op = uint16_t(isLong ? OP_INDEX_LONG : OP_INDEX_NUMBER),
                 .a = index,
                 .value = Instruction::pair(array, code[4].a)};
        return 5;
    }
    const int kind = code[4].op == OP_GET_WORD ? 0
        : code[4].op == OP_GET_DWORD           ? 1
        : code[4].op == OP_GET_VALUE           ? 2
                                               : -1;
    if (kind < 0)
        return 0;
    *made = {.op = uint16_t((isLong ? OP_GET_WORD_LONG : OP_GET_WORD_NUMBER) + kind),
             .a = index,
             .value = Instruction::pair(array, 0)};
    return 5;
}

// What every handler begins with, and every message.
size_t joinCalls(std::span<const Instruction> code, Instruction* made)
{
    if (matches(code, 0, {OP_ENTER_ARGS, OP_ENTER})) {
        const bool hasVariables = code.size() > 2 && code[2].op == OP_ADJUST_STACK && code[2].a < 0;
        *made = {
            .op = OP_BEGIN, .a = int16_t(code[0].value), .value = Instruction::pair(hasVariables ? -code[2].a : 0, 0)};
        return hasVariables ? 3 : 2;
    }
    if (matches(code, 0, {OP_LOAD_SPECIAL, OP_STORE_LOCAL32, OP_LOAD_SPECIAL, OP_STORE_LOCAL32}) && code[0].value == 3
        && code[2].value == 4) {
        *made = {.op = OP_KEEP_OBJECTS, .a = code[1].a, .value = Instruction::pair(code[3].a, 0)};
        return 4;
    }
    if (matches(code, 0, {OP_CONVERT, OP_STORE_LOCAL_VALUE})) {
        *made = {.op = OP_STORE_AS, .a = code[1].a, .value = code[0].value};
        return 2;
    }
    if (matches(code, 0, {OP_LOAD_LOCAL32, OP_DUPLICATE, OP_SEND_ACCESSOR}) && code[1].value == 4
        && code[2].a == MessageGet) {
        *made = {.op = OP_ASK, .a = code[0].a, .value = code[2].value};
        return 3;
    }
    if (matches(code, 0, {OP_LOAD_LOCAL32, OP_DUPLICATE, OP_SEND_NAMED, OP_PUSH_BYTE, OP_CALL_LOCAL})
        && code[1].value == 4 && code[2].a == MessageHandle) {
        *made = {.op = OP_TELL, .a = code[0].a, .value = Instruction::pair(code[3].value, code[2].value)};
        return 5;
    }
    if (matches(code, 0, {OP_LOAD_LOCAL32, OP_DUPLICATE}) && code[1].value == 4) {
        *made = {.op = OP_LOAD_TWICE, .a = code[0].a};
        return 2;
    }
    return 0;
}

// How long a text is, without making one of a part.
size_t joinLength(std::span<const Instruction> code, Instruction* made)
{
    const bool ofPart = code[0].op == OP_STRING_OF_TEXT;
    const std::span<const Instruction> rest = code.subspan(ofPart);
    if (!matches(rest, 0, {OP_TO_NATIVE, OP_CALL_FUNCTION_CALLEE_POPS}) || rest[0].value != textType
        || rest[1].value != int(pcode::Routine::CharCount))
        return 0;
    const bool asNumber = matches(rest, 2, {OP_CONVERT_NATIVE}) && rest[2].a == wordToNumber;
    *made = {.op = uint16_t(ofPart ? OP_PART_LENGTH : OP_VALUE_LENGTH), .a = asNumber};
    return size_t{2} + ofPart + asNumber;
}

size_t joinText(std::span<const Instruction> code, Instruction* made)
{
    if (matches(code, 0, {OP_STRING_OF_TEXT, OP_PUSH_CODE_ADDRESS, OP_LITERAL_STRING, OP_VALUES_EQUAL})) {
        *made = {.op = OP_PART_IS, .value = code[1].value};
        return 4;
    }
    if (matches(code, 0, {OP_PUSH_CODE_ADDRESS, OP_LITERAL_STRING, OP_VALUES_EQUAL})) {
        *made = {.op = OP_VALUE_IS, .value = code[0].value};
        return 3;
    }
    if (matches(code, 0, {OP_TO_NATIVE, OP_TEXT_OF_STRING}) && code[0].value == textType)
        *made = {.op = OP_TEXT_OF_VALUE};
    else if (matches(code, 0, {OP_STRING_OF_TEXT, OP_TO_NATIVE}) && code[1].value == textType)
        *made = {.op = OP_NATIVE_TEXT};
    else if (matches(code, 0, {OP_STRING_OF_TEXT, OP_TO_NATIVE}) && code[1].value == realType)
        *made = {.op = OP_PART_TO_NUMBER};
    else
        return 0;
    return 2;
}

// Script values on their way into variables and calls, and back.
size_t joinValues(std::span<const Instruction> code, Instruction* made)
{
    const auto stores = [&](size_t at) {
        return matches(code, at, {OP_STORE_LOCAL32}) || matches(code, at, {OP_STORE_LOCAL_VALUE});
    };
    if (matches(code, 0, {OP_PUSH_DWORD, OP_FROM_NATIVE32}) && code[1].value == dwordType
        && uint32_t(code[0].value) < 0x2000000) {
        const auto word = int32_t(makeValue(KindInteger, uint32_t(code[0].value)).word);
        *made = stores(2) ? Instruction{OP_STORE_CONSTANT, code[2].a, word} : Instruction{OP_PUSH_DWORD, 0, word};
        return size_t{2} + stores(2);
    }
    if (matches(code, 0, {OP_PUSH_DWORD, OP_STORE_LOCAL32}))
        *made = {.op = OP_STORE_CONSTANT, .a = code[1].a, .value = code[0].value};
    else if (matches(code, 0, {OP_PUSH_CODE_ADDRESS, OP_LITERAL_STRING})
             || matches(code, 0, {OP_PUSH_CODE_ADDRESS, OP_LITERAL_DOUBLE}))
        *made = {.op = OP_PUSH_LITERAL,
                 .a = int16_t(code[1].op == OP_LITERAL_STRING ? KindLitStr : KindLitDbl),
                 .value = code[0].value};
    else if ((code[0].op == OP_LOAD_LOCAL32 || code[0].op == OP_LOAD_SHARED)
             && matches(code, 1, {OP_STORE_LOCAL_VALUE}))
        *made = {.op = OP_MOVE_VALUE, .a = code[1].a, .value = Instruction::pair(code[0].a, 0)};
    else if (matches(code, 0, {OP_REJECT_ARRAY, OP_TO_NATIVE}) && code[1].value == realType)
        *made = {.op = OP_RESULT_TO_NUMBER};
    else
        return 0;
    return 2;
}

}

bool isJoinedJump(uint16_t op) { return (op >= OP_UNLESS_WORD_EQUAL && op <= OP_STEP_NUMBER_BY) || op >= firstJumping; }

size_t join(std::span<const Instruction> code, Instruction* made)
{
    for (const auto attempt :
         {joinStep, joinObjects, joinArithmetic, joinElement, joinLength, joinText, joinValues, joinCalls})
        if (const size_t used = attempt(code, made))
            return used;
    return 1;
}

}
