// Operators on texts, dates and values of any kind: joining, containing, comparing.
//
// Parameters have the order in which routines receive them: the second operand first.

#include "runtime/language/values.h"

#include "base/value/convert.h"
#include "base/value/dates.h"
#include "base/value/heap.h"
#include "base/value/stack.h"
#include "base/value/textcompare.h"
#include "pcode/routinecalls.h"
#include "runtime/language/inner/joinedtext.h"
#include "runtime/machine/arithmetic.h"
#include "runtime/machine/known.h"
#include "runtime/shared/storecalls.h"

namespace runtime {
namespace {

// Joins texts, looks for one in another, and compares texts, names, dates and values of any kind.
// The simple comparisons give a negative, zero or positive number, which four templates turn into
// operators. Values of any kind go through areEqual, which tries one meaning after another: the
// same word, plain text, objects, constants and vocabulary words, numbers, books, and at last
// text. The first step that can decide gives the answer, so the order of the steps is part of the
// result.
VALUE concatenate(std::string_view second, std::string_view first) { return joinedText({first, second}); }
VALUE concatenateWithBlank(std::string_view second, std::string_view first) { return joinedText({first, " ", second}); }

const char* orEmpty(const char* text) { return text ? text : ""; }

// VALUEstrstri wants the text first, and a null pointer counts as an empty text on both sides.
bool contains(const char* part, const char* text) { return VALUEstrstri(orEmpty(text), orEmpty(part)); }
bool isIn(const char* text, const char* part) { return contains(part, text); }
bool isNotIn(const char* text, const char* part) { return !contains(part, text); }

int compareTexts(const char* a, const char* b) { return compareStringValues(orEmpty(a), orEmpty(b)); }
int compareNames(const char* a, const char* b) { return CompareAsNAME(orEmpty(a), orEmpty(b)); }
int compareDates(VALUE a, VALUE b) { return VALUEcompareDATE(&environment, a, b); }

template<auto compare, class T> bool isSame(T b, T a) { return compare(a, b) == 0; }
template<auto compare, class T> bool isOther(T b, T a) { return compare(a, b) != 0; }
// The operands arrive turned round and are put right here: for 3 < 5, b is 5 and a is 3, and
// compare gets (3, 5).
template<auto compare, class T> bool isLess(T b, T a) { return compare(a, b) < 0; }
template<auto compare, class T> bool isNotGreater(T b, T a) { return compare(a, b) <= 0; }

bool valuesDiffer(VALUE b, VALUE a) { return !areEqual(a, b); }
bool isNotEmpty(VALUE value) { return !isEmpty(value); }

// Takes the ten bits above the lower half of the word, which serve as the type to convert to.
constexpr uint16_t vocabularyOf(VALUE keyword) { return keyword.word >> 16 & 1023; }

// As the type of a constant or a word of a vocabulary.
bool isSameWord(uint16_t type, VALUE word, VALUE other)
{
    VALUE converted;
    // A value that can't be converted to the type is simply not the same word.
    return VALUEas(&environment, type, &converted, other) && converted == word;
}

// A text without digits is no number, whatever stands around.
bool mayBeNumber(VALUE value)
{
    // What is no string passes as "0", so that the test never keeps it from being compared as a
    // number.
    const char* text = isString(value) ? VALUEstringPOINTER(&environment, value) : "0";
    // The cast makes characters below '0' large, so one comparison finds both sides: a blank gives
    // 240.
    while (*text && uint8_t(*text - '0') > 9)
        text++;
    return *text;
}

// Objects are the same when their texts are, which name them by their ids. Nothing: only those can tell.
std::optional<bool> areSameObjects(VALUE a, VALUE b)
{
    if (!isSlot(a) && !isSlot(b))
        return {};
    if (a == emptyValue || b == emptyValue)
        return false;
    // The same store reference on both sides settles it without a query.
    if (const VALUE held = heldBy(environment.heap, a); isStoreReference(held) && held == heldBy(environment.heap, b))
        return true;
    a = referenceToName(a);
    b = referenceToName(b);
    if (!isStoreReference(a) || !isStoreReference(b))
        return {};
    ObjectFacts x, y;
    // Can prove a difference but not equality. If a query fails or all facts agree, the answer
    // stays open and areEqual goes on, in the end to the texts.
    const bool differ = ask(CdbQueryVALUE, a, &x) && ask(CdbQueryVALUE, b, &y)
        && (kindOf(a) != kindOf(b) || x.objectId != y.objectId || x.layerId != y.layerId
            || x.layerClass != y.layerClass);
    return differ ? std::optional(false) : std::nullopt;
}

bool areSameNumbers(VALUE a, VALUE b, bool* are)
{
    CDatum x, y;
    // The result tells whether both are numbers at all; whether they are equal goes to the
    // pointer, which is left alone on failure. Two integers are compared as such, and a mixed pair
    // by value, so 3 equals 3.0.
    if (!VALUEasC(&environment, TypeCode::Real, &x, a) || !VALUEasC(&environment, TypeCode::Real, &y, b))
        return false;
    *are = x.either.isLong && y.either.isLong
        ? x.either.integer == y.either.integer
        : (x.either.isLong ? x.either.integer : x.either.real) == (y.either.isLong ? y.either.integer : y.either.real);
    return true;
}

}

bool isEmpty(VALUE value)
{
    if (isString(value))
        return *VALUEstringPOINTER(&environment, value) == 0;
    // A stack without elements counts as empty, as does a string without characters above.
    return value == emptyValue || (kindOf(value) == KindStack && STACKgetSize(&environment, value) == 0);
}

bool areEqual(VALUE a, VALUE b)
{
    // For other kinds the same word isn't enough, and they go through the steps below.
    if (a == b && (isImmediate(a) || isString(a)))
        return true;
    // Equal integers have returned already, so two that get here differ.
    if (kindOf(a) == KindInteger && kindOf(b) == KindInteger)
        return false;
    // One text without digits is enough to compare as texts. "1" and "1.0" both have digits and go
    // on, to be equal as numbers.
    if (isString(a) && isString(b) && (!mayBeNumber(b) || !mayBeNumber(a)))
        return compareTexts(VALUEstringPOINTER(&environment, a), VALUEstringPOINTER(&environment, b)) == 0;

    if (const std::optional<bool> same = areSameObjects(a, b))
        return *same;

    Environment& env = environment;
    // The steps below try conversions that may well fail, which must not raise an error in the
    // script.
    const ErrorsOff off;
    const HeapSection section(env.heap);
    // Either operand may be the constant, so both orders are tried; the other one is converted to
    // its type, and that decides.
    for (const auto& [word, other] : {std::pair(a, b), std::pair(b, a)})
        if (kindOf(word) == KindConst)
            return isSameWord(KindConst, word, other);
    for (const auto& [word, other] : {std::pair(a, b), std::pair(b, a)})
        if (kindOf(word) == KindKeyword)
            return isSameWord(vocabularyOf(word), word, other);

    // Cleared so that the test for memory below sees what the number conversion left, not an older
    // error.
    env.heap->lastError = ScriptError::None;
    bool are = false;
    if (areSameNumbers(a, b, &are))
        return are;
    // Without memory the failed conversion says nothing about the values, so the texts aren't
    // tried.
    if (env.heap->lastError == ScriptError::NoMemory)
        return false;
    // Two books are compared by their converted values with CdbSameVALUEP, and never by their
    // texts. A failed conversion makes them unequal.
    if (kindOf(a) == KindBook && kindOf(b) == KindBook) {
        VALUE x, y;
        return HeapValueToCdbValue(env.heap, a, &x) && HeapValueToCdbValue(env.heap, b, &y)
            && CdbSameVALUEP(x, y, Same::Book);
    }
    VALUE x, y;
    // The last resort; a value that can't become text equals nothing here.
    return VALUEtoSTRING(&env, &x, a) && VALUEtoSTRING(&env, &y, b)
        && compareTexts(VALUEstringPOINTER(&env, x), VALUEstringPOINTER(&env, y)) == 0;
}

BUILTIN(Concatenate, concatenate)
BUILTIN(ConcatenateWithBlank, concatenateWithBlank)
BUILTIN(Contains, contains)
BUILTIN(IsIn, isIn)
BUILTIN(IsNotIn, isNotIn)

#define COMPARISONS(things, compare, type) \
    BUILTIN(things##Equal, (isSame<compare, type>)) \
    BUILTIN(things##NotEqual, (isOther<compare, type>)) \
    BUILTIN(things##Less, (isLess<compare, type>)) \
    BUILTIN(things##NotGreater, (isNotGreater<compare, type>))
COMPARISONS(Texts, compareTexts, const char*)
COMPARISONS(Names, compareNames, const char*)
COMPARISONS(Dates, compareDates, VALUE)
#undef COMPARISONS

BUILTIN(ValuesEqual, areEqual)
BUILTIN(ValuesNotEqual, valuesDiffer)
BUILTIN(IsEmpty, isEmpty)
BUILTIN(IsNotEmpty, isNotEmpty)

}
