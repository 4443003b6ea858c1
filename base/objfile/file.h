// An open book, and what the files of this folder do with it.
//
// What isn't saved lies in memory or in the temporary file, never in the book:
// until a save its positions there are true.
#pragma once

#include "base/objfile/format.h"
#include "base/objfile/inner/directory.h"
#include "base/objfile/inner/huge.h"
#include "base/objfile/inner/rollback.h"
#include "base/objfile/inner/space.h"
#include "base/objfile/objfile.h"
#include "base/objfile/segments.h"
#include "base/objfile/streams.h"
#include "base/objfile/stubs.h"

#include <optional>
#include <string>

namespace base {

struct ObjFileRecord {
    ObjFileRecord();

    Directory directory;  // first: each access to a record goes through it
    HugeTable huge;
    ObjFile number = 0;
    uint16_t state = 0;  // OBJ_DIRTY, OBJ_READ_ONLY, OBJ_NEW
    int timesOpened = 1;
    uint32_t type = 0;
    ObjFileHeader header;      // its longs count; the rest is made by a save
    StoredHeader onDisk = {};  // what we have last seen or written there

    std::unique_ptr<ObjFileStream> book;  // null: never saved
    std::unique_ptr<ObjFileStream> temporary;
    std::optional<FreeSpace> bookSpace;  // read when first needed
    std::vector<Extent> gone;            // given to it since the last save
    FreeSpace temporarySpace;
    uint64_t unsavedBytes = 0;  // at most that much more space will the next save take
    bool isLarge = false;       // so that they must be counted; known once there are any
    bool isBackedUp = false;    // as it is now
    uint64_t bytesRead = 0;     // of the segments whose length had to be found out
    uint64_t bytesThere = 0;    // to be read, when it was asked last

    // What lies before cachedEnd is read from another file, cacheShift further on.
    std::unique_ptr<ObjFileStream> cache;  // null: the temporary file
    uint32_t cachedEnd = 0;
    int64_t cacheShift = 0;

    void* classTable = nullptr;
    std::array<uint16_t, 4> version = {9, 0, 1, 0};  // for a book that is saved as a program
    // A save has failed, and what it overwrote couldn't be put back yet: its header.
    std::optional<StoredHeader> halfSaved;
};

constexpr uint32_t temporaryMarker = 0xB0BDB5FC;
// A cache file has it in place of the magic number of its book.
constexpr uint32_t cacheMagic = 0x564C4303;

// The newest first, and by number.
extern std::vector<std::unique_ptr<ObjFileRecord>> openFiles;
extern ObjFileRecord* fileOfNumber[65536];
extern ObjStoreHooks hooks;

// Older books don't say in what code page their texts are. Where the settings do, a save keeps that.
void nameCodePage(ObjFileHeader& header);

Result<ObjFileRecord*> fileOf(ObjFile file);  // NotAnOpenFile

// Whether nobody else has saved the book where it lies.
bool isAsOpened(const ObjFileRecord& file);

// All the bytes, or the reason why not.
Result<void> readFrom(ObjFileStream& stream, uint32_t position, void* to, uint32_t count);
Result<void> writeTo(ObjFileStream& stream, uint32_t position, const void* from, uint32_t count);
Result<void> readBook(ObjFileRecord& file, uint32_t position, void* to, uint32_t count);
Result<void> copyBytes(BookLocatorReader& to, uint32_t toPosition, BookLocatorReader& from, uint32_t fromPosition,
                       uint32_t count);

// A book or its temporary file for those who read through this interface.
class BookReader final : public BookLocatorReader {
public:
    explicit BookReader(ObjFileRecord& file) : file_(file) {}
    Result<void> read(uint32_t position, void* buffer, uint32_t count) override
    {
        return readBook(file_, position, buffer, count);
    }
    Result<void> write(uint32_t, const void*, uint32_t) override { return Status::WriteFailed; }

private:
    ObjFileRecord& file_;
};

class StreamReader final : public BookLocatorReader {
public:
    explicit StreamReader(ObjFileStream& stream) : stream_(stream) {}
    Result<void> read(uint32_t position, void* buffer, uint32_t count) override
    {
        return readFrom(stream_, position, buffer, count);
    }
    Result<void> write(uint32_t position, const void* buffer, uint32_t count) override
    {
        return writeTo(stream_, position, buffer, count);
    }

private:
    ObjFileStream& stream_;
};

// An open file of this process, whoever reads or writes it besides.
class HandleFile final : public CExeFile {
public:
    explicit HandleFile(HANDLE file) : file_(file) {}
    Result<void> read(uint32_t position, void* buffer, uint32_t count) override;
    Result<void> write(uint32_t position, const void* buffer, uint32_t count) override;

private:
    HANDLE file_;
};

// Segments in memory (loading.cpp)

void startCache(std::span<const uint16_t> preferredClasses, uint64_t availableMemory);
Result<ObjSegment*> loadSegment(ObjFileRecord& file, uint16_t number);
Result<ObjSegment*> loadSegment(ObjFileRecord& file, SegmentSlot& slot);
// What it takes in the book; that is known once its tables were read.
Result<uint32_t> measureInBook(ObjFileRecord& file, SegmentSlot& slot);
// A new one, empty: its memory is there and it has a number.
Result<ObjSegment*> makeSegment(ObjFileRecord& file);
// Out of memory; what is changed and not in the temporary file is lost.
void dropSegment(SegmentSlot& slot);
// Out of the book. Who holds a lock may go on using the memory.
void freeSegment(ObjFileRecord& file, SegmentSlot& slot);
void unlock(ObjSegment& segment);
StoredSize sizeOf(const ObjSegment& segment);
inline bool needsSave(const SegmentSlot& slot) { return slot.tempPos != 0 || slot.flags & BLOCK_DIRTY; }

// Space

// The book's list of free space. A list that is damaged is not believed: all that
// is free then lies behind the end of the file. Null: it can't be read now.
FreeSpace* bookSpace(ObjFileRecord& file);
// Whether no range of the list touches what the header, the directory or the huge data hold. It reads all of
// the directory, so only a save asks, and only before it first uses such a range. False too when that can't be told.
bool holdsOnlyFreeSpace(ObjFileRecord& file, const FreeSpace& space);
// Space that can't be given back is lost, which does no harm.
void giveInBook(ObjFileRecord& file, uint32_t position, uint64_t bytes);
// Whether a save will find room for that much more.
Result<void> reserveInBook(ObjFileRecord& file, uint64_t moreBytes);
void markChanged(ObjFileRecord& file);

// Files (open.cpp, save.cpp)

// A process knows 100 types of files at most.
Result<void> knowType(uint32_t type);
std::unique_ptr<ObjFileStream> newStream(uint16_t flags);
ObjFileRecord* findOpen(const std::string& path);
ObjFileRecord* findOpenTemporary(const std::string& path);
// The temporary file as it is after a save: nothing in it.
void emptyTemporary(ObjFileRecord& file);
// The book's file was removed or replaced: what we still have open of it goes back to its path.
Result<void> putBack(ObjFileRecord& file);
// Whether the book is still there as we know it; TargetIsOpen: another file has its name. One whose disk was away
// meanwhile is opened again, if only to be read: it can still be saved elsewhere.
Result<void> findAgain(ObjFileRecord& file);
// A book that was opened to be read can be saved once nothing is in the way.
void takeWhenAllowed(ObjFileRecord& file);
Result<void> saveInPlace(ObjFileRecord& file);

}
