// Saves a book in place.
//
// 1. Everything gets its place in the book: changed blocks where they lay, unless
//    their size has changed. Nothing is written yet.
// 2. What will be overwritten is kept in a file beside the book.
// 3. The header says that a save runs; then the blocks, then the new header.
// 4. Where something has gone from the book, the file is cleared: whoever gets it must not read what was deleted.
//
// A failure at any step puts the old book back, and memory is as it was before.

#include "base/objfile/changes.h"
#include "base/objfile/file.h"
#include "base/objfile/stubs.h"
#include "platform/file.h"
#include "platform/filesharing.h"
#include "platform/process.h"

#include <algorithm>
#include <functional>

namespace base {
namespace {

constexpr uint16_t freeListSteps = 10;

// Values that go back to what they were unless the work is kept.
class Changes {
public:
    ~Changes()
    {
        while (!undo_.empty()) {
            undo_.back()();
            undo_.pop_back();
        }
    }
    template<class T> void set(T& variable, std::type_identity_t<T> value)
    {
        undo_.push_back([&variable, before = variable] { variable = before; });
        variable = std::move(value);
    }
    void keep() { undo_.clear(); }

private:
    std::vector<std::function<void()>> undo_;
};

struct Write {
    Range range;
    std::function<Result<void>(BookLocatorReader& book)> run;
};

// Takes down what would be written into the program in front of a book.
class PlannedProgram final : public CExeFile {
public:
    PlannedProgram(ObjFileStream& book, std::vector<Write>& writes) : book_(book), writes_(writes) {}

    Result<void> read(uint32_t position, void* buffer, uint32_t count) override
    {
        return readFrom(book_, position, buffer, count);
    }
    Result<void> write(uint32_t position, const void* buffer, uint32_t count) override
    {
        const auto* const from = static_cast<const std::byte*>(buffer);
        writes_.push_back(
            {{position, count}, [position, bytes = std::vector(from, from + count)](BookLocatorReader& book) {
                 return book.write(position, bytes.data(), uint32_t(bytes.size()));
             }});
        return {};
    }

private:
    ObjFileStream& book_;
    std::vector<Write>& writes_;
};

class Save {
public:
    Save(ObjFileRecord& file, const FreeSpace& space)
        : file_(file), space_(space), book_(*file.book), gone_(file.gone), before_(file.onDisk)
    {
    }

    Result<void> run()
    {
        bookBytes_ = GetFileSize(book_.file);
        if (bookBytes_ < 0)
            return Status::ReadFailed;
        for (const auto step : {&Save::compact, &Save::placeSegments, &Save::placeHugeData, &Save::placeDirectory,
                                &Save::placeFreeList, &Save::planVersion})
            TRY((this->*step)());
        makeHeader();
        TRY(keepWhatGoes());
        TRY(checkIsLast());
        Result<void> done = Status::NoMemory;
        try {
            done = writeAll();
        } catch (const std::bad_alloc&) {
        }
        if (!done) {
            putOldBack();
            return done;
        }
        changes_.keep();
        forgetOld(book_, marks_);
        finish();
        clearGone();
        return {};
    }

private:
    void give(uint32_t position, uint32_t bytes)
    {
        space_.give(position, bytes);
        gone_.push_back({position, bytes});
    }

    void plan(uint32_t position, std::vector<std::byte> bytes)
    {
        const Range range = {position, bytes.size()};
        writes_.push_back({range, [position, kept = std::move(bytes)](BookLocatorReader& book) {
                               return book.write(position, kept.data(), uint32_t(kept.size()));
                           }});
    }

    void prove(FreeSpace& space)
    {
        if (!space.isProven && !holdsOnlyFreeSpace(file_, space))
            space = FreeSpace(uint32_t(std::max<int64_t>(space.end(), std::min<int64_t>(bookBytes_, UINT32_MAX))));
        space.isProven = true;
    }

    Result<void> place(uint32_t& position, uint64_t bytes)
    {
        changes_.set(position, 0);
        TRY_SET(uint32_t taken, space_.take(bytes));
        // What lies behind the end of the file is free whatever the list says.
        if (!space_.isProven && taken < bookBytes_) {
            space_.give(taken, bytes);
            prove(space_);
            TRY_SET(taken, space_.take(bytes));
        }
        position = taken;
        return {};
    }

