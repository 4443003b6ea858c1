// System variables.

#include "runtime/machine/variables.h"

#include "base/value/simple.h"
#include "base/value/stack.h"
#include "common/guards.h"
#include "common/records.h"
#include "platform/letters.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/machine/inner/quickvalues.h"

#include <cmath>
#include <unordered_map>

namespace runtime {
namespace {

// Keeps system variables in tables that find a value by its folded name. Compiled code holds a
// handle, with the slot in the upper half and the table's generation in the lower; while both fit,
// no name is looked up. The other way is a number from numberOfVariable, for which learnVariable
// notes the address in knownVariables. Such addresses point into the vector of values, so
// forgetVariables must run before that moves or is cleared. A replaced value is freed only if the
// stack doesn't seem to hold it. Beyond this many values a table takes no new name.
constexpr size_t mostVariables = 6174;

// Names that FoldedEqual takes for the same must hash alike, so the folded characters are hashed,
// not the bytes as written. Being transparent, it lets a string_view be looked up without making a
// string.
struct FoldedHash {
    using is_transparent = void;
    size_t operator()(std::string_view name) const
    {
        uint64_t hash = 14695981039346656037u;
        for (const char c : name)
            hash = (hash ^ CharacterOf(c).folded) * 1099511628211u;
        return hash;
    }
};

struct FoldedEqual {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return IsSameName(a, b); }
};

}

// A new handle has 0xFFFF, which is no generation.
static uint16_t newGeneration()
{
    static uint16_t last = 0;
    // Runs from 1 to 0xFFFE and then on at 0, so 0xFFFF never comes out.
    return last = uint16_t((last + 1) % 0xFFFF);
}

struct NamedValues {
    // No two tables have the same, and it changes when the variables are cleared.
    uint16_t generation = newGeneration();
    // Slots are only appended until the table is cleared, so an index stays good where an address
    // may not.
    std::vector<VALUE> values;
    std::unordered_map<std::string, uint16_t, FoldedHash, FoldedEqual> names;
};

namespace {

// The type is the first byte, the name begins at byte 6 and ends at its zero. The name is only a
// view, so the compiled bytes must outlive the key.
struct Key {
    uint8_t type;
    std::string_view name;

    explicit Key(const void* compiled)
        : type(loadNumber<uint8_t>(compiled)), name(static_cast<const char*>(compiled) + 6)
    {
    }
};

VALUE initialValue(uint8_t type)
{
    switch (type) {
    case 1:
        return makeValue(KindInteger, 0);
    case 2:
        return {0x7C800000};  // false
    case 3: {
        // Made in frame 0 instead of the running handler's, since the variable outlasts that
        // handler.
        const Replaced global(environment.frame, uint16_t{0});
        VALUE point;
        VALUEnewPOINT(&environment, &point, 0, 0);
        return point;
    }
    case 4:
        return makeValue(KindColor, 0);
    case 5:
        return makeValue(KindRgbColor, 0);
    default:
        return emptyValue;
    }
}

// A script may have read the old value and not used it yet. Of a text it may have
// the address.
bool isOnStack(VALUE value)
{
    // From the current top up to the stack's end. Without a stack the answer is false.
    const auto* const top = reinterpret_cast<const VALUE*>(environment.stack);
    const auto* const end = static_cast<const VALUE*>(PtrOf(environment.stackTop));
    const VALUE text = isString(value) ? VALUE{AddrOf(VALUEstringPOINTER(&environment, value))} : value;
    return top && std::any_of(top, end, [&](VALUE word) { return word == value || word == text; });
}

// The same for a text or a number in the heap, from a place of the stack on. A deep stack may hold anything.
bool mayBeOnStack(const uint32_t* top, VALUE value, const void* object)
{
    using Words [[gnu::vector_size(16)]] = uint32_t;
    constexpr uint32_t deep = 1024;
    // Either word counts as a use: the value itself, or the address of the characters behind the
    // length word.
    const uint32_t bytes = environment.stackTop - AddrOf(top), text = AddrOf(object) + lengthWord;
    if (bytes > deep)
        return true;
    // Above the stack there is a margin.
    Words found{};
    // Four words at a time. With 20 bytes the second step reads 12 bytes past the end; a chance
    // match there only leaves the object to the collection.
    for (uint32_t at = 0; at < bytes; at += sizeof(Words)) {
        Words words;
        std::memcpy(&words, top + at / sizeof *top, sizeof words);
        found |= Words(words == value.word) | Words(words == text);
    }
    return found[0] | found[1] | found[2] | found[3];
}

// What a script may still use is left to the collection.
bool replace(VALUE* variable, VALUE value, const uint32_t* top)
{
    // Nothing to store: the variable keeps its old value.
    if (value == VALUE())
        return false;
    const VALUE old = std::exchange(*variable, value);
    if (void* const object = isPlain(old) ? nullptr : HeapFindObject(environment.heap, old))
        if (!mayBeOnStack(top, old, object))
            VLHeapFree(environment.heap, object);
    return true;
}

// Values that are no heap object or a single one, which is all that replace can free. It relies on
// the kinds from KindString to KindLong lying next to each other.
bool isSimple(VALUE value) { return isPlain(value) || (kindOf(value) >= KindString && kindOf(value) <= KindLong); }

// By their numbers, and the other way.
std::vector<std::string> numberedNames(1);
// numberedNames starts with one entry, so the first name gets 1 and 0 can mean that there is no
// number.
std::unordered_map<std::string, uint16_t, FoldedHash, FoldedEqual> numbersOfNames;

// Higher numbers haven't been given out yet, so the rest of the array needs no clearing.
void forgetVariables() { std::fill_n(knownVariables, numberedNames.size(), nullptr); }

bool isCurrent(const NamedValues* table, uint32_t handle)
{
    // Handle 0x00030007 means slot 3 in generation 7. After a clearing the generation differs, and
    // the old handle fails here.
    return table && uint16_t(handle) == table->generation && handle >> 16 < table->values.size();
}

VALUE* find(NamedValues** table, const void* key, uint32_t* handle)
{
    // A handle that is out of date is renewed by name, which also makes a variable that doesn't
    // exist yet. The address returned holds only until the values move.
    if (!isCurrent(*table, *handle) && !NamedValueFind(table, key, handle))
        return nullptr;
    return &(*table)->values[*handle >> 16];
}

}

