// What the files of this folder share: reading and writing, and the book's space.

#include "base/objfile/file.h"

#include "base/objfile/changes.h"
#include "platform/codepage.h"
#include "platform/file.h"

#include <algorithm>

namespace base {

// Moves bytes between memory and an open book, and keeps account of the space in it. readBook
// prefers the copy in a cache or temporary file and otherwise goes to the book, watching for saves
// by others. The list of free ranges is loaded at its first use and then shared by all who give or
// reserve space. Reserving works with a cheap upper estimate of what the next save takes, and
// counts exactly only when the 32-bit positions might run out.
BookChanges bookChanges;

ObjStoreHooks hooks;

void nameCodePage(ObjFileHeader& header)
{
    if (header.number<uint16_t>(HDR_CODE_PAGE) == 0)
        header.setNumber<uint16_t>(HDR_CODE_PAGE, uint16_t(CodePageOfSettings()));
}

Result<ObjFileRecord*> fileOf(ObjFile file)
{
    ObjFileRecord* const open = fileOfNumber[file];
    return open ? Result<ObjFileRecord*>(open) : Status::NotAnOpenFile;
}

Result<void> readFrom(ObjFileStream& stream, uint32_t position, void* to, uint32_t count)
{
    return ObjFileReadLong(&stream, position, to, count);
}

Result<void> writeTo(ObjFileStream& stream, uint32_t position, const void* from, uint32_t count)
{
    return ObjFileWriteLong(&stream, position, from, count);
}

// Needs file.book. A header that can't be read counts as changed. It is read past readBook, which
// itself calls this.
bool isAsOpened(const ObjFileRecord& file)
{
    StoredHeader now;
    return readFrom(*file.book, file.book->base, now.data(), headerBytes) && now == file.onDisk;
}

Result<void> readBook(ObjFileRecord& file, uint32_t position, void* to, uint32_t count)
{
    if (!file.book)
        return Status::ReadFailed;
    // Added in 64 bits, since 0xFFFFFFF0 + 0x20 would wrap round to 0x10 and seem cached. A range
    // that crosses cachedEnd comes wholly from the book. With a cacheShift of 24, position 1000 is
    // read at 1024.
    if (uint64_t{position} + count <= file.cachedEnd)
        return readFrom(file.cache ? *file.cache : *file.temporary, uint32_t(position + file.cacheShift), to, count);
    Result<void> done = readFrom(*file.book, position, to, count);
    // Its server may have been away for a moment. That of a book in parts has just been asked.
    if (!done && file.book->serve && findAgain(file))
        done = readFrom(*file.book, position, to, count);
    TRY(done);
    // A save changes the header first. What others have written since doesn't go with what this user has loaded.
    const bool othersMaySave = file.book->serve && file.state & OBJ_READ_ONLY;
    // Checked after the reading, not before: a header that is still the same now shows that no
    // save had begun while the bytes were read.
    return othersMaySave && !isAsOpened(file) ? Status::OpenFailed : Status::Ok;
}

Result<void> HandleFile::read(uint32_t position, void* buffer, uint32_t count)
{
    uint32_t done = 0;
    // Fewer bytes than asked for are a failure too, so no caller takes a half-filled buffer for a
    // whole one.
    const bool whole =
        SetFilePointer(file_, position, FILE_BEGIN) >= 0 && ReadFile(file_, buffer, count, &done) && done == count;
    return whole ? Status::Ok : Status::ReadFailed;
}

Result<void> HandleFile::write(uint32_t position, const void* buffer, uint32_t count)
{
    uint32_t done = 0;
    if (SetFilePointer(file_, position, FILE_BEGIN) >= 0 && WriteFile(file_, buffer, count, &done) && done == count)
        return {};
    return GetLastError() == ERROR_DISK_FULL ? Status::DiskFull : Status::WriteFailed;
}

// Copies front to back, 1 MB at a time: 2.5 MB go as 1, 1 and 0.5. Within one file the ranges may
// overlap when moving to a lower position; moving up could overwrite bytes not yet read. After a
// failure the target holds the parts written so far.
Result<void> copyBytes(BookLocatorReader& to, uint32_t toPosition, BookLocatorReader& from, uint32_t fromPosition,
                       uint32_t count)
{
    constexpr uint32_t atOnce = 1 << 20;
    const uint32_t bytes = std::min(count, atOnce);
    const auto buffer = std::make_unique_for_overwrite<std::byte[]>(bytes);
    for (uint32_t at = 0; at < count; at += bytes) {
        const uint32_t part = std::min(count - at, bytes);
        TRY(from.read(fromPosition + at, buffer.get(), part));
        TRY(to.write(toPosition + at, buffer.get(), part));
    }
    return {};
}

Result<void> FileRun::read(void* to, uint32_t count)
{
    auto done = file_.read(position_, to, count);
    // The position moves only on success, so a failed call can be repeated at the same place.
    if (done)
        position_ += count;
    return done;
}

Result<void> FileRun::write(const void* from, uint32_t count)
{
    auto done = file_.write(position_, from, count);
    if (done)
        position_ += count;
    return done;
}

FreeSpace* bookSpace(ObjFileRecord& file)
{
    if (file.bookSpace)
        return &*file.bookSpace;
    ObjFileHeader& header = file.header;
    const int64_t size = GetFileSize(file.book->file);
    if (size < 0)
        return nullptr;
    if (header.freePos != 0 && liesWithin(uint64_t(size), header.freePos, header.freeSize)) {
        std::vector<std::byte> stored(header.freeSize);
        // A failed reading leaves the header and the list untouched, so a later call can try
        // again. Only a list that was read and found unsound is replaced below.
        if (!readBook(file, header.freePos, stored.data(), uint32_t(stored.size())))
            return nullptr;
        if (auto space = FreeSpace::read(stored); space && space->end() <= size)
            return &file.bookSpace.emplace(std::move(*space));
    }
    // Its place isn't believed either.
    header.freePos = 0;
    header.freeSize = 0;
    // The new list starts at the end of the file, but not before byte 278, so that even in an
    // empty file the header's place is not handed out.
    return &file.bookSpace.emplace(FreeSpace(uint32_t(std::clamp<int64_t>(size, headerBytes, UINT32_MAX))));
}

void giveInBook(ObjFileRecord& file, uint32_t position, uint64_t bytes)
{
    // Position 0 means that the data never had a place in the book, so there is nothing to give
    // back.
    FreeSpace* const space = position != 0 ? bookSpace(file) : nullptr;
    if (!space)
        return;
    space->give(position, bytes);
    // The book on disk still uses these bytes until the next save, so they are also listed apart.
    file.gone.push_back({position, uint32_t(bytes)});
}

namespace {

// What the next save will take if nothing can stay where it is.
uint64_t countUnsaved(ObjFileRecord& file)
{
    uint64_t sum = 0;
    // Loaded leaves are enough, because a changed segment has its slot in one. The size in memory
    // goes before that of the copy in the temporary file, which may be older.
    file.directory.forLoaded([&](const SegmentSlot& slot) {
        if (needsSave(slot))
            sum += slot.segment ? sizeOf(*slot.segment).bytes : slot.inTemporary.bytes;
    });
    // Huge data without a place in the book. bytes() strips the flag from the size, so 0x80001000
    // adds 0x1000; a free entry adds 0.
    for (const HugePage& page : file.huge.pages())
        for (const HugeDataEntry& entry : page.entries)
            if (entry.bookPos == 0)
                sum += entry.bytes();
    return sum;
}

}

Result<void> reserveInBook(ObjFileRecord& file, uint64_t moreBytes)
{
    // Half of what 32-bit positions can reach. A file below 2^31 bytes and less than 2^31 unsaved
    // bytes stay below 2^32 together, so no counting is needed.
    constexpr uint64_t never = uint64_t{1} << 31;
    // Only a save makes the file grow.
    if (file.unsavedBytes == 0)
        file.isLarge = file.book && GetFileSize(file.book->file) >= int64_t(never);
    file.unsavedBytes += moreBytes;
    if (file.unsavedBytes < never && !file.isLarge)
        return {};
    // The running sum may count the same data repeatedly. The exact count replaces it before
    // anything is refused.
    file.unsavedBytes = countUnsaved(file) + moreBytes;
    const FreeSpace* const space = bookSpace(file);
    if (!space)
        return Status::ReadFailed;
    return file.unsavedBytes < space->total() ? Status::Ok : Status::NoFileSpace;
}

Result<void> reserveInBook(ObjSegment& segment, uint32_t moreBytes) { return reserveInBook(*segment.file, moreBytes); }

void markChanged(ObjFileRecord& file)
{
    file.state |= OBJ_DIRTY;
    countChange();
}

}
