// Joins frequent sequences of instructions that work on the stack: calls, and what is done
// with their results and with texts. Expressions of variables are in formulas.cpp, the ends
// of loops in steps.cpp. What they look like is decided by the compiler's code generation;
// a sequence that isn't here runs one by one.

#include "runtime/interp/inner/operands.h"

#include "pcode/routinecalls.h"

#include <initializer_list>

using namespace pcode;

namespace interp {

namespace {

// The length of the whole sequence is tested before anything is read, so a caller may look at the
// operands of the instructions it named as soon as this has said yes. It compares the numbers of
// the instructions and nothing else; what their operands must be is for the caller to ask.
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
    // 32 bytes are two numbers of 16, so the address is that of the room behind both operands. Any
    // other distance would put the result elsewhere, which the joined instruction can't express.
    if (code.size() > 1 && code[0].op == OP_PUSH_STACK_ADDRESS && code[0].a == 32 && code[1].op >= OP_ADD
        && code[1].op <= OP_MODULO) {
        // If the result is turned into a value at once, `a` says so, and the conversion counts as
        // used: 3 instructions instead of 2.
        const bool asValue = matches(code, 2, {OP_FROM_NUMBER});
        *made = {.op = uint16_t(OP_TOP_ADD + code[1].op - OP_ADD), .a = asValue};
        return size_t{2} + asValue;
    }
    // A list that would live only until the next routine has read it. Its values are still on the
    // stack, so a pure function can be given them there; `a` keeps the first byte pushed, `value`
    // the function's place in the table.
    if (matches(code, 0,
                {OP_PUSH_BYTE, OP_PUSH_BYTE, OP_CALL_FUNCTION_B, OP_PUSH_STACK_ADDRESS, OP_CALL_ROUTINE_CALLEE_POPS})
        && code[0].value >= 2 && code[2].value == int(Routine::ListFromValues) && code[3].a == 4) {
        const int function = findPureFunction(code[4]);
        if (function < 0 || pureFunctions[size_t(function)].operands != 0)
            return 0;
        *made = {.op = OP_TOP_FOLD, .a = int16_t(code[0].value), .value = function};
        return 5;
    }
    return 0;
}

// A handler's variables get their first values.
size_t joinVariables(std::span<const Instruction> code, Instruction* made)
{
    // The place read and the place written must be the same, as the joined instruction has room
    // for one. Types that have no range, other than realType, stay with the plain conversion.
    if (matches(code, 0, {OP_LOAD_LOCAL32, OP_CONVERT, OP_STORE_LOCAL32}) && code[2].a == code[0].a
        && (code[1].value == realType || rangeOfType(code[1].value) != NoRange)) {
        *made = {.op = OP_TYPED_ARGUMENT, .a = code[0].a, .value = rangeOfType(code[1].value)};
        return 3;
    }
    // Three stores of 0 to -4, -8 and -12 give a count of 3, the lowest place -12, and 6
    // instructions used. The value shares its operand with the count and so has to fit into 16
    // bits: 65536 would come back as 0, and fails with the first pair.
    int count = 0;
    while (count < 64 && matches(code, 2 * size_t(count), {OP_PUSH_DWORD, OP_STORE_LOCAL32})
           && code[2 * size_t(count)].value == int16_t(code[0].value)
           && code[2 * size_t(count) + 1].a == code[1].a - 4 * count)
        count++;
    if (count < 2)
        return 0;
    *made = {.op = OP_FILL, .a = code[2 * size_t(count) - 1].a, .value = Instruction::pair(count, code[0].value)};
    return 2 * size_t(count);
}

// What every handler begins with, and every message.
size_t joinCalls(std::span<const Instruction> code, Instruction* made)
{
    if (matches(code, 0, {OP_ENTER_ARGS, OP_ENTER})) {
        // Room for variables is a move of the stack downwards. One that goes upwards drops
        // something, and stays an instruction of its own.
        const bool hasVariables = code.size() > 2 && code[2].op == OP_ADJUST_STACK && code[2].a < 0;
        *made = {
            .op = OP_BEGIN, .a = int16_t(code[0].value), .value = Instruction::pair(hasVariables ? -code[2].a : 0, 0)};
        return hasVariables ? 3 : 2;
    }
    // 3 and 4 are `self` and `target` for LOAD_SPECIAL. Their order is fixed here because the loop
    // writes the first to `a` and the second to `b`.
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
    // Must stay behind the two sequences above: they begin with the same pair, and would never be
    // found if it were taken first.
    if (matches(code, 0, {OP_LOAD_LOCAL32, OP_DUPLICATE}) && code[1].value == 4) {
        *made = {.op = OP_LOAD_TWICE, .a = code[0].a};
        return 2;
    }
    return 0;
}

size_t joinText(std::span<const Instruction> code, Instruction* made)
{
    // Tried before the pairs, since its first two instructions are one of them. A number wanted
    // from the item is taken in as a sixth.
    if (matches(code, 0, {OP_TO_NATIVE, OP_TEXT_OF_STRING, OP_PUSH_BYTE, OP_CHUNK, OP_STRING_OF_TEXT})
        && code[0].value == textType && code[3].value == ChunkItem) {
        const bool asNumber = matches(code, 5, {OP_TO_NATIVE}) && code[5].value == realType;
        *made = {.op = OP_ITEM_OF_VALUE, .a = asNumber, .value = code[2].value};
        return size_t{5} + asNumber;
    }
    constexpr int after = 2;
    if (matches(code, 0, {OP_TO_NATIVE, OP_TEXT_OF_STRING}) && code[0].value == textType)
        *made = {.op = OP_TEXT_OF_VALUE};
    else if (matches(code, 0, {OP_STRING_OF_TEXT, OP_TO_NATIVE}) && code[1].value == textType)
        *made = {.op = OP_NATIVE_TEXT};
    else if (matches(code, 0, {OP_STRING_OF_TEXT, OP_TO_NATIVE}) && code[1].value == realType)
        *made = {.op = OP_PART_TO_NUMBER};
    else if (matches(code, 0, {OP_JOIN_TEXTS, OP_STORE_SYSVAR}) && code[0].a == 0)
        *made = {.op = OP_APPEND_TO_SYSTEM, .a = 1, .value = code[1].value};
    else if (matches(code, 0, {OP_CHUNK_TARGET, OP_STORE_SYSVAR}) && code[0].value == after)
        *made = {.op = OP_APPEND_TO_SYSTEM, .a = sizeof(CHUNKRECORD) / 4, .value = code[1].value};
    else
        return 0;
    return 2;
}

// What a function has answered.
size_t joinResult(std::span<const Instruction> code, Instruction* made)
{
    // The test for arrays isn't lost: an array is no number, so the loop falls back on the plain
    // instructions, and the first of those complains.
    if (matches(code, 0, {OP_REJECT_ARRAY, OP_TO_NATIVE}) && code[1].value == realType)
        *made = {.op = OP_RESULT_TO_NUMBER};
    else if (matches(code, 0, {OP_REJECT_ARRAY, OP_STORE_LOCAL_VALUE}))
        *made = {.op = OP_STORE_RESULT, .a = code[1].a};
    else
        return 0;
    return 2;
}

// Routines that run no scripts, follow no script values and make at most one text.
bool isLight(Routine routine)
{
    using enum Routine;
    constexpr Routine light[] = {CharCount,  WordCount,  ItemCount, TextlineCount, Offset,
                                 CharToAnsi, AnsiToChar, Uppercase, Lowercase,     Contains,
                                 IsIn,       IsNotIn,    Random,    TextsLess,     TextsNotGreater};
    // Pure arithmetic is recognised by its description: it receives nothing but numbers and writes
    // a number to an address it is given. The others have to be listed.
    const Cfun& row = getCfun(routine);
    const bool onlyComputes = row.result == -type::Number && (row.flags & CFUN_RESULT_BY_ADDRESS)
        && std::ranges::all_of(row.received(), [](int type) { return type == -type::Number; });
    return routineFunctions[size_t(routine)] && (onlyComputes || std::ranges::count(light, routine));
}

uint16_t specialToNative(int type)
{
    switch (type) {
    case realType:
        return OP_AS_NUMBER;
    case textType:
        return OP_AS_TEXT;
    case logicalType:
        return OP_AS_LOGICAL;
    default:
        return rangeOfType(type) != NoRange ? uint16_t{OP_AS_WHOLE} : uint16_t{OP_TO_NATIVE};
    }
}

uint16_t specialConversion(int sizes)
{
    if (sizes == numberToWord || sizes == numberToLong)
        return OP_NUMBER_TO_WHOLE;
    if (sizes == wordToNumber || sizes == longToNumber)
        return OP_WHOLE_TO_NUMBER;
    // Goes by the order of the codes for conversions, so it depends on their numbers. The
    // conversions from and to numbers have been sorted out before.
    if (sizes <= wordToLong || sizes == longToWord || sizes == longToWord + 1)
        return OP_WHOLE_TO_WHOLE;
    return OP_CONVERT_NATIVE;
}

}

