// Names and hashes, and look-ups in tables of names.

#include "util/names.h"

#include "common/records.h"
#include "platform/letters.h"
#include "platform/memory.h"
#include "platform/module.h"
#include "platform/text.h"
#include "util/inner/module.h"
#include "util/numbers.h"

#include <array>
#include <cstring>

namespace util {
namespace {

// The 16-bit words of a table, which lies at any address in a resource.
class Table {
public:
    static constexpr uint32_t entriesAt = 2, entryBytes = 6;

    explicit Table(const SymTable* table) : base_(const_cast<char*>(reinterpret_cast<const char*>(table))) {}

    uint16_t count() const { return word(0); }
    uint16_t hash(uint32_t i) const { return word(entriesAt + entryBytes * i); }
    uint16_t place(uint32_t i) const { return word(entriesAt + entryBytes * i + 2); }
    uint16_t data(uint32_t i) const { return word(entriesAt + entryBytes * i + 4); }
    const char* name(uint32_t i) const { return base_ + place(i); }
    // Behind the last name. Only in tables made at run time.
    uint16_t end() const { return word(entriesAt + entryBytes * count()); }

    void setCount(uint32_t n) const { setWord(0, n); }
    void setPlace(uint32_t i, uint32_t place) const { setWord(entriesAt + entryBytes * i + 2, place); }
    void setData(uint32_t i, uint32_t data) const { setWord(entriesAt + entryBytes * i + 4, data); }
    void setEnd(uint32_t place) const { setWord(entriesAt + entryBytes * count(), place); }
    void setEntry(uint32_t i, uint32_t hash, uint32_t place, uint32_t data) const
    {
        setWord(entriesAt + entryBytes * i, hash);
        setPlace(i, place);
        setData(i, data);
    }

    char* bytes() const { return base_; }

private:
    uint16_t word(uint32_t at) const { return loadNumber<uint16_t>(base_ + at); }
    void setWord(uint32_t at, uint32_t value) const { storeNumber<uint16_t>(base_ + at, uint16_t(value)); }

    char* base_;
};

// Finds an entry in a table that may not be sorted.
uint16_t findName(const Table& table, uint16_t length, const char* name)
{
    for (uint16_t i = 0; i < table.count(); i++)
        if (SymCompare(table.name(i), 0, name, length))
            return i;
    return SYM_MISSING;
}

const SymTable* builtInTable(int selector)
{
    static constexpr std::array<uint16_t, 10> ids = {101, 103, 102, 106, 105, 107, 108, 109, 110, 111};
    static std::array<const SymTable*, ids.size()> tables;
    if (selector < 0 || size_t(selector) >= ids.size())
        return nullptr;
    const SymTable*& table = tables[selector];
    if (const HMODULE module = ownModule(); module && !table) {
        constexpr uint16_t symbols = 100;
        table = static_cast<const SymTable*>(
            LockResource(LoadResource(module, FindResource(module, ids[selector], symbols))));
    }
    return table;
}

}
}

using namespace util;

const CharacterInfo* GetCharInfo() { return characterTable.data(); }

uint32_t SymHash(uint16_t length, const char* name)
{
    return nameHash({name, length ? strnlen(name, length) : std::strlen(name)});
}

uint32_t CompilerHashName(const char* name, uint32_t seed)
{
    uint32_t sum = seed;
    for (; *name; name++) {
        // Here the Z with a caron has always been folded too.
        const uint32_t lower = *name == '\x8E' ? 0x9E : characterTable[uint8_t(*name)].folded;
        sum += lower * lower;
    }
    return sum;
}

int SymCompare(const char* name1, uint16_t length1, const char* name2, uint16_t length2)
{
    if (length1 && length2 && length1 != length2)
        return 0;
    const uint32_t length = length1 ? length1 : length2;
    for (uint32_t i = 0; length == 0 || i < length; i++) {
        if (name1[i] != name2[i] && (!IsSameLetter(name1[i], name2[i]) || IsSecondByte({name1, i}, i)))
            return 0;
        if (name1[i] == 0)
            return length == 0 || (length1 && length2);
    }
    // A name without a length must end here too.
    return (length1 || !name1[length]) && (length2 || !name2[length]);
}

