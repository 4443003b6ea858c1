// Saves a copy of a book under another name.
//
// The copy is written to a new file that takes the place of the old one when it is
// complete. It holds a program, the header, the directory with the segments right
// behind the blocks that name them, huge data, and no free space.

#include "base/objfile/inner/file.h"
#include "base/objfile/stubs.h"
#include "common/guards.h"
#include "platform/file.h"
#include "platform/process.h"

#include <cstring>

using namespace objfile;

namespace {

// Writes a copy of a book from front to back, handing out positions by moving end_ on. run leaves
// room for the header behind the program, lets copyBlock walk the directory from its root down to
// the segments, then adds huge data and the list of free space. The header comes last, when the
// positions and counts in it are known. Blocks of the directory likewise get their place before
// what lies below them but are written after it. Segments are taken from memory, the temporary
// file or the book, huge data from one of the two files. The first failure ends the run and goes
// to the caller.
class CopyWriter {
public:
    CopyWriter(ObjFileRecord& file, HANDLE target) : file_(file), target_(target) {}

    Result<void> run(uint32_t type, int stubKind, std::span<const std::byte> icon)
    {
        ObjFileHeader header = file_.header;
        header.type = type;
        header.setNumber<uint16_t>(HDR_DIRECTORY, 0);
        header.setNumber<uint16_t>(HDR_PARTS, 0);
        header.setNumber(HDR_FLAGS, header.number(HDR_FLAGS) & ~BOOK_SAVE_RUNS);
        header.setNumber(HDR_SAVED_AT, GetTickCount());

        STATUS status;
        const uint32_t base =
            ExeWriteStub(&status, target_, stubKind, icon, header.number(HDR_FLAGS), file_.version[3]);
        if (status)
            return Status(status);
        end_ = uint64_t{base} + headerBytes;

        const auto root = copyBlock(0, 0);
        if (!root)
            return root.status();
        header.rootPos = root->bookPos;
        header.segments = root->segments;
        header.full = root->isFull;
        TRY(copyHugeData(header));

        header.freeSize = 4 + 8 * 10;
        const auto list = take(header.freeSize);
        if (!list)
            return list.status();
        header.freePos = *list;
        // The room for the list, 84 bytes, must be taken before this, so that the end given to
        // FreeSpace lies behind the list itself.
        const auto entries = FreeSpace(uint32_t(end_)).write(10);
        TRY(target_.write(header.freePos, entries.data(), uint32_t(entries.size())));
        const auto bytes = writeRecord(header);
        return target_.write(base, bytes.data(), headerBytes);
    }

private:
    // Positions in the file have 32 bits, while end_ has 64 so that the sum can't wrap: with end_
    // at 4,294,967,000, a request for 1,000 bytes is refused and end_ stays.
    Result<uint32_t> take(uint64_t bytes)
    {
        const uint64_t position = end_;
        if (position + bytes > UINT32_MAX)
            return Status::NoFileSpace;
        end_ += bytes;
        return uint32_t(position);
    }

    // The block, then all that lies below it. The copy counts anew.
    Result<DirBlock> copyBlock(int level, uint16_t index)
    {
        const DirBlock& source = file_.directory.block(level, index);
        if (!source.exists())
            return DirBlock();
        // Must come before the entries are visited, as copySegment looks its slot up with
        // findLoaded.
        TRY(file_.directory.load(level, index));
        const auto position = take(Directory::blockBytes(level));
        if (!position)
            return position.status();
        DirBlock copy = {.bookPos = *position};
        RecordWriter entries;
        uint32_t segments = 0;
        for (int digit = 0; digit < entriesOfBlock; digit++) {
            // Each level adds four bits, the lowest first: the digits 3, 10, 0 and 1 on the way
            // down lead to segment 0x10A3.
            const auto below = uint16_t(index | digit << 4 * level);
            if (level == 3) {
                const auto entry = copySegment(below);
                if (!entry)
                    return entry.status();
                segments += entry->bookPos != 0;
                entries.fields(*entry);
            } else {
                const auto child = copyBlock(level + 1, below);
                if (!child)
                    return child.status();
                segments += child->segments;
                entries.fields(entryOf(*child, level + 1));
            }
        }
        copy.segments = uint16_t(segments);
        // A block is full with 16 segments at level 3, 256 at level 2 and 4,096 at level 1. The
        // root is full at 65,535 already, not at 65,536.
        copy.isFull = segments >= (level == 0 ? UINT16_MAX : 65536u >> 4 * level);
        TRY(target_.write(*position, entries.out.data(), uint32_t(entries.out.size())));
        return copy;
    }

