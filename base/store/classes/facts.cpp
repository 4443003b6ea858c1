// Questions about the classes of a book: their numbers, names, origins and objects.

#include "base/store/classfacts.h"

#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/store/classtableparts.h"
#include "base/store/keywords.h"
#include "base/tables/classkinds.h"
#include "platform/text.h"
#include "util/names.h"

namespace base {
namespace {

// The tool of a class has its number and this much.
constexpr uint16_t toolOfClass = 50;

// Turns a missing entry into UnknownClass, so on success the pointer is never null and callers use
// it unchecked.
Result<CLASSENTRY*> entryOf(OP record, ObjectClass number)
{
    TRY_SET(const CLASSTABLE* const table, tableOf(record));
    CLASSENTRY* const entry = ClassEntryByNumber(table, number);
    if (!entry)
        return Status::UnknownClass;
    return entry;
}

// The member pointer picks which text is read. The result points at the text of the entry and is
// not the caller's to free.
Result<const char*> textOfEntry(OP record, ObjectClass number, Stored<uint16_t> CLASSENTRY::*field)
{
    TRY_SET(const CLASSENTRY* const entry, entryOf(record, number));
    return entry->text(entry->*field);
}

// Shares the steps of the number lookups: get the table, run the given search on it, and answer
// whenMissing if that finds nothing. Errors in getting the table pass through unchanged.
Result<uint16_t> numberOf(OP record, Status whenMissing, auto find)
{
    TRY_SET(const CLASSTABLE* const table, tableOf(record));
    const CLASSENTRY* const entry = find(table);
    if (!entry)
        return whenMissing;
    return uint16_t(entry->number.get());
}

// The order of the kinds is a ranking. The whole chain is searched for the first kind before the
// second is tried, so a later entry of a better kind wins over an earlier one.
const CLASSENTRY* findControl(const CLASSTABLE* table, const CLSID& clsid, std::initializer_list<SourceKind> kinds)
{
    for (const SourceKind kind : kinds)
        if (const CLASSENTRY* const entry = ClassEntryByClsid(table, clsid, kind))
            return entry;
    return nullptr;
}

// Reads the table of the current context, so the same number can give different names after a
// change of context. The result is nonzero only if the entry exists and the copy reports no error
// in either way.
int copyClassName(uint16_t number, char* buffer, size_t size)
{
    const CLASSENTRY* const entry = ClassEntryByNumber(storeContext.classes, ObjectClass(number));
    STATUS status = 0;
    return entry && StrCopyToBuffer(&status, buffer, entry->text(entry->uniqueName), uint32_t(size)) && status == 0;
}

uint16_t numberOfClassName(const char* name)
{
    const CLASSENTRY* const entry = ClassEntryByName(storeContext.classes, name);
    return entry ? uint16_t(entry->number.get()) : noSuchClass;
}

}

Result<uint16_t> CdbClassNumberFromName(OP record, const char* uniqueName)
{
    return numberOf(record, Status::UnknownClass,
                    [&](const CLASSTABLE* table) { return ClassEntryByName(table, uniqueName); });
}

Result<uint16_t> CdbClassTblFind(OP record, const char* name, const char* source, SourceKind kind)
{
    return numberOf(record, Status::UnknownClass, [&](const CLASSTABLE* table) {
        // A null source here means a class without a source, whereas findClassBySource itself
        // would take null for any source.
        return findClassBySource(table, name, source ? source : "", kind);
    });
}

Result<uint16_t> CdbClassFindEntry(OP record, const CLSID& clsid, SourceKind kind)
{
    return numberOf(record, Status::Failed,
                    [&](const CLASSTABLE* table) { return ClassEntryByClsid(table, clsid, kind); });
}

// An upper bound for loops over the numbers. Some numbers below it may have no entry, since
// removing a class does not lower it.
Result<uint16_t> highestClass(OP record)
{
    TRY_SET(const CLASSTABLE* const table, tableOf(record));
    return storedTable(*table).highestClass.get();
}

Result<const char*> storedNameOfClass(OP record, ObjectClass number)
{
    return textOfEntry(record, number, &CLASSENTRY::name);
}

// Differs from the stored name when another class had that name first: a second Chart is called
// Chart1 here and still Chart in storedNameOfClass.
Result<const char*> uniqueNameOfClass(OP record, ObjectClass number)
{
    return textOfEntry(record, number, &CLASSENTRY::uniqueName);
}

Result<const char*> CdbClassSource(OP record, ObjectClass number)
{
    return textOfEntry(record, number, &CLASSENTRY::sourceName);
}

Result<SourceKind> CdbLinkedClassIndex(OP record, ObjectClass number)
{
    // Answered before the table is asked for, so a built-in number succeeds whatever the record.
    // The answer is Any here, while sourceKindOf says BuiltIn.
    if (isBuiltIn(number))
        return SourceKind::Any;
    TRY_SET(const CLASSENTRY* const entry, entryOf(record, number));
    return entry->sourceKind.get();
}

Result<SourceKind> sourceKindOf(VALUE reference)
{
    ObjectClass number;
    TRY_SET(const CLASSTABLE* const table, ask(CdbClassTblOfVALUE, reference, &number));
    const CLASSROW* const row = table->find(number);
    // The entry of a row is read only for linked classes; built-in ones are answered from the
    // number alone.
    return !row ? SourceKind::Any : isBuiltIn(number) ? SourceKind::BuiltIn : row->entry->sourceKind.get();
}

Result<uint32_t> countObjectsOfClass(OP record, ObjectClass number)
{
    TRY_SET(const CLASSENTRY* const entry, entryOf(record, number));
    return entry->objectCount.get();
}

Result<void> ClassEntryAddUse(OP record, ObjectClass number)
{
    TRY_SET(CLASSENTRY* const entry, entryOf(record, number));
    ++entry->objectCount;
    touchQuietly(entry);
    return {};
}

Result<void> ClassEntryRelease(OP record, ObjectClass number)
{
    TRY_SET(CLASSENTRY* const entry, entryOf(record, number));
    // A count of 0 stays at 0, as one step further down would wrap round to a huge number of
    // objects.
    if (entry->objectCount != 0) {
        --entry->objectCount;
        touchQuietly(entry);
    }
    return {};
}

// A class without a CLSID is a success with a null pointer, and only an unknown class is an error.
// Callers have to check for both.
Result<const CLSID*> clsidOfClass(OP record, ObjectClass number)
{
    TRY_SET(const CLASSENTRY* const entry, entryOf(record, number));
    return entry->findClsid();
}

// Gives 1 with the text, or 0 with an empty buffer if the class has no CLSID. The buffer must hold
// clsidTextSize characters.
Result<int> writeClsidOfClass(OP record, ObjectClass number, char* buffer)
{
    *buffer = 0;
    TRY_SET(const CLSID* const clsid, clsidOfClass(record, number));
    if (!clsid)
        return 0;
    const uint8_t* const b = clsid->bytes.data();
    // The first three groups are loaded as whole numbers, the last eight bytes are printed one by
    // one in stored order. With braces and hyphens that makes 32 + 4 + 2 = 38 characters.
    std::snprintf(buffer, clsidTextSize, "{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", loadNumber<uint32_t>(b),
                  loadNumber<uint16_t>(b + 4), loadNumber<uint16_t>(b + 6), b[8], b[9], b[10], b[11], b[12], b[13],
                  b[14], b[15]);
    return 1;
}

Result<const char*> classNameOfClsid(OP record, const CLSID& clsid)
{
    using enum SourceKind;
    // A true control is preferred to an embedded one, and both to their old forms.
    TRY_SET(const uint16_t number, numberOf(record, Status::UnknownClass, [&](const CLASSTABLE* table) {
                return findControl(table, clsid, {Control, Embedded, OldControl, OldEmbedded});
            }));
    return uniqueNameOfClass(record, ObjectClass(number));
}

int CdbLookupName(int selector, uint16_t number, char* buffer, size_t size)
{
    // Scripts also have a name for the windows of the system, which no table lists.
    if (selector == SYM_CLASSES)
        return copyClassName(number, buffer, size) || SymLookupName(selector, number, buffer, size);
    // Fixed names come first for tools. Tool 120 without one is class 120 - 50 = 70, and the bound
    // keeps smaller numbers from wrapping round in the subtraction.
    return SymLookupName(selector, number, buffer, size)
        || (selector == SYM_TOOLS && number >= toolOfClass && copyClassName(number - toolOfClass, buffer, size));
}

uint16_t CdbLookupNumber(int selector, const char* name)
{
    const auto symbol = uint16_t(SymLookupNumber(selector, name));
    // Classes of the book go before fixed names, but for tools they only fill in when no fixed
    // name is found. Other selectors never reach the table.
    if (selector != SYM_CLASSES && (selector != SYM_TOOLS || symbol != SYM_MISSING))
        return symbol;
    const uint16_t number = numberOfClassName(name);
    // The reverse of CdbLookupName: class 70 asked for as a tool gives 120. If the table lacks the
    // name, the fixed answer stands, found or missing.
    return number == noSuchClass ? symbol : selector == SYM_TOOLS ? uint16_t(number + toolOfClass) : number;
}

// Of references

CLASSTABLE* CdbClassTblOfVALUE(STATUS* status, VALUE reference, ObjectClass* objectClass)
{
    *objectClass = classOfReference(reference);
    // The class number has been set before this, so the caller can use it even when there is no
    // table.
    return answer(status, [&]() -> Result<CLASSTABLE*> {
        constexpr Status noTable = Status::CacheNotReplaced;  // the number serves for this too
        BookEntry* const book = bookEntryOf(reference);
        if (!book)
            return noTable;
        // The table is read only after this call, and even an open book may have none.
        TRY(BookEnsureOpen(book));
        if (!book->classes)
            return noTable;
        return book->classes;
    });
}

const char* CdbGetClassNameVALUE(STATUS* status, VALUE reference)
{
    return answer(status, [&]() -> Result<const char*> {
        ObjectClass number;
        TRY_SET(const CLASSTABLE* const table, ask(CdbClassTblOfVALUE, reference, &number));
        // Record hotwords go by the name of the hotword class, not by a number of their own.
        return uniqueNameOfClass(table->record, number == ObjectClass::RecordHotword ? ObjectClass::Hotword : number);
    });
}

// The reference only tells which book to search; its own class plays no part. The name is compared
// with the unique names.
uint16_t CdbLookupClassOfVALUE(STATUS* status, VALUE reference, const char* name)
{
    return answerOr(status, noSuchClass, [&]() -> Result<uint16_t> {
        ObjectClass number;
        TRY_SET(const CLASSTABLE* const table, ask(CdbClassTblOfVALUE, reference, &number));
        return CdbClassNumberFromName(table->record, name);
    });
}

int CdbClassTableGetBehavior(CDBID instance, VALUE object, ObjectClass objectClass, uint16_t behaviour)
{
    // The bound on behaviour has to hold before the number is turned into a Behaviour and used on
    // a row.
    if (objectClass == ObjectClass{} || !InstExists(instance) || behaviour >= behaviourCount)
        return 0;
    STATUS ignored;
    ObjectClass number;
    const CLASSTABLE* table = CdbClassTblOfVALUE(&ignored, object, &number);
    if (!table)
        return 0;
    CtxEnter(&ignored, instance, HandleKind::Instance);
    const auto asked = Behaviour(behaviour);
    // These two are looked up in the table of the instance's context, which is why it is entered
    // first. The others come from the book of the object.
    if (asked == Behaviour::TakesFocus || asked == Behaviour::ForcesFocus)
        table = storeContext.classes;
    const CLASSROW* const row = table ? table->find(objectClass) : nullptr;
    return row && row->has(asked);
}

VALUE CdbVALUEnewKEYWORD(ENVPACKET* packet, CDBID instance, uint16_t keywordType, uint16_t number)
{
    // The context must be entered first, because the check in VALUEnewKEYWORD may look up class
    // and tool names in the table of the current context.
    if (const auto entered = enterContext(instance); !entered) {
        CDBsetPLErr(packet, SeverityNumber, entered.status());
        return noValue;
    }
    VALUE keyword;
    return VALUEnewKEYWORD(packet, &keyword, keywordType, number) ? keyword : noValue;
}

}
