// Joins the sequences of instructions in which scripts spend most of their time:
// sums, comparisons and counting with variables. What they look like is decided
// by the compiler's code generation; a sequence that isn't here runs as it is.

#include "runtime/interp/inner/calls.h"

#include <initializer_list>
#include <optional>

using namespace pcode;

namespace interp {

namespace {

// Operands of conversions.
constexpr int realType = 40, signedCheck = 0x83, positiveCheck = 0x82;
constexpr int numberToLong = 13, longToNumber = 7, numberToWord = 12, longToWord = 4, wordToNumber = 3;

bool matches(std::span<const Instruction> code, size_t from, std::initializer_list<int> ops)
{
    if (code.size() < from + ops.size())
        return false;
    for (const int op : ops)
        if (code[from++].op != op)
            return false;
    return true;
}

// A number that can be an operand: a variable, or a small constant.
struct Operand {
    int16_t value;
    bool isVariable;
};

std::optional<Operand> operandOf(const Instruction& push)
{
    if (push.op == OP_LOAD_LOCAL128)
        return Operand{push.a, true};
    if (push.op >= OP_PUSH_NUMBER_BYTE && push.op <= OP_PUSH_NUMBER_DWORD && push.value == int16_t(push.value))
        return Operand{int16_t(push.value), false};
    return {};
}

// [room, x, y, address of the room, routine], and perhaps the store behind it.
size_t joinArithmetic(std::span<const Instruction> code, Instruction* made)
{
    if (code.size() > 1 && code[0].op == OP_PUSH_STACK_ADDRESS && code[0].a == 32 && code[1].op >= OP_ADD
        && code[1].op <= OP_MULTIPLY) {
        const bool asValue = matches(code, 2, {OP_FROM_NUMBER});
        *made = {.op = uint16_t(OP_TOP_ADD + code[1].op - OP_ADD), .a = asValue};
        return size_t{2} + asValue;
    }
    if (code.size() < 5 || code[0].op != OP_ADJUST_STACK || code[0].a != -16 || code[3].op != OP_PUSH_STACK_ADDRESS
        || code[3].a != 32 || code[4].op < OP_ADD || code[4].op > OP_MULTIPLY)
        return 0;
    auto x = operandOf(code[1]), y = operandOf(code[2]);
    if (x && y && !x->isVariable && code[4].op != OP_SUBTRACT)
        std::swap(x, y);
    if (!x || !y || !x->isVariable)
        return 0;
    const bool stores = code.size() > 5 && code[5].op == OP_STORE_LOCAL128;
    constexpr int bases[2][2] = {{OP_PUSH_ADD_LI, OP_PUSH_ADD_LL}, {OP_ADD_LI, OP_ADD_LL}};
    *made = {.op = uint16_t(bases[stores][y->isVariable] + code[4].op - OP_ADD),
             .a = stores ? code[5].a : int16_t(0),
             .value = Instruction::pair(x->value, y->value)};
    return stores ? 6 : 5;
}

// [x, y, comparison, jump]
size_t joinComparison(std::span<const Instruction> code, Instruction* made)
{
    if (code.size() < 4 || code[2].op < OP_LESS || code[2].op > OP_EQUAL
        || (code[3].op != OP_JUMP_IF_FALSE && code[3].op != OP_JUMP_IF_TRUE))
        return 0;
    auto x = operandOf(code[0]), y = operandOf(code[1]);
    if (code[0].op == OP_CONVERT_NATIVE && code[0].a == wordToNumber && y && !y->isVariable && code[2].op == OP_EQUAL
        && code[3].op == OP_JUMP_IF_FALSE) {
        *made = {.op = OP_UNLESS_WORD_EQUAL,
                 .a = int16_t(code[0].value & 0x80),
                 .value = Instruction::pair(y->value, code[3].value)};
        return 4;
    }
    if (!x || !y || (!x->isVariable && !y->isVariable))
        return 0;
    int comparison = code[2].op - OP_LESS;
    bool jumpsWhenTrue = code[3].op == OP_JUMP_IF_TRUE;
    if (!x->isVariable) {
        // 0 < n is the contrary of n <= 0.
        std::swap(x, y);
        if (code[2].op != OP_EQUAL) {
            comparison = 1 - comparison;
            jumpsWhenTrue = !jumpsWhenTrue;
        }
    }
    constexpr int bases[2][2] = {{OP_UNLESS_LESS_LI, OP_UNLESS_LESS_LL}, {OP_JUMP_LESS_LI, OP_JUMP_LESS_LL}};
    *made = {.op = uint16_t(bases[jumpsWhenTrue][y->isVariable] + comparison),
             .a = x->value,
             .value = Instruction::pair(y->value, code[3].value)};
    return 4;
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
    if (matches(code, 0, {OP_LOAD_LOCAL32, OP_DUPLICATE}) && code[1].value == 4) {
        *made = {.op = OP_LOAD_TWICE, .a = code[0].a};
        return 2;
    }
    return 0;
}

constexpr int textType = 9;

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

// Arguments of handlers are script values, most often small whole numbers.
size_t joinValues(std::span<const Instruction> code, Instruction* made)
{
    if (matches(code, 0, {OP_ADJUST_STACK, OP_LOAD_LOCAL32, OP_TO_NATIVE, OP_PUSH_NUMBER_BYTE, OP_PUSH_STACK_ADDRESS})
        && code[0].a == -16 && code[2].value == realType && code[4].a == 32
        && (matches(code, 5, {OP_ADD, OP_FROM_NUMBER}) || matches(code, 5, {OP_SUBTRACT, OP_FROM_NUMBER}))) {
        const int more = code[5].op == OP_ADD ? code[3].value : -code[3].value;
        *made = {.op = OP_VALUE_PLUS, .a = code[1].a, .value = Instruction::pair(more, 0)};
        return 7;
    }
    if (matches(code, 0, {OP_REJECT_ARRAY, OP_TO_NATIVE}) && code[1].value == realType) {
        *made = {.op = OP_RESULT_TO_NUMBER};
        return 2;
    }
    if (matches(code, 0, {OP_LOAD_LOCAL32, OP_TO_NATIVE, OP_PUSH_NUMBER_BYTE, OP_LESS, OP_JUMP_IF_FALSE})
        && code[1].value == realType) {
        *made = {.op = OP_UNLESS_VALUE_LESS, .a = code[0].a, .value = Instruction::pair(code[2].value, code[4].value)};
        return 5;
    }
    return 0;
}

}

bool isJoinedJump(uint16_t op)
{
    return (op >= OP_JUMP_LESS_LL && op <= OP_STEP_NUMBER_BY) || op == OP_UNLESS_VALUE_LESS;
}

size_t join(std::span<const Instruction> code, Instruction* made)
{
    for (const auto attempt :
         {joinStep, joinArithmetic, joinComparison, joinElement, joinLength, joinText, joinValues, joinCalls})
        if (const size_t used = attempt(code, made))
            return used;
    return 1;
}

}
