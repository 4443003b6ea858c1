// The instructions that the machine has beyond those of compiled code (pcode/opcodes.def).
//
// They report no errors. Whatever isn't simple (a division by zero, a list where a number
// is wanted) is left to what they were made of: one that stands for a single instruction
// has its operands and goes on there, the others go on in Code::plain.
#pragma once

#include "base/value/typecodes.h"

#include <cstdint>

namespace runtime {

// clang-format off
#define JOINED_INSTRUCTIONS(X) \
    X(NOTIFY)               /* tells all who want to hear of a message */ \
    X(PROPERTY_REQUEST)     /* the value that the running request holds */ \
    X(REJOIN)               /* in plain code: on in the joined code */ \
    X(TRESPASS)             /* reached beyond its part of the stack: a script error */ \
    X(ADD) X(SUBTRACT) X(MULTIPLY)                          /* routines, on the stack */ \
    X(DIVIDE) X(INTEGER_DIVIDE) X(MODULO) X(NEXT_NUMBER) X(PREVIOUS_NUMBER) \
    X(LESS) X(NOT_GREATER) X(EQUAL) X(ADD_LONGS) X(NOT) X(LONG_REACHES) X(NUMBER_REACHES) \
    X(TEXTS_EQUAL) X(TEXTS_DIFFER) X(VALUES_EQUAL) X(VALUES_DIFFER) X(IS_EMPTY) X(IS_NOT_EMPTY) \
    X(GET_VALUE) X(GET_WORD) X(GET_DWORD) X(GET_NUMBER)     /* elements of arrays */ \
    X(SET_VALUE) X(SET_WORD) X(SET_DWORD) X(SET_NUMBER) \
    X(PUSH_ITEM) X(POP_ITEM) X(LIST_ITEM) X(NAMED_OBJECT) \
    X(CALL_LIGHT_ROUTINE) X(CALL_LIGHT_FUNCTION)            /* those that see no script values */ \
    X(AS_NUMBER) X(AS_TEXT) X(AS_LOGICAL)                   /* conversions, by their type */ \
    X(AS_WHOLE) X(STAYS_NUMBER)                             /* ... in the range a */ \
    X(VALUE_OF_LONG) X(VALUE_OF_INT) X(VALUE_OF_WORD) X(VALUE_OF_LOGICAL) X(VALUE_OF_NUMBER) \
    X(NUMBER_TO_WHOLE) X(WHOLE_TO_NUMBER) X(WHOLE_TO_WHOLE) \
    X(STORE_CONSTANT) X(WHOLE_CONSTANT) X(REAL_CONSTANT)    /* of formulas, into a */ \
    X(STORE_LITERAL)                                        /* ... at b, of the kind c */ \
    X(SYSTEM_VALUE) X(MOVE_WORD) X(MOVE_VALUE) X(MOVE_ELEMENT) X(LONG_OF_INT) X(LONG_OF_WORD) \
    X(NARROW_NUMBER) X(NARROW_VALUE) X(NARROW_LONG)         /* ... b, a whole number in the range c */ \
    X(TWO_NUMBERS) X(TWO_LONGS)                             /* ... b and c, as the indexes of an element */ \
    X(COUNT_PARTS)                                          /* ... of the value b and the type c */ \
    X(CHARACTER_NUMBER) X(ITEM_NUMBER) X(LINE_NUMBER) X(WORD_NUMBER)    /* ... part c of the value b */ \
    X(PUSH_PART)                                            /* the same as a text, of the type a */ \
    X(PUSH_VALUE)                                           /* a, or a copy of a list; an element if b */ \
    X(SET_SYSTEM_NUMBER) X(RETURN_NUMBER)                   /* the number a, as a script value */ \
    X(PUSH_LITERAL) \
    X(ASK)                                                  /* the object in a for a value */ \
    X(PROPERTY)                                             /* ... property c of the object b */ \
    X(PROPERTY_OF_TOP) \
    X(TEXT_OF_VALUE)                                        /* a text with its length, or a list */ \
    X(JOIN_TEXTS) X(JOIN_WITH_BLANK)                        /* of two native texts */ \
    X(APPEND)                                               /* b texts to that in a; see findAppends */ \
    X(APPEND_TO_SYSTEM)                                     /* a text to the one in the a words under it */ \
    X(LOAD_SHARED)                                          /* the text a, which others will hold too */ \
    X(NOTHING) \
    X(BRIEF_TEXT)                                           /* a native text that is soon joined */
// clang-format on

enum Joined : uint16_t {
    firstJoined = 126,
#define X(name) OP_##name,
    JOINED_INSTRUCTIONS(X)
#undef X
        afterNamed
};

// The others come in all combinations of these.
enum class Operator { Add, Subtract, Multiply, Divide, IntegerDivide, Modulo };
enum class Comparison { Less, NotGreater, Equal };
// The first three lie in the frame. Small is in the instruction and Real in the compiled code; they only come second.
enum class OperandKind { Number, Value, Long, Small, Real };
// In the frame at a, or pushed as a script value.
enum class Destination { Number, Long, Value, Stack };
// Boxed: a number that is stored as a script value.
enum class ElementKind { Value, Word, Dword, Number, Boxed };
enum class IndexKind { Number, Value, Long, Pair };
enum class CounterKind { Number, Value, Long, Int };
// Up by one to a long, and to any number.
enum class Step { Up, ToNumber };
// Of the value a; b is another one, or the place of a literal.
enum class Test { IsTrue, IsEmpty, Same, SameAsLiteral, HasText };

constexpr int operators = 6, comparisons = 3, firstOperands = 3, secondOperands = 5, destinations = 4;
constexpr int indexKinds = 4, counterKinds = 4, steps = 2, tests = 5, mostFunctions = 32;

constexpr uint16_t firstComputing = afterNamed;
constexpr uint16_t firstGetting = firstComputing + operators * firstOperands * secondOperands * destinations;
constexpr uint16_t firstSetting = firstGetting + int(ElementKind::Boxed) * indexKinds;
constexpr uint16_t firstFunction = firstSetting + (int(ElementKind::Boxed) + 1) * indexKinds;  // a = f(b, c)
constexpr uint16_t firstStepping = firstFunction + mostFunctions;
constexpr uint16_t firstJumping = firstStepping + steps * counterKinds;
constexpr uint16_t firstTesting = firstJumping + comparisons * firstOperands * secondOperands * 2;
constexpr uint16_t joinedEnd = firstTesting + tests * 2;

constexpr int combination(int what, OperandKind first, OperandKind second)
{
    return (what * firstOperands + int(first)) * secondOperands + int(second);
}
constexpr OperandKind firstOperandOf(int combination)
{
    return OperandKind(combination / secondOperands % firstOperands);
}
constexpr OperandKind secondOperandOf(int combination) { return OperandKind(combination % secondOperands); }
constexpr int operationOf(int combination) { return combination / secondOperands / firstOperands; }

// a = b op c
constexpr uint16_t computing(Operator op, OperandKind first, OperandKind second, Destination to)
{
    return uint16_t(firstComputing + combination(int(op), first, second) * destinations + int(to));
}
constexpr bool isComputing(uint16_t op) { return op >= firstComputing && op < firstGetting; }

// a = b[c], and b[c] = a
constexpr uint16_t getting(ElementKind element, IndexKind index)
{
    return uint16_t(firstGetting + int(element) * indexKinds + int(index));
}
constexpr uint16_t setting(ElementKind element, IndexKind index)
{
    return uint16_t(firstSetting + int(element) * indexKinds + int(index));
}

// From here on they jump by c. Counts a on, and jumps unless it has passed b.
constexpr uint16_t stepping(Step step, CounterKind counter)
{
    return uint16_t(firstStepping + int(step) * counterKinds + int(counter));
}
// Whether a compared with b is that.
constexpr uint16_t jumping(Comparison comparison, OperandKind first, OperandKind second, bool whenTrue)
{
    return uint16_t(firstJumping + combination(int(comparison), first, second) * 2 + whenTrue);
}
constexpr uint16_t testing(Test test, bool whenTrue) { return uint16_t(firstTesting + int(test) * 2 + whenTrue); }

constexpr bool isJoinedJump(uint16_t op) { return op >= firstStepping; }
// The one that jumps when a comparison or a test doesn't.
constexpr uint16_t contraryOf(uint16_t op) { return uint16_t(firstJumping + ((op - firstJumping) ^ 1)); }

// Operands of conversions.
constexpr int signedCheck = 0x83, signedSource = 0x80;
constexpr int wordToLong = 1, wordToNumber = 3, longToWord = 4, longToNumber = 7, numberToWord = 12, numberToLong = 13;

// What native whole numbers may hold, as far as it fits into a long.
struct WholeRange {
    int32_t least, most;

    constexpr bool contains(int32_t number) const { return number >= least && number <= most; }
};
enum : int16_t { AnyWord, NaturalInt, PositiveWord, AnyInt, AnyDword, NaturalLong, PositiveLong, AnyLong, NoRange };
constexpr WholeRange wholeRanges[] = {{0, 65535},     {0, 32767},     {1, 65535},     {-32768, 32767},
                                      {0, INT32_MAX}, {0, INT32_MAX}, {1, INT32_MAX}, {INT32_MIN, INT32_MAX}};

// Of OP_CONVERT_NATIVE to 2 or 4 bytes.
constexpr int16_t rangeOfConversion(int sizes, int check)
{
    return int16_t(((sizes & 3) == 0 ? AnyWord : AnyDword) + (check & 3));
}
constexpr int16_t rangeOfType(int type)
{
    constexpr int16_t fromInt[] = {AnyInt, AnyWord, NaturalInt, AnyLong, AnyDword, PositiveLong};
    return type >= TypeCode::Int && type < TypeCode::Int + 6 ? fromInt[type - TypeCode::Int]
        : type == TypeCode::PositiveWord                     ? int16_t{PositiveWord}
                                                             : int16_t{NoRange};
}

}
