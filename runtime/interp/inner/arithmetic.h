// Arithmetic with the numbers of scripts, for the machine's instructions and for
// the routines that do the rest.
#pragma once

#include "runtime/interp/inner/calls.h"

#include <bit>

namespace interp {

// Neither infinite nor so small that it has lost digits.
constexpr bool isOrdinary(double number)
{
    const auto bits = std::bit_cast<uint64_t>(number);
    return (bits >> 52 & 0x7FF) - 1 < 0x7FE || bits << 1 == 0;
}

// What grows out of 32 bits is no whole number any more. complete: whether a result
// tells by itself that nothing went wrong.
struct Add {
    static bool whole(int32_t a, int32_t b, int32_t* sum) { return !__builtin_add_overflow(a, b, sum); }
    static double real(double a, double b) { return a + b; }
    static bool complete(double sum) { return isOrdinary(sum); }
};
struct Subtract {
    static bool whole(int32_t a, int32_t b, int32_t* difference) { return !__builtin_sub_overflow(a, b, difference); }
    static double real(double a, double b) { return a - b; }
    static bool complete(double difference) { return isOrdinary(difference); }
};
struct Multiply {
    static bool whole(int32_t a, int32_t b, int32_t* product)
    {
        return !__builtin_mul_overflow(a, b, product) && *product != INT32_MIN;
    }
    static double real(double a, double b) { return a * b; }
    static bool complete(double product) { return isOrdinary(product) && product != 0; }
};

inline bool less(const Number& a, const Number& b)
{
    return a.isWhole && b.isWhole ? a.integer() < b.integer() : a.asReal() < b.asReal();
}
inline bool notGreater(const Number& a, const Number& b)
{
    return a.isWhole && b.isWhole ? a.integer() <= b.integer() : a.asReal() <= b.asReal();
}
inline bool equal(const Number& a, const Number& b)
{
    return a.isWhole && b.isWhole ? a.integer() == b.integer() : a.asReal() == b.asReal();
}

// What an operator can do wrong, as the texts are numbered. For functions there is
// another error, see errors.h.
enum class ArithmeticFault : int { Invalid = -3, DivideByZero = -1, Overflow = 3, Underflow = 4 };
void raiseMathError(ArithmeticFault fault);

// Answers the result, with an error when it is no number.
double checked(double result);

}
