// Joins the sequences by which scripts get at objects and read their properties. What the
// instructions remember of them is told in known.h.

#include "runtime/interp/inner/calls.h"

#include "base/store/objectclass.h"
#include "base/value/chunks.h"
#include "base/value/typecodes.h"

using namespace pcode;

namespace interp {

namespace {

using Sequence = std::span<const Instruction>;

bool startsWith(Sequence code, std::initializer_list<int> ops)
{
    return code.size() >= ops.size() && std::ranges::equal(code.first(ops.size()), ops, {}, &Instruction::op);
}

bool convertsToObject(Sequence code) { return startsWith(code, {OP_CONVERT}) && isObjectType(code[0].value); }

bool convertsToNumber(Sequence code)
{
    return startsWith(code, {OP_TO_NATIVE}) && code[0].value >= TypeCode::Real
        && code[0].value <= TypeCode::PositiveLong;
}

bool convertsToText(Sequence code) { return startsWith(code, {OP_TO_NATIVE}) && code[0].value == textType; }

// Whether the value on top is only looked at, and gone afterwards.
bool onlyReads(Sequence code)
{
    if (convertsToText(code))
        return startsWith(code, {OP_TO_NATIVE, OP_TEXT_OF_STRING})
            || (startsWith(code, {OP_TO_NATIVE, OP_CALL_FUNCTION_CALLEE_POPS})
                && code[1].value == int(Routine::CharCount));
    if (convertsToNumber(code))
        return true;
    // What it is compared with.
    if (startsWith(code, {OP_PUSH_CODE_ADDRESS, OP_LITERAL_STRING}))
        code = code.subspan(2);
    else if (startsWith(code, {OP_LOAD_LOCAL32}) || startsWith(code, {OP_LOAD_SHARED}))
        code = code.subspan(1);
    return startsWith(code, {OP_VALUES_EQUAL}) || startsWith(code, {OP_VALUES_DIFFER});
}

bool isGetter(const Instruction& call)
{
    using enum Routine;
    constexpr Routine getters[] = {PropGetBool,  PropGetWord,  PropGetRect, PropGetString,
                                   PropGetDword, PropGetPoint, PropGetValue};
    return (call.op == OP_CALL_FUNCTION_CALLEE_POPS || call.op == OP_CALL_FUNCTION_CALLEE_POPS_B)
        && std::ranges::count(getters, Routine(call.value));
}

// "item 2 of position of ...": one of the numbers, without the text of all of them.
size_t joinCoordinate(Routine getter, Sequence code, Instruction* made)
{
    const bool isPoint =
        getter == Routine::PropGetPoint && startsWith(code, {OP_FROM_NATIVE32}) && code[0].value == KindPoint;
    code = code.subspan(isPoint);
    if ((!isPoint && getter != Routine::PropGetRect) || !convertsToText(code)
        || !startsWith(code, {OP_TO_NATIVE, OP_TEXT_OF_STRING, OP_PUSH_BYTE, OP_CHUNK, OP_STRING_OF_TEXT})
        || code[3].value != ChunkItem || code[2].value < 1 || code[2].value > (isPoint ? 2 : 4))
        return 0;
    made->op = isPoint ? OP_ITEM_OF_POINT : OP_ITEM_OF_RECT;
    made->value = Instruction::pair(made->b(), (code[2].value - 1) * 2 + convertsToNumber(code.subspan(5)));
    return size_t{5} + isPoint;
}

size_t joinProperty(Sequence code, Instruction* made)
{
    const bool ofVariable = code[0].op == OP_LOAD_LOCAL32 && code[0].a != 0;
    size_t used = ofVariable;
    // Every object is of this type.
    if (convertsToObject(code.subspan(used)) && code[used].value == TypeCode::Object)
        used++;
    if (code.size() < used + 2 || code[used].op != OP_PUSH_WORD || !isGetter(code[used + 1]))
        return 0;
    const auto getter = Routine(code[used + 1].value);
    const Sequence rest = code.subspan(used + 2);
    const bool isInHeap = getter == Routine::PropGetString || getter == Routine::PropGetRect;
    *made = {.op = uint16_t(isInHeap && !onlyReads(rest) ? OP_COPY_OF_PROPERTY : OP_PROPERTY),
             .a = ofVariable ? code[0].a : int16_t{0},
             .value = int32_t(questionOf(Property(code[used].value), getter))};
    return used + 2 + joinCoordinate(getter, rest, made);
}

// A variable that is to hold an object, for a message or a user property.
size_t joinVariable(Sequence code, Instruction* made)
{
    // The place that is about to get it is cleared first.
    const bool clears =
        startsWith(code, {OP_PUSH_DWORD, OP_STORE_LOCAL32, OP_LOAD_LOCAL32, OP_CONVERT, OP_STORE_LOCAL32})
        && code[0].value == int32_t(noValue.word) && code[1].a == code[4].a && code[1].a != code[2].a;
    code = code.subspan(clears ? 2 : 0);
    if (code.size() < 3 || code[0].op != OP_LOAD_LOCAL32 || !convertsToObject(code.subspan(1)))
        return 0;
    if (code[2].op == OP_STORE_LOCAL32)
        *made = {.op = OP_MOVE_OBJECT, .a = code[0].a, .value = Instruction::pair(code[1].value, code[2].a)};
    else if (code[2].op == OP_DUPLICATE && code[2].value == 4)
        *made = {.op = OP_LOAD_OBJECT_TWICE, .a = code[0].a, .value = code[1].value};
    else
        return 0;
    return clears ? 5 : 3;
}

}

size_t joinObjects(std::span<const Instruction> code, Instruction* made)
{
    for (const auto attempt : {joinProperty, joinVariable})
        if (const size_t used = attempt(code, made))
            return used;
    return 0;
}

}
