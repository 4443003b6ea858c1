// Texts in the system code page: letters, order, numbers, formats.
//
// Nothing here depends on the locale of the process: the point is ".", and
// upper, lower and sorted are what the code page says on every machine.
#pragma once

#include "platform/types.h"

#include <concepts>
#include <cstddef>
#include <span>
#include <type_traits>

namespace platform {

// One argument of Format or FormatMessage, with its type: a format that asks
// for another one gets a sensible text and never reads foreign memory.
class FormatArg {
public:
    enum class Type : uint8_t { Integer, Real, Text, Address };

    template<class T>
        requires(std::integral<T> || std::is_enum_v<T>)
    FormatArg(T value) : type(Type::Integer), wide(sizeof(T) > 4), integer(int64_t(value))
    {
    }
    FormatArg(double value) : type(Type::Real), real(value) {}
    FormatArg(const char* value) : type(Type::Text), text(value ? std::string_view(value) : std::string_view("(null)"))
    {
    }
    FormatArg(std::string_view value) : type(Type::Text), text(value) {}
    FormatArg(const std::string& value) : type(Type::Text), text(value) {}
    FormatArg(const void* value) : type(Type::Address), wide(true), integer(reinterpret_cast<intptr_t>(value)) {}
    FormatArg(std::nullptr_t) : FormatArg(static_cast<const char*>(nullptr)) {}

    Type type;
    bool wide = false;  // more than 32 bits
    int64_t integer = 0;
    double real = 0;
    std::string_view text;
};

enum class MathFault : uint8_t { None, DivideByZero, Overflow, Underflow, Invalid };

// What to do with an integer that 32 bits don't hold.
enum class Excess : uint8_t { Clamp, LowBits };

// Code pages of the conversions below.
constexpr uint32_t CP_ACP = 0;  // the system's; the same for texts of the console
constexpr uint32_t CP_OEMCP = 1;
constexpr uint32_t CP_UTF8 = 65001;

#pragma GCC visibility push(default)

// By the letters of the code page, with their accents. Texts change in place.
char CharLower(char character);
char CharUpper(char character);
char* CharLower(char* text);
char* CharUpper(char* text);
std::string CharLower(std::string_view text);
std::string CharUpper(std::string_view text);
bool IsCharUpper(char character);

// Steps by characters. One that begins with a lead byte has two; only some code pages have those.
const char* CharPrev(const char* start, const char* text);
bool IsDBCSLeadByte(uint8_t byte);

// As in a word list: first letters without accent and case (marks before digits
// before letters), then accents, then lower before upper case, last hyphens and
// apostrophes. -1, 0 or 1.
int lstrcmp(std::string_view a, std::string_view b);
int lstrcmpi(std::string_view a, std::string_view b);  // without regard to case

// Letters A to Z only; the order is that of the bytes.
char AsciiLower(char character);
std::string AsciiLower(std::string_view text);
int AsciiCompare(std::string_view a, std::string_view b);

// The number of units written, or needed when size is 0; 0 when they don't fit.
// A length of -1 includes the NUL.
int MultiByteToWideChar(uint32_t codePage, uint32_t flags, const char* bytes, int length, char16_t* wide, int size);
int WideCharToMultiByte(uint32_t codePage, uint32_t flags, const char16_t* wide, int length, char* bytes, int size);
// Console texts have the same code page as all others.
bool OemToChar(const char* from, char* to);

// %s %c %d %i %u %x %X %o %p %e %f %g %%, with flags, width and precision. "l"
// means 32 bits, as everywhere; an argument of 64 bits prints whole. Exponents
// have three digits.
std::string FormatList(std::string_view format, std::span<const FormatArg> arguments);
// Cut to the buffer, always ended by NUL; answers the length.
int CopyText(char* buffer, size_t size, std::string_view text);

// %1 to %99, %1!04lx! with a format, %n line end, %0 end without one, %% and
// other marks themselves.
std::string FormatMessageList(std::string_view pattern, std::span<const FormatArg> inserts);
// What an error number of the layer means, ended by a line end; "" for a number
// without a text.
std::string FormatMessage(uint32_t error);

// As printf's %e, %f and %g.
std::string TextOfNumber(double number, char form = 'g', int precision = 6);
// The number that the text begins with, behind white space; 0 when there is
// none. *used: bytes read, 0 when there is none.
double NumberOfText(std::string_view text, size_t* used = nullptr);
// Base 0: "0x" and "0" in front tell it.
int32_t IntegerOfText(std::string_view text, int base = 10, size_t* used = nullptr, Excess excess = Excess::Clamp);

// What went wrong in the mathematics of this thread since the last call.
MathFault TakeMathFault();

#pragma GCC visibility pop

inline char* CharPrev(char* start, char* text)
{
    return const_cast<char*>(CharPrev(static_cast<const char*>(start), text));
}

template<class... A>
    requires(std::constructible_from<FormatArg, const A&> && ...)
std::string Format(std::string_view format, const A&... arguments)
{
    if constexpr (sizeof...(A) == 0) {
        return FormatList(format, {});
    } else {
        const FormatArg list[] = {FormatArg(arguments)...};
        return FormatList(format, list);
    }
}

template<class... A> int wsprintf(char* buffer, size_t size, std::string_view format, const A&... arguments)
{
    return CopyText(buffer, size, Format(format, arguments...));
}

template<size_t size, class... A> int wsprintf(char (&buffer)[size], std::string_view format, const A&... arguments)
{
    return CopyText(buffer, size, Format(format, arguments...));
}

template<class... A>
    requires(std::constructible_from<FormatArg, const A&> && ...)
std::string FormatMessage(std::string_view pattern, const A&... inserts)
{
    if constexpr (sizeof...(A) == 0) {
        return FormatMessageList(pattern, {});
    } else {
        const FormatArg list[] = {FormatArg(inserts)...};
        return FormatMessageList(pattern, list);
    }
}

}
