// Arrays in scripts: declaring, filling, copying, and the elements that the machine's loop doesn't reach by itself.
//
// Behind the listed arguments the routines get one word for each index or size. The number of them has
// arrayElementMustExist beside it; in a declaration that means that the script gave sizes.

#include "base/value/array.h"

#include "base/value/chunks.h"
#include "base/value/convert.h"
#include "base/value/simple.h"
#include "base/value/stack.h"
#include "common/guards.h"
#include "pcode/routinecalls.h"
#include "runtime/language/inner/arrays.h"
#include "runtime/language/values.h"
#include "runtime/machine/arithmetic.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/environment.h"

#include <algorithm>

namespace runtime {
namespace {

// Connects the array routines to the ValueArray functions, with checks and conversions in between.
// Words unpacks the trailing indexes or sizes. Typed reads and writes first pass holds, which
// compares the raw element size, while a VALUE to be stored passes TypedElement::of, which brings
// it into the array's own form. Filling and copying with forEachIndex go on until a step fails,
// and Filler goes one dimension deeper for each kind of chunk. A routine that is refused records a
// script error and gives back zero, emptyValue or the array as it was.
int refuse(ScriptError error)
{
    raiseError(SeverityNumber, error);
    return 0;
}

// The words behind the arguments.
class Words {
public:
    // The low byte of the count is the number of words, the high byte is left for flags. Each word
    // is narrowed to 16 bits.
    Words(uint16_t count, const uint32_t* words) : count(count) { std::copy_n(words, uint8_t(count), numbers_); }

