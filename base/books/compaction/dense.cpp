// The compacting save: a new file with only what the book refers to, and with what a
// reader needs first in front.
//
//     program | header, directory, free list, pages of huge data
//             | passes 1 and 2, their huge data | pass 3, each segment with its huge data
//
// All new numbers are known before anything is written. Each segment is copied as it
// is, then told once to translate its handles and ids, then written. The open book is
// not changed, and the file takes the place of the old one when it is complete.

#include "base/books/inner/copies.h"

#include "base/books/inner/references.h"
#include "base/tables/objectclass.h"
#include "common/guards.h"
#include "platform/file.h"
#include "platform/text.h"

#include <algorithm>
#include <unordered_map>

namespace base {
namespace {

constexpr uint16_t denseHugeId(size_t place)
{
    return uint16_t(place / hugePageEntries << 12 | (place % hugePageEntries + 1));
}

// What goes into the new file, in its order.
struct Plan {
    explicit Plan(std::vector<LiveSegment> live) : segments(std::move(live))
    {
        std::ranges::stable_sort(segments, {}, &LiveSegment::pass);
        for (const LiveSegment& segment : segments) {
            newNumbers.emplace(segment.number, denseNumber(newNumbers.size()));
            for (const uint16_t id : segment.hugeData)
                newHugeIds.emplace(id, denseHugeId(newHugeIds.size()));
        }
    }

    Result<OH> newHandle(OH record) const
    {
        const auto found = newNumbers.find(HIWORD(record));
        if (record == 0)
            return record;
        if (found == newNumbers.end() || LOWORD(record) == 0)
            return Status::Damaged;
        return OH(MAKELONG(LOWORD(record), found->second));
    }

    std::vector<LiveSegment> segments;
    std::unordered_map<uint16_t, uint16_t> newNumbers, newHugeIds;
};

// Works on the copy of one segment.
class Translator final : public SaveWalker {
public:
    Translator(const Plan& plan, const ObjSegment& copy) : SaveWalker(copy.file->number), plan_(plan), copy_(copy) {}

    Status run(const LiveSegment& live)
    {
        const OH principal = principalOfSegment(copy_.number());
        TRY(walk(principal, WalkMode::Translate));
        for (const uint16_t resource : live.resources)
            TRY(walk(MAKELONG(resource, copy_.number()), WalkMode::Translate));
        return Status::Ok;
    }

    Result<OH> translateHandle(OH record) override { return plan_.newHandle(record); }

    Result<uint16_t> translateHugeData(uint16_t id) override
    {
        const auto found = plan_.newHugeIds.find(id);
        if (found == plan_.newHugeIds.end())
            return Status::Damaged;
        return found->second;
    }

    Result<ARG> send(OH record, StoreMessage message, ARG first, ARG second) override
    {
        // A table goes on to its resources. They have their turn with their own segments.
        if (std::exchange(hasBegun_, true) && ObjectClass(copy_.mainClass()) == ObjectClass::ResourceTable)
            return ARG{1};
        return SaveWalker::send(record, message, first, second);
    }

private:
    const Plan& plan_;
    const ObjSegment& copy_;
    bool hasBegun_ = false;
};

// The blocks of a directory whose first entries are in use lie level by level.
class DenseDirectory {
public:
    DenseDirectory(uint32_t position, std::span<const SegmentEntry> segments) : position_(position), segments_(segments)
    {
    }

    DirBlock block(int level, size_t index) const
    {
        if (index >= blocksOf(level))
            return {};
        uint32_t position = position_ + uint32_t(index * Directory::blockBytes(level));
        for (int above = 0; above < level; above++)
            position += uint32_t(blocksOf(above) * nodeBytes);
        const size_t count = std::min(segments_.size() - index * capacityOf(level), capacityOf(level));
        return {.bookPos = position,
                .segments = uint16_t(count),
                .isFull = count == std::min<size_t>(capacityOf(level), UINT16_MAX)};
    }

