// Numbers as scripts write them and as texts show them, and rounding.
//
// Every step of a calculation in a script may come through here, so the usual
// number is read and written without a copy of its text.

#include "base/value/numbers.h"

#include "base/value/kinds.h"
#include "base/value/simple.h"
#include "common/characters.h"
#include "common/guards.h"
#include "common/records.h"
#include "generated/scripterror.h"
#include "platform/letters.h"
#include "platform/text.h"
#include "util/messages.h"

#include <charconv>
#include <cmath>
#include <cstring>

namespace base {
namespace {

// More digits would show the noise of binary fractions: 0.1 + 0.2 is 0.30000000000000004, and cut
// to 15 digits it is written as 0.3.
constexpr int mostDigits = 15;

// What MathErrFloat saw last; MathError reports it.
MathFault pendingFault = MathFault::None;

bool isBlank(char c) { return c == ' ' || c == '\t'; }

// The cast matters: where char is signed, a byte above 127 would be a negative index into the
// table.
bool hasClass(char c, uint8_t classes) { return characterTable[uint8_t(c)].flags & classes; }

// Bytes of the symbol at the text's beginning, in any letter case.
size_t symbolLength(std::string_view text, std::string_view symbol)
{
    // The size is compared first, because std::equal reads as many bytes of the text as the symbol
    // has. An empty symbol gives 0, the same as one that isn't there.
    return text.size() >= symbol.size() && std::equal(symbol.begin(), symbol.end(), text.begin(), IsSameLetter)
        ? symbol.size()
        : 0;
}

// A number that was found in a text.
struct Digits {
    bool negative = false;
    uint16_t radix = 10;
    const char* prefix = "";
    // A view into the text that was read, so it must not outlive that text.
    std::string_view text;

    // For the error message: the sign, the prefix and the digits, without the blanks and symbols
    // around them.
    std::string cleaned() const { return (negative ? "-" : "") + std::string(prefix) + std::string(text); }
};

// Reads what may stand around a number: blanks, the currency symbol and "%", in
// front of it or behind it.
class Surroundings {
public:
    // One object serves both sides of the number, and each symbol switches itself off once it is
    // taken. So "%5" and "5%" are read, but "%5%" is not. The percent sign changes nothing in the
    // value: "50%" is 50.
    Surroundings(ENVPACKET* packet, uint16_t radix) : packet_(packet), money_(radix == 0 || radix == 10) {}

    void skip(std::string_view& text)
    {
        skipBlanks(text);
        if (text.empty() || hasClass(text[0], CharacterInfo::Decimal))
            return;
        if (money_) {
            // The currency symbol is loaded only when something other than a digit turns up where
            // it may stand.
            if (!packet_->intl)
                VALUELoadIntlPkt(packet_);
            if (const size_t length = symbolLength(text, packet_->intl->currency)) {
                text.remove_prefix(length);
                money_ = false;
            }
        }
        if (percent_ && text.starts_with('%')) {
            text.remove_prefix(1);
            percent_ = false;
        }
        skipBlanks(text);
    }

