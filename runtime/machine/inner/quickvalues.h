// Script values as the machine's loop reads and makes them.
//
// Most handlers end without a frame of their own in the heap: it is opened when native code
// runs under them. Nothing here needs it. New numbers and texts go into the newest frame
// that is open, which outlives the handler.
//
// Nothing here reports an error or follows a value that leads nowhere. Where a function
// gives up, those of base/value do the work or tell what is wrong.
#pragma once

#include "base/value/arenas.h"
#include "base/value/chunks.h"
#include "base/value/textcompare.h"
#include "runtime/machine/arithmetic.h"
#include "runtime/machine/frames.h"
#include "runtime/machine/inner/calls.h"

namespace runtime {

// With the sanitizer's checks in each copy, the loop would take minutes to compile.
#ifdef VELLUMIA_ASAN
#define IN_THE_LOOP [[gnu::noinline]] inline
#else
#define IN_THE_LOOP [[gnu::always_inline]] inline
#endif

template<class T> inline T load(const void* from)
{
    T value;
    std::memcpy(static_cast<void*>(&value), from, sizeof value);
    return value;
}

template<class T> inline void store(void* to, T value) { std::memcpy(to, &value, sizeof value); }

// Numbers move in two halves: reading at once what was just written in pieces makes the processor wait.
template<> inline Number load<Number>(const void* from)
{
    Number number;
    number.isWhole = load<uint32_t>(from);
    number.whole = load<int64_t>(static_cast<const std::byte*>(from) + 8);
    return number;
}

inline void store(void* to, const Number& number)
{
    int64_t half = number.whole;
    asm("" : "+r"(half));  // or the compiler joins them again
    store(to, uint64_t{number.isWhole});
    store(static_cast<std::byte*>(to) + 8, half);
}

// Kinds

// Values that lie in their word alone.
constexpr bool isPlain(VALUE value) { return kindOf(value) <= KindColor || kindOf(value) == KindKeyword; }
// Those that scripts change where they lie, so that no two variables may hold the same one.
constexpr bool isListOrArray(VALUE value) { return kindOf(value) == KindStack || kindOf(value) == KindArray; }

constexpr bool isSmall(int32_t number) { return number << 6 >> 6 == number; }
constexpr VALUE smallValue(int32_t number) { return makeValue(KindInteger, uint32_t(number)); }

constexpr VALUE logicalValue(bool truth) { return makeValue(KindKeyword, uint32_t{TypeCode::Logical} << 16 | truth); }
constexpr bool isLogical(VALUE value) { return (value.word | 1) == logicalValue(true).word; }

// Texts

// A literal is named by a running handler and a place in its code.
constexpr uint16_t levelOfLiteral(VALUE value) { return value.word >> 16 & (heapFrames - 1); }
inline VALUE literalValue(KIND kind, uint16_t place)
{
    return makeValue(kind, uint32_t{environment.frame} << 16 | place);
}
inline const char* findLiteral(VALUE value)
{
    const uint16_t level = levelOfLiteral(value);
    return level - 1u < environment.frame
        ? reinterpret_cast<const char*>(regionBase + Addr32(levels[level].owner + uint16_t(value.word)))
        : nullptr;
}

// A text in the heap, its length first.
inline char* findText(VALUE value)
{
    return kindOf(value) == KindString ? static_cast<char*>(HeapFindObject(environment.heap, value)) : nullptr;
}

// The characters of a text of either kind, ended by NUL. They lie in the region, where
// there is one sooner or later behind any address.
IN_THE_LOOP const char* findCharacters(VALUE value)
{
    if (kindOf(value) == KindLitStr)
        return findLiteral(value);
    const char* const text = findText(value);
    return text ? text + lengthWord : nullptr;
}

// With their number, and also of the empty value.
IN_THE_LOOP bool findCharacters(VALUE value, std::string_view* characters)
{
    if (const char* const text = findText(value))
        *characters = {text + lengthWord, load<uint16_t>(text)};
    else if (const char* const literal = kindOf(value) == KindLitStr ? findLiteral(value) : nullptr)
        *characters = {literal, strnlen(literal, UINT16_MAX)};
    else if (value == emptyValue)
        *characters = {};
    else
        return false;
    return true;
}

// A native text; 0 is the empty one.
inline const char* charactersAt(Addr32 address)
{
    return address < slotBytes ? "" : reinterpret_cast<const char*>(regionBase + address);
}

constexpr char folded(char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; }

// Without regard to case. Most texts are the same to the letter, or differ in plain ones.
inline bool areEqualTexts(const char* a, const char* b)
{
    if (a == b)
        return true;
    const char *x = a, *y = b;
    for (; *x == *y; ++x, ++y)
        if (*x == 0)
            return true;
    return (folded(*x) == folded(*y) || (*x | *y) < 0) && compareStringValues(a, b) == 0;
}

// Questions. 1 or 0, or -1 when the answer takes more.

int truthOfText(const char* text);
IN_THE_LOOP int truthOf(VALUE value)
{
    return isLogical(value) ? int(value.word & 1) : truthOfText(findCharacters(value));
}
int emptinessOf(VALUE value);
int hasText(VALUE value, const char* text);
int areSameOthers(VALUE a, VALUE b);
inline int areSame(VALUE a, VALUE b)
{
    return kindOf(a) == KindInteger && kindOf(b) == KindInteger ? a == b : areSameOthers(a, b);
}

// Numbers

// One that is written plainly, as most are.
bool numberOfText(std::string_view text, Number* number);
bool numberOfOther(VALUE value, Number* number);
IN_THE_LOOP bool numberOf(VALUE value, Number* number)
{
    if (kindOf(value) != KindInteger) {
        Number other;
        const bool isNumber = numberOfOther(value, &other);
        *number = other;
        return isNumber;
    }
    *number = Number::of(integerOf(value));
    return true;
}
// Of the kinds that hold fractions; NaN for all others.
double fractionOf(VALUE value);

// Fractions are rounded. A number outside of all ranges: it doesn't fit into a long.
int64_t roundedOf(double number);
IN_THE_LOOP bool wholeOf(const Number& number, int16_t range, int32_t* whole)
{
    const int64_t rounded = number.isWhole ? number.integer() : roundedOf(number.real());
    *whole = int32_t(rounded);
    return rounded >= wholeRanges[range].least && rounded <= wholeRanges[range].most;
}

// Whether a value is what its conversion to a type of numbers would make of it.
bool staysNumber(VALUE value, int16_t range);

// Parts of texts, and the items of lists, points and rectangles.

// Above are the words for the last one, the middle one, any.
constexpr bool isOrdinal(int32_t number) { return number >= 1 && number < 0xFFF0; }
bool numberOfPart(VALUE value, uint16_t type, int32_t number, Number* found);
// -1: counting takes more.
int32_t countParts(VALUE value, uint16_t type);
// Of a list; -1: it leads nowhere.
int32_t countItems(VALUE list);

// Making. The heap may collect meanwhile, so the loop has told where it stands. {}: not here.

inline uint16_t newestFrame() { return uint16_t(environment.heap->frameCount - 1); }

std::byte* newObjectIn(uint16_t frame, KIND kind, uint32_t size, VALUE* value);
VALUE newNumberIn(uint16_t frame, double number);
// The empty text is emptyValue.
VALUE newText(std::string_view text);
// Of a small number or a logical.
VALUE newTextOf(VALUE value);
VALUE newPart(VALUE value, uint16_t type, int32_t number);
// Of two native texts.
VALUE joinWithBlank(Addr32 first, Addr32 second);
// Of a text or a number.
VALUE copyInto(uint16_t frame, VALUE value);
// What a script gets from the running handler, which it has called.
VALUE handOver(VALUE result);

}