    Result<SegmentEntry> copySegment(uint16_t number)
    {
        SegmentSlot& slot = *file_.directory.findLoaded(number);
        if (slot.isEmpty())
            return SegmentEntry();
        // One unreadable segment fails the whole copy; it isn't left out silently.
        if (slot.isUnreadable)
            return Status::ReadFailed;
        // Where its tables end is known once they were read.
        const bool isKnown = slot.segment || slot.tempPos != 0 || slot.inBook.bytes != 0;
        if (!isKnown)
            TRY(loadSegment(file_, slot));
        // The order must be that of copyContents, memory before the temporary file before the
        // book, so that the size belongs to the source that is copied.
        const StoredSize size = slot.segment ? sizeOf(*slot.segment)
            : slot.tempPos != 0              ? slot.inTemporary
                                             : slot.inBook;
        const auto position = take(size.bytes);
        if (!position)
            return position.status();
        TRY(copyContents(slot, size, *position));
        // storedSize covers the image alone; the flag tells that tables follow it.
        return SegmentEntry{.bookPos = *position,
                            .flags = size.withTables ? storedWithTables : uint16_t(0),
                            .storedSize = uint16_t(size.imageBytes),
                            .number = slot.number,
                            .mainClass = slot.mainClass};
    }

    Result<void> copyContents(const SegmentSlot& slot, const StoredSize& size, uint32_t position)
    {
        // What isn't in memory is copied byte by byte as it was stored, tables included, without
        // loading the segment.
        if (!slot.segment) {
            BookReader book(file_);
            StreamReader temporary(*file_.temporary);
            return slot.tempPos != 0 ? copyBytes(target_, position, temporary, slot.tempPos, size.bytes)
                                     : copyBytes(target_, position, book, slot.bookPos, size.bytes);
        }
        FileRun run(target_, position);
        // The run carries its position on, so the tables land right behind the image.
        TRY(run.write(slot.segment->memory + imageStart, size.imageBytes));
        return slot.segment->hasTables ? slot.segment->writeTables(run) : Result<void>();
    }

    Result<void> copyHugeData(ObjFileHeader& header)
    {
        TRY(file_.huge.loadAll());
        // The new positions go into a copy of the table, because the open book goes on using its
        // own.
        HugeTable copy = file_.huge;
        header.hugePos = 0;
        header.hugeSize = 0;
        if (std::ranges::none_of(copy.pages(), &HugePage::used))
            return {};
        for (HugePage& page : copy.pages())
            for (HugeDataEntry& entry : page.entries) {
                // The flag in size tells which file holds the data and is no part of the length.
                const uint32_t bytes = entry.size & ~hugeInTemporary;
                if (bytes == 0)
                    continue;
                const auto position = take(bytes);
                if (!position)
                    return position.status();
                BookReader book(file_);
                StreamReader temporary(*file_.temporary);
                const auto done = entry.size & hugeInTemporary
                    ? copyBytes(target_, *position, temporary, entry.tempPos, bytes)
                    : copyBytes(target_, *position, book, entry.bookPos, bytes);
                if (!done)
                    return done;
                entry.bookPos = *position;
            }
        // The pages come behind the data, whose positions they hold. All get their places before
        // the first is written.
        for (HugePage& page : copy.pages()) {
            const auto position = take(page.bytes());
            if (!position)
                return position.status();
            page.bookPos = *position;
        }
        for (size_t i = 0; i < copy.pages().size(); i++) {
            const auto bytes = copy.write(i);
            TRY(target_.write(copy.pages()[i].bookPos, bytes.data(), uint32_t(bytes.size())));
        }
        header.hugePos = copy.pages()[0].bookPos;
        header.hugeSize = copy.pages()[0].bytes();
        return {};
    }