    static void skipBlanks(std::string_view& text)
    {
        while (!text.empty() && isBlank(text[0]))
            text.remove_prefix(1);
    }

private:
    ENVPACKET* packet_;
    bool money_;
    bool percent_ = true;
};

// Digits with at most one point and one exponent; what doesn't make a number is
// left to the conversion. Without a fraction the point goes too.
std::string_view takeDecimal(std::string_view& text)
{
    // The text is shortened only on success. A second point or exponent returns nothing, which
    // findDigits takes as no number. "5.00" comes out as "5", so that wholeNumberIn accepts it,
    // and ".0" as "0"; "5.20" and "1.0e3" stay as they are.
    size_t at = 0, point = text.npos;
    bool digit = false, exponent = false, fraction = false;
    for (; at < text.size(); at++) {
        const char c = text[at];
        if (c >= '0' && c <= '9') {
            digit = true;
            fraction = fraction || (c != '0' && point != text.npos);
        } else if (c == '.') {
            if (point != text.npos)
                return {};
            point = at;
        } else if (c == 'e' || c == 'E') {
            if (exponent)
                return {};
            // Signs are taken wherever they stand, not just behind the exponent: "1-2" is taken
            // whole, and the conversion refuses it because it stops at the second sign.
            exponent = true;
        } else if (c != '+' && c != '-') {
            break;
        }
    }
    if (!digit)
        return {};
    const std::string_view taken = text.substr(0, at);
    text.remove_prefix(at);
    if (point == taken.npos || exponent || fraction)
        return taken;
    return point ? taken.substr(0, point) : "0";
}

// Takes the parts in a fixed order, and the whole text must be used up. With "$" as the currency,
// "$ -1.50 %" loses "$" and the blank, then the sign, gives "1.50" to takeDecimal, and the rest
// disappears as surroundings. "-$5" fails, since only blanks may follow the sign.
std::optional<Digits> findDigits(ENVPACKET* packet, std::string_view text, uint16_t radix)
{
    Surroundings around(packet, radix);
    Digits found;
    if (text.empty() || !hasClass(text[0], CharacterInfo::Decimal)) {
        around.skip(text);
        if (text.starts_with('-') || text.starts_with('+')) {
            found.negative = text[0] == '-';
            text.remove_prefix(1);
            Surroundings::skipBlanks(text);
        }
    }
    // Only radix 0 looks for this prefix. std::from_chars doesn't know it, so it must go from the
    // digits. A bare "0x" is too short: it is read as "0", and the "x" left over makes it fail.
    if (radix == 0 && text.size() > 2 && text[0] == '0' && (text[1] == 'x' || text[1] == 'X')) {
        radix = 16;
        found.prefix = "0x";
        text.remove_prefix(2);
    }
    if (radix == 0) {
        found.text = takeDecimal(text);
    } else {
        // A given radix takes digits only. With radix 10, "1.5" stops at the point and the rest is
        // refused below.
        const uint8_t wanted = radix == 16 ? CharacterInfo::Hexadecimal
            : radix == 10                  ? CharacterInfo::Decimal
            : radix == 8                   ? CharacterInfo::Octal
                                           : CharacterInfo::Binary;
        size_t count = 0;
        while (count < text.size() && hasClass(text[count], wanted))
            count++;
        found.radix = radix;
        found.text = text.substr(0, count);
        text.remove_prefix(count);
    }
    if (found.text.empty())
        return {};
    if (!text.empty())
        around.skip(text);
    return text.empty() ? std::optional(found) : std::nullopt;
}

// A whole number without its sign, up to the limit.
std::optional<uint32_t> wholeNumber(const Digits& digits, uint32_t limit)
{
    // Set only if the conversion succeeds, so the error is tested before the number is. Decimal
    // text with an exponent, such as "1e3", stops at the "e" and is refused.
    uint32_t number;
    const char* const end = digits.text.data() + digits.text.size();
    const auto [stop, error] = std::from_chars(digits.text.data(), end, number, digits.radix);
    return stop == end && error == std::errc() && number <= limit ? std::optional(number) : std::nullopt;
}

std::optional<double> convert(const Digits& digits, bool isWhole)
{
    // Hexadecimal numbers are unsigned before their sign is applied: "0xFFFFFFFF" becomes
    // 4294967295, not -1.
    if (digits.radix != 10 || isWhole) {
        const auto number = wholeNumber(digits, 0xFFFFFFFF);
        return number ? std::optional(digits.negative ? -double(*number) : double(*number)) : std::nullopt;
    }
    // takeDecimal lets "--5" through as "-5" after findDigits has taken the first sign, and
    // std::from_chars would accept that.
    if (digits.text[0] == '-')  // a second sign
        return {};
    double number = 0;
    const char* const end = digits.text.data() + digits.text.size();
    const auto [stop, error] = std::from_chars(digits.text.data(), end, number);
    if (stop != end)
        return {};
    if (error != std::errc()) {  // too large, or too small and as good as 0
        // std::from_chars leaves the number alone when it is out of range. The fault is taken at
        // once, so that a later MathErrFloat doesn't report it for another calculation.
        number = NumberOfText(digits.text);
        TakeMathFault();
        if (std::isinf(number))
            return {};
    }
    return digits.negative ? -number : number;
}

bool isSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

// Most texts are a plain number and nothing else.
template<class T> bool isPlain(std::string_view text, T& number)
{
    // May change the number even when it returns false: "5%" stores 5 and stops at the sign.
    // Callers must use it only after true.
    const char* const first = text.data();
    const char* const end = first + text.size();
    // Not "inf", and no letters of hexadecimal numbers.
    if (text.empty() || !hasClass(first[text.size() > 1 && *first == '-'], CharacterInfo::Decimal))
        return false;
    const auto [stop, error] = std::from_chars(first, end, number);
    return stop == end && error == std::errc();
}

// Each number needs its own part: "1,2" fails for three numbers at the empty third part, "1,2,3"
// fails for two because "3" is left. "1,2," passes for two. After a failure the earlier numbers
// have already been written.
template<class T, class Read> bool listIn(std::string_view text, std::span<T> out, Read read)
{
    for (T& number : out) {
        while (!text.empty() && isSpace(text[0]))
            text.remove_prefix(1);
        const size_t comma = std::min(text.find(','), text.size());
        if (!read(text.substr(0, comma), number))
            return false;
        // The last part has no comma, and removing one byte more than there are would be
        // undefined.
        text.remove_prefix(std::min(comma + 1, text.size()));
    }
    return text.empty();
}

// Decimal digits of a number above 0, rounded to 15. exponent: of the first one.
struct Rounded {
    // The shortest text that gives a double back has at most 17 digits. The number must be finite
    // and above 0, since read looks for an "e" that "inf" doesn't have.
    char digits[20];
    int count = 0;
    int exponent = 0;