    // Rebuilding a segment may load it and push others out, so it comes first.
    Result<void> compact()
    {
        std::vector<SegmentSlot*> changed;
        file_.directory.forLoaded([&](SegmentSlot& slot) {
            if (needsSave(slot))
                changed.push_back(&slot);
        });
        for (SegmentSlot* const slot : changed) {
            if (hooks.compact) {
                TRY_SET(ObjSegment* const segment, loadSegment(file_, *slot));
                if (segment->lockCount == 0)
                    TRY(hooks.compact(segment));
            }
        }
        segments_ = std::move(changed);
        return {};
    }

    Result<void> placeSegments()
    {
        const auto sizeNow = [](const SegmentSlot& slot) {
            return slot.segment ? sizeOf(*slot.segment) : slot.inTemporary;
        };
        // All old places first: what has grown may fit where others have been.
        for (SegmentSlot* const slot : segments_)
            if (slot->bookPos != 0 && slot->inBook.bytes != sizeNow(*slot).bytes) {
                give(slot->bookPos, slot->inBook.bytes);
                changes_.set(slot->bookPos, 0);
            }
        for (SegmentSlot* const slot : segments_) {
            const StoredSize size = sizeNow(*slot);
            if (slot->bookPos == 0)
                TRY(place(slot->bookPos, size.bytes));
            changes_.set(slot->inBook, size);
            file_.directory.changed(slot->number);
            writes_.push_back({{slot->bookPos, size.bytes},
                               [this, slot](BookLocatorReader& book) { return writeSegment(book, *slot); }});
        }
        return {};
    }

    Result<void> writeSegment(BookLocatorReader& book, const SegmentSlot& slot)
    {
        if (!slot.segment) {
            StreamReader temporary(*file_.temporary);
            return copyBytes(book, slot.bookPos, temporary, slot.tempPos, slot.inTemporary.bytes);
        }
        FileRun run(book, slot.bookPos);
        return slot.segment->write(run);
    }

    Result<void> placeHugeData()
    {
        auto& pages = file_.huge.pages();
        const bool hasAny =
            std::ranges::any_of(pages, [](const HugePage& page) { return page.bookPos || page.used(); });
        bool nextMoved = false;
        // From the last page to the first: each tells where the next one is.
        for (size_t i = pages.size(); hasAny && i-- > 0;) {
            HugePage& page = pages[i];
            for (HugeDataEntry& entry : page.entries) {
                if (!entry.isInTemporary())
                    continue;
                const uint32_t bytes = entry.bytes();
                if (entry.bookPos == 0) {
                    TRY(place(entry.bookPos, bytes));
                    changes_.set(page.isChanged, true);
                }
                writes_.push_back({{entry.bookPos, bytes}, [this, &entry, bytes](BookLocatorReader& book) {
                                       StreamReader temporary(*file_.temporary);
                                       return copyBytes(book, entry.bookPos, temporary, entry.tempPos, bytes);
                                   }});
            }
            if (!page.isChanged && !nextMoved && page.bookPos != 0)
                continue;
            nextMoved = page.bookBytes != page.bytes();
            if (nextMoved) {
                give(page.bookPos, page.bookBytes);
                TRY(place(page.bookPos, page.bytes()));
                changes_.set(page.bookBytes, page.bytes());
            }
            plan(page.bookPos, file_.huge.write(i));
        }
        return {};
    }

    Result<void> placeDirectory()
    {
        Directory& directory = file_.directory;
        // From the leaves up: each block tells where those below it are.
        for (int level = directoryLevels - 1; level >= 0; level--)
            for (uint32_t index = 0; index < 1u << 4 * level; index++) {
                DirBlock& block = directory.block(level, uint16_t(index));
                if (!block.isLoaded || !block.isChanged)
                    continue;
                if (block.bookPos == 0) {
                    TRY(place(block.bookPos, Directory::blockBytes(level)));
                    if (level > 0)
                        changes_.set(directory.block(level - 1, uint16_t(index)).isChanged, true);
                }
                plan(block.bookPos, directory.write(level, uint16_t(index)));
            }
        return {};
    }