    ObjFileRecord& file_;
    HandleFile target_;
    uint64_t end_ = 0;
};

// Whether a copy may take the place of what is there.
Result<void> checkTarget(const std::string& target, bool overwrite)
{
    if (findOpenTemporary(target))
        return Status::IsTemporaryFile;
    if (findOpen(target))
        return Status::TargetIsOpen;
    const uint32_t attributes = GetFileAttributes(target);
    if (attributes == INVALID_FILE_ATTRIBUTES)
        return {};
    if (!overwrite)
        return Status::TargetExists;
    if (attributes & FILE_ATTRIBUTE_READONLY)
        return Status::ReadOnly;
    // Neither creates nor empties the file, but shows whether it can be written. As only reading
    // is shared, it also fails while another process has the file open for writing.
    const HANDLE file = CreateFile(target, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
    if (file == INVALID_HANDLE_VALUE)
        return Status::OpenFailed;
    CloseHandle(file);
    return {};
}

Result<void> saveAs(ObjFile number, const char* path, bool overwrite, uint32_t type, int stubKind,
                    std::span<const std::byte> icon)
{
    const auto found = fileOf(number);
    if (!found)
        return found.status();
    ObjFileRecord& file = **found;
    const std::string target = path ? GetFullPathName(path) : "";
    // MAX_PATH is 260 and counts the closing zero, so 259 characters are the most. A null path
    // ends here as an empty one.
    if (target.empty() || target.size() >= MAX_PATH)
        return Status::BadArgument;
    TRY(knowType(type));
    // A book saved under its own name is saved in place. overwrite, stubKind and icon play no part
    // then.
    if (findOpen(target) == &file) {
        // Puts the old type back on the way out unless the save succeeds, so a failed save doesn't
        // change the open book's type.
        AtExit oldType([&, before = file.type] { file.type = before; });
        file.type = type;
        markChanged(file);
        auto done = saveInPlace(file);
        if (done)
            oldType.cancel();
        return done;
    }
    TRY(checkTarget(target, overwrite));
    if (file.book)
        (void)findAgain(file);  // if it is gone, what is still open must do

    // Stands if the function below is never called.
    Result<void> copied = Status::OpenFailed;
    const bool replaced = ReplaceFile(target, [&](HANDLE handle) {
        copied = CopyWriter(file, handle).run(type, stubKind, icon);
        // Asked again, because checkTarget looked before the copy was written, and a file may have
        // appeared since.
        if (copied && !overwrite && GetFileAttributes(target) != INVALID_FILE_ATTRIBUTES)
            copied = Status::TargetExists;  // somebody was faster
        return bool(copied);
    });
    if (replaced)
        return {};
    // A failure while copying has its own status. After a complete copy only putting it in place
    // can have failed, and that is known from the last error of the system.
    if (!copied)
        return copied;
    return GetLastError() == ERROR_DISK_FULL ? Status::DiskFull : Status::WriteFailed;
}

}

// Any overwrite but 0 lets the copy replace an existing file.
void ObjFileSaveAs(STATUS* status, ObjFile file, const char* path, int overwrite, int, uint32_t type, HWND, int,
                   int stubKind, std::span<const std::byte> icon)
{
    answer(status, [&] { return saveAs(file, path, overwrite != 0, type, stubKind, icon); });
}

// Uses stub kind 0 and leaves the icon to its default.
void ObjFileCOPY(STATUS* status, ObjFile file, const char* path, int overwrite, int compact, uint32_t type,
                 int checkLevel)
{
    ObjFileSaveAs(status, file, path, overwrite, compact, type, 0, checkLevel, 0);
}

void ObjFileCopy(STATUS* status, ObjFile file, const char* path, int overwrite, int compact, uint32_t type,
                 int checkLevel)
{
    ObjFileSaveAs(status, file, path, overwrite, compact, type, 0, checkLevel, 0);
}
