// Functions of numbers: angles and logarithms, rounding, chance, lists, and money that earns interest.
//
// Parameters have the order in which routines receive them: the script's last argument first.

#include "runtime/machine/arithmetic.h"

#include "base/value/convert.h"
#include "base/value/stack.h"
#include "pcode/routinecalls.h"
#include "platform/text.h"
#include "runtime/language/inner/random.h"
#include "runtime/machine/errors.h"

#include <cmath>
#include <numbers>
#include <ranges>
#include <vector>

namespace runtime {
namespace {

// 267.49999999999997 was meant to be 267.5.
double nearestWhole(double number)
{
    // The limit lies slightly under one half, so a half that lost its last digits still rounds
    // away from zero. For 267.49999999999997 the rest is 0.49999999999997, and the answer is 268;
    // -2.5 gives -3.
    const double whole = std::trunc(number), rest = number - whole;
    return std::fabs(rest) > 0.49999999999 ? whole + (rest > 0 ? 1 : -1) : whole;
}

// The result takes over the tag of the operand that is passed as first.
Number like(const Number& first, double result)
{
    Number number = Number::of(result);
    number.tag = first.tag;
    return number;
}

template<double (*function)(double)> Number of(Number x) { return like(x, function(x.asReal())); }
// The arguments arrive last first, and are turned round here so that the function sees them in the
// script's order. The tag comes from the script's first one.
template<double (*function)(double, double)> Number ofTwo(Number b, Number a)
{
    return like(a, function(a.asReal(), b.asReal()));
}

double reportDomain(const char* name, double x, double result)
{
    // Only a NaN that the function itself produced is reported, such as acos of 2. One that came
    // in passes through without a further error.
    if (std::isnan(result) && !std::isnan(x))
        raiseMathError(MathFaultKind::Domain, name, x, 0);
    return result;
}
double reportRange(const char* name, double a, double b, double result)
{
    // An infinite result of finite numbers is an overflow, as with cosh of 1000. Infinite input
    // isn't reported.
    if (std::isinf(result) && std::isfinite(a) && std::isfinite(b))
        raiseMathError(MathFaultKind::Overflow, name, a, b);
    return result;
}

double arcCosine(double x) { return reportDomain("acos", x, std::acos(x)); }
double arcSine(double x) { return reportDomain("asin", x, std::asin(x)); }
double hyperbolicCosine(double x) { return reportRange("cosh", x, 0, std::cosh(x)); }
double hyperbolicSine(double x) { return reportRange("sinh", x, 0, std::sinh(x)); }
double hypotenuse(double a, double b) { return reportRange("hypot", a, b, std::hypot(a, b)); }
// A quotient of natural logarithms: 8 to the base 2 is 2.079 / 0.693, which is 3.
double logarithm(double x, double base) { return std::log(x) / std::log(base); }

int16_t random(int32_t most)
{
    // The answer is an int16_t, so the upper limit can't be greater than INT16_MAX.
    if (most < 1 || most > INT16_MAX) {
        raiseError(SeverityNumber, ScriptError::RandomOutOfRange, most);
        return 0;
    }
    // Scales the draw to the limit, cuts it off and moves it up by one. With a limit of 6, a draw
    // of 16384 gives 3.0 and so 4; a draw of 0 gives 1.
    return int16_t(nextRandom() / 32768.0 * most) + 1;
}

// Lists

// The numbers of a list, up to the first that is none; that is an error.
std::vector<double> numbersOf(VALUE list)
{
    // A value that isn't a list counts as an empty one and raises the same error.
    const uint32_t count = kindOf(list) == KindStack ? STACKgetSize(&environment, list) : 0;
    if (count == 0)
        raiseError(SeverityNumber, ScriptError::WrongVertexCount);
    std::vector<double> numbers;
    numbers.reserve(count);
    for (uint32_t i = 0; i < count; i++) {
        VALUE element;
        CDatum datum;
        // Stopping early leaves a shorter vector, so callers look at environment.severity or work
        // with the items read so far.
        if (!STACKelement(&environment, &element, list, i))
            break;
        if (kindOf(element) == KindInteger)
            datum.real = integerOf(element);
        else if (!VALUEasC(&environment, KindDouble, &datum, element))
            break;
        numbers.push_back(datum.real);
    }
    return numbers;
}

template<double (*combine)(double, double)> double combined(VALUE list, size_t* count = nullptr)
{
    const std::vector<double> numbers = numbersOf(list);
    if (count)
        *count = numbers.size();
    // Starts from the first item and not from 0, which would be wrong for the smallest of 3 and 5.
    // After an error the answer is 0, not the result of the part that was read.
    double result = numbers.empty() ? 0 : numbers[0];
    for (size_t i = 1; i < numbers.size(); i++)
        result = combine(result, numbers[i]);
    return environment.severity ? 0 : checked(result);
}

template<double (*combine)(double, double)> Number ofList(VALUE list) { return Number::of(combined<combine>(list)); }

Number average(VALUE list)
{
    size_t count = 0;
    const double sum = combined<Add::real>(list, &count);
    // An empty list leaves the count at 0; the severity is tested first, so that the sum isn't
    // divided by it.
    return Number::of(environment.severity ? 0 : sum / double(count));
}

// Money. The sign tells who pays.

// Payments at the beginning of each period earn interest once more.
double weight(double rate, bool atBeginning) { return atBeginning ? 1 + rate : 1; }

// Interest that a payment of 1 in each period has gathered, with the payments.
double growth(double rate, double factor) { return (factor - 1) / rate; }

// The quotient, or an error.
double divided(double a, double b)
{
    // Zero divided by zero raises nothing here and gives NaN.
    if (b == 0 && a != 0)
        raiseMathError(ArithmeticFault::DivideByZero);
    return a / b;
}

double futureValueOf(double rate, double periods, double payment, double present, bool atBeginning)
{
    // Without interest growth would divide 0 by 0, so the amounts are simply added.
    if (rate == 0)
        return -(payment * periods + present);
    const double factor = std::pow(1 + rate, periods);
    // At a rate of 0.1, two payments of -100 and no present value: the factor is 1.21, growth is
    // 2.1 and the result 210. Paid at the beginning, the weight of 1.1 makes it 231.
    return -(factor * present + weight(rate, atBeginning) * growth(rate, factor) * payment);
}

// Solves the equation of futureValueOf for the payment. To reach 210 in two periods at 0.1, it
// takes -(210 / 2.1), which is -100.
double paymentOf(double rate, double periods, double present, double future, bool atBeginning)
{
    if (rate == 0) {
        if (periods == 0) {
            raiseError(SeverityNumber, ScriptError::PmtWithZeros);
            return 0;
        }
        return -(future + present) / periods;
    }
    const double factor = std::pow(1 + rate, periods);
    return checked(-divided(factor * present + future, weight(rate, atBeginning) * growth(rate, factor)));
}

Number periodCount(bool atBeginning, Number future, Number present, Number payment, Number interest)
{
    const double rate = interest.asReal(), pmt = payment.asReal(), fv = future.asReal(), pv = present.asReal();
    if (rate == 0) {
        if (pmt == 0)
            raiseError(SeverityNumber, ScriptError::NperWithZeros);
        return like(interest, pmt == 0 ? 0 : -(fv + pv) / pmt);
    }
    const double perpetual = weight(rate, atBeginning) * pmt / rate;
    // Solves the same equation for the periods. With payments of -100 at 0.1 and a future value of
    // 210, perpetual is -1000; -1210 / -1000 is 1.21, and log 1.21 / log 1.1 gives 2.
    return like(interest, checked(std::log(divided(perpetual - fv, perpetual + pv)) / std::log(1 + rate)));
}

Number payment(bool atBeginning, Number future, Number present, Number periods, Number rate)
{
    return like(rate, paymentOf(rate.asReal(), periods.asReal(), present.asReal(), future.asReal(), atBeginning));
}

Number presentValue(bool atBeginning, Number future, Number payment, Number periods, Number interest)
{
    const double rate = interest.asReal(), pmt = payment.asReal(), fv = future.asReal(), n = periods.asReal();
    if (rate == 0)
        return like(interest, -(pmt * n + fv));
    const double factor = std::pow(1 + rate, n);
    // The future amounts are brought back by the factor: two payments of -100 at 0.1 are worth 210
    // / 1.21, about 173.55, today.
    return like(interest, checked(-divided(weight(rate, atBeginning) * growth(rate, factor) * pmt + fv, factor)));
}

Number futureValue(bool atBeginning, Number present, Number payment, Number periods, Number rate)
{
    return like(
        rate, checked(futureValueOf(rate.asReal(), periods.asReal(), payment.asReal(), present.asReal(), atBeginning)));
}

constexpr int mostRounds = 200;
// Measures the money still missing in interestRate, not the exactness of the rate.
constexpr double precise = 1e-8;

double usableGuess(const Number& guess)
{
    const double rate = guess.asReal();
    // A rate of -1 or less would make 1 + rate zero or negative. A NaN fails the comparison too
    // and becomes 0.1.
    return rate > -1 && rate <= 1 ? rate : 0.1;
}

void noteDoubt()
{
    // No script error is raised: the caller still returns its last value, and the script can find
    // the doubt in sysError.
    replaceKept(environment.sysError, makeValue(KindConst, 62));  // "Calculated value may be bad."
}

Number interestRate(Number guess, bool atBeginning, Number future, Number present, Number payment, Number periods)
{
    // How far the wanted future value lies above the one that this rate produces.
    const auto missing = [&](double rate) {
        return future.asReal() - futureValueOf(rate, periods.asReal(), payment.asReal(), present.asReal(), atBeginning);
    };
    // One end where too little is missing, one where too much is.
    double low = (usableGuess(guess) - 1) / 2, high = (usableGuess(guess) + 1) / 2;
    // A guess of 0.1 gives the ends -0.45 and 0.55. Which of them misses less depends on the signs
    // of the amounts, and the halving below relies on low being that one.
    if (missing(low) > missing(high))
        std::swap(low, high);
    double middle = 0;
    // Halves the interval until the amount fits. If no rate between the ends solves the equation,
    // the rounds run out and the last middle is returned with a doubt.
    for (int round = 0; round < mostRounds; round++) {
        middle = (low + high) / 2;
        const double rest = missing(middle);
        if (std::fabs(rest) < precise)
            return like(periods, middle);
        (rest < 0 ? low : high) = middle;
    }
    noteDoubt();
    return like(periods, middle);
}

double presentValueOf(const std::vector<double>& flows, double rate, bool atBeginning)
{
    double sum = 0;
    // At the beginning of the periods the first flow isn't discounted; otherwise it is already one
    // period away. A single 110 at 0.1 is then worth 100.
    for (size_t i = 0; i < flows.size(); i++)
        sum += flows[i] / std::pow(1 + rate, double(i) + (atBeginning ? 0 : 1));
    return sum;
}

Number netPresentValue(bool atBeginning, VALUE flows, Number rate)
{
    const std::vector<double> numbers = numbersOf(flows);
    return like(rate, numbers.empty() ? 0 : checked(presentValueOf(numbers, rate.asReal(), atBeginning)));
}

// What the flows are worth when money grows by this factor in each period, or a multiple: only its sign counts, and no
// power of the factor may become too large.
double worthOf(const std::vector<double>& flows, double growth)
{
    double sum = 0;
    // Both ways add the flows without computing a power. Below 1 the sum is multiplied from the
    // first flow on, otherwise divided from the last one back; the results differ by a positive
    // factor, so the sign agrees.
    if (growth < 1)
        for (const double flow : flows)
            sum = sum * growth + flow;
    else
        for (const double flow : flows | std::views::reverse)
            sum = sum / growth + flow;
    return sum;
}

// The nearest one to the guess, as a list may have several.
Number internalRateOfReturn(Number guess, VALUE list)
{
    const std::vector<double> flows = numbersOf(list);
    if (flows.empty())
        return like(guess, 0);
    const double first = 1 + usableGuess(guess);
    const bool isGain = worthOf(flows, first) > 0;
    // Beyond means that the sign has changed since the guess, so that a solution lies in between.
    const auto isBeyond = [&](double growth) { return (worthOf(flows, growth) > 0) != isGain; };
    constexpr double step = 1.1;
    double above = first * step, below = first / step;
    int round = 0;
    // Searches on both sides at once, in steps of a tenth. Because below is divided and not
    // reduced by a fixed amount, the growth stays above zero.
    while (!isBeyond(above) && !isBeyond(below) && ++round < mostRounds) {
        above *= step;
        below /= step;
    }
    if (round == mostRounds) {
        noteDoubt();
        return like(guess, first - 1);
    }
    double beyond = isBeyond(above) ? above : below;
    // One step back towards the guess the sign was still the old one, so these two enclose the
    // solution. For flows of -100 and 105 and a guess of 0 they are 1.0 and 1.1, and halving leads
    // to 1.05, a rate of 0.05.
    double before = beyond == above ? above / step : below * step;
    constexpr double asExactAsNumbers = 1e-15;
    while (std::fabs(beyond - before) > asExactAsNumbers * beyond) {
        const double middle = (before + beyond) / 2;
        (isBeyond(middle) ? beyond : before) = middle;
    }
    // What is left of the growth has fewer digits when the rate is small.
    constexpr double certain = 1e12;
    return like(guess, std::round((before - 1) * certain) / certain);
}

// What a payment takes off the debt, which is the difference between the debts before and after it.
double principalOf(double rate, double period, double payment, double present, bool atBeginning)
{
    const double last = std::trunc(period) - (atBeginning ? 1 : 0);
    if (period < 1)
        return 0;
    const auto debt = [&](double periods) { return -futureValueOf(rate, periods, payment, present, atBeginning); };
    // A payment at the beginning of the first period bears no interest. There last is 0 and
    // debt(0) is the present value, so subtracting present - payment leaves the whole payment as
    // principal.
    const double before = period < 2 ? present - (atBeginning ? payment : 0) : debt(last - 1);
    return checked(debt(last) - before);
}

// Both parts come from the same payment and principal, so they add up to it. For a debt of 1000 at
// 0.1 and a payment of -200 at the end, the first principal is 900 - 1000, or -100, and the
// interest is the other -100.
template<bool isInterest>
Number partOfPayment(bool atBeginning, Number future, Number present, Number periods, Number period, Number rate)
{
    const double payment = paymentOf(rate.asReal(), periods.asReal(), present.asReal(), future.asReal(), atBeginning);
    const double principal = principalOf(rate.asReal(), period.asReal(), payment, present.asReal(), atBeginning);
    return like(rate, isInterest ? payment - principal : principal);
}

void refuse(const Number& number)
{
    const std::string text = number.isWhole ? Format("%ld", number.integer()) : Format("%f", number.real());
    raiseError(SeverityText, ScriptError::ValueOutOfRange, text.c_str());
}

Number decliningBalance(Number factor, Number period, Number life, Number salvage, Number cost)
{
    const double price = cost.asReal(), rest = salvage.asReal(), years = life.asReal(), last = period.asReal();
    // Keeps the period between 1 and the life. The error names the life if that is zero, otherwise
    // the period.
    if (last < 1 || last > years || years == 0 || std::isnan(last)) {
        refuse(years == 0 ? life : period);
        return like(cost, 0);
    }
    // Each period takes off the same share of what is left, and never more than down to the rest.
    const double share = factor.asReal() / years, before = std::trunc(last) - 1;
    // The share is limited to 1 so that the power never gets a negative base. For 1000 over 5
    // years with factor 2 the share is 0.4, which leaves 600 after one period.
    const double left = before == 0 ? price : std::max(rest, price * std::pow(1 - std::min(share, 1.0), before));
    // With a salvage of 100, period 2 takes 600 * 0.4 = 240. In period 5 only 129.6 is left, and
    // 29.6 is taken instead of 51.84.
    return like(cost, std::min(left * share, left - rest));
}

Number sumOfYearsDigits(Number period, Number life, Number salvage, Number cost)
{
    const double years = life.asReal(), last = std::trunc(period.asReal());
    if (last < 1)
        return like(cost, 0);
    // The years still to come, over the sum of all years: from 1000 down to 100 in 5 years, the
    // first takes 5 * 900 / 15, which is 300.
    return like(cost,
                checked(divided((years - last + 1) * (cost.asReal() - salvage.asReal()), (years + 1) * years / 2)));
}

double annuityFactor(double rate, double periods)
{
    // Without interest each payment counts fully, so the factor is the number of periods. At 0.1
    // for two periods it is (1 - 1 / 1.21) / 0.1, about 1.7355.
    return rate == 0 ? periods : checked(divided(1 - std::pow(1 + rate, -periods), rate));
}
double compoundFactor(double rate, double periods) { return checked(std::pow(1 + rate, periods)); }

}

// A multiple of 10 to that power. Of decimals it is the number that one writes so: 7 / 10 is 0.7, and 7 * 0.1 isn't.
double rounded(double number, double digits)
{
    if (digits == 0)
        return nearestWhole(number);
    // The power is built from the positive exponent, so that decimals are divided by 10 and not
    // multiplied by 0.1. With digits -1, 0.68 becomes 6.8, 7 and 0.7; with 2, 1234 becomes 12.34,
    // 12 and 1200.
    const double power = std::pow(10, std::fabs(digits));
    return digits < 0 ? nearestWhole(number * power) / power : nearestWhole(number / power) * power;
}

// What misses the next whole number by less than its last digit has reached it.
double truncated(double number)
{
    double whole = std::trunc(std::fabs(number));
    // The smallest limit used below is 1 - 0.1, so a rest up to 0.89 can't pass and needs no
    // logarithm.
    if (const double rest = std::fabs(number) - whole; rest > 0.89) {
        // The decimals that remain of about 15 digits; a whole of 0 has no logarithm and gets all
        // 15. For 2.9999999999999996 the rest exceeds 1 - 1e-15, and the answer is 3.
        const int precision = whole <= 0 ? 15 : 15 - int(std::log10(whole));
        if (precision >= 1 && rest > 1 - std::pow(10, -precision))
            whole++;
    }
    // The work was done on the absolute value, so the sign is put back here.
    return std::copysign(whole, number);
}

// Entries made with of and ofTwo keep the tag of the script's first number. Those that take a list
// have no such operand and return a plain Number::of.
BUILTIN(Cos, of<std::cos>)
BUILTIN(Sin, of<std::sin>)
BUILTIN(Tan, of<std::tan>)
BUILTIN(Atan, of<std::atan>)
BUILTIN(Acos, of<arcCosine>)
BUILTIN(Asin, of<arcSine>)
BUILTIN(Cosh, of<hyperbolicCosine>)
BUILTIN(Sinh, of<hyperbolicSine>)
BUILTIN(Tanh, of<std::tanh>)
BUILTIN(Sqrt, of<std::sqrt>)
BUILTIN(Exp, of<std::exp>)
BUILTIN(Ln, of<std::log>)
BUILTIN(Abs, of<std::fabs>)
BUILTIN(Ceiling, of<std::ceil>)
BUILTIN(Floor, of<std::floor>)
BUILTIN(Truncate, of<truncated>)
BUILTIN(Atan2, ofTwo<angleOf>)
BUILTIN(Hypotenuse, ofTwo<hypotenuse>)
BUILTIN(Log, ofTwo<logarithm>)
BUILTIN(AnnuityFactor, ofTwo<annuityFactor>)
BUILTIN(CompoundFactor, ofTwo<compoundFactor>)
BUILTIN(Round, ofTwo<rounded>)
BUILTIN(Random, random)
BUILTIN(Average, average)
BUILTIN(Sum, ofList<Add::real>)
BUILTIN(Min, ofList<smaller>)
BUILTIN(Max, ofList<larger>)
BUILTIN(Nper, periodCount)
BUILTIN(Pmt, payment)
BUILTIN(Pv, presentValue)
BUILTIN(Fv, futureValue)
BUILTIN(Rate, interestRate)
BUILTIN(Npv, netPresentValue)
BUILTIN(Irr, internalRateOfReturn)
BUILTIN(Ppmt, partOfPayment<false>)
BUILTIN(Ipmt, partOfPayment<true>)
BUILTIN(Ddb, decliningBalance)
BUILTIN(Syd, sumOfYearsDigits)

}