    // Last of all: placing it may split one range and use up another.
    Result<void> placeFreeList()
    {
        const auto bytesFor = [](size_t entries) { return uint16_t(4 + 8 * entries); };
        ObjFileHeader& header = file_.header;
        if (header.freePos == 0 || header.freeSize < bytesFor(std::min<size_t>(space_.count(), freeListEntries))) {
            const auto entries = std::min<size_t>(space_.count() + freeListSteps, freeListEntries);
            space_.give(header.freePos, header.freeSize);
            TRY(place(header.freePos, bytesFor(entries)));
            changes_.set(header.freeSize, bytesFor(entries));
        }
        plan(header.freePos, space_.write(uint16_t((header.freeSize - 4) / 8)));
        return {};
    }

    // A program that has no version, or none that can be changed, is as good.
    Result<void> planVersion()
    {
        if (book_.base == 0)
            return {};
        PlannedProgram program(book_, writes_);
        const auto& [a, b, c, d] = file_.version;
        (void)ExeSetVersion(program, a, b, c, d, 1);
        return {};
    }

    void makeHeader()
    {
        const auto old = readRecord<ObjFileHeader>(before_);
        const DirBlock& root = file_.directory.block(0, 0);
        const auto& pages = file_.huge.pages();
        const bool hasHuge = !pages.empty() && pages[0].bookPos != 0;
        header_ = file_.header;
        header_.type = file_.type;
        nameCodePage(header_);
        if (!pages.empty()) {
            header_.hugePos = hasHuge ? pages[0].bookPos : 0;
            header_.hugeSize = hasHuge ? pages[0].bookBytes : uint16_t(0);
        }
        header_.rootPos = root.bookPos;
        header_.segments = root.segments;
        header_.full = root.isFull;
        // Kinds of caches reach a file only when it is made.
        const uint32_t readOnly = file_.header.number(HDR_FLAGS) & BOOK_OPEN_READ_ONLY;
        header_.setNumber(HDR_FLAGS, (old->number(HDR_FLAGS) & ~(BOOK_OPEN_READ_ONLY | BOOK_SAVE_MARKS)) | readOnly);
        header_.setNumber(HDR_SAVED_AT, GetTickCount());
    }

    StoredHeader stored(const ObjFileHeader& header) const
    {
        StoredHeader bytes;
        std::ranges::copy(writeRecord(header), bytes.begin());
        return bytes;
    }

    Result<void> keepWhatGoes()
    {
        std::ranges::sort(writes_, {}, [](const Write& w) { return w.range.position; });
        std::vector<Range> ranges;
        for (const Write& write : writes_)
            ranges.push_back(write.range);
        StreamReader book(book_);
        TRY_SET(marks_, keepOld(book_, book, uint64_t(bookBytes_), stored(header_), std::move(ranges)));
        return {};
    }

    // At another machine, which may know nothing of this one's locks, somebody may have begun to save the book
    // meanwhile. The rollback file stays: it may be his by now.
    Result<void> checkIsLast()
    {
        StoredHeader now;
        ForgetRead(book_.file, book_.base, headerBytes);
        TRY(readFrom(book_, book_.base, now.data(), headerBytes));
        return now == before_ ? Status::Ok : Status::TargetIsOpen;
    }

    Result<void> writeAll()
    {
        StreamReader book(book_);
        const StoredHeader after = stored(header_);
        const auto write = [&](const StoredHeader& header) {
            return writeHeader(book, book_.file, book_.base, header);
        };
        TRY(write(withMarks(before_, marks_, after)));

        // A full disk is found out before anything else is changed.
        const uint32_t end = space_.end();
        const std::byte zero{};
        if (bookBytes_ < end)
            TRY(writeTo(book_, end - 1, &zero, 1));
        for (const Write& planned : writes_)
            TRY(planned.run(book));
        TRY(write(withMarks(after, marks_, after)));
        return write(after);
    }

    void putOldBack()
    {
        file_.halfSaved = stored(header_);
        StoredHeader now;
        if (!undoBrokenSave(book_.path, &book_) || !readFrom(book_, book_.base, now.data(), headerBytes))
            return;
        file_.onDisk = now;
        file_.halfSaved.reset();
    }