uint32_t SymLookupNumber(int selector, const char* name) { return findSymbolNumberIn(builtInTable(selector), name); }

int SymLookupName(int selector, uint16_t number, char* buffer, size_t size)
{
    return findSymbolNameIn(builtInTable(selector), number, buffer, size);
}

uint32_t SymLookupMessage(const char* name)
{
    const uint32_t number = SymLookupNumber(SYM_MESSAGES, name);
    char ownName[76];
    const bool isItsName = number != SYM_MISSING
        && SymLookupName(SYM_MESSAGES, uint16_t(number), ownName, sizeof ownName) && SymCompare(ownName, 0, name, 0);
    return isItsName ? number : SYM_MISSING;
}

uint32_t findSymbolNumberIn(const SymTable* table, const char* name)
{
    const uint32_t data = table ? SymLookupData(table, uint16_t(SymHash(0, name)), 0, name) : 0;
    return data ? data : SYM_MISSING;
}

int findSymbolNameIn(const SymTable* table, uint16_t number, char* buffer, size_t size)
{
    uint16_t index = 0;
    if (!table || !SymGetIndex(table, number, &index))
        return 0;
    const std::string_view name = Table(table).name(index);
    if (name.size() >= size)
        return 0;
    std::memcpy(buffer, name.data(), name.size() + 1);
    return 1;
}

uint16_t SymLookupIndex(const SymTable* symbols, uint16_t hash, uint16_t length, const char* name)
{
    const Table table(symbols);
    uint32_t low = 0, high = table.count();
    while (low < high) {
        const uint32_t middle = (low + high) / 2;
        if (table.hash(middle) < hash)
            low = middle + 1;
        else
            high = middle;
    }
    for (; low < table.count() && table.hash(low) == hash; low++)
        if (SymCompare(table.name(low), 0, name, length))
            return uint16_t(low);
    return SYM_MISSING;
}

uint32_t SymLookupData(const SymTable* table, uint16_t hash, uint16_t length, const char* name)
{
    return SymGetData(table, SymLookupIndex(table, hash, length, name));
}

uint16_t SymLookupPrefix(const SymTable* symbols, const char* text)
{
    // Only A to Z count as letters here.
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; };
    const Table table(symbols);
    uint16_t found = SYM_MISSING;
    size_t longest = 0;
    for (uint32_t i = table.count(); i-- > 0;) {
        const char* const name = table.name(i);
        size_t length = 0;
        while (name[length] && lower(name[length]) == lower(text[length]))
            length++;
        if (!name[length] && length > longest) {
            longest = length;
            found = uint16_t(i);
        }
    }
    return found;
}

const char* SymGetName(const SymTable* symbols, uint16_t index)
{
    const Table table(symbols);
    return index < table.count() ? table.name(index) : nullptr;
}

uint32_t SymGetData(const SymTable* symbols, uint16_t index)
{
    const Table table(symbols);
    return index < table.count() ? SYM_FOUND | table.data(index) : 0;
}

int SymSetData(SymTable* symbols, uint16_t index, uint16_t data)
{
    const Table table(symbols);
    if (index >= table.count())
        return 0;
    table.setData(index, data);
    return 1;
}

int SymGetIndex(const SymTable* symbols, uint16_t data, uint16_t* index)
{
    const Table table(symbols);
    for (uint32_t i = table.count(); i-- > 0;) {
        if (table.data(i) == data) {
            *index = uint16_t(i);
            return 1;
        }
    }
    return 0;
}

