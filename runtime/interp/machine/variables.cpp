// System variables.

#include "runtime/interp/variables.h"

#include "base/value/simple.h"
#include "base/value/stack.h"
#include "common/characters.h"
#include "common/guards.h"
#include "common/records.h"
#include "runtime/interp/inner/calls.h"

#include <cmath>
#include <unordered_map>

namespace interp {

namespace {

// Keeps values by name in a table and gives out 32-bit handles, so that a name is looked up once
// and later uses go straight to the slot. The upper half of a handle is the index in values, the
// lower half the generation of the table; clearing moves the generation on, which makes the
// handles given before stale. The table holds its own copies, and frees what is replaced or
// cleared unless the stack still has it. The address of a slot is good only until a variable is
// added or the table is cleared, which variableEpoch tells.
constexpr size_t mostVariables = 6174;

struct FoldedHash {
    using is_transparent = void;
    // FNV-1a over the folded characters. It must fold as FoldedEqual does, or names that are equal
    // would get different hashes and not be found.
    size_t operator()(std::string_view name) const
    {
        uint64_t hash = 14695981039346656037u;
        for (const char c : name)
            hash = (hash ^ characterTable[uint8_t(c)].folded) * 1099511628211u;
        return hash;
    }
};

struct FoldedEqual {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const
    {
        return std::ranges::equal(
            a, b, {}, [](char c) { return characterTable[uint8_t(c)].folded; },
            [](char c) { return characterTable[uint8_t(c)].folded; });
    }
};

}

struct NamedValues {
    // Changes when the variables are cleared. A new handle has 0xFFFF, which is
    // no generation.
    uint16_t generation = 0;
    // Indexed by the numbers in names. It grows at the end only, so an index holds until the next
    // clearing, even when the slots move.
    std::vector<VALUE> values;
    std::unordered_map<std::string, uint16_t, FoldedHash, FoldedEqual> names;
};

namespace {

struct Key {
    uint8_t type;
    std::string_view name;

    // The type is the first byte of the key; the name starts at byte 6 and ends with a zero.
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
        // The point is made while the frame is 0, not that of the running routine, since it stays
        // in the table after the routine has ended.
        const Replaced global(environment.frame, uint16_t{0});
        VALUE point;
        VALUEnewPOINT(&environment, &point, 0, 0);
        return point;
    }
    default:
        return emptyValue;
    }
}

// A script may have read the old value and not used it yet. Of a text it may have
// the address.
bool isOnStack(VALUE value)
{
    const auto* const top = reinterpret_cast<const VALUE*>(environment.stack);
    const auto* const end = static_cast<const VALUE*>(PtrOf(environment.stackTop));
    const VALUE text = isString(value) ? VALUE{AddrOf(VALUEstringPOINTER(&environment, value))} : value;
    // Words are compared as bits, so a number that happens to look the same counts too. The value
    // is then merely not freed or not overwritten.
    return top && std::any_of(top, end, [&](VALUE word) { return word == value || word == text; });
}

// For these kinds the word is the whole value, with nothing to copy and nothing to free.
constexpr bool isPlain(VALUE value) { return kindOf(value) <= KindColor || kindOf(value) == KindKeyword; }

bool isCurrent(const NamedValues* table, uint32_t handle)
{
    // Slot 5 in generation 3 has the handle 0x00050003.
    return table && uint16_t(handle) == table->generation && handle >> 16 < table->values.size();
}

VALUE* find(NamedValues** table, const void* key, uint32_t* handle)
{
    if (!isCurrent(*table, *handle) && !NamedValueFind(table, key, handle))
        return nullptr;
    return &(*table)->values[*handle >> 16];
}

}

KnownVariable knownVariables[512];
// Goes up before slots can move and when they are emptied. An address in knownVariables holds only
// for the epoch noted beside it.
uint64_t variableEpoch = 1;

VALUE* learnVariable(KnownVariable& known, const Instruction* user, const std::byte* key)
{
    NamedValues* const table = environment.systemVariables;
    if (!table)
        return nullptr;
    // Unlike find, this does not create a variable that is missing; the answer is then null and
    // known stays as it was.
    const auto found = table->names.find(Key(key).name);
    if (found == table->names.end())
        return nullptr;
    known = {user, variableEpoch, &table->values[found->second]};
    return known.value;
}