    void finish()
    {
        for (SegmentSlot* const slot : segments_) {
            slot->flags &= uint16_t(~BLOCK_DIRTY);
            slot->tempPos = 0;
            slot->inTemporary = {};
        }
        for (HugePage& page : file_.huge.pages()) {
            page.isChanged = false;
            for (HugeDataEntry& entry : page.entries) {
                entry.size = entry.bytes();
                entry.tempPos = 0;
            }
        }
        for (int level = 0; level < directoryLevels; level++)
            for (uint32_t index = 0; index < 1u << 4 * level; index++)
                file_.directory.block(level, uint16_t(index)).isChanged = false;
        const uint32_t flags = file_.header.number(HDR_FLAGS);
        file_.header = header_;
        file_.header.setNumber(HDR_FLAGS, flags & ~BOOK_SAVE_MARKS);
        file_.onDisk = stored(header_);
        file_.cachedEnd = 0;  // a copy of its beginning is out of date
        file_.bookSpace = std::move(space_);
        file_.gone.clear();
        file_.unsavedBytes = 0;
        file_.isBackedUp = false;
        file_.state &= uint16_t(~OBJ_DIRTY);
        countChangeOfStructure();
        emptyTemporary(file_);
    }

    // The new book is complete and on the disk. One that can't be cleared is as good.
    void clearGone()
    {
        if (gone_.empty())
            return;
        prove(*file_.bookSpace);
        const std::vector<std::byte> zeros(1 << 16);
        for (const Extent& gone : gone_)
            for (const auto& [position, length] : file_.bookSpace->freePartsOf(gone)) {
                const uint64_t end = std::min<uint64_t>(uint64_t{position} + length, uint64_t(bookBytes_));
                for (uint64_t at = position; at < end; at += zeros.size())
                    if (!writeTo(book_, uint32_t(at), zeros.data(), uint32_t(std::min(end - at, zeros.size()))))
                        return;
            }
    }

    ObjFileRecord& file_;
    FreeSpace space_;
    ObjFileStream& book_;
    std::vector<Extent> gone_;  // places that the old book uses and the new one doesn't, or for something else
    Changes changes_;
    std::vector<SegmentSlot*> segments_;
    std::vector<Write> writes_;
    const StoredHeader before_;
    ObjFileHeader header_;
    uint32_t marks_ = 0;  // in the book while this save runs
    int64_t bookBytes_ = 0;
};

}

void takeWhenAllowed(ObjFileRecord& file)
{
    constexpr uint32_t onlyToBeRead = BOOK_OPEN_READ_ONLY | BOOK_SAVE_MARKS;
    // Others who have saved it may have left him the old file, which has no name any more.
    const auto isTheLast = [&] { return SameFile(file.book->file, file.book->path) && isAsOpened(file); };
    if (file.state & OBJ_READ_ONLY && !(loadNumber<uint32_t>(&file.onDisk[8 + HDR_FLAGS]) & onlyToBeRead)
        && (isTheLast() || findAgain(file))  // its disk may have been away
        && hooks.mayBeSaved(file.book->path) && takeStreamForWriting(file.book.get())
        && isTheLast())  // still: only now nobody else can save it
        file.state &= uint16_t(~OBJ_READ_ONLY);
}

Result<void> saveInPlace(ObjFileRecord& file)
{
    if (file.state & OBJ_NEW)
        return Status::NeverSaved;
    takeWhenAllowed(file);
    if (file.state & OBJ_READ_ONLY)
        return Status::ReadOnly;
    if (!(file.state & OBJ_DIRTY))
        return ObjFileExists(file.book.get()) ? Status::Ok : Status::ReadFailed;
    if (const Result<void> found = findAgain(file); !found) {
        if (GetFileAttributes(file.book->path) != INVALID_FILE_ATTRIBUTES)
            return found;  // another file has taken its place
        TRY(putBack(file));
    }
    if (file.state & OBJ_READ_ONLY)
        return Status::ReadOnly;
    // One backup for each state of the file: a save that fails and is tried again must not push the older ones out.
    // Without one, which the user hears about, a save is still better than none.
    if (!std::exchange(file.isBackedUp, true))
        ObjNetFlushDirty(file.book.get(), 1);
    const FileChange change(file.book->file);
    (void)LeaveToReaders(file.book->file, file.book->path);  // where that can't be, they must open it again
    const FreeSpace* const space = bookSpace(file);
    return space ? Save(file, *space).run() : Status::ReadFailed;
}

Result<void> ObjFileSave(ObjFile file, HWND, int)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    return saveInPlace(*open);
}

}
