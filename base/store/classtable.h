// The class table as a book stores it, and its life beside the open book. Classes
// need classes.h only; this is for those who make books, copy them or link extensions.
//
// The table and its entries lie in a segment of their own, which stays locked. All of
// it is checked when the table is loaded, and believed from then on.
#pragma once

#include "base/model/classes.h"
#include "common/result.h"

namespace base {

// The numbers that a table can give out; the first two are those of its own records.
constexpr uint16_t firstLinkedClass = 58, lastLinkedClass = 189;
constexpr char placeholderBaseName[] = "*VlxBase*";
// Libraries, controls and system books of one book. Each is looked for on the disk when the book is opened.
constexpr uint16_t mostSources = 1000;

// Near offsets are 0 for none.
struct ClassTableRecord {
    static constexpr uint16_t currentVersion = 2;

    Stored<uint16_t> version = currentVersion;
    Stored<uint16_t> highestClass = firstLinkedClass;
    Stored<uint16_t> nextClass = firstLinkedClass;  // the first to try
    Stored<uint16_t> firstEntry;
    Stored<uint16_t> sourceCount;
    Stored<uint16_t> sources;  // near offsets of the names of files
    uint8_t hasGivenNumbers : 1 = 0, : 7;
    uint8_t unused[17] = {};
};
static_assert(liesInPlace<ClassTableRecord>(30));

struct CLASSENTRY {
    static constexpr uint16_t currentVersion = 1;

    Stored<uint16_t> next;
    Stored<uint16_t> version = currentVersion;
    Stored<ObjectClass> number;
    Stored<ObjectClass> parent;                     // 0: none
    Stored<uint16_t> name, sourceName, uniqueName;  // the last may be the same block as the first
    uint8_t fixed : 1 = 0, hasClsid : 1 = 0, hasControlFile : 1 = 0, : 5;
    uint8_t unused = 0;
    Stored<uint32_t> objectCount;
    Stored<uint32_t> extraBytes;
    Stored<uint16_t> classVersion;
    Stored<uint16_t> ownDataSize, ownData;
    Stored<uint16_t> clsid, controlFile;
    Stored<SourceKind> sourceKind = SourceKind::Any;

    // The text of one of its fields; null for none.
    const char* text(uint16_t field) const
    {
        return static_cast<char*>(ObjNearToOP(const_cast<CLASSENTRY*>(this), field));
    }
    const CLSID* findClsid() const { return hasClsid ? reinterpret_cast<const CLSID*>(text(clsid)) : nullptr; }
    bool isControl() const { return sourceKind.get() >= SourceKind::OldControl; }
};
static_assert(liesInPlace<CLASSENTRY>(38));

enum class Extensions : bool { Allowed, Refused };

#pragma GCC visibility push(default)

// The book's table, or a new one when it has none. The file has it afterwards, it is the current
// one, and a book that was unchanged still is.
Result<CLASSTABLE*> ClassTblLoad(ObjFile file, Extensions extensions);
// Tells the linked classes that they go, and takes the table from its file.
void ClassTblUnlink(CLASSTABLE* table);
// Unlinks it too.
void ClassTblDelete(CLASSTABLE* table);
// The same for the table of a loaded book.
Result<void> BookReloadClassTbl(ObjFile file);
void BookUnlinkClassTbl(ObjFile file);

// In the order in which they were entered.
std::vector<CLASSENTRY*> classEntriesOf(const CLASSTABLE* table);
// Null when there is none. The name is the unique one; SourceKind::Any matches all.
CLASSENTRY* ClassEntryByNumber(const CLASSTABLE* table, ObjectClass number);
CLASSENTRY* ClassEntryByName(const CLASSTABLE* table, const char* name);
CLASSENTRY* ClassEntryByClsid(const CLASSTABLE* table, const CLSID& clsid, SourceKind kind);
// By the name that it was registered with. A null source matches all.
CLASSENTRY* findClassBySource(const CLASSTABLE* table, const char* name, const char* source, SourceKind kind);
// With its row, and with the name of its source when no other class has that.
void CdbClassEntryRemove(CLASSTABLE* table, CLASSENTRY* entry);

// The instance sizes of the class and all its ancestors.
uint32_t ClassInstanceDataOffset(const CLASSTABLE* table, ObjectClass number);

// The files that the table is linked to.
std::vector<std::string> sourcesOfTable(const CLASSTABLE* table);
Result<void> addSourceName(CLASSTABLE* table, const char* name);
void removeSourceName(CLASSTABLE* table, const char* name);

#pragma GCC visibility pop

// First argument of StoreMessage::ClassRemoved, which comes without a record.
struct ClassRemoval {
    std::span<std::byte> ownData;
    bool isControl = false;
};

}
