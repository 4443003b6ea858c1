// Numbers and texts put into texts, and read out of them.

#include "platform/text.h"

#include <cerrno>
#include <cfenv>
#include <charconv>
#include <climits>
#include <cmath>
#include <cstring>
#include <limits>
#include <locale.h>

namespace platform {
namespace {

// What stands between "%" and the letter.
struct Directive {
    bool left = false, plus = false, blank = false, zeros = false, marked = false, half = false;
    int width = 0;
    int precision = -1;
    char letter = 0;
};

constexpr int widest = 65535;  // of a field; a damaged format must not fill the memory

bool isDigit(char c) { return c >= '0' && c <= '9'; }

// Reads a directive behind its "%"; a "*" takes an argument.
Directive readDirective(std::string_view format, size_t& i, std::span<const FormatArg> arguments, size_t& argument)
{
    Directive d;
    for (; i < format.size(); i++) {
        const char c = format[i];
        if (c == '-')
            d.left = true;
        else if (c == '+')
            d.plus = true;
        else if (c == ' ')
            d.blank = true;
        else if (c == '0')
            d.zeros = true;
        else if (c == '#')
            d.marked = true;
        else
            break;
    }
    const auto number = [&] {
        int value = 0;
        if (i < format.size() && format[i] == '*') {
            i++;
            return argument < arguments.size()
                ? int(std::clamp<int64_t>(arguments[argument++].integer, -widest, widest))
                : 0;
        }
        for (; i < format.size() && isDigit(format[i]); i++)
            value = std::min(widest, value * 10 + format[i] - '0');
        return value;
    };
    d.width = number();
    if (d.width < 0) {
        d.left = true;
        d.width = -d.width;
    }
    if (i < format.size() && format[i] == '.') {
        i++;
        d.precision = number();
    }
    for (; i < format.size() && std::strchr("hlLw", format[i]); i++)
        d.half = format[i] == 'h';
    if (i < format.size())
        d.letter = format[i++];
    return d;
}

void pad(std::string& out, const Directive& d, std::string_view sign, std::string_view digits, bool zeros)
{
    const size_t length = sign.size() + digits.size();
    const size_t fill = size_t(d.width) > length ? size_t(d.width) - length : 0;
    if (!d.left && !zeros)
        out.append(fill, ' ');
    out += sign;
    if (!d.left && zeros)
        out.append(fill, '0');
    out += digits;
    if (d.left)
        out.append(fill, ' ');
}

std::string_view signOf(const Directive& d, bool negative)
{
    return negative ? "-" : d.plus ? "+" : d.blank ? " " : "";
}

int64_t integerOf(const FormatArg& a)
{
    if (a.type == FormatArg::Type::Real)
        return std::abs(a.real) < 9e18 ? int64_t(a.real) : 0;
    return a.integer;
}

void putInteger(std::string& out, const Directive& d, const FormatArg& a)
{
    const int64_t value = integerOf(a);
    const bool wide = a.wide || a.type == FormatArg::Type::Real;
    const bool isSigned = d.letter == 'd' || d.letter == 'i';
    uint64_t magnitude;
    bool negative = false;
    if (isSigned) {
        const int64_t number = d.half ? int16_t(value) : wide ? value : int32_t(value);
        negative = number < 0;
        magnitude = negative ? -uint64_t(number) : uint64_t(number);
    } else {
        magnitude = d.half ? uint16_t(value) : wide ? uint64_t(value) : uint32_t(value);
    }
    const int base = d.letter == 'x' || d.letter == 'X' || d.letter == 'p' ? 16 : d.letter == 'o' ? 8 : 10;
    char digits[72];
    std::string text(digits, std::to_chars(digits, digits + sizeof digits, magnitude, base).ptr);
    if (d.letter == 'X' || d.letter == 'p')
        text = CharUpper(std::string_view(text));
    const int least = d.letter == 'p' ? 8 : d.precision;
    if (least > int(text.size()))
        text.insert(0, size_t(least) - text.size(), '0');
    if (d.precision == 0 && magnitude == 0)
        text.clear();
    const bool marked = d.marked && magnitude != 0 && base == 16 && d.letter != 'p';
    const std::string_view sign = marked ? (d.letter == 'x' ? "0x" : "0X") : isSigned ? signOf(d, negative) : "";
    pad(out, d, sign, text, d.zeros && d.precision < 0);
}

void putReal(std::string& out, const Directive& d, const FormatArg& a)
{
    const double value = a.type == FormatArg::Type::Real ? a.real : double(a.integer);
    std::string text = TextOfNumber(std::abs(value), d.letter, d.precision < 0 ? 6 : d.precision);
    pad(out, d, signOf(d, std::signbit(value)), text, d.zeros && std::isfinite(value));
}

void putText(std::string& out, const Directive& d, std::string_view text)
{
    pad(out, d, {}, d.precision < 0 ? text : text.substr(0, size_t(d.precision)), false);
}

void put(std::string& out, const Directive& d, const FormatArg& a)
{
    switch (d.letter) {
    case 'd':
    case 'i':
    case 'u':
    case 'x':
    case 'X':
    case 'o':
    case 'p':
        return a.type == FormatArg::Type::Text ? putText(out, d, a.text) : putInteger(out, d, a);
    case 'e':
    case 'E':
    case 'f':
    case 'g':
    case 'G':
        return a.type == FormatArg::Type::Text ? putText(out, d, a.text) : putReal(out, d, a);
    case 'c': {
        const char character = char(integerOf(a));
        return putText(out, d, a.type == FormatArg::Type::Text ? a.text.substr(0, 1) : std::string_view(&character, 1));
    }
    default:
        if (a.type == FormatArg::Type::Text)
            return putText(out, d, a.text);
        return putText(out, d, a.type == FormatArg::Type::Real ? TextOfNumber(a.real) : Format("%d", a.integer));
    }
}

// Row by row: the numbers that functions of the layer leave as last error.
struct ErrorText {
    uint16_t number;
    const char* text;
};
constexpr ErrorText errorTexts[] = {
    {0, "The operation was completed."},
    {1, "This function does not exist."},
    {2, "The file was not found."},
    {3, "The folder was not found."},
    {4, "Too many files are open."},
    {5, "Access was refused."},
    {6, "The handle is not valid."},
    {8, "There is not enough memory."},
    {13, "The data is not valid."},
    {14, "There is not enough memory for this operation."},
    {17, "The file cannot be moved to another drive."},
    {18, "There are no more files."},
    {19, "The medium is write-protected."},
    {32, "The file is in use by another program."},
    {38, "The end of the file was reached."},
    {50, "This request is not supported."},
    {53, "The network path was not found."},
    {80, "The file exists already."},
    {87, "An argument is not valid."},
    {111, "The file name is too long."},
    {112, "The disk is full."},
    {120, "This function is not available here."},
    {122, "The buffer is too small."},
    {123, "The name is not valid."},
    {126, "The library was not found."},
    {127, "The library has no such function."},
    {145, "The folder is not empty."},
    {167, "The region of the file cannot be locked."},
    {183, "The file or folder exists already."},
    {193, "The file is not a program or library for this system."},
    {206, "The name is too long."},
    {234, "There is more data."},
    {259, "There is no more data."},
    {267, "The name is not that of a folder."},
    {1009, "The registry is damaged."},
    {1010, "The registry key is not valid."},
    {1011, "The registry key could not be opened."},
    {1012, "The registry key could not be read."},
    {1013, "The registry key could not be written."},
    {1018, "The registry key was deleted."},
    {1020, "The registry key has subkeys or values."},
    {1314, "The user does not have the right to do this."},
    {1400, "The window does not exist."},
    {12001, "There are no more internet handles."},
    {12002, "The server did not answer in time."},
    {12003, "The server reported an error."},
    {12004, "An internal error occurred in the internet client."},
    {12005, "The address is not valid."},
    {12006, "The kind of the address is not known."},
    {12007, "The name of the server was not found."},
    {12009, "The internet option is not valid."},
    {12013, "The user name is not correct."},
    {12014, "The password is not correct."},
    {12015, "The server refused the login."},
    {12016, "The internet operation is not valid."},
    {12017, "The operation was cancelled."},
    {12018, "The internet handle has the wrong kind for this operation."},
    {12019, "The internet handle is not in the right state for this operation."},
    {12029, "The server could not be reached."},
    {12030, "The connection was ended."},
    {12031, "The connection was reset."},
    {12032, "The request must be repeated."},
    {12037, "The certificate of the server is out of date."},
    {12038, "The certificate belongs to another server."},
    {12044, "The server asks for a certificate of the client."},
    {12045, "The certificate of the server was signed by an unknown authority."},
    {12110, "A transfer is going on already."},
    {12111, "The server ended the session."},
    {12150, "The answer has no such header."},
    {12152, "The answer of the server is not valid."},
    {12156, "The redirection failed."},
    {12157, "The secure channel could not be made."},
    {12163, "The connection to the internet was lost."},
    {12169, "The certificate of the server is not valid."},
};
static_assert(std::is_sorted(std::begin(errorTexts), std::end(errorTexts),
                             [](const ErrorText& a, const ErrorText& b) { return a.number < b.number; }));

bool isSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

size_t skipSpace(std::string_view text)
{
    size_t i = 0;
    while (i < text.size() && isSpace(text[i]))
        i++;
    return i;
}

int digitOf(char c)
{
    const char lower = AsciiLower(c);
    return isDigit(c) ? c - '0' : lower >= 'a' && lower <= 'z' ? lower - 'a' + 10 : 99;
}

}

std::string FormatList(std::string_view format, std::span<const FormatArg> arguments)
{
    std::string out;
    out.reserve(format.size() + 32);
    size_t argument = 0;
    for (size_t i = 0; i < format.size();) {
        const size_t percent = std::min(format.find('%', i), format.size());
        out += format.substr(i, percent - i);
        i = percent + 1;
        if (percent == format.size())
            break;
        if (i < format.size() && format[i] == '%') {
            out += '%';
            i++;
            continue;
        }
        const Directive directive = readDirective(format, i, arguments, argument);
        if (directive.letter && argument < arguments.size())
            put(out, directive, arguments[argument++]);
    }
    return out;
}

int CopyText(char* buffer, size_t size, std::string_view text)
{
    if (!buffer || size == 0)
        return 0;
    const size_t length = std::min(text.size(), size - 1);
    text.copy(buffer, length);
    buffer[length] = 0;
    return int(length);
}

std::string FormatMessageList(std::string_view pattern, std::span<const FormatArg> inserts)
{
    std::string out;
    for (size_t i = 0; i < pattern.size(); i++) {
        if (pattern[i] != '%' || i + 1 == pattern.size()) {
            out += pattern[i];
            continue;
        }
        const char c = pattern[++i];
        if (c == '0')
            break;
        if (c == 'n') {
            out += "\r\n";
        } else if (!isDigit(c)) {
            out += c;
        } else {
            const size_t start = i;
            size_t number = size_t(c - '0');
            if (i + 1 < pattern.size() && isDigit(pattern[i + 1]))
                number = number * 10 + size_t(pattern[++i] - '0');
            std::string_view format = "s";
            if (i + 1 < pattern.size() && pattern[i + 1] == '!') {
                const size_t end = pattern.find('!', i + 2);
                if (end != pattern.npos) {
                    format = pattern.substr(i + 2, end - i - 2);
                    i = end;
                }
            }
            if (number <= inserts.size())
                out += FormatList("%" + std::string(format), inserts.subspan(number - 1));
            else
                out.append(pattern, start - 1, i + 1 - start + 1);
        }
    }
    return out;
}

std::string FormatMessage(uint32_t error)
{
    const auto row = std::lower_bound(std::begin(errorTexts), std::end(errorTexts), error,
                                      [](const ErrorText& e, uint32_t number) { return e.number < number; });
    return row != std::end(errorTexts) && row->number == error ? row->text + std::string("\r\n") : std::string();
}

std::string TextOfNumber(double number, char form, int precision)
{
    precision = std::clamp(precision, 0, 500);
    const char lower = AsciiLower(form);
    const auto format = lower == 'e' ? std::chars_format::scientific
        : lower == 'f'               ? std::chars_format::fixed
                                     : std::chars_format::general;
    char buffer[1024];  // 309 digits, the point and the precision
    std::string text(buffer, std::to_chars(buffer, buffer + sizeof buffer, number, format, precision).ptr);
    if (const size_t e = text.find('e'); e != text.npos && std::isfinite(number) && text.size() - e < 5)
        text.insert(e + 2, 5 - (text.size() - e), '0');
    return form == lower ? text : CharUpper(std::string_view(text));
}

double NumberOfText(std::string_view text, size_t* used)
{
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    if (used)
        *used = 0;
    const size_t start = skipSpace(text);
    // Only digits: the C library would also take "inf", "nan" and "0x10".
    size_t i = start;
    if (i < text.size() && (text[i] == '+' || text[i] == '-'))
        i++;
    const size_t first = i;
    while (i < text.size() && (isDigit(text[i]) || text[i] == '.'))
        i++;
    if (i == first)
        return 0;
    if (i < text.size() && AsciiLower(text[i]) == 'e') {
        size_t exponent = i + 1;
        if (exponent < text.size() && (text[exponent] == '+' || text[exponent] == '-'))
            exponent++;
        while (exponent < text.size() && isDigit(text[exponent]))
            i = ++exponent;
    }
    const std::string number(text.substr(start, i - start));
    char* end;
    const double value = strtod_l(number.c_str(), &end, plain);
    if (used && end != number.c_str())
        *used = start + size_t(end - number.c_str());
    return value;
}

int32_t IntegerOfText(std::string_view text, int base, size_t* used, Excess excess)
{
    if (used)
        *used = 0;
    size_t i = skipSpace(text);
    const bool negative = i < text.size() && text[i] == '-';
    if (i < text.size() && (text[i] == '+' || text[i] == '-'))
        i++;
    const bool hexadecimal =
        i + 2 < text.size() && text[i] == '0' && AsciiLower(text[i + 1]) == 'x' && digitOf(text[i + 2]) < 16;
    if (base == 0)
        base = hexadecimal ? 16 : i < text.size() && text[i] == '0' ? 8 : 10;
    if (base == 16 && hexadecimal)
        i += 2;
    const size_t first = i;
    constexpr int64_t most = std::numeric_limits<int64_t>::max();
    int64_t value = 0;
    for (; i < text.size() && digitOf(text[i]) < base; i++) {
        const int digit = digitOf(text[i]);
        value = value > (most - digit) / base ? most : value * base + digit;
    }
    if (i == first)
        return 0;
    if (used)
        *used = i;
    if (negative)
        value = -value;
    return int32_t(excess == Excess::LowBits ? value : std::clamp<int64_t>(value, INT32_MIN, INT32_MAX));
}

MathFault TakeMathFault()
{
    const int raised = std::fetestexcept(FE_DIVBYZERO | FE_OVERFLOW | FE_UNDERFLOW | FE_INVALID);
    const int error = errno;
    std::feclearexcept(FE_ALL_EXCEPT);
    errno = 0;
    if (raised & FE_DIVBYZERO)
        return MathFault::DivideByZero;
    if (raised & FE_OVERFLOW)
        return MathFault::Overflow;
    if (raised & FE_UNDERFLOW)
        return MathFault::Underflow;
    if (raised & FE_INVALID || error == EDOM)
        return MathFault::Invalid;
    return error == ERANGE ? MathFault::Overflow : MathFault::None;
}

}
