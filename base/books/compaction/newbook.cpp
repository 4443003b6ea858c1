// The file that a book is saved as: where it may lie, and the parts that it has
// whichever way it is written.

#include "base/books/inner/copies.h"

#include "platform/file.h"
#include "platform/process.h"

namespace base {

// Puts a new book file together from front to back. begin copies the source's header, writes the
// program stub and leaves room for the header behind it; addSegment and addHugeData then append at
// a running end. writeFreeList and writeHeader fill in what depends on the rest, so they belong
// after the last append. Writes pass through GatheringFile, which joins adjoining pieces.
// checkTarget turns down a path that can't be written, and replaceTarget puts the finished file in
// its place.
SegmentEntry entryOf(uint32_t position, const StoredSize& size, uint16_t number, uint16_t mainClass)
{
    return {.bookPos = position,
            .flags = size.withTables ? storedWithTables : uint16_t(0),
            .storedSize = uint16_t(size.imageBytes),
            .number = number,
            .mainClass = mainClass};
}

Result<void> GatheringFile::read(uint32_t position, void* buffer, uint32_t count)
{
    // Bytes still gathered aren't in the file yet, so a read there would miss them.
    TRY(flush());
    return file_.read(position, buffer, count);
}

Result<void> GatheringFile::write(uint32_t position, const void* buffer, uint32_t count)
{
    constexpr size_t gatheredAtMost = 256 << 10;
    // What is gathered is one unbroken run from start_, so a piece that doesn't adjoin it, or
    // would take it past 256 KiB, sends it out first. With 100 KiB gathered, an adjoining 200 KiB
    // flushes the run and then, being over 64 KiB, goes straight to the file.
    if (position != start_ + gathered_.size() || gathered_.size() + count > gatheredAtMost)
        TRY(flush());
    if (count > gatheredAtMost / 4 && gathered_.empty())
        return file_.write(position, buffer, count);
    if (gathered_.empty())
        start_ = position;
    const auto* const bytes = static_cast<const std::byte*>(buffer);
    gathered_.insert(gathered_.end(), bytes, bytes + count);
    return {};
}

Result<void> GatheringFile::flush()
{
    if (!gathered_.empty())
        TRY(file_.write(start_, gathered_.data(), uint32_t(gathered_.size())));
    // Reached only after a successful write: a failed one leaves the bytes gathered.
    gathered_.clear();
    return {};
}

Result<void> NewBook::begin(const CopyRequest& request)
{
    header = source_.header;
    header.type = request.type;
    nameCodePage(header);
    header.setNumber<uint16_t>(HDR_DIRECTORY, 0);
    header.setNumber<uint16_t>(HDR_PARTS, 0);
    header.setNumber(HDR_FLAGS, header.number(HDR_FLAGS) & ~BOOK_SAVE_MARKS);
    header.setNumber(HDR_SAVED_AT, GetTickCount());
    header.freeSize = freeListBytes;
    const auto stubEnd = writeStub(out, request.stubKind, request.icon, header.number(HDR_FLAGS), source_.version[3]);
    // A stub that never reached the disk reads back as no program: the failed write knows the reason.
    if (!stubEnd)
        TRY(out.flush());
    TRY_SET(base, stubEnd);
    // The header's room is only reserved here; writeHeader fills it once the numbers in it are
    // known.
    end = uint64_t{base} + headerBytes;
    return {};
}

Result<uint32_t> NewBook::take(uint64_t bytes)
{
    // Positions are 32 bits wide but end is 64, so the sum can be compared before it is cut. With
    // end at 1000, taking 200 bytes answers 1000 and moves end to 1200; a refusal leaves end as it
    // was.
    if (end + bytes > UINT32_MAX)
        return Status::NoFileSpace;
    return uint32_t(std::exchange(end, end + bytes));
}

Result<SegmentEntry> NewBook::addSegment(const ObjSegment& segment)
{
    const StoredSize size = sizeOf(segment);
    TRY_SET(const uint32_t position, take(size.bytes));
    FileRun run(out, position);
    TRY(segment.write(run));
    return entryOf(position, size, segment.number(), segment.mainClass());
}

Result<uint32_t> NewBook::addHugeData(const HugeDataEntry& entry)
{
    const uint32_t bytes = entry.bytes();
    TRY_SET(const uint64_t there, bytesOfBook(source_.number));
    // hugeBytes_ runs on from call to call, so it is the sum of the entries that is held against
    // the source's length.
    if ((hugeBytes_ += bytes) > there)
        return Status::Damaged;  // they lie over each other, and would fill the disk
    TRY_SET(const uint32_t position, take(bytes));
    BookReader book(source_);
    StreamReader temporary(*source_.temporary);
    TRY(entry.isInTemporary() ? copyBytes(out, position, temporary, entry.tempPos, bytes)
                              : copyBytes(out, position, book, entry.bookPos, bytes));
    return position;
}

Result<void> NewBook::writeFreeList()
{
    const auto bytes = FreeSpace(uint32_t(end)).write(freeListRoom);
    return out.write(header.freePos, bytes.data(), uint32_t(bytes.size()));
}

Result<void> NewBook::writeHeader()
{
    const auto bytes = writeRecord(header);
    TRY(out.write(base, bytes.data(), headerBytes));
    // Without this the last gathered run, and perhaps the header with it, would stay in memory.
    return out.flush();
}

Result<void> checkTarget(const std::string& path, bool overwrite)
{
    if (findOpenTemporary(path))
        return Status::IsTemporaryFile;
    if (findOpen(path))
        return Status::TargetIsOpen;
    const uint32_t attributes = GetFileAttributes(path);
    if (attributes == INVALID_FILE_ATTRIBUTES)
        return {};
    if (!overwrite)
        return Status::TargetExists;
    if (attributes & FILE_ATTRIBUTE_READONLY)
        return Status::ReadOnly;
    // Sharing for reading only makes this fail while somebody else has the file open for writing,
    // and asking for both kinds of access makes it fail where the rights are lacking. Nothing is
    // written.
    const HANDLE file = CreateFile(path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
    if (file == INVALID_HANDLE_VALUE)
        return Status::OpenFailed;
    CloseHandle(file);
    return {};
}

Result<void> replaceTarget(const std::string& path, bool overwrite, const std::function<Result<void>(HANDLE)>& write)
{
    // Stays like this if ReplaceFile fails before it calls back, so a file that couldn't be made
    // isn't taken for a written one.
    STATUS written = STATUS(Status::OpenFailed);
    const bool replaced = ReplaceFile(path, [&](HANDLE handle) {
        answer(&written, [&] { return write(handle); });
        if (!written && !overwrite && GetFileAttributes(path) != INVALID_FILE_ATTRIBUTES)
            written = STATUS(Status::TargetExists);  // somebody was faster
        return written == 0;
    });
    if (replaced)
        return {};
    if (written == STATUS(Status::OpenFailed) && GetLastError() == ERROR_ACCESS_DENIED)
        return Status::ReadOnly;  // the folder takes no new file
    TRY(written);
    // The writing itself went well, so it was the replacing that failed, and the system's last
    // error tells why.
    return GetLastError() == ERROR_DISK_FULL ? Status::DiskFull : Status::WriteFailed;
}

}
