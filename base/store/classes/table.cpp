// The class table of a book, from the opening of its file to the closing.

#include "base/store/classtableparts.h"

#include "base/model/loaded.h"
#include "base/objfile/format.h"
#include "base/tables/objectclass.h"
#include "common/guards.h"
#include "platform/module.h"

namespace base {
namespace {

using OwnedTable = std::unique_ptr<CLASSTABLE, decltype(&ClassTblDelete)>;

// The file has the table before any class is entered: linking asks the file for it.
Result<OwnedTable> setUp(ObjFile file, RecordLock record)
{
    // From here on each early return runs ClassTblDelete, which takes the table from the file
    // again and gives back the record.
    OwnedTable table(new CLASSTABLE(), ClassTblDelete);
    table->file = file;
    table->record = record.release();
    // Room for all 190 numbers at once, so that entering a class doesn't move the rows already
    // there.
    table->rows.reserve(lastLinkedClass + 1);
    table->rows.resize(firstLinkedClass);
    TRY(ObjSetClassTable(file, table.get()));
    storeContext.classes = table.get();
    TRY(registerStandardClasses(*table));
    return table;
}

Result<CLASSTABLE*> makeTable(ObjFile file)
{
    const KeepUnchanged unchanged(file);
    // The header names no table until the new one is complete, so a failure on the way leaves no
    // handle to a freed segment.
    TRY(ObjSetHdrLong(file, HDR_CLASS_TABLE, 0));
    TRY_SET(const OH handle,
            ask(ObjNewSeg, file, uint16_t(ObjectClass::ClassTable), uint32_t(sizeof(ClassTableRecord))));
    // Declared before the lock and the table: destructors run backwards, so both have let go of
    // the segment when it is freed.
    AtExit freeSegment([&] { (void)ask(ObjFreeSeg, file, handle); });
    TRY_SET(RecordLock record, lockRecord(file, handle));
    new (record.op()) ClassTableRecord();
    TRY_SET(OwnedTable table, setUp(file, std::move(record)));
    TRY(ObjSetHdrLong(file, HDR_CLASS_TABLE, handle));
    freeSegment.cancel();
    return table.release();
}

bool hasExtensions(OP record)
{
    // A bare table around the record is enough to walk the entries before the real one is set up.
    CLASSTABLE stored;
    stored.record = record;
    return std::ranges::any_of(classEntriesOf(&stored), [](const CLASSENTRY* entry) {
        return entry->sourceKind.get() > SourceKind::SystemBook;
    });
}

}

Result<CLASSTABLE*> ClassTblLoad(ObjFile file, Extensions extensions)
{
    TRY_SET(const OH handle, ask(ObjGetHdrLong, file, HDR_CLASS_TABLE));
    if (handle == 0)
        return makeTable(file);
    const KeepUnchanged unchanged(file);
    TRY_SET(RecordLock record, lockRecord(file, handle, ObjectClass::ClassTable));
    // Before anything follows the offsets in the record, as hasExtensions does next.
    TRY(checkStoredTable(record.op()));
    // Refused before setUp and linkAgain, so no library has been linked by then.
    if (extensions == Extensions::Refused && hasExtensions(record.op()))
        return Status::ExtensionsNotAllowed;
    TRY_SET(OwnedTable table, setUp(file, std::move(record)));
    TRY(linkAgain(*table));
    // Set again, as linking runs other code that may have changed it.
    storeContext.classes = table.get();
    for (const CLASSENTRY* entry : classEntriesOf(table.get()))
        if (!table->find(entry->number))
            return Status::ExtensionNotLoaded;
    return table.release();
}

void ClassTblUnlink(CLASSTABLE* table)
{
    if (!table || !table->record)
        return;
    for (CLASSROW& row : table->rows) {
        // Told while the row still has its handlers.
        tellRemoved(row);
        freeRow(row);
    }
    // The record becomes null, so a second call returns at once; the lock ends with this function.
    const RecordLock stored(std::exchange(table->record, nullptr));
    // The file may have been given another table meanwhile, which must stay.
    if (ObjGetClassTable(table->file).valueOr(nullptr) == table)
        (void)ObjSetClassTable(table->file, nullptr);
}

void ClassTblDelete(CLASSTABLE* table)
{
    if (!table)
        return;
    ClassTblUnlink(table);
    // After the unlinking, which still calls handlers in these modules.
    for (const HMODULE module : table->modules)
        FreeLibrary(module);
    replaceInContexts(table, nullptr);
    delete table;
}

Result<void> BookReloadClassTbl(ObjFile file)
{
    BookEntry* const book = BookFindByNumber(file);
    if (!book)
        return {};
    const SavedContext saved;
    const OwnedTable old(std::exchange(book->classes, nullptr), ClassTblDelete);
    // The old table lets go of the stored record before the new one locks it.
    ClassTblUnlink(old.get());
    TRY_SET(book->classes, ClassTblLoad(file, book->isSystemBook ? Extensions::Refused : Extensions::Allowed));
    if (old)
        replaceInContexts(old.get(), book->classes);
    return {};
}

void BookUnlinkClassTbl(ObjFile file)
{
    if (const BookEntry* const book = BookFindByNumber(file))
        ClassTblUnlink(book->classes);
}

}
