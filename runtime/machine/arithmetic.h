// Arithmetic with the numbers of scripts, for the machine's instructions and for
// the routines that do the rest.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>

namespace runtime {

// A number of the script language: whole, or with a fraction. 16 bytes on the
// stack and in variables.
struct Number {
    uint32_t isWhole = 0;
    uint32_t tag = 0;
    int64_t whole = 0;  // the lower half counts; without isWhole, the bits of a double

    static Number of(int32_t whole)
    {
        Number n;
        n.isWhole = 1;
        n.whole = uint32_t(whole);
        return n;
    }
    static Number of(double real)
    {
        Number n;
        n.whole = std::bit_cast<int64_t>(real);
        return n;
    }
    int32_t integer() const { return int32_t(whole); }
    double real() const { return std::bit_cast<double>(whole); }
    double asReal() const { return isWhole ? integer() : real(); }
};
static_assert(sizeof(Number) == 16);

// Neither infinite nor so small that it has lost digits.
constexpr bool isOrdinary(double number)
{
    const auto bits = std::bit_cast<uint64_t>(number);
    return (bits >> 52 & 0x7FF) - 1 < 0x7FE || bits << 1 == 0;
}

// whole: false when the result is no whole number of 32 bits. complete: whether a result
// tells that nothing went wrong.
struct Add {
    static bool whole(int32_t a, int32_t b, int32_t* sum) { return !__builtin_add_overflow(a, b, sum); }
    static double real(double a, double b) { return a + b; }
    static bool complete(double sum, double, double) { return isOrdinary(sum); }
};
struct Subtract {
    static bool whole(int32_t a, int32_t b, int32_t* difference) { return !__builtin_sub_overflow(a, b, difference); }
    static double real(double a, double b) { return a - b; }
    static bool complete(double difference, double, double) { return isOrdinary(difference); }
};
struct Multiply {
    static bool whole(int32_t a, int32_t b, int32_t* product)
    {
        return !__builtin_mul_overflow(a, b, product) && *product != INT32_MIN;
    }
    static double real(double a, double b) { return a * b; }
    static bool complete(double product, double a, double b)
    {
        return isOrdinary(product) && (product != 0 || a == 0 || b == 0);
    }
};
struct Divide {
    static bool whole(int32_t, int32_t, int32_t*) { return false; }
    static double real(double a, double b) { return a / b; }
    static bool complete(double quotient, double a, double)
    {
        return isOrdinary(quotient) && (quotient != 0 || a == 0);
    }
};
// Where what was lost in rounding may matter, these two answer NaN and leave it to their routines.
struct IntegerDivide {
    static bool whole(int32_t a, int32_t b, int32_t* quotient)
    {
        if (b == 0 || a == INT32_MIN)
            return false;
        *quotient = a / b;
        return true;
    }
    static double real(double a, double b);
    static bool complete(double result, double, double) { return isOrdinary(result); }
};
struct Modulo : IntegerDivide {
    static double real(double a, double b);
    // It has the sign of the divisor.
    static bool whole(int32_t a, int32_t b, int32_t* rest)
    {
        if (b == 0 || a == INT32_MIN)
            return false;
        *rest = a % b;
        *rest += *rest != 0 && (*rest ^ b) < 0 ? b : 0;
        return true;
    }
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

// What the routines of these names answer.
double power(double base, double exponent);
double rounded(double number, double digits);
double truncated(double number);
// Whole numbers have no -0, and whether a 0 is whole must not turn the angle.
inline double angleOf(double y, double x) { return std::atan2(y + 0.0, x + 0.0); }
inline double smaller(double a, double b) { return b < a ? b : a; }
inline double larger(double a, double b) { return b > a ? b : a; }
inline int32_t bothBits(int32_t a, int32_t b) { return a & b; }
inline int32_t eitherBits(int32_t a, int32_t b) { return a | b; }
inline int32_t differentBits(int32_t a, int32_t b) { return a ^ b; }
int32_t shiftLeft(int32_t bits, int32_t count);
int32_t shiftRight(int32_t bits, int32_t count);

// What an operator can do wrong, as the texts are numbered. For functions there is
// another error, see errors.h.
enum class ArithmeticFault : int { Invalid = -3, DivideByZero = -1, Overflow = 3, Underflow = 4 };
void raiseMathError(ArithmeticFault fault);

// Answers the result, with an error when it is no number.
double checked(double result);

}
