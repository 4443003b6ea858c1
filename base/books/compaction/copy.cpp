// Saves a copy of a book under another name.
//
// The copy is written to a new file that takes the place of the old one when it is
// complete. It holds a program, the header, the directory with the segments right
// behind the blocks that name them, huge data, and no free space.

#include "base/books/inner/copies.h"

#include "base/tables/classkinds.h"
#include "common/guards.h"
#include "platform/file.h"

namespace base {
namespace {

class CopyWriter {
public:
    CopyWriter(ObjFileRecord& file, HANDLE target) : file_(file), book_(file, target), workbench_(file) {}

    Result<void> run(const CopyRequest& request)
    {
        TRY(book_.begin(request));
        ObjFileHeader& header = book_.header;
        TRY_SET(const DirBlock root, copyBlock(0, 0));
        header.rootPos = root.bookPos;
        header.segments = root.segments;
        header.full = root.isFull;
        TRY(copyHugeData(header));
        TRY_SET(header.freePos, book_.take(NewBook::freeListBytes));
        TRY(book_.writeFreeList());
        return book_.writeHeader();
    }

private:
    // The block, then all that lies below it. The copy counts anew.
    Result<DirBlock> copyBlock(int level, uint16_t index)
    {
        const DirBlock& source = file_.directory.block(level, index);
        if (!source.exists())
            return DirBlock();
        TRY(file_.directory.load(level, index));
        const auto position = book_.take(Directory::blockBytes(level));
        if (!position)
            return position.status();
        DirBlock copy = {.bookPos = *position};
        RecordWriter entries;
        uint32_t segments = 0;
        for (int digit = 0; digit < entriesOfBlock; digit++) {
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
        copy.isFull = segments >= (level == 0 ? UINT16_MAX : 65536u >> 4 * level);
        TRY(book_.out.write(*position, entries.out.data(), uint32_t(entries.out.size())));
        return copy;
    }

    Result<SegmentEntry> copySegment(uint16_t number)
    {
        SegmentSlot& slot = *file_.directory.findLoaded(number);
        if (slot.isEmpty())
            return SegmentEntry();
        if (slot.isUnreadable)
            return Status::ReadFailed;
        // A layer that can't be loaded is copied as it is.
        if (hooks.compact && file_.classTable && isLayer(ObjectClass(slot.mainClass)) && workbench_.take(number))
            return workbench_.addTo(book_, number);
        // Where its tables end is known once they were read.
        if (slot.tempPos == 0 && slot.inBook.bytes == 0)
            TRY(loadSegment(file_, slot));
        if (slot.segment)
            return book_.addSegment(*slot.segment);

        const StoredSize size = slot.tempPos != 0 ? slot.inTemporary : slot.inBook;
        TRY_SET(const uint32_t position, book_.take(size.bytes));
        BookReader book(file_);
        StreamReader temporary(*file_.temporary);
        TRY(slot.tempPos != 0 ? copyBytes(book_.out, position, temporary, slot.tempPos, size.bytes)
                              : copyBytes(book_.out, position, book, slot.bookPos, size.bytes));
        return entryOf(position, size, slot.number, slot.mainClass);
    }

    Result<void> copyHugeData(ObjFileHeader& header)
    {
        TRY(file_.huge.loadAll());
        HugeTable copy = file_.huge;
        header.hugePos = 0;
        header.hugeSize = 0;
        if (std::ranges::none_of(copy.pages(), &HugePage::used))
            return {};
        for (HugePage& page : copy.pages())
            for (HugeDataEntry& entry : page.entries)
                if (entry.size != 0) {
                    TRY_SET(entry.bookPos, book_.addHugeData(entry));
                }
        for (HugePage& page : copy.pages()) {
            const auto position = book_.take(page.bytes());
            if (!position)
                return position.status();
            page.bookPos = *position;
        }
        for (size_t i = 0; i < copy.pages().size(); i++) {
            const auto bytes = copy.write(i);
            TRY(book_.out.write(copy.pages()[i].bookPos, bytes.data(), uint32_t(bytes.size())));
        }
        header.hugePos = copy.pages()[0].bookPos;
        header.hugeSize = copy.pages()[0].bytes();
        return {};
    }

    ObjFileRecord& file_;
    NewBook book_;
    Workbench workbench_;
};

Result<void> saveOverItself(ObjFileRecord& file, uint32_t type)
{
    AtExit oldType([&, before = file.type] { file.type = before; });
    file.type = type;
    markChanged(file);
    TRY(saveInPlace(file));
    oldType.cancel();
    return {};
}

Result<void> saveAs(ObjFileRecord& file, const CopyRequest& request, bool compact, HWND progressWindow)
{
    if (request.path.empty() || request.path.size() >= MAX_PATH)
        return Status::BadArgument;
    TRY(knowType(request.type));
    const bool isItself = findOpen(request.path) == &file;
    if (isItself && compact)
        return Status::NeedsOtherFile;
    if (isItself && GetFileAttributes(request.path) != INVALID_FILE_ATTRIBUTES && !findAgain(file)) {
        // Another file has taken its place.
        if (!request.overwrite)
            return Status::TargetExists;
        TRY(putBack(file));
    }
    if (!isItself) {
        TRY(checkTarget(request.path, request.overwrite));
        if (file.book)
            (void)findAgain(file);  // if it is gone, what is still open must do
    }
    if (compact) {
        Progress progress(progressWindow);
        return ObjFileSaveCompact(file, request, progress);
    }
    TRY(ObjCheckBook(file.number, progressWindow, request.checkLevel));
    if (isItself)
        return saveOverItself(file, request.type);
    return replaceTarget(request.path, request.overwrite,
                         [&](HANDLE handle) { return writePlainCopy(file, handle, request); });
}

}

Result<void> writePlainCopy(ObjFileRecord& file, HANDLE target, const CopyRequest& request)
{
    return CopyWriter(file, target).run(request);
}

Result<void> ObjFileSaveAs(ObjFile file, const char* path, int overwrite, int compact, uint32_t type, HWND progress,
                           int checkLevel, int stubKind, std::span<const std::byte> icon)
{
    const AtExit close(ObjFlushPendingCloses);
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    const CopyRequest request{path ? GetFullPathName(path) : "", overwrite != 0, type, checkLevel, stubKind, icon};
    return saveAs(*open, request, compact != 0, progress);
}

void ObjFileCOPY(STATUS* status, ObjFile file, const char* path, int overwrite, int compact, uint32_t type,
                 int checkLevel)
{
    answer(status, [&] { return ObjFileSaveAs(file, path, overwrite, compact, type, 0, checkLevel, 0); });
}

void ObjFileCopy(STATUS* status, ObjFile file, const char* path, int overwrite, int compact, uint32_t type,
                 int checkLevel)
{
    answer(status, [&] { return ObjFileSaveAs(file, path, overwrite, compact, type, 0, checkLevel, 0); });
}

}