VALUE* knownVariables[UINT16_MAX + 1];

uint16_t numberOfVariable(std::string_view name)
{
    if (const auto known = numbersOfNames.find(name); known != numbersOfNames.end())
        return known->second;
    // The last number, 65535, is taken. Names already known still get theirs above.
    if (numberedNames.size() == std::size(knownVariables))
        return 0;
    numberedNames.emplace_back(name);
    return numbersOfNames[numberedNames.back()] = uint16_t(numberedNames.size() - 1);
}

// Unlike NamedValueFind it makes no variable. Null, for number 0 or a name not yet in the table,
// isn't remembered, so a later call looks again.
VALUE* learnVariable(uint16_t number)
{
    NamedValues* const table = environment.systemVariables;
    if (!table || number == 0)
        return nullptr;
    const auto found = table->names.find(numberedNames[number]);
    return found == table->names.end() ? nullptr : knownVariables[number] = &table->values[found->second];
}

bool setVariable(VALUE* variable, VALUE value)
{
    // The old value must be simple, or the answer is false and nothing has changed. A value in the
    // heap is copied into frame 0 first, so the variable doesn't share it with a handler.
    return *variable == value
        || (isSimple(*variable) && replace(variable, isPlain(value) ? value : copyInto(0, value), environment.stack));
}

bool setVariable(VALUE* variable, double number)
{
    // The size is tested first, as a cast of a number too large for int32_t is undefined. So 2.5
    // and 3000000000 count as fractions here, and 7 doesn't.
    const bool isFraction = std::fabs(number) >= INT32_MAX || number != int32_t(number);
    void* const place =
        isFraction && kindOf(*variable) == KindDouble ? HeapFindObject(environment.heap, *variable) : nullptr;
    // Overwriting in place would also change a value that a script has read and not used yet; then
    // a new number is made instead.
    if (!place || mayBeOnStack(environment.stack, *variable, place))
        return isSimple(*variable) && replace(variable, newNumberIn(0, number), environment.stack);
    store(place, number);
    return true;
}

// Works only if the text address is that of the variable's own characters; otherwise false, with
// nothing changed. The stack is searched from rest on, so words before it don't count as uses.
bool appendToVariable(VALUE* variable, Addr32 text, std::string_view more, const uint32_t* rest)
{
    char* object = findText(*variable);
    if (!object || AddrOf(object) + lengthWord != text)
        return false;
    const size_t before = load<uint16_t>(object), length = before + more.size();
    if (length == 0 || length > longestString)
        return false;
    const auto size = uint32_t(lengthWord + length + 1);
    VALUE grown = *variable;
    // A new object asks for half as much again, up to the limit: for 100 bytes it takes 150, so
    // the next additions can go in place.
    if (roomOfObject(object) < size || mayBeOnStack(rest, *variable, object)) {
        std::byte* const larger = newObjectIn(0, KindString, std::min(size + size / 2, heapObjectLimit), &grown);
        if (!larger)
            return false;
        object = static_cast<char*>(std::memcpy(larger, object, lengthWord + before));
    }
    // What is added may be the old text itself.
    std::memmove(object + lengthWord + before, more.data(), more.size());
    object[lengthWord + length] = 0;
    store(object, uint16_t(length));
    // The old object may be freed here and no sooner, because the added text may lie in it.
    return grown == *variable || replace(variable, grown, rest);
}