    const uint16_t count;  // as the script's code gives it
    uint16_t size() const { return uint8_t(count); }
    const uint16_t* data() const { return numbers_; }

private:
    // The size comes from one byte, so 255 places hold whatever the script's code passes.
    uint16_t numbers_[255];
};

constexpr uint16_t elementSize(uint16_t type)
{
    return type < 104 || type == 128 || type == 129 ? uint16_t(nativeSize(uint8_t(type)).width) : uint16_t{4};
}

VALUE newArray(uint16_t type, const Words& sizes)
{
    VALUE array;
    VALUEnewArray(&environment, &array, type, elementSize(type), sizes.size(), sizes.data());
    return array;
}

VALUE createArray(uint16_t type, uint16_t count, const uint32_t* sizes) { return newArray(type, Words(count, sizes)); }

// A system variable keeps its array as long as the runtime lives.
VALUE declareArray(VALUE current, uint16_t type, uint16_t count, const uint32_t* words)
{
    // An empty variable gets a new array. An existing array is kept if type and sizes agree, and
    // anything else is an error that leaves the variable's value alone.
    Environment& env = environment;
    const Words sizes(count, words);
    if (current == emptyValue) {
        // The frame is 0 only while the array is made; the guard puts the old one back after
        // newArray has run.
        const Replaced global(env.frame, uint16_t{0});
        return newArray(type, sizes);
    }
    if (kindOf(current) != KindArray) {
        raiseError(SeverityValue, ScriptError::NotAnArray, current);
        return current;
    }
    bool matches;
    {
        // The inner block ends before the mismatch is reported. ArrayRedefined would otherwise be
        // raised while ErrorsOff is still in force.
        const ErrorsOff off;
        matches = ValueArrayChkDims(&env, current, int16_t(type), sizes.size(), sizes.data());
    }
    if (!matches)
        refuse(ScriptError::ArrayRedefined);
    return current;
}

// Unlike declareArray, this makes no array for an empty variable, and it leaves errors on while
// the sizes are checked, so that ValueArrayChkDims can report for itself.
VALUE redeclareArray(VALUE current, uint16_t type, uint16_t count, const uint32_t* words)
{
    const Words sizes(count, words);
    if (kindOf(current) != KindArray)
        raiseError(SeverityValue, ScriptError::NotAnArray, current);
    else
        ValueArrayChkDims(&environment, current, int16_t(type), sizes.size(), sizes.data());
    return current;
}

// Elements

// Whether the array has raw elements of that size.
bool holds(VALUE array, size_t size)
{
    ArrayInfo info;
    if (!ValueArrayInfo(&environment, array, &info))
        return false;
    // refuse answers 0, so a wrong size both records the error and makes the result false.
    return (info.elementSize == size && !info.valueElements) || refuse(ScriptError::ArrayDoesNotMatch);
}

template<class T> T getElement(VALUE array, uint16_t count, const uint32_t* words)
{
    const Words indexes(count, words);
    // Zero is what the script gets when the array is refused.
    T element{};
    // ValueArrayGet writes raw bytes into the element. Without the check, an array of wider
    // elements would write past it.
    if (holds(array, sizeof element))
        ValueArrayGet(&environment, &element, array, indexes.count, indexes.data());
    return element;
}

// Passes size(), without the flags, whereas the readers pass the whole count and so hand on
// arrayElementMustExist.
template<class T> void setElement(VALUE array, T element, uint16_t count, const uint32_t* words)
{
    const Words indexes(count, words);
    if (holds(array, sizeof element))
        ValueArraySet(&environment, array, indexes.size(), indexes.data(), &element);
}

// Its argument is a whole word on the stack.
void setWord(VALUE array, VALUE word, uint16_t count, const uint32_t* words)
{
    setElement<uint16_t>(array, uint16_t(word.word), count, words);
}

// Needs no check by holds, since the element comes back as a VALUE whatever the array stores. A
// failure gives emptyValue.
VALUE getValue(VALUE array, uint16_t count, const uint32_t* words)
{
    const Words indexes(count, words);
    VALUE element;
    return ValueArrayGetValue(&environment, &element, array, indexes.count, indexes.data()) ? element : emptyValue;
}

void setValue(VALUE array, VALUE element, uint16_t count, const uint32_t* words)
{
    const Words indexes(count, words);
    // If the value can't be brought into the array's type, nothing is stored.
    if (const auto typed = TypedElement::of(array, element))
        ValueArraySet(&environment, array, indexes.size(), indexes.data(), typed->data());
}

// Whole arrays

// Visits the indexes of all elements, the first one running fastest, until the answer is false.
template<class Visit> void forEachIndex(const std::vector<uint16_t>& sizes, Visit visit)
{
    // A size of 0 means that there are no elements. The loop below would still visit index 1 and
    // then count past the size, as it stops only at equality.
    if (std::ranges::find(sizes, 0) != sizes.end())
        return;
    std::vector<uint16_t> indexes(sizes.size(), 1);
    while (visit(indexes.data())) {
        // Works like an odometer: full places go back to 1 and the next one moves on. Sizes 2 and
        // 3 give (1,1), (2,1), (1,2), (2,2), (1,3), (2,3); then both places are full and the walk
        // ends.
        size_t i = 0;
        while (i < sizes.size() && indexes[i] == sizes[i])
            indexes[i++] = 1;
        if (i == sizes.size())
            return;
        indexes[i]++;
    }
}

void fillWithValue(VALUE value, VALUE array)
{
    constexpr uint16_t mostTexts = 16373;
    Environment& env = environment;
    ArrayInfo info;
    if (!ValueArrayInfo(&env, array, &info))
        return;
    // Only the last dimension is compared with the limit, and only for texts.
    if (isString(value) && info.sizes.back() > mostTexts) {
        refuse(ScriptError::ArrayTooLargeForText);
        return;
    }
    // The value is converted once and the same data is stored everywhere. The first store that
    // fails ends the walk.
    if (const auto element = TypedElement::of(array, value))
        forEachIndex(info.sizes, [&](const uint16_t* indexes) {
            return ValueArraySet(&env, array, uint16_t(info.sizes.size()), indexes, element->data());
        });
}

// Whoever has it by reference goes on with the same array.
void clearArray(VALUE array)
{
    constexpr int16_t asAtFirst = -2;
    ValueArrayChkDims(&environment, array, asAtFirst, 0, nullptr);
}

void copyArray(VALUE target, VALUE source)
{
    Environment& env = environment;
    ArrayInfo from, to;
    // An array copied onto itself must stop here, because clearing the target below would destroy
    // the source. The target keeps its own type and is checked against the source's sizes before
    // anything is cleared.
    if (target == source || !ValueArrayInfo(&env, source, &from) || !ValueArrayInfo(&env, target, &to)
        || !ValueArrayChkDims(&env, target, int16_t(to.type), uint16_t(from.sizes.size()), from.sizes.data()))
        return;
    if (to.dynamic)
        clearArray(target);
    const auto count = uint16_t(from.sizes.size());
    // Equal type and element size let the raw data go across unchanged. Otherwise each element is
    // read as a VALUE and converted to the target's type.
    const bool isSame = from.type == to.type && from.elementSize == to.elementSize;
    forEachIndex(from.sizes, [&](const uint16_t* indexes) {
        alignas(8) std::byte raw[16];
        if (isSame)
            return ValueArrayGet(&env, raw, source, count, indexes) && ValueArraySet(&env, target, count, indexes, raw);
        VALUE value;
        if (!ValueArrayGetValue(&env, &value, source, count, indexes))
            return false;
        const auto element = TypedElement::of(target, value);
        return element && ValueArraySet(&env, target, count, indexes, element->data());
    });
}

VALUE resetArray(VALUE array)
{
    if (kindOf(array) != KindArray) {
        raiseError(SeverityValue, ScriptError::NamedArrayNotDynamic, array);
        return emptyValue;
    }
    ArrayInfo info;
    // refuse answers 0, so its negation is true: an array that isn't dynamic records the error and
    // leaves with emptyValue.
    if (!ValueArrayInfo(&environment, array, &info) || (!info.dynamic && !refuse(ScriptError::ArrayNotDynamic)))
        return emptyValue;
    clearArray(array);
    return array;
}

// Puts the parts of a text into an array: lines into the first dimension, for example, and the items of each line into
// the second.
class Filler {
public:
    Filler(VALUE array, std::span<const uint16_t> kinds) : array_(array), kinds_(kinds) {}