ARG SymEnum(const SymTable* symbols, SymEnumCallback callback, void* context)
{
    const Table table(symbols);
    for (uint16_t i = 0; i < table.count(); i++) {
        const uint32_t data = table.data(i);
        if (const ARG result = callback(symbols, context, i, table.name(i), data ? SYM_FOUND | data : 0))
            return result;
    }
    return 0;
}

SymTable* SymCreateTablePtr()
{
    const HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE | GMEM_ZEROINIT, Table::entriesAt + 2);
    auto* const table = static_cast<SymTable*>(GlobalLock(block));
    if (table)
        Table(table).setEnd(Table::entriesAt + 2);
    return table;
}

int SymAppendTable(SymTable** symbols, uint16_t length, const char* name, uint16_t data)
{
    constexpr uint32_t longestName = 32767, largestTable = 32768;
    if (!*symbols)
        return 1;
    const Table old(*symbols);
    if (findName(old, length, name) != SYM_MISSING)
        return 3;
    const size_t nameLength = length ? strnlen(name, length) : std::strlen(name);
    if (nameLength == 0 || nameLength > longestName)
        return 4;

    // The new entry needs room where the first names may lie; those move behind
    // all others.
    const uint32_t count = old.count();
    const uint32_t firstPlace = Table::entriesAt + Table::entryBytes * (count + 1) + 2;
    uint32_t free = std::max<uint32_t>(old.end(), firstPlace);
    uint32_t inTheWay = 0;
    for (uint32_t i = 0; i < count; i++)
        if (old.place(i) < firstPlace)
            inTheWay += std::strlen(old.name(i)) + 1;
    const uint32_t size = free + inTheWay + nameLength;
    if (size > largestTable)
        return 2;

    const HGLOBAL block = GlobalHandle(*symbols);
    GlobalUnlock(block);
    const bool grown = GlobalReAlloc(block, size + 1, GMEM_MOVEABLE | GMEM_ZEROINIT);
    *symbols = static_cast<SymTable*>(GlobalLock(block));
    if (!grown)
        return 2;

    const Table table(*symbols);
    for (uint32_t i = count; i-- > 0;) {
        if (table.place(i) >= firstPlace)
            continue;
        const uint32_t bytes = std::strlen(table.name(i)) + 1;
        std::memcpy(table.bytes() + free, table.name(i), bytes);
        table.setPlace(i, free);
        free += bytes;
    }
    std::memcpy(table.bytes() + free, name, nameLength);
    table.bytes()[free + nameLength] = 0;
    table.setEntry(count, SymHash(length, name), free, data);
    table.setCount(count + 1);
    table.setEnd(free + nameLength + 1);
    return 0;
}

int SymRemoveTable(SymTable* symbols, uint16_t length, const char* name)
{
    if (!symbols)
        return 0;
    const Table table(symbols);
    const uint16_t index = findName(table, length, name);
    if (index == SYM_MISSING)
        return 0;
    const uint32_t count = table.count() - 1;
    for (uint32_t i = index; i < count; i++)
        table.setEntry(i, table.hash(i + 1), table.place(i + 1), table.data(i + 1));
    table.setCount(count);

    std::array<char, 65536> names;
    const uint32_t firstPlace = Table::entriesAt + Table::entryBytes * count + 2;
    uint32_t end = firstPlace;
    for (uint32_t i = count; i-- > 0;) {
        const uint32_t bytes = std::strlen(table.name(i)) + 1;
        std::memcpy(&names[end], table.name(i), bytes);
        table.setPlace(i, end);
        end += bytes;
    }
    std::memcpy(table.bytes() + firstPlace, &names[firstPlace], end - firstPlace);
    table.setEnd(end);
    return 1;
}

uint16_t SymFinishTable(SymTable* symbols)
{
    if (!symbols)
        return 0;
    const Table table(symbols);
    const QSORT sort = {nullptr, table.count(), Table::entryBytes, table.bytes() + Table::entriesAt};
    QuickSort(&sort);
    return table.end();
}