    explicit Rounded(double number)
    {
        read(std::to_chars(buffer_, buffer_ + sizeof buffer_, number, std::chars_format::scientific).ptr);
        // The shortest text lies on the same side of a half as the number does,
        // unless it is that half.
        if (count == mostDigits + 1 && digits[mostDigits] == '5')
            read(std::to_chars(buffer_, buffer_ + sizeof buffer_, number, std::chars_format::scientific, mostDigits - 1)
                     .ptr);
        else if (count > mostDigits)
            round();
        while (count > 1 && digits[count - 1] == '0')
            count--;
    }

private:
    // Splits text such as "1.25e-05" into the digits 125 and the exponent -5. The sign of the
    // exponent is always written, so its digits begin two places behind the "e".
    void read(const char* end)
    {
        const char* at = buffer_;
        count = 0;
        for (; *at != 'e'; at++)
            if (*at != '.')
                digits[count++] = *at;
        exponent = 0;
        for (const char* digit = at + 2; digit < end; digit++)
            exponent = exponent * 10 + *digit - '0';
        if (at[1] == '-')
            exponent = -exponent;
    }

    void round()
    {
        count = mostDigits;
        if (digits[mostDigits] < '5')
            return;
        // A carry turns nines into zeros at the end, which aren't kept anyway. For
        // 0.9999999999999999 no digit remains, so it becomes the digit 1 with the exponent raised
        // from -1 to 0.
        while (count && digits[count - 1] == '9')
            count--;
        if (count) {
            digits[count - 1]++;
        } else {
            digits[0] = '1';
            count = 1;
            exponent++;
        }
    }