bool replaceFraction(VALUE held, double number)
{
    void* const place = kindOf(held) == KindDouble ? HeapFindObject(environment.heap, held) : nullptr;
    // False means that nothing was changed and the caller has to store the number another way.
    // That goes for whole numbers, infinity among them, and for a value still on the stack, whose
    // reader would see it change.
    if (!place || number == std::trunc(number) || isOnStack(held))
        return false;
    storeNumber<double>(place, number);
    return true;
}

uint32_t* systemVariable(uint32_t* sp, bool store, void* cell, const std::byte* key)
{
    auto handle = loadNumber<uint32_t>(cell);
    NamedValues** const table = &environment.systemVariables;
    if (store) {
        if (!NamedValueSet(table, key, &handle, {*sp}))
            return nullptr;
        // The cell keeps the handle for the next run, as the lookup may have renewed it. After a
        // failure the cell and the stack stay as they were.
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

}

using namespace interp;

bool NamedValueFind(NamedValues** table, const void* compiledKey, uint32_t* handle)
{
    const Key key(compiledKey);
    try {
        if (!*table)
            *table = new NamedValues;
        NamedValues& all = **table;
        auto known = all.names.find(key.name);
        // The type in the key counts only when the variable is created; one that exists keeps its
        // value, whatever the key says.
        if (known == all.names.end()) {
            if (all.values.size() >= mostVariables) {
                raiseError(SeverityNumber, ScriptError::TooManySystemVariables);
                return false;
            }
            const VALUE value = initialValue(key.type);
            variableEpoch++;  // the others may move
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

VALUE NamedValueGet(NamedValues** table, const void* key, uint32_t* handle)
{
    // Reading creates a missing variable too, with its initial value. noValue tells of a failed
    // lookup.
    const VALUE* const value = find(table, key, handle);
    return value ? *value : noValue;
}

bool NamedValueSet(NamedValues** table, const void* key, uint32_t* handle, VALUE value)
{
    VALUE* slot = find(table, key, handle);
    if (!slot)
        return false;
    // Without this, storing a slot's own value again could free the very word that the caller
    // passed in.
    if (*slot == value)
        return true;
    VALUE copy = value;
    // The copy is made before the slot changes, so that a failure leaves the old value in place.
    if (!isPlain(value) && !VALUEcopy(&environment, &copy, globalFrame, value))
        return false;
    const VALUE old = std::exchange(*slot, copy);
    if (!isPlain(old) && !isOnStack(old))
        VALUEfree(&environment, old);
    return true;
}

bool NamedValueSetByKey(NamedValues** table, const void* key, VALUE value)
{
    // The lower half, 0xFFFF, matches no generation, so the name is looked up.
    uint32_t handle = 0xFFFFFFFF;
    return NamedValueSet(table, key, &handle, value);
}

void NamedValueClear(NamedValues* table)
{
    if (!table)
        return;
    for (const VALUE value : table->values)
        if (!isPlain(value) && !isOnStack(value))
            VALUEfree(&environment, value);
    variableEpoch++;
    table->values.clear();
    table->names.clear();
    // After 0xFFFE comes 0, so 0xFFFF is never reached.
    table->generation = uint16_t((table->generation + 1) % 0xFFFF);
}

void NamedValueFree(NamedValues** table)
{
    NamedValueClear(*table);
    delete std::exchange(*table, nullptr);
}

void NamedValueMark(const NamedValues* table)
{
    if (table)
        for (const VALUE value : table->values)
            VALUEmark(&environment, value);
}

VALUE NamedValueNames(const NamedValues* table)
{
    // These views point into the keys of the table, which must not change until the texts are
    // made.
    std::vector<std::string_view> names;
    if (table)
        for (const auto& [name, slot] : table->names)
            if (table->values[slot] != emptyValue)
                names.push_back(name);
    if (names.empty())
        return emptyValue;
    // Folds like FoldedEqual, so no two names of a table compare as the same.
    std::ranges::sort(names, [](std::string_view a, std::string_view b) {
        return std::ranges::lexicographical_compare(
            a, b, {}, [](char c) { return characterTable[uint8_t(c)].folded; },
            [](char c) { return characterTable[uint8_t(c)].folded; });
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