    // False: a script error was recorded.
    bool fill(std::string_view text, size_t level = 0)
    {
        // Every dimension has its index by now, so this piece is a single element.
        if (level == kinds_.size())
            return put(text);
        const uint16_t kind = kinds_[level];
        const uint16_t count = chunkCount(kind, text);
        if (kind == ChunkWord)
            text.remove_prefix(CdbSkipSep(kind, text.data(), uint16_t(text.size())));
        // An empty piece still takes one round, so its first element receives the empty text
        // instead of keeping an old value.
        for (uint16_t number = 1; number <= std::max<uint16_t>(count, 1); number++) {
            indexes_[level] = number;
            const uint16_t length = CdbCHUNKend(kind, text.data(), uint16_t(text.size()));
            if (!fill(text.substr(0, length), level + 1))
                return false;
            // First the chunk goes, then the separator behind it, so that the next round starts at
            // the next chunk.
            text.remove_prefix(length);
            text.remove_prefix(CdbSkipSep(kind, text.data(), uint16_t(text.size())));
        }
        return true;
    }

private:
    bool put(std::string_view text)
    {
        Environment& env = environment;
        VALUE value;
        if (!newString(&env, &value, text))
            return false;
        const auto element = TypedElement::of(array_, value);
        // The severity is looked at as well, so an error recorded on the way stops the filling
        // even if the store succeeded.
        return element && ValueArraySet(&env, array_, uint16_t(kinds_.size()), indexes_, element->data())
            && env.severity == 0;
    }

    VALUE array_;
    std::span<const uint16_t> kinds_;
    // One place for each dimension, written by the level of fill that runs through it. If the
    // first line has items a and b and the second has c, they go to (1,1), (1,2) and (2,1).
    uint16_t indexes_[4] = {};
};

void fillFromText(int16_t fourth, int16_t third, int16_t second, int16_t first, uint32_t count, std::string_view text,
                  VALUE array)
{
    // The arguments arrive last first; here they are put in the order of the dimensions.
    const uint16_t kinds[] = {uint16_t(first), uint16_t(second), uint16_t(third), uint16_t(fourth)};
    const std::span<const uint16_t> given(kinds, std::min<size_t>(count, std::size(kinds)));
    ArrayInfo info;
    if (environment.severity || !ValueArrayInfo(&environment, array, &info))
        return;
    // Each kind is looked for among those before it. Line, item, line is refused at i = 2, since a
    // line can't be split into lines again.
    for (size_t i = 1; i < given.size(); i++)
        if (std::find(kinds, kinds + i, kinds[i]) != kinds + i) {
            refuse(ScriptError::RepeatedFillType);
            return;
        }
    if (given.size() != info.sizes.size())
        refuse(ScriptError::CannotFillArray);
    else if (text.data())
        Filler(array, given).fill(text);
}

}

std::optional<TypedElement> TypedElement::of(VALUE array, VALUE value)
{
    Environment& env = environment;
    if (kindOf(array) != KindArray) {
        raiseError(SeverityValue, ScriptError::NotAnArray, array);
        return {};
    }
    const auto& head = *static_cast<const ARRAYHEAD*>(HeapValueToPointer(env.heap, array));
    TypedElement element;
    // The value starts in the last word, and toNative answers where its native form begins. The
    // copy at the end moves everything from there to the front, where data() is read.
    uint32_t* word = element.words_ + std::size(element.words_) - 1;
    *word = value.word;
    if (!head.valueElements) {
        word = toNative(word, head.type);
    } else if (head.type != 0 && value != emptyValue) {
        VALUE converted;
        word = VALUEas(&env, head.type, &converted, value) ? word : nullptr;
        if (word)
            *word = converted.word;
    }
    if (!word)
        return {};
    std::copy(word, std::end(element.words_), element.words_);
    return element;
}

VALUE dimensionsOf(VALUE array)
{
    ArrayInfo info;
    VALUE list;
    if (!ValueArrayInfo(&environment, array, &info) || !VALUEnewSTACK(&environment, &list, uint16_t(info.sizes.size())))
        return emptyValue;
    // Item i of the list is the size of dimension i + 1.
    for (uint32_t i = 0; i < info.sizes.size(); i++)
        STACKsetElement(&environment, list, i, makeValue(KindInteger, info.sizes[i]));
    return list;
}

BUILTIN(ArrayCreate, createArray)
BUILTIN(ArrayDeclare, declareArray)
BUILTIN(ArrayRedeclare, redeclareArray)
BUILTIN(ArrayGetWord, getElement<uint16_t>)
BUILTIN(ArrayGetDword, getElement<uint32_t>)
BUILTIN(ArrayGetNumber, getElement<Number>)
BUILTIN(ArrayGetValue, getValue)
BUILTIN(ArraySetWord, setWord)
BUILTIN(ArraySetDword, setElement<uint32_t>)
BUILTIN(ArraySetNumber, setElement<Number>)
BUILTIN(ArraySetValue, setValue)
BUILTIN(Dimensions, dimensionsOf)
BUILTIN(ArrayFill, fillFromText)
BUILTIN(FillWithValue, fillWithValue)
BUILTIN(ArrayCopy, copyArray)
BUILTIN(ArrayReset, resetArray)
BUILTIN(ArrayClear, clearArray)

}