// The stack grows downward: storing takes one word off, reading puts one on. The cell gets the new
// handle only after success, which spares the next run the lookup. Null leaves stack and cell as
// they were.
uint32_t* systemVariable(uint32_t* sp, bool store, void* cell, const std::byte* key)
{
    auto handle = loadNumber<uint32_t>(cell);
    NamedValues** const table = &environment.systemVariables;
    if (store) {
        if (!NamedValueSet(table, key, &handle, {*sp}))
            return nullptr;
        storeNumber<uint32_t>(cell, handle);
        return sp + 1;
    }
    const VALUE* const value = find(table, key, &handle);
    if (!value)
        return nullptr;
    storeNumber<uint32_t>(cell, handle);
    *--sp = value->word;
    return sp;
}

// The key's type matters only when the variable is made; later keys with the same name get the
// value that is there. Errors are raised for the script, and false is returned.
bool NamedValueFind(NamedValues** table, const void* compiledKey, uint32_t* handle)
{
    const Key key(compiledKey);
    try {
        if (!*table)
            *table = new NamedValues;
        NamedValues& all = **table;
        auto known = all.names.find(key.name);
        if (known == all.names.end()) {
            // Only new names are refused; those in the table are still found.
            if (all.values.size() >= mostVariables) {
                raiseError(SeverityNumber, ScriptError::TooManySystemVariables);
                return false;
            }
            const VALUE value = initialValue(key.type);
            if (all.values.size() == all.values.capacity())
                forgetVariables();  // they move
            all.values.push_back(value);
            known = all.names.emplace(key.name, uint16_t(all.values.size() - 1)).first;
        }
        *handle = uint32_t{known->second} << 16 | all.generation;
        return true;
    } catch (const std::bad_alloc&) {
        raiseError(SeverityNumber, ScriptError::NoMemory);
        return false;
    }
}

// Reading makes a missing variable too, so it yields the initial value of its type, and noValue
// only when that fails.
VALUE NamedValueGet(NamedValues** table, const void* key, uint32_t* handle)
{
    const VALUE* const value = find(table, key, handle);
    return value ? *value : noValue;
}

bool NamedValueSet(NamedValues** table, const void* key, uint32_t* handle, VALUE value)
{
    VALUE* slot = find(table, key, handle);
    if (!slot)
        return false;
    if (*slot == value)
        return true;
    VALUE copy = value;
    // Copied before the slot is touched, so a failure leaves the old value in place.
    if (!isPlain(value) && !VALUEcopy(&environment, &copy, globalFrame, value))
        return false;
    const VALUE old = std::exchange(*slot, copy);
    if (!isPlain(old) && !isOnStack(old))
        VALUEfree(&environment, old);
    return true;
}

bool NamedValueSetByKey(NamedValues** table, const void* key, VALUE value)
{
    // Its lower half is no generation, so the name is always looked up.
    uint32_t handle = 0xFFFFFFFF;
    return NamedValueSet(table, key, &handle, value);
}

// The numbers of names survive; only the addresses noted for them go. Values still on the stack
// aren't freed here.
void NamedValueClear(NamedValues* table)
{
    if (!table)
        return;
    for (const VALUE value : table->values)
        if (!isPlain(value) && !isOnStack(value))
            VALUEfree(&environment, value);
    forgetVariables();
    table->values.clear();
    table->names.clear();
    // Makes handles kept in compiled code stale, so they can't reach slots that are filled anew.
    table->generation = newGeneration();
}

// A table that was never made is fine, and the pointer is null afterwards.
void freeNamedValue(NamedValues** table)
{
    NamedValueClear(*table);
    delete std::exchange(*table, nullptr);
}

// Tells the collection that these values are in use.
void markVariables()
{
    if (const NamedValues* const table = environment.systemVariables)
        for (const VALUE value : table->values)
            VALUEmark(&environment, value);
}

VALUE NamedValueNames(const NamedValues* table)
{
    // Views of the table's own keys, so the table mustn't change until the list is made.
    std::vector<std::string_view> names;
    if (table)
        for (const auto& [name, slot] : table->names)
            if (table->values[slot] != emptyValue)
                names.push_back(name);
    // Also when each variable there is holds the empty value; the result is then no list.
    if (names.empty())
        return emptyValue;
    // Ascending by folded characters. As each name is pushed in front, a, b and c come out as c,
    // b, a.
    std::ranges::sort(names, [](std::string_view a, std::string_view b) {
        return std::ranges::lexicographical_compare(
            a, b, {}, [](char c) { return CharacterOf(c).folded; }, [](char c) { return CharacterOf(c).folded; });
    });
    VALUE list;
    if (!VALUEnewSTACK(&environment, &list, 0))
        return emptyValue;
    // The last one pushed is the first item.
    for (const std::string_view name : names) {
        VALUE text;
        if (!newString(&environment, &text, name) || !STACKpushFront(&environment, list, text))
            return emptyValue;
    }
    return list;
}

}
