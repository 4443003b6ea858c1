// Operators on numbers, and the errors of the mathematics.
//
// The machine computes what has an ordinary result itself; it comes here for the
// rest.

#include "runtime/machine/arithmetic.h"

#include "pcode/routinecalls.h"
#include "platform/text.h"
#include "runtime/machine/errors.h"
#include "util/messages.h"

#include <cmath>
#include <limits>

using namespace pcode;

namespace runtime {

void raiseMathError(ArithmeticFault fault)
{
    // Each fault's value is an offset from this number: Overflow, 3, shows text 5553 and Invalid,
    // -3, shows 5547. Changing a value of the enum therefore picks another text.
    constexpr int firstName = 5550;
    // The processor remembers it, and would give its name to the next one.
    TakeMathFault();
    raiseError(SeverityText, ScriptError::Error, messageText(firstName + int(fault)).c_str());
}

double checked(double result)
{
    // NaN becomes Invalid, an infinity of either sign Overflow.
    if (!std::isfinite(result))
        raiseMathError(std::isnan(result) ? ArithmeticFault::Invalid : ArithmeticFault::Overflow);
    return result;
}

double IntegerDivide::real(double a, double b)
{
    // A divisor of 0 needs no test of its own: the ratio is then infinite or NaN, and the next
    // line refuses both.
    const double ratio = a / b;
    // Written as a negated comparison so that NaN fails it too. The limit also keeps the cast to
    // int64_t in range.
    if (!(std::fabs(ratio) < 1e15) || !Divide::complete(ratio, a, b))
        return NAN;
    const auto whole = double(int64_t(ratio));
    // A fraction within 1e-15 of the next whole number may be a rounding loss, so 0.3 / 0.1, which
    // is 2.9999999999999996, answers NaN and is left to integerDivide. copysign keeps the sign of
    // a zero: -0.5 gives -0.
    return std::fabs(ratio - whole) + 1e-15 >= 1 ? NAN : std::copysign(whole, ratio);
}

double Modulo::real(double a, double b)
{
    // This is no fault, and the processor must not note one.
    if (b == 0)
        return NAN;
    const double ratio = a / b;
    if (!(std::fabs(ratio) < 1e15))
        return NAN;
    const auto cut = double(int64_t(ratio));
    // The cast cuts towards 0, but the rest needs the floor. For -7.5 and 2 the ratio is -3.75 and
    // cut is -3, so -4 is used and the rest is 0.5, with the sign of the divisor.
    const double rest = a - (cut > ratio ? cut - 1 : cut) * b;
    // More than the routine takes for nothing, at either end.
    const double margin = std::fabs(ratio) * 2e-14 * std::max(1.0, std::fabs(b)), part = b < 0 ? -rest : rest;
    // modulo turns a rest into 0 when it is closer to 0 or to b than its precision, which stays
    // below 1e-14 times the ratio. The margin is twice that, so doubtful cases go there as NaN and
    // both ways agree.
    return rest == 0 || (part > margin && std::fabs(b) - part > margin) ? rest : NAN;
}

double power(double base, double exponent) { return exponent == 2 ? base * base : std::pow(base, exponent); }

// A count below 0 shifts the other way.
int32_t shiftLeft(int32_t bits, int32_t count)
{
    // Only the low five bits count: 33 shifts by 1, and -32 not at all. Negating as unsigned keeps
    // the lowest int32_t from overflowing. Shifting to the right keeps the sign.
    return count < 0 ? bits >> (-uint32_t(count) & 31) : int32_t(uint32_t(bits) << (count & 31));
}
int32_t shiftRight(int32_t bits, int32_t count)
{
    return count < 0 ? int32_t(uint32_t(bits) << (-uint32_t(count) & 31)) : bits >> (count & 31);
}

namespace {

// Results look like the first operand.
Number like(const Number& first, Number result)
{
    result.tag = first.tag;
    return result;
}

// Operands that are no numbers themselves may give such a result.
double report(double result, double a, double b)
{
    // An infinite or NaN operand passes its result on without an error; only finite operands that
    // give a non-finite result are a fault.
    if (std::isfinite(a) && std::isfinite(b))
        checked(result);
    return result;
}

// Products and quotients also get lost.
double reportSmall(double result, double a, double b)
{
    // Results that are merely denormal count as lost too, not just 0. An infinite b is left out
    // because a finite number divided by it is rightly 0.
    if (std::fabs(result) < std::numeric_limits<double>::min() && a != 0 && std::isfinite(b))
        raiseMathError(ArithmeticFault::Underflow);
    return report(result, a, b);
}

// Arguments as the routines receive them: the second operand first.

template<class Op> Number calculate(Number second, Number first)
{
    // When the whole result doesn't fit, the operands are calculated again as doubles: 2147483647
    // + 1 gives 2147483648.0 instead of an error.
    if (int32_t whole; first.isWhole && second.isWhole && Op::whole(first.integer(), second.integer(), &whole))
        return like(first, Number::of(whole));
    const double a = first.asReal(), b = second.asReal(), result = Op::real(a, b);
    // A factor of 0 gives a true 0, which reportSmall would take for an underflow; it looks only
    // at a, so b is tested here.
    if (std::is_same_v<Op, Multiply> && b != 0)
        return like(first, Number::of(reportSmall(result, a, b)));
    return like(first, Number::of(report(result, a, b)));
}

double quotient(double a, double b)
{
    // Only a finite a other than 0 counts as division by zero. 0 / 0 goes on to reportSmall, where
    // its NaN is reported as Invalid.
    if (b == 0 && a != 0 && std::isfinite(a)) {
        raiseMathError(ArithmeticFault::DivideByZero);
        return 0;
    }
    return reportSmall(a / b, a, b);
}

// The result is a double even when it comes out even: 6 / 2 gives 3.0.
Number divide(Number b, Number a) { return like(a, Number::of(quotient(a.asReal(), b.asReal()))); }

// 0.3 / 0.1 is a little less than 3.
Number integerDivide(Number b, Number a)
{
    // Refuses a divisor of 0, which quotient then reports, and a dividend of -2147483648, whose
    // quotient by -1 doesn't fit 32 bits.
    if (int32_t whole; a.isWhole && b.isWhole && IntegerDivide::whole(a.integer(), b.integer(), &whole))
        return like(a, Number::of(whole));
    const double ratio = quotient(a.asReal(), b.asReal());
    double whole;
    const double rest = std::modf(ratio, &whole);
    if (std::fabs(rest) + 1e-15 >= 1)
        whole += ratio >= 0 ? 1 : -1;
    return like(a, Number::of(whole));
}

Number modulo(Number divisor, Number number)
{
    const double a = number.asReal(), b = divisor.asReal();
    // Modulo 0 is no error: the number itself comes back, as a double even if it was whole.
    if (b == 0)
        return like(number, Number::of(a));
    if (number.isWhole && divisor.isWhole) {
        const int64_t whole = number.integer(), by = divisor.integer();
        // Adding the divisor moves the rest to its sign: -7 and 3 give (-1 + 3) % 3 = 2, 7 and -3
        // give -2. With 64 bits, -2147483648 % -1 can't overflow.
        return like(number, Number::of(int32_t((whole % by + by) % by)));
    }
    double rest = a - std::floor(a / b) * b;
    const double ratio = std::fabs(a / b);
    if (ratio > 1 && ratio < 1e15) {
        // Grows with the ratio, whose larger whole part leaves fewer digits for the fraction. For
        // 0.3 and 0.1 it is 1e-14; the rest 0.09999999999999998 plus 1e-15 reaches 0.1 and becomes
        // 0.
        const double precision = std::pow(10, std::ceil(std::log10(ratio)) - 15);
        const bool isNothing = b >= 0 ? rest + precision * b >= b || rest < precision
                                      : rest + precision * b <= b || (rest < 0 && -rest < precision);
        if (isNothing)
            rest = 0;
    }
    return like(number, Number::of(report(rest, a, b)));
}

Number checkedPower(Number exponent, Number base)
{
    const double a = base.asReal(), b = exponent.asReal(), result = power(a, b);
    // NaN comes from a negative base with a fractional exponent, and an infinity from base 0 means
    // a negative exponent. Unlike in reportSmall, a denormal result passes; only an exact 0 is an
    // underflow.
    if (std::isfinite(a) && std::isfinite(b)) {
        if (std::isnan(result))
            raiseMathError(MathFaultKind::Domain, "pow", a, b);
        else if (std::isinf(result))
            raiseMathError(a == 0 ? MathFaultKind::Singularity : MathFaultKind::Overflow, "pow", a, b);
        else if (result == 0 && a != 0)
            raiseMathError(MathFaultKind::Underflow, "pow", a, b);
    }
    return like(base, Number::of(result));
}

// The 1 goes in as the second operand, so the tag of the number survives, and decrement calculates
// number - 1.
Number increment(Number number) { return calculate<Add>(Number::of(1), number); }
Number decrement(Number number) { return calculate<Subtract>(Number::of(1), number); }
// Wraps around without an error: 2147483647 + 1 gives -2147483648.
int32_t addLongs(int32_t b, int32_t a) { return int32_t(uint32_t(a) + uint32_t(b)); }

// Bits of whole numbers. The lower 32 of one that is too large.
int32_t bitsOf(const Number& number)
{
    if (number.isWhole)
        return number.integer();
    const double whole = std::trunc(number.real());
    // The cast below is undefined outside this range. NaN fails the comparison and is refused as
    // well.
    if (!(std::fabs(whole) < 0x1p63)) {
        raiseMathError(ArithmeticFault::Invalid);
        return 0;
    }
    return int32_t(int64_t(whole));
}

template<int32_t (*combine)(int32_t, int32_t)> Number onBits(Number b, Number a)
{
    // The first operand supplies the bits and the second the count when combine is a shift.
    return like(a, Number::of(combine(bitsOf(a), bitsOf(b))));
}

Number bitNot(Number number) { return like(number, Number::of(~bitsOf(number))); }

template<bool (*compare)(const Number&, const Number&)> bool compareNumbers(Number b, Number a)
{
    return compare(a, b);
}

// Whether a loop goes on: the direction, the bound, the variable.
bool numberReaches(bool down, Number bound, Number variable)
{
    // The loop still runs when the variable equals the bound. A NaN on either side makes the
    // comparison false and ends it.
    return down ? notGreater(bound, variable) : notGreater(variable, bound);
}
bool longReaches(bool down, int32_t bound, int32_t variable) { return down ? bound <= variable : variable <= bound; }

bool negate(bool logical) { return !logical; }

// Functions of two numbers entered here must take the second operand as their first parameter.
BUILTIN(Add, calculate<Add>)
BUILTIN(Subtract, calculate<Subtract>)
BUILTIN(Multiply, calculate<Multiply>)
BUILTIN(Divide, divide)
BUILTIN(IntegerDivide, integerDivide)
BUILTIN(Modulo, modulo)
BUILTIN(Power, checkedPower)
BUILTIN(Increment, increment)
BUILTIN(Decrement, decrement)
BUILTIN(AddLongs, addLongs)
BUILTIN(BitAnd, onBits<bothBits>)
BUILTIN(BitOr, onBits<eitherBits>)
BUILTIN(BitXor, onBits<differentBits>)
BUILTIN(BitShiftLeft, onBits<shiftLeft>)
BUILTIN(BitShiftRight, onBits<shiftRight>)
BUILTIN(BitNot, bitNot)
BUILTIN(NumbersEqual, compareNumbers<equal>)
BUILTIN(NumberBelow, compareNumbers<less>)
BUILTIN(NumbersLess, compareNumbers<less>)
BUILTIN(NumbersNotGreater, compareNumbers<notGreater>)
BUILTIN(NumberStepReaches, numberReaches)
BUILTIN(LongStepReaches, longReaches)
BUILTIN(Not, negate)

}

}
