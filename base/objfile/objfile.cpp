// What an open book tells about itself, its header and its huge data.

#include "base/objfile/objfile.h"

#include "base/objfile/changes.h"
#include "base/objfile/file.h"
#include "base/objfile/stubs.h"
#include "common/guards.h"
#include "platform/file.h"

#include <algorithm>
#include <cstring>

namespace base {
namespace {

// Space in the temporary file that is on the disk and not only promised.
Result<uint32_t> takeTemporary(ObjFileRecord& file, uint32_t bytes)
{
    TRY_SET(const uint32_t position, file.temporarySpace.take(bytes));
    const std::byte zero{};
    // Writing the last byte makes the file reach to the end of the space, so a full disk shows
    // here and not when the data comes. For 100 bytes at 4096 that is the byte at 4195. The space
    // must not be empty, or the byte in front of it would be overwritten.
    if (const auto done = writeTo(*file.temporary, position + bytes - 1, &zero, 1); !done) {
        file.temporarySpace.give(position, bytes);
        return done.status();
    }
    return position;
}

}

int ObjInit(STATUS* status, uint16_t count, const uint16_t* preferredClasses)
{
    static bool hasStarted;
    *status = 0;
    // Just the first call reads the settings and starts the cache. Later calls succeed too, but
    // their preferred classes are ignored.
    if (!std::exchange(hasStarted, true)) {
        readStreamSettings();
        MEMORYSTATUS memory;
        GlobalMemoryStatus(&memory);
        startCache({preferredClasses, count}, std::min(memory.dwAvailVirtual, memory.dwTotalPhys));
    }
    return 1;
}

void setStoreHooks(const ObjStoreHooks& storeHooks) { hooks = storeHooks; }

Result<uint64_t> bytesOfBook(ObjFile file)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    if (open->header.number<uint16_t>(HDR_PARTS) != 0)
        return UINT64_MAX;  // the file is only the first of its parts
    // A new book has no file of its own and counts with 0 here, so its size comes from the
    // temporary file alone.
    int64_t saved = open->book ? GetFileSize(open->book->file) : 0;
    // What has just been read may have been in the machine's memory still, though its server has been away.
    if (saved < 0 && findAgain(*open))
        saved = GetFileSize(open->book->file);
    if (saved < 0)
        return Status::ReadFailed;
    return uint64_t(saved) + open->temporarySpace.end();
}

Result<uint16_t> ObjGetFileState(ObjFile file)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    // The count of openings goes into the high byte. A changed book that is open three times gives
    // 1 | 8 | 0x300, which is 0x309.
    return uint16_t(open->state | (open->timesOpened > 1 ? OBJ_SHARED : 0) | open->timesOpened << 8);
}

Result<uint16_t> stateToSave(ObjFile file)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    // This has to come before the state is read, since it may change whether the book is
    // read-only.
    takeWhenAllowed(*open);
    return ObjGetFileState(file);
}

Result<void> ObjClearFileDirty(ObjFile file)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    // Counted just when the bit was really set, so clearing a book that is already unchanged has
    // no effect. Nothing is written to the disk here.
    if (open->state & OBJ_DIRTY)
        countChangeOfStructure();
    open->state &= uint16_t(~OBJ_DIRTY);
    return {};
}

Result<int> ObjGetFileName(ObjFile file, char* buffer, int size)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    const int length = open->book ? int(std::strlen(open->book->path)) : 0;
    // The closing zero needs room as well: a path of 10 characters wants a size of at least 11,
    // and the result is then 11.
    if (length == 0 || length >= size)
        return Status::BufferTooSmall;
    std::memcpy(buffer, open->book->path, size_t(length) + 1);
    return length + 1;
}

Result<std::string> realPathOfBook(ObjFile file)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    return open->book ? RealPathOf(open->book->file) : "";
}

Result<const char*> ObjGetCacheFileName(ObjFile file)
{
    TRY_SET(const ObjFileRecord* const open, fileOf(file));
    // A cachedEnd of 0 means that no beginning of the book was copied. Otherwise the copy is in a
    // cache file if there is one, and in the temporary file if not.
    return open->cachedEnd == 0 ? "none" : open->cache ? open->cache->path : "temporary";
}

Result<void> ObjReadStubVersion(ObjFile file, uint16_t* major, uint16_t* second, uint16_t* third, uint16_t* minor)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    *major = open->version[0], *second = open->version[1], *third = open->version[2], *minor = open->version[3];
    // A base other than 0 means that the book lies behind a program in the same file. The version
    // in that program then goes before the one in memory, and a program without a version is no
    // error.
    if (open->book && open->book->base != 0) {
        CStreamExeFile program(open->book.get());
        const auto found = ExeGetVersion(program, major, second, third, minor);
        if (!found && found.status() != Status::NoVersion)
            return found.status();
    }
    return {};
}

Result<void> ObjWriteStubVersion(ObjFile file, uint16_t major, uint16_t second, uint16_t third, uint16_t minor)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    // Kept in memory before the book is looked at, so a book that is no program remembers the
    // version too, although the caller gets NoVersion.
    open->version = {major, second, third, minor};
    if (!open->book || open->book->base == 0)
        return Status::NoVersion;
    CStreamExeFile program(open->book.get());
    TRY(ExeSetVersion(program, major, second, third, minor, 1));
    return {};
}

Result<void> ObjGetDownloadContext(ObjFile file, DOWNLOADCONTEXT* context)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    if (!open->book)
        return Status::NoBookFile;
    *context = open->book->context;
    return {};
}

