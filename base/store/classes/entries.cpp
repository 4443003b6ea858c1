// The stored entries of a class table: a chain of them, each with a number and a
// name that no other has, and beside it the names of the linked files.

#include "base/store/classtableparts.h"

#include "base/model/blocks.h"
#include "base/model/properties.h"
#include "common/guards.h"
#include "platform/letters.h"
#include "platform/text.h"
#include "util/names.h"

namespace base {
namespace {

// Bound in characters, ending zero not counted, for a name that makeUnique puts digits on. A name
// that is still free keeps its own length.
constexpr size_t longestClassName = 30;

CLASSENTRY* entryAt(const CLASSTABLE& table, uint16_t offset)
{
    return static_cast<CLASSENTRY*>(ObjNearToOP(table.record, offset));
}

// Gives the first match in chain order, or null at the end. A missing table or record counts as an
// empty chain, so the lookups built on this need no check of their own. Offset 0 has to turn into
// a null pointer, since that ends the walk.
CLASSENTRY* findEntry(const CLASSTABLE* table, auto matches)
{
    if (!table || !table->record)
        return nullptr;
    CLASSENTRY* entry = entryAt(*table, storedTable(*table).firstEntry);
    while (entry && !matches(*entry))
        entry = entryAt(*table, entry->next);
    return entry;
}

// The field that names this offset; for 0 the end of the chain.
Stored<uint16_t>& linkTo(const CLASSTABLE& table, uint16_t offset)
{
    // In a chain of 100 and 200, offset 200 gives the next field of entry 100, offset 100 gives
    // firstEntry, and 0 gives the next field of entry 200. An offset that is not linked also ends
    // up at firstEntry, so callers must pass a linked one or 0.
    CLASSENTRY* const before = findEntry(&table, [&](const CLASSENTRY& entry) { return entry.next == offset; });
    return before ? before->next : storedTable(table).firstEntry;
}

bool isOfKind(const CLASSENTRY& entry, SourceKind kind) { return kind == SourceKind::Any || entry.sourceKind == kind; }

Result<ObjectClass> findFreeNumber(const CLASSTABLE& table)
{
    constexpr int count = lastLinkedClass - firstLinkedClass + 1;
    // The stored number may lie outside the linked range. Below it, first would be negative and
    // the remainder in the loop would give numbers under firstLinkedClass.
    const int first =
        std::clamp<int>(storedTable(table).nextClass, firstLinkedClass, lastLinkedClass) - firstLinkedClass;
    for (int step = 0; step < count; step++) {
        // Goes round the range once: for a range of 10 to 12 with nextClass 12, first is 2 and the
        // tries are 12, 10, 11.
        const auto number = ObjectClass(firstLinkedClass + (first + step) % count);
        if (!ClassEntryByNumber(&table, number))
            return number;
    }
    return Status::Failed;
}

// A table has too few classes to use the numbers up.
std::string makeUnique(const CLASSTABLE& table, const std::string& name)
{
    std::string unique = name;
    for (int n = 1; ClassEntryByName(&table, unique.c_str()); n++) {
        const std::string digits = std::to_string(n);
        // The digits go on the original name, so a taken Page leads to Page1 and then Page2. A
        // name of 30 letters gives up its last one for the digit.
        unique = name.substr(0, longestClassName - digits.size()) + digits;
    }
    return unique;
}

// Any pointer into the segment will do, as the result is an offset there. The caller owns the
// block and gives it back with freeBlock.
Result<uint16_t> newBlock(OP anyOfSegment, const void* bytes, size_t size)
{
    TRY_SET(const uint16_t block, newNearBlock(anyOfSegment, size));
    std::memcpy(ObjNearToOP(anyOfSegment, block), bytes, size);
    return block;
}

Result<uint16_t> newText(OP anyOfSegment, const char* text)
{
    // No text gives offset 0 and no block, while an empty text gets a block of one byte; fillEntry
    // tells the two apart for the control file.
    return text ? newBlock(anyOfSegment, text, std::strlen(text) + 1) : uint16_t{0};
}

void freeBlock(OP anyOfSegment, uint16_t block)
{
    if (block)
        (void)freeNearBlock(anyOfSegment, block);
}

// Works on half-filled entries too, because offsets still at 0 are skipped. The entry must not be
// in the chain, as no link to it is changed here.
void freeEntry(const CLASSTABLE& table, CLASSENTRY& entry)
{
    // Both names may share one block, which would otherwise be freed twice.
    if (entry.uniqueName != entry.name)
        freeBlock(table.record, entry.uniqueName);
    for (const uint16_t block : {entry.name, entry.sourceName, entry.ownData, entry.clsid, entry.controlFile})
        freeBlock(table.record, block);
    (void)ask(ObjFreeNear, table.record, nearOffsetOf(&entry));
}

// A failure leaves the blocks made so far in the entry, and the undo step of makeEntry frees them.
Result<void> fillEntry(const CLASSTABLE& table, CLASSENTRY& entry, const CLASSINFO& info, const CLASSDESC& desc)
{
    entry.fixed = desc.fixed;
    entry.classVersion = info.version;
    entry.extraBytes = info.extraBytes;
    entry.sourceKind = desc.sourceKind;
    // An unknown parent is no error; the entry then keeps the parent number it was constructed
    // with.
    if (info.parentName)
        if (const CLASSENTRY* const parent = findClassBySource(&table, info.parentName, nullptr, SourceKind::Any))
            entry.parent = parent->number;
    TRY_SET(entry.name, newText(table.record, info.name));
    TRY_SET(entry.sourceName, newText(table.record, desc.sourceName));
    const std::string unique = makeUnique(table, info.name);
    // A name that no other entry has is stored once, with both fields holding the same offset.
    TRY_SET(entry.uniqueName, unique == info.name ? entry.name.get() : newText(table.record, unique.c_str()));
    TRY(setOwnData(entry, info.ownData));
    if (desc.clsid.isNull())
        return {};
    TRY_SET(entry.clsid, newBlock(table.record, &desc.clsid, sizeof desc.clsid));
    TRY_SET(entry.controlFile, newText(table.record, desc.controlFile));
    entry.hasClsid = true;
    entry.hasControlFile = entry.controlFile != 0;
    return {};
}

std::span<Stored<uint16_t>> sourceNames(const CLASSTABLE& table)
{
    const ClassTableRecord& stored = storedTable(table);
    return {static_cast<Stored<uint16_t>*>(ObjNearToOP(table.record, stored.sources)), stored.sourceCount};
}

const char* textAt(const CLASSTABLE& table, uint16_t offset)
{
    return static_cast<char*>(ObjNearToOP(table.record, offset));
}

// Gives the slot in the array and not the text, so that removeSourceName can close the gap there.
Stored<uint16_t>* findSourceName(const CLASSTABLE& table, const char* name)
{
    const auto names = sourceNames(table);
    const auto found =
        std::ranges::find_if(names, [&](uint16_t text) { return isSameName(textAt(table, text), name); });
    return found == names.end() ? nullptr : &*found;
}

}

bool isSameName(const char* a, const char* b)
{
    // A null name equals an empty one, so entries without a source can be asked for with an empty
    // text.
    a = a ? a : "";
    b = b ? b : "";
    // Most differ here, and a compiler asks for each name in a script.
    return IsSameLetter(*a, *b) && SymCompare(a, 0, b, 0) != 0;
}

// The entry joins the chain only after all that can fail is done, so a failed call leaves the
// chain and the counters as they were. A fixed number is taken as given, and the caller must know
// that it is free.
Result<CLASSENTRY*> makeEntry(CLASSTABLE& table, const CLASSINFO& info, const CLASSDESC& desc)
{
    TRY_SET(const ObjectClass number, desc.fixed ? desc.number : findFreeNumber(table));
    TRY_SET(const uint16_t offset,
            ask(ObjNewNear, table.record, uint16_t(ObjectClass::ClassEntry), uint32_t(sizeof(CLASSENTRY))));
    // Constructed before the undo step exists, because freeEntry and setOwnData read fields that
    // may not have been filled yet.
    CLASSENTRY& entry = *new (entryAt(table, offset)) CLASSENTRY();
    AtExit undo([&] { freeEntry(table, entry); });
    entry.number = number;
    TRY(fillEntry(table, entry, info, desc));
    undo.cancel();

    linkTo(table, 0) = offset;
    ClassTableRecord& stored = storedTable(table);
    // Removing an entry does not lower this, so it is an upper bound for numbers and not a count.
    stored.highestClass = std::max<uint16_t>(stored.highestClass, uint16_t(number));
    if (!desc.fixed) {
        // The search goes on after the number just given, so the number of a removed class does
        // not come back at once.
        stored.nextClass = uint16_t(number) == lastLinkedClass ? firstLinkedClass : uint16_t(uint16_t(number) + 1);
        stored.hasGivenNumbers = true;
    }
    touchQuietly(table.record);
    return &entry;
}

Result<void> setOwnData(CLASSENTRY& entry, std::span<const std::byte> data)
{
    const std::span old(static_cast<const std::byte*>(ObjNearToOP(&entry, entry.ownData)), entry.ownDataSize);
    if (std::ranges::equal(old, data))
        return {};
    // The new block is made before the old one is freed, so a failure keeps the old data. The
    // entry itself serves as the pointer into the segment.
    TRY_SET(const uint16_t block, data.empty() ? uint16_t{0} : newBlock(&entry, data.data(), data.size()));
    freeBlock(&entry, entry.ownData);
    entry.ownData = block;
    entry.ownDataSize = uint16_t(data.size());
    return {};
}

std::vector<CLASSENTRY*> classEntriesOf(const CLASSTABLE* table)
{
    std::vector<CLASSENTRY*> entries;
    // Never matching makes findEntry visit the whole chain.
    findEntry(table, [&](CLASSENTRY& entry) {
        entries.push_back(&entry);
        return false;
    });
    return entries;
}

CLASSENTRY* ClassEntryByNumber(const CLASSTABLE* table, ObjectClass number)
{
    // A row settles the answer; the chain is searched only for entries that have no row.
    if (const CLASSROW* const row = table ? table->find(number) : nullptr)
        return row->entry;
    return findEntry(table, [&](const CLASSENTRY& entry) { return entry.number == number; });
}

CLASSENTRY* ClassEntryByName(const CLASSTABLE* table, const char* name)
{
    return findEntry(table, [&](const CLASSENTRY& entry) { return isSameName(entry.text(entry.uniqueName), name); });
}

CLASSENTRY* ClassEntryByClsid(const CLASSTABLE* table, const CLSID& clsid, SourceKind kind)
{
    return findEntry(table, [&](const CLASSENTRY& entry) {
        return entry.findClsid() && *entry.findClsid() == clsid && isOfKind(entry, kind);
    });
}

// Compares the stored name, which several entries may share. A null source accepts every source,
// an empty one only entries without a source.
CLASSENTRY* findClassBySource(const CLASSTABLE* table, const char* name, const char* source, SourceKind kind)
{
    return findEntry(table, [&](const CLASSENTRY& entry) {
        return isSameName(entry.text(entry.name), name) && (!source || isSameName(entry.text(entry.sourceName), source))
            && isOfKind(entry, kind);
    });
}

void CdbClassEntryRemove(CLASSTABLE* table, CLASSENTRY* entry)
{
    // Copied, because freeEntry frees the stored text before the last use below.
    const std::string source = entry->sourceName ? entry->text(entry->sourceName) : "";
    linkTo(*table, nearOffsetOf(entry)) = entry->next;
    if (table->find(entry->number)) {
        CLASSROW& row = table->rows[size_t(entry->number.get())];
        tellRemoved(row);
        freeRow(row);
    }
    freeEntry(*table, *entry);
    const auto hasSource = [&](const CLASSENTRY& other) {
        return isSameName(other.text(other.sourceName), source.c_str());
    };
    // The entry has left the chain by now, so a match means that another class still needs the
    // file.
    if (!source.empty() && !findEntry(table, hasSource))
        removeSourceName(table, source.c_str());
    touchQuietly(table->record);
}

std::vector<std::string> sourcesOfTable(const CLASSTABLE* table)
{
    std::vector<std::string> names;
    if (table && table->record)
        for (const uint16_t text : sourceNames(*table))
            names.emplace_back(textAt(*table, text));
    return names;
}

Result<void> addSourceName(CLASSTABLE* table, const char* name)
{
    if (findSourceName(*table, name))
        return Status::Ok;
    ClassTableRecord& stored = storedTable(*table);
    if (stored.sourceCount == mostSources)
        return Status::TableFull;
    const auto size = uint32_t((stored.sourceCount + 1) * sizeof(uint16_t));
    TRY_SET(stored.sources,
            stored.sources ? resizeNearBlock(table->record, stored.sources, size) : newNearBlock(table->record, size));
    // The count goes up only once the text exists. If that fails, the array has one spare slot
    // that the count leaves out.
    TRY_SET(const uint16_t text, newText(table->record, name));
    ++stored.sourceCount;
    // The array may have moved and the count has grown, so the span is made anew and its last slot
    // is the new one.
    sourceNames(*table).back() = text;
    return Status::Ok;
}

void removeSourceName(CLASSTABLE* table, const char* name)
{
    Stored<uint16_t>* const found = findSourceName(*table, name);
    if (!found)
        return;
    const uint16_t text = *found;
    // Removing A from A, B, C leaves B, C, C, and the lower count then hides the last slot. The
    // offset of the text was saved first, as its slot is overwritten.
    std::copy(found + 1, std::to_address(sourceNames(*table).end()), found);
    freeBlock(table->record, text);
    ClassTableRecord& stored = storedTable(*table);
    // The array is not made smaller, only freed with its last name. Setting sources to 0 makes
    // addSourceName start a new block.
    if (--stored.sourceCount == 0)
        freeBlock(table->record, std::exchange(stored.sources, uint16_t{0}));
}

}
