// The less usual cases of the instructions of formulas, once for all combinations of kinds.

#include "runtime/machine/inner/operands.h"

#include <cmath>

using namespace pcode;

namespace runtime {
namespace {

// Does arithmetic and comparisons for instructions whose operands come in unusual kinds, and
// writes list elements whose values lie in the heap. The kinds are decoded from the opcode; fetch
// turns each operand into a Number, and a table indexed by the operation finishes the work. A
// second table holds routines that depend on their numbers alone; a call is matched to it by
// position. Nothing here raises a script error itself: false, -1, 0 or null tells the caller that
// the case was not handled, and NaN stands for a number that could not be formed.
bool fetch(const uint8_t* fp, const Code* code, OperandKind kind, int16_t operand, Number* number)
{
    switch (kind) {
    case OperandKind::Number:
        *number = load<Number>(fp + operand);
        break;
    case OperandKind::Value:
        return numberOf(load<VALUE>(fp + operand), number);
    case OperandKind::Long:
        *number = Number::of(load<int32_t>(fp + operand));
        break;
    case OperandKind::Small:
        *number = Number::of(int32_t{operand});
        break;
    case OperandKind::Real:
        *number = Number::of(realAt<OperandKind::Real>(fp, code, operand));
    }
    return true;
}

// The second argument is ignored; it gives functions of one number the same signature as those of
// two, so that one table holds both.
template<double (*function)(double)> Number ofOne(Number x, Number) { return Number::of(function(x.asReal())); }
template<double (*function)(double, double)> Number ofTwo(Number x, Number y)
{
    return Number::of(function(x.asReal(), y.asReal()));
}

// Whole numbers are quicker for whatever follows. They have no -0.
template<Number (*function)(Number, Number)> Number wholeIfItIs(Number x, Number y)
{
    const Number result = function(x, y);
    const double real = result.real();
    // The range test comes first because casting NaN or a larger number to int32_t is undefined.
    // Then the round trip must give back the same bits: 2.0 becomes whole 2, 2.5 comes back as 2.0
    // and stays real, and -0 comes back as 0 and stays real too.
    return std::fabs(real) < INT32_MAX && Number::of(double(int32_t(real))).whole == result.whole
        ? Number::of(int32_t(real))
        : result;
}

template<int32_t (*function)(int32_t, int32_t)> Number ofBits(Number x, Number y)
{
    return x.isWhole && y.isWhole ? Number::of(function(x.integer(), y.integer())) : Number::of(double{NAN});
}

double checkedPower(double base, double exponent)
{
    const double result = power(base, exponent);
    // A zero from a base other than zero becomes NaN, so a result too small for a double isn't
    // taken for a real zero. A base of zero may still give zero.
    return result == 0 && base != 0 ? NAN : result;
}

// On its way into a list, -0 becomes 0.
template<double (*combine)(double, double)> Number ofList(Number x, Number y)
{
    return isOrdinary(x) && isOrdinary(y) ? Number::of(combine(x.asReal() + 0.0, y.asReal() + 0.0))
                                          : Number::of(double{NAN});
}

bool replaceFraction(ARRAYHEAD& head, uint32_t indexes, bool hasTwo, double number)
{
    // Whole numbers are refused because they are stored in another form than a double. The negated
    // comparison also refuses NaN, which is what fractionOf gives for a value that is no fraction.
    if (!(std::fabs(number) < INT32_MAX) || number == int32_t(number))
        return false;
    const std::byte* const element = findElement(head, indexes, hasTwo, Access::Read);
    const VALUE old = element ? load<VALUE>(element) : noValue;
    // Overwriting the old double saves an allocation: 2.5 over 1.5 reuses the object. This holds
    // only while no one else refers to it, which is why setElementInHeap copies a fraction instead
    // of storing the caller's reference.
    void* const place = kindOf(old) == KindDouble ? HeapFindObject(environment.heap, old) : nullptr;
    if (place)
        store(place, number);
    return place;
}

// The second column is 1 or 2 for a fixed number of arguments and 0 for the routines that combine
// the elements of a list pair by pair. findPureFunction gives out positions in this table, so
// reordering the rows changes what an index means.
constexpr PureFunction functions[] = {
    {Routine::Cos, 1, ofOne<std::cos>},
    {Routine::Sin, 1, ofOne<std::sin>},
    {Routine::Tan, 1, ofOne<std::tan>},
    {Routine::Atan, 1, ofOne<std::atan>},
    {Routine::Sqrt, 1, ofOne<std::sqrt>},
    {Routine::Exp, 1, ofOne<std::exp>},
    {Routine::Ln, 1, ofOne<std::log>},
    {Routine::Abs, 1, wholeIfItIs<ofOne<std::fabs>>},
    {Routine::Ceiling, 1, wholeIfItIs<ofOne<std::ceil>>},
    {Routine::Floor, 1, wholeIfItIs<ofOne<std::floor>>},
    {Routine::Truncate, 1, wholeIfItIs<ofOne<truncated>>},
    {Routine::Round, 2, wholeIfItIs<ofTwo<rounded>>},
    {Routine::Power, 2, ofTwo<checkedPower>},
    {Routine::Atan2, 2, ofTwo<angleOf>},
    {Routine::Hypotenuse, 2, ofTwo<std::hypot>},
    {Routine::BitAnd, 2, ofBits<bothBits>},
    {Routine::BitOr, 2, ofBits<eitherBits>},
    {Routine::BitXor, 2, ofBits<differentBits>},
    {Routine::BitShiftLeft, 2, ofBits<shiftLeft>},
    {Routine::BitShiftRight, 2, ofBits<shiftRight>},
    {Routine::Min, 0, wholeIfItIs<ofList<smaller>>},
    {Routine::Max, 0, wholeIfItIs<ofList<larger>>},
    {Routine::Sum, 0, wholeIfItIs<ofList<Add::real>>},
};
static_assert(std::size(functions) <= mostFunctions);

}

const std::span<const PureFunction> pureFunctions = functions;

bool computeUnusual(const uint8_t* fp, const Code* code, Instruction i, Number* result)
{
    constexpr bool (*operations[])(const Number&, const Number&, void*) = {
        compute<Add>, compute<Subtract>, compute<Multiply>, compute<Divide>, compute<IntegerDivide>, compute<Modulo>};
    // Opcodes that differ only in where the result goes lie next to each other, so the division
    // drops the destination and leaves operation and operand kinds. The table above must keep the
    // order that operationOf counts in.
    const int kinds = (i.op - firstComputing) / destinations;
    Number x, y;
    return fetch(fp, code, firstOperandOf(kinds), i.b(), &x) && fetch(fp, code, secondOperandOf(kinds), i.c(), &y)
        && operations[operationOf(kinds)](x, y, result);
}

int compareUnusual(const uint8_t* fp, const Code* code, Instruction i)
{
    constexpr bool (*operations[])(const Number&, const Number&) = {less, notGreater, equal};
    // Comparing opcodes come in pairs, and halving drops which of the two it is. The caller gets
    // the bare answer 1 or 0, or -1 when an operand is no number or the two can't be compared.
    const int kinds = (i.op - firstJumping) / 2;
    Number x, y;
    if (!fetch(fp, code, firstOperandOf(kinds), i.a, &x) || !fetch(fp, code, secondOperandOf(kinds), i.b(), &y)
        || !areComparable(x, y))
        return -1;
    return operations[operationOf(kinds)](x, y);
}

int findPureFunction(Instruction call)
{
    const auto found = std::ranges::find(functions, Routine(call.value), &PureFunction::routine);
    return call.op == OP_CALL_ROUTINE_CALLEE_POPS && found != std::end(functions) ? int(found - functions) : -1;
}

uint32_t indexOfOther(VALUE value)
{
    Number number;
    return numberOf(value, &number) ? indexOf(number) : 0;
}

std::byte* findDynamicElement(ARRAYHEAD& head, uint32_t indexes, bool hasTwo, Access access)
{
    // The number of indexes must match the dimensions exactly; a list without its first row has no
    // elements to find.
    if (!head.dynamic || head.dimensions != 1 + hasTwo || !head.row)
        return nullptr;
    const auto rowAt = [](Addr32 address) { return reinterpret_cast<ARRAYROW*>(regionBase + address); };
    Addr32 row = head.row;
    uint32_t index = indexes - 1;
    if (hasTwo) {
        // Two indexes share one word, the first in the low half, both counted from 1: 0x00030002
        // is the third element of the second row. An index of 0 wraps to a huge number and fails
        // the bounds tests.
        const uint32_t first = uint16_t(indexes) - 1u;
        row = first < rowAt(row)->count ? load<Addr32>(placeInRow(row, first * uint32_t{sizeof(Addr32)})) : 0;
        index = (indexes >> 16) - 1;
    }
    // The limit keeps index + 1 within the 16 bits of the recorded size.
    if (!row || index >= UINT16_MAX)
        return nullptr;
    if (index >= rowAt(row)->count) {
        // Writing may lengthen a row by one element, and only within the room it already has. With
        // 4 elements, the fifth can be written but the sixth can't, as that would leave a gap. The
        // caller must then fill the new element.
        if (access == Access::Read || index > rowAt(row)->count || index << head.shift >= rowAt(row)->room)
            return nullptr;
        rowAt(row)->count = index + 1;
        uint16_t* const size = head.sizes + hasTwo;
        *size = std::max(*size, uint16_t(index + 1));
    }
    return placeInRow(row, index << head.shift);
}

bool setElementInHeap(VALUE array, uint32_t indexes, bool hasTwo, ElementKind kind, const void* from)
{
    ARRAYHEAD* const head = findArray<ElementKind::Value>(array);
    auto value = load<VALUE>(from);
    // A list of type 0 takes any of these values; a list of strings takes only strings, and a
    // boxed number is none.
    if (!head || (head->type != 0 && (head->type != KindString || kind == ElementKind::Boxed || !isString(value))))
        return false;
    if (replaceFraction(*head, indexes, hasTwo,
                        kind == ElementKind::Boxed ? load<Number>(from).asReal() : fractionOf(value)))
        return true;
    // The new value goes into the list's own frame so that it lasts as long as the list. A text
    // already in that frame is stored as it is.
    const uint16_t frame = frameOfObject(head);
    // What lies in the global frame may be a system variable's, which frees it.
    if (kind == ElementKind::Boxed)
        value = newNumberIn(frame, load<Number>(from).asReal());
    else if (const char* const text = findText(value); !text || frame == 0 || frameOfObject(text) != frame)
        value = copyInto(frame, value);
    // The value is made before the element is looked up for writing, because that lookup may
    // lengthen the row; a failed copy then leaves the list as it was.
    std::byte* const element = value != VALUE() ? findElement(*head, indexes, hasTwo, Access::Write) : nullptr;
    if (element)
        store(element, value);
    return element;
}

}