Result<int> ObjGetFileVersionInfo(ObjFile) { return Status::NotSupported; }
Result<int> ObjSetFileVersionInfo(ObjFile) { return Status::NotSupported; }

uint32_t ObjGetHdrLong(STATUS* status, ObjFile file, uint16_t index)
{
    return answer(status, [&]() -> Result<uint32_t> {
        TRY_SET(const ObjFileRecord* const open, fileOf(file));
        if (index > lastHeaderLong)
            return Status::BadHeaderIndex;
        return open->header.number(index);
    });
}

Result<uint32_t> ObjSetHdrLong(ObjFile file, uint16_t index, uint32_t value)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    if (index > lastHeaderLong)
        return Status::BadHeaderIndex;
    const uint32_t before = open->header.number(index);
    open->header.setNumber(index, value);
    // The file counts as changed even when the new value equals the old one.
    markChanged(*open);
    return before;
}

Result<void*> ObjGetClassTable(ObjFile file)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    return open->classTable;
}

Result<void> ObjSetClassTable(ObjFile file, void* table)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    open->classTable = table;
    return {};
}

void* ObjClassTableFromPtr(OP record)
{
    const ObjSegment* const segment = segmentOf(record);
    // A pointer that belongs to no segment gives null, the same answer as for a book whose class
    // table was never set.
    return segment ? segment->file->classTable : nullptr;
}

// Huge data

Result<uint16_t> HugeNewData(ObjFile file, uint32_t size)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    if (size == 0)
        return Status::BadArgument;  // such an entry would be free
    // This bit of the size tells where the data lies, so a size that has it set can't be stored.
    if (size & HugeDataEntry::inTemporary)
        return Status::NoFileSpace;
    TRY(reserveInBook(*open, size));
    TRY_SET(const uint16_t id, open->huge.makeFree());
    TRY_SET(const uint32_t position, takeTemporary(*open, size));
    HugePage& page = open->huge.pageOf(id);
    // The low 12 bits of an id count the entries of a page from 1, so id 0x2005 is entry 4 of its
    // page. The entry is filled in only now that the temporary space is there. Its bookPos stays
    // 0, as the data has no place in the book yet.
    page.entries[(id & 0xFFF) - 1] = {.size = size | HugeDataEntry::inTemporary, .tempPos = position};
    page.isChanged = true;
    markChanged(*open);
    return id;
}

// Overwrites the beginning of the data and never changes its size: what goes beyond the size is
// dropped, and the result tells how much was taken. Data that is in the temporary file already is
// overwritten there. Data in the book is first moved to the temporary file as a whole.
Result<uint32_t> HugePutData(ObjFile file, uint16_t id, const void* bytes, uint32_t count)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    const auto found = open->huge.find(id);
    // An id that find refuses as a bad argument is no error here: nothing is written and the
    // result is 0. Other failures are passed on.
    if (!found)
        return found.status() == Status::BadArgument ? Result<uint32_t>(0) : found.status();
    HugeDataEntry& entry = **found;
    const uint32_t size = entry.bytes(), written = std::min(count, size);
    if (entry.isInTemporary()) {
        TRY(writeTo(*open->temporary, entry.tempPos, bytes, written));
        return written;
    }
    // The book keeps the old data until the next save.
    TRY_SET(const uint32_t position, takeTemporary(*open, size));
    // If a write or the copy fails, the new space is free again and the entry still points to the
    // untouched data in the book.
    AtExit giveBack([&] { open->temporarySpace.give(position, size); });
    TRY(writeTo(*open->temporary, position, bytes, written));
    BookReader book(*open);
    StreamReader temporary(*open->temporary);
    // The rest comes from the book. With 300 new bytes for data of 1000, the other 700 are copied
    // from bookPos + 300 to position + 300.
    TRY(copyBytes(temporary, position + written, book, entry.bookPos + written, size - written));
    // From here on nothing can fail, so the entry changes to the new place in one go. Its bookPos
    // stays, because HugeFreeData needs it to give back the old place.
    giveBack.cancel();
    entry.tempPos = position;
    entry.size |= HugeDataEntry::inTemporary;
    markChanged(*open);
    return written;
}

uint32_t HugeGetData(STATUS* status, ObjFile file, uint16_t id, void* buffer, uint32_t count)
{
    return answer(status, [&]() -> Result<uint32_t> {
        TRY_SET(ObjFileRecord* const open, fileOf(file));
        TRY_SET(const HugeDataEntry* const entry, open->huge.find(id));
        if (!buffer)
            return entry->bytes();
        // A buffer larger than the data is filled only in part, and the result tells how far.
        const uint32_t wanted = std::min(count, entry->bytes());
        TRY(entry->isInTemporary() ? readFrom(*open->temporary, entry->tempPos, buffer, wanted)
                                   : readBook(*open, entry->bookPos, buffer, wanted));
        return wanted;
    });
}

Result<void> HugeFreeData(ObjFile file, uint16_t id)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    TRY_SET(HugeDataEntry* const entry, open->huge.find(id));
    // Data that was changed after it was saved has a place in both files, so both are given back.
    // This must happen before the entry is cleared, which loses the positions and the size.
    open->temporarySpace.give(entry->tempPos, entry->bytes());
    giveInBook(*open, entry->bookPos, entry->bytes());
    *entry = {};
    open->huge.pageOf(id).isChanged = true;
    markChanged(*open);
    return {};
}

}
