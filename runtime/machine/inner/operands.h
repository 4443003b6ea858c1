// What the instructions of formulas do with their operands: numbers, elements of arrays and
// the counters of loops. The loop has a copy for each combination of kinds, which does the
// usual case; quickvalues.h tells what holds for all.
#pragma once

#include "base/value/array.h"
#include "runtime/machine/inner/quickvalues.h"

namespace runtime {

// Numbers

template<OperandKind kind> IN_THE_LOOP bool isWhole(const uint8_t* fp, int16_t operand)
{
    using enum OperandKind;
    return kind == Number ? load<uint32_t>(fp + operand) != 0
        : kind == Value   ? kindOf(load<VALUE>(fp + operand)) == KindInteger
                          : kind != Real;
}

template<OperandKind kind> IN_THE_LOOP int32_t wholeAt(const uint8_t* fp, int16_t operand)
{
    using enum OperandKind;
    return kind == Number ? load<int32_t>(fp + operand + 8)
        : kind == Value   ? integerOf(load<VALUE>(fp + operand))
        : kind == Long    ? load<int32_t>(fp + operand)
                          : operand;
}

// NaN for what is neither of the usual kinds.
template<OperandKind kind> IN_THE_LOOP double realAt(const uint8_t* fp, const Code* code, int16_t operand)
{
    using enum OperandKind;
    if (isWhole<kind>(fp, operand))
        return wholeAt<kind>(fp, operand);
    return kind == Number ? load<double>(fp + operand + 8)
        : kind == Value   ? fractionOf(load<VALUE>(fp + operand))
                          : load<double>(code->bytes.data() + uint16_t(operand));
}

// Nearly all results pass the first test.
template<class Op> IN_THE_LOOP bool isComplete(double result, double a, double b)
{
    constexpr uint64_t least = uint64_t{1} << 53;
    if ((std::bit_cast<uint64_t>(result) << 1) - least < 0x7FE * least) [[likely]]
        return true;
    return result == 0 && Op::complete(0, a, b);
}

IN_THE_LOOP void storeReal(void* to, double real)
{
    store(to, uint64_t{0});
    store(static_cast<std::byte*>(to) + 8, real);
}

// Large: it doesn't fit into the destination, and waits as a double.
enum class Computed { Stored, Large, Unusual };

template<Destination destination> IN_THE_LOOP Computed deliver(void* to, int32_t whole, double* large)
{
    if (destination == Destination::Number) {
        store(to, Number::of(whole));
    } else if (destination == Destination::Long) {
        store(to, whole);
    } else if (isSmall(whole)) [[likely]] {
        store(to, smallValue(whole));
    } else {
        *large = whole;
        return Computed::Large;
    }
    return Computed::Stored;
}

template<class Op, OperandKind first, OperandKind second, Destination destination>
IN_THE_LOOP Computed computeOperands(const uint8_t* fp, const Code* code, const Instruction* ip, void* to,
                                     double* large)
{
    const int16_t x = ip->b(), y = ip->c();
    if (int32_t whole; isWhole<first>(fp, x) && isWhole<second>(fp, y)
        && Op::whole(wholeAt<first>(fp, x), wholeAt<second>(fp, y), &whole))
        return deliver<destination>(to, whole, large);
    const double a = realAt<first>(fp, code, x), b = realAt<second>(fp, code, y), real = Op::real(a, b);
    if (!isComplete<Op>(real, a, b)) [[unlikely]]
        return Computed::Unusual;
    if (destination != Destination::Number) {
        *large = real;
        return Computed::Large;
    }
    storeReal(to, real);
    return Computed::Stored;
}

template<Comparison comparison, class T> constexpr bool holds(T a, T b)
{
    return comparison == Comparison::Less ? a < b : comparison == Comparison::NotGreater ? a <= b : a == b;
}

// With large whole numbers and those in texts, whatever the instruction. False or -1: not even so.
bool computeUnusual(const uint8_t* fp, const Code* code, Instruction, Number* result);
int compareUnusual(const uint8_t* fp, const Code* code, Instruction);

template<Test test> IN_THE_LOOP int testOperands(const uint8_t* fp, const Code* code, const Instruction* ip)
{
    const auto value = load<VALUE>(fp + ip->a);
    switch (test) {
    case Test::IsTrue:
        return truthOf(value);
    case Test::IsEmpty:
        return emptinessOf(value);
    case Test::Same:
        return areSame(value, load<VALUE>(fp + ip->b()));
    case Test::SameAsLiteral:
        return areSameOthers(value, literalValue(KindLitStr, uint16_t(ip->b())));
    case Test::HasText:
        break;
    }
    return hasText(value, charactersAt(code->address + uint16_t(ip->b())));
}

// On the stack.
template<class Op> IN_THE_LOOP bool compute(const Number& a, const Number& b, void* to)
{
    if (int32_t whole; a.isWhole && b.isWhole && Op::whole(a.integer(), b.integer(), &whole)) [[likely]] {
        store(to, Number::of(whole));
        return true;
    }
    const double x = a.asReal(), y = b.asReal(), real = Op::real(x, y);
    if (!isComplete<Op>(real, x, y))
        return false;
    storeReal(to, real);
    return true;
}

inline bool areComparable(const Number& a, const Number& b)
{
    return (a.isWhole && b.isWhole) || (isOrdinary(a.asReal()) && isOrdinary(b.asReal()));
}
inline bool isOrdinary(const Number& number) { return number.isWhole || isOrdinary(number.real()); }

// Built-in routines that only compute. Where they would report something, the result is not ordinary.
struct PureFunction {
    pcode::Routine routine;
    int operands;  // 0: a list, which is taken two at a time
    Number (*compute)(Number, Number);
};
extern const std::span<const PureFunction> pureFunctions;

// -1: it is none.
int findPureFunction(Instruction call);
// Elements

// 0: it is none. Two of them lie in one word, the first one lowest.
uint32_t indexOfOther(VALUE value);
IN_THE_LOOP uint32_t indexOf(const Number& number)
{
    int32_t index;
    return number.isWhole ? uint32_t(number.integer()) : wholeOf(number, PositiveWord, &index) ? uint32_t(index) : 0;
}
template<IndexKind kind> IN_THE_LOOP uint32_t indexAt(const uint8_t* place)
{
    if (kind == IndexKind::Number)
        return indexOf(load<Number>(place));
    const auto value = load<VALUE>(place);
    return kind != IndexKind::Value    ? value.word
        : kindOf(value) == KindInteger ? uint32_t(integerOf(value))
                                       : indexOfOther(value);
}

// An array with such elements.
template<ElementKind kind> IN_THE_LOOP ARRAYHEAD* findArray(VALUE array)
{
    constexpr bool values = kind == ElementKind::Value || kind == ElementKind::Boxed;
    constexpr uint8_t shift = kind == ElementKind::Word ? 1 : kind == ElementKind::Number ? 4 : 2;
    auto* const head =
        static_cast<ARRAYHEAD*>(kindOf(array) == KindArray ? HeapFindObject(environment.heap, array) : nullptr);
    return head && head->shift == shift && head->valueElements == values ? head : nullptr;
}

inline std::byte* placeInRow(Addr32 row, uint32_t bytes)
{
    return regionBase + reinterpret_cast<const ARRAYROW*>(regionBase + row)->blocks[bytes / arrayBlockBytes]
        + bytes % arrayBlockBytes;
}

enum class Access { Read, Write };

// Of a dynamic array: behind a level, or for writing the next one of a row that has room.
std::byte* findDynamicElement(ARRAYHEAD& head, uint32_t indexes, bool hasTwo, Access access);

IN_THE_LOOP std::byte* findElement(ARRAYHEAD& head, uint32_t indexes, bool hasTwo, Access access)
{
    const uint16_t* const sizes = head.sizes;
    if (!hasTwo && head.plainDimensions == 1 && indexes - 1 < sizes[0]) [[likely]]
        return placeInRow(head.row, (indexes - 1) << head.shift);
    if (const uint32_t first = uint16_t(indexes) - 1u, second = (indexes >> 16) - 1;
        hasTwo && head.plainDimensions == 2 && first < sizes[0] && second < sizes[1]) [[likely]]
        return placeInRow(head.row, (first * sizes[1] + second) << head.shift);
    return findDynamicElement(head, indexes, hasTwo, access);
}

// What an array may change where it lies. Whoever keeps such an element takes a copy.
constexpr bool staysWithArray(VALUE element) { return isListOrArray(element) || kindOf(element) == KindDouble; }

// Words of 16 bits arrive as 32.
template<ElementKind kind> IN_THE_LOOP bool getElement(VALUE array, uint32_t indexes, bool hasTwo, void* to)
{
    ARRAYHEAD* const head = findArray<kind>(array);
    const std::byte* const element = head ? findElement(*head, indexes, hasTwo, Access::Read) : nullptr;
    if (!element)
        return false;
    if (kind == ElementKind::Number)
        store(to, load<Number>(element));
    else
        store(to, kind == ElementKind::Word ? uint32_t{load<uint16_t>(element)} : load<uint32_t>(element));
    return true;
}

// Of script values only those that lie in their word.
template<ElementKind kind> IN_THE_LOOP bool setElement(VALUE array, uint32_t indexes, bool hasTwo, const void* from)
{
    ARRAYHEAD* const head = findArray<kind>(array);
    uint32_t word = load<uint32_t>(from);
    if (kind == ElementKind::Value && (!isPlain({word}) || (head && head->type != 0)))
        return false;
    if (kind == ElementKind::Boxed) {
        const Number number = load<Number>(from);
        if (!number.isWhole || !isSmall(number.integer()) || (head && head->type != 0))
            return false;
        word = smallValue(number.integer()).word;
    }
    std::byte* const element = head ? findElement(*head, indexes, hasTwo, Access::Write) : nullptr;
    if (!element)
        return false;
    if (kind == ElementKind::Number)
        store(element, load<Number>(from));
    else if (kind == ElementKind::Word)
        store(element, uint16_t(word));
    else
        store(element, word);
    return true;
}

// Other texts and numbers, which are made anew in the array's frame.
bool setElementInHeap(VALUE array, uint32_t indexes, bool hasTwo, ElementKind kind, const void* from);

// Counters

// False: it holds no whole number, or can't hold the next one.
template<CounterKind kind> IN_THE_LOOP bool countOn(uint8_t* counter, int32_t* next)
{
    using enum CounterKind;
    if (kind == Number ? load<uint32_t>(counter) == 0 : kind == Value && kindOf(load<VALUE>(counter)) != KindInteger)
        return false;
    const int32_t now = kind == Number ? load<int32_t>(counter + 8)
        : kind == Value                ? integerOf(load<VALUE>(counter))
        : kind == Long                 ? load<int32_t>(counter)
                                       : load<int16_t>(counter);
    if (__builtin_add_overflow(now, 1, next) || (kind == Value && !isSmall(*next))
        || (kind == Int && *next != int16_t(*next)))
        return false;
    if (kind == Number)
        store(counter + 8, uint64_t{uint32_t(*next)});
    else
        store(counter, kind == Value ? smallValue(*next).word : uint32_t(*next));
    return true;
}

// Whether the loop goes on; -1: nothing was done.
template<Step step, CounterKind kind> IN_THE_LOOP int stepOn(uint8_t* fp, const Instruction* ip)
{
    int32_t next;
    if (step == Step::ToNumber) {
        const Number last = load<Number>(fp + ip->b());
        if (!isOrdinary(last))
            return -1;
        if (countOn<kind>(fp + ip->a, &next)) [[likely]]
            return notGreater(Number::of(next), last);
        if (kind != CounterKind::Number || !compute<Add>(load<Number>(fp + ip->a), Number::of(1), fp + ip->a))
            return -1;
        return notGreater(load<Number>(fp + ip->a), last);
    }
    return countOn<kind>(fp + ip->a, &next) ? next <= load<int32_t>(fp + ip->b()) : -1;
}

}
