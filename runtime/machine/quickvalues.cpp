// Script values as the machine's loop reads and makes them: what is too long to stand in the loop.

#include "runtime/machine/inner/quickvalues.h"

#include "base/model/handlercache.h"
#include "base/value/quicklists.h"

#include <charconv>
#include <cmath>

namespace runtime {
namespace {

// Reads script values as texts, numbers, truth values and parts, compares them, and makes new ones
// in a frame of the heap. Readers look at characters or heap objects in place, and numbers pass
// through smallestOf, which prefers whole ones. New objects come from newObjectIn, which tries the
// quick allocation before the general one. Answers with three states use -1 for what can't be
// decided here, and an empty VALUE() means that no value was found or made. A handler's result
// finally goes through handOver, which moves it out of a frame that is about to end.
constexpr bool isDigit(char c) { return uint8_t(c - '0') <= 9; }

// Only the currency symbol may be a letter in front of a number, and none is without digits.
bool mayBeNumber(const char* text)
{
    if (uint8_t(folded(*text) - 'a') < 26 && environment.intl && folded(*text) != folded(*environment.intl->currency))
        return false;
    // This only rules texts out: one that passes, such as "(12", may still turn out to be no
    // number.
    while (*text && !isDigit(*text))
        text++;
    return *text;
}

const char* textOfLogical(VALUE value) { return value == logicalValue(true) ? "true" : "false"; }

Number smallestOf(double number)
{
    // The range test guards the cast and also rejects NaN. 3.0 becomes whole 3 and 2.5 stays real;
    // unlike wholeIfItIs, this turns -0 into whole 0.
    return number >= INT32_MIN && number <= INT32_MAX && number == int32_t(number) ? Number::of(int32_t(number))
                                                                                   : Number::of(number);
}

using Digits = char[12];

// The longest number, -2147483648, takes 11 characters. The view points into the caller's buffer
// and has no terminating zero, so it is valid only as long as the buffer is.
std::string_view digitsOf(int32_t number, Digits& buffer)
{
    return {buffer, std::to_chars(buffer, std::end(buffer), number).ptr};
}

// An item of what is made of them: a small number, a text or emptyValue. {}: of something else.
VALUE findItem(VALUE value, int32_t number)
{
    const VALUEHEAP* const heap = environment.heap;
    if (kindOf(value) == KindStack)
        return findListElement(heap, value, uint32_t(number - 1));
    // A point has 2 numbers and a rectangle 4; any other kind counts 0, so no item is found. The
    // number must be at least 1, which the callers check with isOrdinal.
    const int32_t count = kindOf(value) == KindPoint ? 2 : kindOf(value) == KindRect ? 4 : 0;
    const auto* const numbers = number <= count ? static_cast<std::byte*>(HeapFindObject(heap, value)) : nullptr;
    if (!numbers)
        return {};
    const auto item = load<int32_t>(numbers + sizeof(int32_t) * size_t(number - 1));
    // A number too large to stand in the value itself would need a new object, which a mere lookup
    // doesn't make.
    return isSmall(item) ? smallValue(item) : VALUE();
}

// The digits of an integer are written into the buffer, while a text is viewed where it lies; the
// caller has to keep both alive while using the result.
bool findWhole(VALUE value, Digits& buffer, std::string_view* text)
{
    if (kindOf(value) != KindInteger)
        return findCharacters(value, text);
    *text = digitsOf(integerOf(value), buffer);
    return true;
}

bool findPart(VALUE value, uint16_t type, int32_t number, Digits& buffer, std::string_view* part)
{
    // Characters are taken as single bytes below, so other character sets are left to the caller.
    if (!isOrdinal(number) || !singleBytes)
        return false;
    std::string_view text;
    if (type == ChunkCharacter) {
        // A character past the end is an empty part and still a success: for character 5 of "abc"
        // the start is cut to 3. A zero byte counts as a failure.
        if (!findWhole(value, buffer, &text))
            return false;
        *part = text.substr(std::min(size_t(number - 1), text.size()), 1);
        return part->empty() || part->front() != 0;
    }
    // What has no characters can still have items, if it is a list, a point or a rectangle.
    if (!findCharacters(value, &text))
        return type == ChunkItem && findWhole(findItem(value, number), buffer, part);
    ChunkRecord record{.length = uint16_t(text.size()), .source = AddrOf(text.data())};
    findChunk(&record, type, uint16_t(number), 0);
    *part = partOf(record);
    return true;
}

template<class T> VALUE newCopyOf(uint16_t frame, KIND kind, T number)
{
    VALUE value;
    std::byte* const object = newObjectIn(frame, kind, sizeof number, &value);
    if (!object)
        return {};
    store(object, number);
    return value;
}

VALUE newTextIn(uint16_t frame, std::string_view text)
{
    VALUE value;
    // The object holds the length word, the characters and a closing zero, which the length
    // doesn't count. A text that is too long ends like a lack of room, with an empty VALUE.
    std::byte* const object = text.size() <= longestString
        ? newObjectIn(frame, KindString, uint32_t(lengthWord + text.size() + 1), &value)
        : nullptr;
    if (!object)
        return {};
    store(object, uint16_t(text.size()));
    // Damaged code names texts in free memory, and the new one may lie there.
    if (text.size() == 1)
        store(object + lengthWord, text[0]);
    else if (!text.empty())
        std::memmove(object + lengthWord, text.data(), text.size());
    object[lengthWord + text.size()] = {};
    return value;
}

}

int truthOfText(const char* text)
{
    if (!text)
        return -1;
    // The first letter decides which word to compare with, so one comparison is enough. Any other
    // text is neither true nor false and gives -1.
    return folded(*text) == 't' ? (areEqualTexts(text + 1, "rue") ? 1 : -1) : areEqualTexts(text, "false") ? 0 : -1;
}

// Gives 1 for empty, 0 for not empty and -1 when a list or text can't be read. A list without
// elements, a text of no characters and emptyValue all count as empty.
int emptinessOf(VALUE value)
{
    if (kindOf(value) == KindStack) {
        const int32_t size = findListSize(environment.heap, value);
        return size < 0 ? -1 : size == 0;
    }
    if (!isString(value))
        return value == emptyValue;
    const char* const text = findCharacters(value);
    return text ? *text == 0 : -1;
}

int hasText(VALUE value, const char* text)
{
    if (const char* const characters = findCharacters(value))
        return areEqualTexts(characters, text);
    if (isLogical(value))
        return areEqualTexts(textOfLogical(value), text);
    // Numbers are left undecided, since their text would have to be made first.
    return value == emptyValue ? *text == 0 : -1;
}

int areSameOthers(VALUE a, VALUE b)
{
    const char *const first = findCharacters(a), *const second = findCharacters(b);
    if (first && second) {
        if (areEqualTexts(first, second))
            return 1;
        // Different texts can still be the same number: "1.0" and "1" go on to the numeric
        // comparison at the end. If either can't be a number, they differ.
        if (!mayBeNumber(second) || !mayBeNumber(first))
            return 0;
    }
    // Equal words settle it only for values that hold everything in themselves; references to the
    // heap go on to have their contents examined.
    if (a == b && isImmediate(a))
        return 1;
    // From here exactly one side is a text. It equals emptyValue only when it has no characters,
    // and an integer can't equal a text that is ruled out as a number.
    if (const VALUE other = first ? b : a; !first != !second) {
        const char* const text = first ? first : second;
        if (other == emptyValue)
            return *text == 0;
        if (kindOf(other) == KindInteger && !mayBeNumber(text))
            return 0;
    }
    // Nothing is not zero: emptyValue differs from every integer, and without this test the pair
    // would reach the numeric comparison.
    if ((a == emptyValue && kindOf(b) == KindInteger) || (b == emptyValue && kindOf(a) == KindInteger))
        return 0;
    if (isLogical(a) || isLogical(b)) {
        const int x = truthOf(a), y = truthOf(b);
        return x < 0 || y < 0 ? -1 : x == y;
    }
    Number x, y;
    return numberOf(a, &x) && numberOf(b, &y) ? equal(x, y) : -1;
}

bool numberOfText(std::string_view text, Number* number)
{
    const size_t sign = text.starts_with('-');
    uint32_t whole = 0;
    size_t end = sign;
    for (; end < text.size() && isDigit(text[end]); end++)
        whole = whole * 10 + uint32_t(text[end] - '0');
    // A digit must come first, after a minus at most, so ".5", "+5" and "inf" are refused before
    // from_chars sees them.
    if (end == sign)
        return false;
    // Up to 9 characters, sign included, fit an int32_t. With more digits the sum may have
    // wrapped, but then it isn't used and the text is parsed again below.
    if (end == text.size() && end <= 9) {
        *number = Number::of(sign ? -int32_t(whole) : int32_t(whole));
        return true;
    }
    double real;
    const auto [stop, error] = std::from_chars(text.begin(), text.end(), real);
    // The whole text must be consumed: "12abc" is refused, while "1e3" gives whole 1000.
    if (stop != text.end() || error != std::errc())
        return false;
    *number = smallestOf(real);
    return true;
}

bool numberOfOther(VALUE value, Number* number)
{
    if (std::string_view text; isString(value))
        return findCharacters(value, &text) && numberOfText(text, number);
    if (const void* const whole = kindOf(value) == KindLong ? HeapFindObject(environment.heap, value) : nullptr) {
        *number = Number::of(load<int32_t>(whole));
        return true;
    }
    const double real = fractionOf(value);
    *number = smallestOf(real);
    return !std::isnan(real);
}

// NaN means that the value is no fraction or can't be found; callers test for it instead of
// checking the kind first.
double fractionOf(VALUE value)
{
    const void* const number = kindOf(value) == KindDouble ? HeapFindObject(environment.heap, value)
        : kindOf(value) == KindLitDbl                      ? findLiteral(value)
                                                           : nullptr;
    return number ? load<double>(number) : NAN;
}

int64_t roundedOf(double number)
{
    // Written as a negation so that NaN is refused too. INT64_MIN is the answer for everything
    // that can't be rounded.
    if (!(std::fabs(number) < 0x1p32))
        return INT64_MIN;
    // Halves go up.
    const int64_t cut = int64_t(number), above = cut + (double(cut) < number);
    if (double(above) != number && environment.refuseFractions)
        return INT64_MIN;
    // The number is first raised to the next whole one, then lowered by 1 if that was more than a
    // half away: 2.5 gives 3, 2.4 gives 3 - 1 = 2, -2.5 gives -2 and -2.6 gives -3.
    return above - (double(above) - number > 0.5);
}

bool staysNumber(VALUE value, int16_t range)
{
    if (kindOf(value) == KindInteger)
        return range == NoRange || wholeRanges[range].contains(integerOf(value));
    const double number = range == NoRange ? fractionOf(value) : NAN;
    // A double stays only where no range is asked for and it really has a fraction or is too large
    // for 32 bits; 3.0 would take the whole form instead, so it doesn't stay.
    return !std::isnan(number) && !smallestOf(number).isWhole;
}

bool numberOfPart(VALUE value, uint16_t type, int32_t number, Number* found)
{
    // An item that is already an integer is taken directly, without the way through its digits.
    // Texts are excluded because their items must first be cut out of the characters.
    if (const VALUE item =
            type == ChunkItem && !isString(value) && isOrdinal(number) ? findItem(value, number) : VALUE();
        kindOf(item) == KindInteger)
        return numberOf(item, found);
    Digits buffer;
    std::string_view part;
    return findPart(value, type, number, buffer, &part) && numberOfText(part, found);
}

int32_t countItems(VALUE list)
{
    // A single element may be empty, and then it is no item.
    const int32_t count = findListSize(environment.heap, list);
    return count == 1 && emptinessOf(findListElement(environment.heap, list, 0)) ? 0 : count;
}

int32_t countParts(VALUE value, uint16_t type)
{
    if (kindOf(value) == KindStack && type == ChunkItem)
        return countItems(value);
    Digits buffer;
    std::string_view text;
    if (!findWhole(value, buffer, &text))
        return -1;
    if (text.empty())
        return 0;
    // Counting stops at the first zero byte, where findPart refuses to give a character as well.
    if (type == ChunkCharacter && singleBytes)
        return int32_t(strnlen(text.data(), text.size()));
    return chunkCount(type, text);
}

std::byte* newObjectIn(uint16_t frame, KIND kind, uint32_t size, VALUE* value)
{
    VALUEHEAP* const heap = environment.heap;
    // Both ways set the value along with the object. When neither finds room, null is returned and
    // the general way leaves the value untouched.
    if (std::byte* const object = allocateQuickly(heapOf(heap), frame, kind, size, value)) [[likely]]
        return object;
    void* const object = VLHeapAlloc(heap, frame, kind, size);
    if (object)
        *value = HeapPointerToValue(heap, object);
    return static_cast<std::byte*>(object);
}

[[gnu::flatten]] VALUE newNumberIn(uint16_t frame, double number)
{
    const Number smallest = smallestOf(number);
    if (!smallest.isWhole)
        return newCopyOf(frame, KindDouble, number);
    // Small whole numbers stand in the value and need no allocation, so 3.0 makes no object;
    // larger ones become a KindLong and the rest a KindDouble.
    return isSmall(smallest.integer()) ? smallValue(smallest.integer())
                                       : newCopyOf(frame, KindLong, smallest.integer());
}

[[gnu::flatten]] VALUE newText(std::string_view text)
{
    // No characters need no object: emptyValue stands for them, and so a part past the end of a
    // text comes out of newPart as emptyValue, not as a failure.
    return text.empty() ? emptyValue : newTextIn(newestFrame(), text);
}

VALUE newTextOf(VALUE value)
{
    Digits buffer;
    if (isLogical(value))
        return newText(textOfLogical(value));
    return kindOf(value) == KindInteger ? newText(digitsOf(integerOf(value), buffer)) : VALUE();
}

VALUE newPart(VALUE value, uint16_t type, int32_t number)
{
    Digits buffer;
    std::string_view part;
    return findPart(value, type, number, buffer, &part) ? newText(part) : VALUE();
}

[[gnu::flatten]] VALUE copyInto(uint16_t frame, VALUE value)
{
    // Literals are copied into real heap objects too, so the copy no longer depends on where the
    // literal lives. Values of other kinds, lists and small integers among them, give an empty
    // VALUE.
    if (std::string_view text; isString(value))
        return findCharacters(value, &text) ? newTextIn(frame, text) : VALUE();
    if (const void* const whole = kindOf(value) == KindLong ? HeapFindObject(environment.heap, value) : nullptr)
        return newCopyOf(frame, KindLong, load<int32_t>(whole));
    const double number = fractionOf(value);
    return std::isnan(number) ? VALUE() : newCopyOf(frame, KindDouble, number);
}

VALUE handOver(VALUE result)
{
    const KIND kind = kindOf(result);
    uint16_t frame = 0;
    // A literal belongs to the level that owns it, just as a heap object belongs to its frame.
    // Only texts and numbers outside the value are handled here; anything else gives an empty
    // VALUE.
    if (kind == KindLitStr || kind == KindLitDbl)
        frame = levelOfLiteral(result);
    else if (kind < KindString || kind > KindLong)
        return {};
    else if (const void* const object = HeapFindObject(environment.heap, result))
        frame = frameOfObject(object);
    // What a system variable holds ends when the variable changes.
    if (frame != 0 && frame < environment.frame)
        return result;
    // What lies in the running level's frame wouldn't outlast the return, so it is copied no
    // higher than the caller's level. At level 5, a text in frame 5 is copied to frame 4 or lower,
    // while one in frame 3 was returned as it is above. The level must be at least 1 here.
    const uint16_t callers = std::min(newestFrame(), uint16_t(environment.frame - 1));
    return copyInto(callers, result);
}

}