Instruction specialise(Instruction i)
{
    // Keeps both operands, so the special instruction still knows all that the general one knew.
    // Where a range is of use, it goes into `a` instead.
    const auto as = [&](int op) { return Instruction{uint16_t(op), i.a, i.value}; };
    switch (i.op) {
    case OP_TO_NATIVE:
        return {specialToNative(i.value), rangeOfType(i.value), i.value};
    case OP_CONVERT:
        return i.value == realType || rangeOfType(i.value) != NoRange
            ? Instruction{OP_STAYS_NUMBER, rangeOfType(i.value), i.value}
            : i;
    case OP_CONVERT_NATIVE:
        return as(specialConversion(i.a));
    case OP_FROM_NATIVE32:
        return i.value == longType || i.value == dwordType ? as(OP_VALUE_OF_LONG) : i;
    case OP_FROM_NATIVE16:
        return i.value == intType    ? as(OP_VALUE_OF_INT)
            : i.value == wordType    ? as(OP_VALUE_OF_WORD)
            : i.value == logicalType ? as(OP_VALUE_OF_LOGICAL)
                                     : i;
    case OP_FROM_NUMBER:
        return as(OP_VALUE_OF_NUMBER);
    case OP_CALL_ROUTINE_CALLEE_POPS:
        return isLight(Routine(i.value)) ? as(OP_CALL_LIGHT_ROUTINE) : i;
    case OP_CALL_FUNCTION_CALLEE_POPS:
    case OP_CALL_FUNCTION_CALLEE_POPS_B:
        return isLight(Routine(i.value)) ? as(OP_CALL_LIGHT_FUNCTION) : i;
    default:
        return i;
    }
}

size_t join(std::span<const Instruction> code, Instruction* made)
{
    // The first group that answers wins. A group that gives 0 has found nothing, and the next one
    // is asked; 1 at the end means that the instruction stands for itself.
    for (const auto attempt : {joinObjects, joinArithmetic, joinVariables, joinText, joinResult, joinCalls})
        if (const size_t used = attempt(code, made))
            return used;
    return 1;
}

}