    char buffer_[32];
};

char* put(char* to, const char* from, int count)
{
    std::memcpy(to, from, size_t(count));
    return to + count;
}

}

// The result points into the caller's buffer and has no terminating zero.
std::string_view textOf(int32_t number, NumberText& buffer)
{
    return {buffer, std::to_chars(buffer, buffer + sizeof buffer, number).ptr};
}

std::string_view textOf(double number, NumberText& buffer)
{
    constexpr double fixedBelow = 1e15;
    constexpr int fixedFrom = -1;  // tenths, once it is rounded
    const double size = std::abs(number);
    // The size is tested first, because converting a double too large for int64_t is undefined.
    // Negative zero is written as "0" here.
    if (size < fixedBelow && size == double(int64_t(size)))
        return {buffer, std::to_chars(buffer, buffer + sizeof buffer, int64_t(number)).ptr};
    if (!std::isfinite(number))
        return {buffer, std::to_chars(buffer, buffer + sizeof buffer, number).ptr};

    const Rounded rounded(size);
    char* at = buffer;
    if (number < 0)
        *at++ = '-';
    if (rounded.exponent >= fixedFrom && size < fixedBelow) {
        // 1234.5 has the digits 12345 and exponent 3, so four stand in front of the point. 0.25
        // has exponent -1 and none, and gets "0." instead.
        const int whole = rounded.exponent + 1;  // digits in front of the point
        if (whole <= 0) {
            *at++ = '0';
            *at++ = '.';
            at = put(at, rounded.digits, rounded.count);
        } else if (rounded.count <= whole) {
            // Rounding can leave fewer digits than places: 99999999999999.98 becomes the digit 1
            // with exponent 14, and 14 zeros fill it up.
            at = put(at, rounded.digits, rounded.count);
            for (int i = rounded.count; i < whole; i++)
                *at++ = '0';
        } else {
            at = put(at, rounded.digits, whole);
            *at++ = '.';
            at = put(at, rounded.digits + whole, rounded.count - whole);
        }
        return {buffer, at};
    }
    *at++ = rounded.digits[0];
    if (rounded.count > 1) {
        *at++ = '.';
        at = put(at, rounded.digits + 1, rounded.count - 1);
    }
    // For example 0.05 is written as "5e-002" and 1.5e20 as "1.5e+020".
    const int exponent = std::abs(rounded.exponent);
    *at++ = 'e';
    *at++ = rounded.exponent < 0 ? '-' : '+';
    *at++ = char('0' + exponent / 100);
    *at++ = char('0' + exponent / 10 % 10);
    *at++ = char('0' + exponent % 10);
    return {buffer, at};
}

// The value must be a number: whatever is not one of the three kinds is read as a constant that
// holds a double.
double realOf(ENVPACKET* packet, VALUE number)
{
    switch (kindOf(number)) {
    case KindInteger:
        return integerOf(number);
    case KindLong:
        return loadNumber<int32_t>(inHeap(packet, number));
    case KindDouble:
        return loadNumber<double>(inHeap(packet, number));
    default:
        return loadNumber<double>(constantOf(packet, number));
    }
}

std::string_view numberText(ENVPACKET* packet, VALUE number, NumberText& buffer)
{
    if (kindOf(number) == KindInteger)
        return textOf(integerOf(number), buffer);
    return textOf(realOf(packet, number), buffer);
}

int readNumber(ENVPACKET* packet, double* out, std::string_view text, uint16_t radix)
{
    // Radix 10 can't take this way, since it would let fractions and exponents in.
    if (radix == 0 && isPlain(text, *out))
        return 1;
    *out = 0;
    const auto digits = findDigits(packet, text, radix);
    const auto number = digits ? convert(*digits, radix != 0) : std::nullopt;
    if (!number) {
        // Once digits were found, the message shows them cleaned, as for a number that is too
        // large; otherwise it shows the text as it came.
        CDBsetPLErr(packet, SeverityText, ScriptError::NotANumber,
                    (digits ? digits->cleaned() : std::string(text)).c_str());
        return 0;
    }
    *out = *number;
    return 1;
}

std::optional<double> numberIn(ENVPACKET* packet, std::string_view text)
{
    if (double plain; isPlain(text, plain))
        return plain;
    const auto digits = findDigits(packet, text, 0);
    return digits ? convert(*digits, false) : std::nullopt;
}

std::optional<int32_t> wholeNumberIn(ENVPACKET* packet, std::string_view text)
{
    if (int32_t plain; isPlain(text, plain))
        return plain;
    const auto digits = findDigits(packet, text, 0);
    // The negative range reaches one further: "-2147483648" is allowed, "2147483648" is not.
    const auto number = digits ? wholeNumber(*digits, digits->negative ? 0x80000000 : 0x7FFFFFFF) : std::nullopt;
    if (!number)
        return {};
    // Negated while unsigned, so that 2147483648 doesn't overflow.
    return digits->negative ? int32_t(-*number) : int32_t(*number);
}

bool numbersIn(ENVPACKET* packet, std::string_view text, std::span<double> out)
{
    while (!text.empty() && isSpace(text.back()))
        text.remove_suffix(1);
    // listIn would let this comma pass.
    if (text.ends_with(','))
        return false;
    return listIn(text, out, [&](std::string_view part, double& number) {
        const auto read = numberIn(packet, part);
        number = read.value_or(0);
        return read.has_value();
    });
}

bool numbersIn(ENVPACKET* packet, std::string_view text, std::span<int32_t> out)
{
    constexpr int32_t most = 32767;
    // VALUEround records an error for a number beyond 32 bits, but here the caller should only get
    // false.
    const Replaced quiet(packet->quiet, uint8_t{1});
    return listIn(text, out, [&](std::string_view part, int32_t& number) {
        const auto read = numberIn(packet, part);
        return read && VALUEround(packet, &number, *read, 1) && number >= -most && number <= most;
    });
}

int LPSTRtoDOUBLE(ENVPACKET* packet, double* out, const char* text, uint16_t radix)
{
    return readNumber(packet, out, text, radix);
}

void VALUEstripCurrency(char* text, const char* symbol)
{
    const std::string_view wanted = symbol ? symbol : "";
    if (wanted.empty())
        return;
    // Works in place: the writing position never passes the reading one. Text that meets across a
    // removed symbol isn't searched again, so taking "ab" out of "aabb" leaves "ab".
    std::string_view rest = text;
    while (!rest.empty()) {
        if (const size_t length = symbolLength(rest, wanted)) {
            rest.remove_prefix(length);
        } else {
            *text++ = rest[0];
            rest.remove_prefix(1);
        }
    }
    *text = 0;
}

int VALUEround(ENVPACKET* packet, int32_t* out, double number, int isSigned)
{
    *out = 0;
    // Halves go up, also below zero: 2.5 becomes 3 and -2.5 becomes -2, while 2.3 goes to 3 and
    // back to 2.
    double rounded = std::ceil(number);
    if (rounded != number && packet->refuseFractions)
        return 0;
    if (rounded - number > 0.5)
        rounded--;
    // An unsigned result keeps its bits in the signed out: 4294967295 is stored as -1. NaN fails
    // both comparisons and ends as an error.
    const double least = isSigned ? -2147483648.0 : 0, most = isSigned ? 2147483647.0 : 4294967295.0;
    if (rounded >= least && rounded <= most) {
        *out = int32_t(int64_t(rounded));
        return 1;
    }
    if (!std::isfinite(number) && MathErrFloat())
        return MathError(packet), 0;
    VALUE value;
    if (VALUEnewDOUBLE(packet, &value, number))
        CDBsetPLErr(packet, SeverityValue, ScriptError::ValueOutOfRange, value);
    return 0;
}

int MathErrFloat()
{
    // Replaces what was pending, so MathError should follow before the next check.
    pendingFault = TakeMathFault();
    return pendingFault != MathFault::None;
}

int MathError(ENVPACKET* packet)
{
    if (pendingFault == MathFault::None)
        MathErrFloat();
    // Each source is emptied as it is read, so a fault is reported once. The packet's own status
    // is asked only if nothing else was found.
    MathFault fault = std::exchange(pendingFault, MathFault::None);
    if (fault == MathFault::None)
        fault = MathFault(std::exchange(packet->fpStatus, uint16_t{0}));
    if (fault == MathFault::None)
        return 0;
    const int name = fault == MathFault::DivideByZero ? 5549
        : fault == MathFault::Overflow                ? 5553
        : fault == MathFault::Underflow               ? 5554
                                                      : 5547;
    return CDBsetPLErr(packet, SeverityText, ScriptError::Error, messageText(name).c_str());
}

}