    std::vector<std::byte> write() const
    {
        RecordWriter writer;
        for (int level = 1; level < directoryLevels; level++)
            for (size_t i = 0; i < blocksOf(level - 1) * entriesOfBlock; i++)
                writer.fields(entryOf(block(level, i), level));
        for (size_t i = 0; i < blocksOf(directoryLevels - 1) * entriesOfBlock; i++)
            writer.fields(i < segments_.size() ? segments_[i] : SegmentEntry());
        return std::move(writer.out);
    }

private:
    static constexpr size_t capacityOf(int level) { return size_t{65536} >> 4 * level; }
    size_t blocksOf(int level) const { return (std::max<size_t>(segments_.size(), 1) - 1) / capacityOf(level) + 1; }

    uint32_t position_;
    std::span<const SegmentEntry> segments_;
};

class DenseWriter {
public:
    DenseWriter(ObjFileRecord& file, const Plan& plan, NewBook& book, Progress& progress)
        : file_(file), plan_(plan), book_(book), progress_(progress), workbench_(file)
    {
    }

    Result<void> run()
    {
        TRY(placeLists());
        const auto firstOfRest = std::ranges::find(plan_.segments, Pass::Rest, &LiveSegment::pass);
        const std::span front(plan_.segments.begin(), firstOfRest), rest(firstOfRest, plan_.segments.end());
        for (const LiveSegment& segment : front)
            TRY(addSegment(segment));
        for (const LiveSegment& segment : front)
            TRY(addHugeDataOf(segment));
        TRY(addZeros(1));
        book_.header.setNumber(HDR_CACHE_LENGTH, uint32_t(book_.end));
        for (const LiveSegment& segment : rest) {
            TRY(addSegment(segment));
            TRY(addHugeDataOf(segment));
        }
        // Free space has always begun this far behind the data.
        TRY(addZeros(NewBook::freeListBytes));
        TRY(progress_.tell(SaveProgress::Finish, 0, 1));
        TRY(writeLists());
        return progress_.tell(SaveProgress::Finish, 1, 1);
    }

private:
    Result<void> placeLists()
    {
        ObjFileHeader& header = book_.header;
        const uint16_t lastWay = lastDenseNumber(plan_.segments.size());
        header.setNumber<uint16_t>(HDR_DIRECTORY, lastWay);
        TRY_SET(header.rootPos, book_.take(directoryBytes(lastWay)));
        TRY_SET(header.freePos, book_.take(NewBook::freeListBytes));

        // With room for at least one more.
        size_t entries = (plan_.newHugeIds.size() / hugePageStep + 1) * hugePageStep;
        while (entries > 0 && huge_.pages().size() < hugePages) {
            HugePage& page = huge_.pages().emplace_back();
            page.entries.resize(std::min<size_t>(entries, hugePageEntries));
            entries -= page.entries.size();
            TRY_SET(page.bookPos, book_.take(page.bytes()));
        }
        header.hugePos = huge_.pages()[0].bookPos;
        header.hugeSize = huge_.pages()[0].bytes();
        return {};
    }

    Result<void> addSegment(const LiveSegment& live)
    {
        TRY_SET(const ObjSegment* const copy, workbench_.take(live.number));
        TRY(Translator(plan_, *copy).run(live));
        TRY_SET(const SegmentEntry entry, workbench_.addTo(book_, denseNumber(segments_.size())));
        segments_.push_back(entry);
        return tellCopied();
    }

    Result<void> addHugeDataOf(const LiveSegment& live)
    {
        for (const uint16_t id : live.hugeData) {
            TRY_SET(const HugeDataEntry* const old, file_.huge.find(id));
            TRY_SET(const uint32_t position, book_.addHugeData(*old));
            const uint16_t newId = plan_.newHugeIds.at(id);
            huge_.pageOf(newId).entries[(newId & 0xFFF) - 1] = {.size = old->size, .bookPos = position};
            TRY(tellCopied());
        }
        return {};
    }

    Result<void> addZeros(uint32_t count)
    {
        TRY_SET(const uint32_t position, book_.take(count));
        return write(position, std::vector<std::byte>(count));
    }

    Result<void> writeLists()
    {
        ObjFileHeader& header = book_.header;
        const DenseDirectory directory(header.rootPos, segments_);
        TRY(write(header.rootPos, directory.write()));
        header.segments = directory.block(0, 0).segments;
        header.full = directory.block(0, 0).isFull;
        for (size_t i = 0; i < huge_.pages().size(); i++)
            TRY(write(huge_.pages()[i].bookPos, huge_.write(i)));
        for (const Root& root : rootsOf(header)) {
            TRY_SET(const OH record, plan_.newHandle(root.record));
            header.setNumber(root.headerIndex, record);
        }
        TRY(book_.writeFreeList());
        return book_.writeHeader();
    }

    Result<void> write(uint32_t position, const std::vector<std::byte>& bytes)
    {
        return book_.out.write(position, bytes.data(), uint32_t(bytes.size()));
    }

    Status tellCopied()
    {
        return progress_.tell(SaveProgress::Copy, ++copied_, plan_.segments.size() + plan_.newHugeIds.size());
    }

    ObjFileRecord& file_;
    const Plan& plan_;
    NewBook& book_;
    Progress& progress_;
    Workbench workbench_;
    std::vector<SegmentEntry> segments_;
    HugeTable huge_{nullptr};
    size_t copied_ = 0;
};

// Empty when the book wants no cache file.
Result<std::string> cachePathFor(const ObjFileRecord& file, const CopyRequest& request)
{
    if (cacheKindOf(file.header) != CacheKind::Permanent)
        return std::string();
    const size_t dot = extensionDot(request.path);
    const std::string path = request.path.substr(0, dot) + ".vlc";
    if (dot == path.npos || path.size() >= MAX_PATH || lstrcmpi(path.c_str(), request.path.c_str()) == 0)
        return Status::BadArgument;
    const Status status = checkTarget(path, request.overwrite).status();
    if (status != Status::Ok)
        return status == Status::TargetIsOpen ? Status::TargetExists : status;
    return path;
}

// A cache file that doesn't fit its book is not used, so it may be written first.
Result<void> writeCacheFile(const std::string& path, bool overwrite, NewBook& book)
{
    const bool existed = GetFileAttributes(path) != INVALID_FILE_ATTRIBUTES;
    const auto done = replaceTarget(path, overwrite, [&](HANDLE handle) -> Result<void> {
        HandleFile cache(handle);
        TRY(copyBytes(cache, 0, book.out, book.base, book.header.number(HDR_CACHE_LENGTH) - book.base));
        return cache.write(0, &cacheMagic, sizeof cacheMagic);
    });
    return existed && done.status() == Status::OpenFailed ? Status::CacheNotReplaced : done;
}

}

Result<void> ObjFileSaveCompact(ObjFileRecord& file, const CopyRequest& request, Progress& progress)
{
    const PassingThrough once;
    TRY(progress.begin(file, request.path.c_str()));
    TRY_SET(const std::string cachePath, cachePathFor(file, request));
    TRY_SET(const Contents contents, scanBook(file, progress));
    TRY(checkBook(file, contents, progress, request.checkLevel));
    TRY_SET(std::vector<LiveSegment> live, collectReferences(file, contents, progress));
    const Plan plan(std::move(live));

    bool hasNewCache = false;
    const auto done = replaceTarget(request.path, request.overwrite, [&](HANDLE handle) -> Result<void> {
        NewBook book(file, handle);
        TRY(book.begin(request));
        TRY(DenseWriter(file, plan, book, progress).run());
        if (!cachePath.empty())
            TRY(writeCacheFile(cachePath, request.overwrite, book));
        hasNewCache = !cachePath.empty();
        return {};
    });
    if (!done && hasNewCache)
        DeleteFile(cachePath);
    return done;
}

}
