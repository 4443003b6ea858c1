// Before and during a walk through a book: what its file holds, where the walk
// begins, and who hears how far it has come.

#include "base/books/inner/walker.h"

#include "base/books/inner/references.h"
#include "base/model/classes.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "platform/control.h"
#include "platform/window.h"

namespace base {
namespace {

// In a damaged book each record may lead to yet another.
constexpr int deepestWalk = 64;

// Nothing in a sound one is looked at as often.
constexpr int mostLooks = 16;

// Answers how many segments lie below the block.
Result<uint32_t> scanBlock(Directory& directory, int level, uint16_t index, Contents& found, Progress& progress)
{
    const DirBlock& block = directory.block(level, index);
    // A block that isn't there holds no segments, which its parent's sum takes as 0.
    if (!block.exists())
        return 0u;
    TRY(directory.load(level, index));
    const bool isLeaf = level == directoryLevels - 1;
    uint32_t segments = 0;
    for (int digit = 0; digit < entriesOfBlock; digit++) {
        // Each level adds four bits above those of the levels before: at level 1, index 3 and
        // digit 10 give 0xA3. On the last level this is the segment's number.
        const auto below = uint16_t(index | digit << 4 * level);
        if (!isLeaf) {
            TRY_SET(const uint32_t more, scanBlock(directory, level + 1, below, found, progress));
            segments += more;
        } else if (!directory.findLoaded(below)->isEmpty()) {
            found.segments.push_back(below);
            found.hasSegment.set(below);
            segments++;
        }
    }
    // The very last entry names no segment, so the blocks on the way there may count as full without it.
    const uint32_t room = (65536u >> 4 * level) - segments;
    // At level 1 a block spans 4096 numbers. Index 15 has 0xFFFF among them, so it may be marked
    // full with 4095 segments, the others only with 4096.
    const bool mayBeFull = room == 0 || (room == 1 && index == (1 << 4 * level) - 1);
    // The count kept in the block must be the one found, and the mark must fit it: neither full
    // with room left, nor open with none.
    if (segments != block.segments || (block.isFull ? !mayBeFull : room == 0))
        return Status::Damaged;
    // The total comes from the topmost block, which is itself checked only at the very end; tell
    // copes with one that is too small.
    if (isLeaf)
        TRY(progress.tell(SaveProgress::Scan, found.segments.size(), directory.block(0, 0).segments));
    return segments;
}

}

Status Progress::begin(const ObjFileRecord& file, const char* path)
{
    if (path)
        TRY(send(SAVE_TELLS_PATH, toArg(path)));
    TRY(send(SAVE_TELLS_CACHE_KIND, LPARAM(cacheKindOf(file.header))));
    return send(SAVE_TELLS_CACHE_TYPE, LPARAM(cacheTypeOf(file.header)));
}

Status Progress::tell(SaveProgress::Phase phase, size_t done, size_t all, int percentBefore)
{
    record_.phase = phase;
    // An empty phase counts as done, which also keeps the division from a zero. 50 of 200 with
    // nothing before gives 25, and with 100 before it gives 125.
    record_.percent = uint16_t(size_t(percentBefore) + (done < all ? 100 * done / all : 100));
    return send(SAVE_TELLS_PROGRESS, toArg(&record_));
}

Status Progress::send(SaveProgressMessage message, LPARAM argument)
{
    const HWND window = record_.window;
    if (!window)
        return Status::Ok;
    // The walk keeps the thread busy, so the window's waiting messages are handled here; otherwise
    // a press on its cancel button would go unnoticed. Handling stops as soon as one of them
    // cancels.
    for (MSG waiting; record_.cancelled != 1 && PeekMessage(&waiting, window, 0, 0, PM_REMOVE | PM_NOYIELD);) {
        if (!IsDialogMessage(window, &waiting)) {
            TranslateMessage(&waiting);
            DispatchMessage(&waiting);
        }
    }
    SendMessage(window, message, 0, argument);
    // Looked at after the message too, since the window may cancel while it answers. Without a
    // window nothing can be cancelled.
    return record_.cancelled == 1 ? Status::Cancelled : Status::Ok;
}

Result<Contents> scanBook(ObjFileRecord& file, Progress& progress)
{
    Contents contents;
    TRY(scanBlock(file.directory, 0, 0, contents, progress));
    // The pages must all be in memory before their entries are counted.
    TRY(file.huge.loadAll());
    for (const HugePage& page : file.huge.pages())
        contents.hugeCount += page.used();
    return contents;
}

std::vector<Root> rootsOf(const ObjFileHeader& header)
{
    std::vector<Root> roots;
    const auto add = [&](uint16_t index) {
        // An empty header place is no root, so it is left out. The index kept with each record is
        // where in the header its handle stands.
        if (const OH record = header.number(index))
            roots.push_back({index, record});
    };
    add(HDR_CLASS_TABLE);
    for (int i = 0; i < rootRecords; i++)
        add(uint16_t(HDR_ROOTS + i * sizeof(OH)));
    add(HDR_BOOK);
    return roots;
}

Result<ARG> SaveWalker::send(OH record, StoreMessage message, ARG first, ARG second)
{
    // Records that are walked send on to those they refer to through this same object, so depth_
    // counts how deep the calls are nested. Replaced sets it back on each way out.
    if (depth_ == deepestWalk)
        return Status::Damaged;
    const Replaced deeper(depth_, depth_ + 1);
    const auto lock = lockRecord(file, record);
    // A reference to a segment that doesn't exist means a damaged book; other failures, such as a
    // lack of memory, keep their own status.
    if (!lock)
        return lock.status() == Status::SegmentMissing ? Status::Damaged : lock.status();
    // The first visit to a segment pays for the looks into it: one of 1000 bytes adds 16000 to
    // room_, which mayLookAt spends. Later visits add nothing.
    if (const uint16_t segment = HIWORD(record); !met_[segment]) {
        met_.set(segment);
        room_ += uint64_t{mostLooks} * sizeOf(*segmentOf(lock->op())).bytes;
    }
    return sendMessage(lock->op(), message, first, second);
}

bool SaveWalker::hasRecord(OH record) { return isThere(lockRecord(file, record).status()); }

bool SaveWalker::hasResource(ResourceType type, uint16_t storedId)
{
    if (int(type) >= resourceTypeCount)
        return false;
    const OH table = fileOfNumber[file]->header.number(uint16_t(HDR_ROOTS + size_t(type) * sizeof(OH)));
    // Stored ids are one higher than the real ones, so that 0 can mean no resource, and that
    // reference is sound even without a table.
    if (storedId == 0 || table == 0)
        return storedId == 0;
    return isThere(sendMessage(file, table, StoreMessage::FindResourceId, ResourceBy::Id, storedId - 1).status());
}

bool SaveWalker::hasHugeData(uint16_t id, uint32_t size)
{
    // No buffer and a length of 0 ask just for the size. More bytes than the reference needs are
    // fine.
    const auto stored = ask(HugeGetData, file, id, nullptr, 0);
    return stored ? *stored >= size : isThere(stored.status());
}

bool SaveWalker::mayLookAt(size_t bytes)
{
    // Taking no more than is left keeps the unsigned number from wrapping round. With 10 left,
    // asking for 16 leaves 0 and answers no, and so does using up the rest exactly.
    room_ -= std::min<uint64_t>(bytes, room_);
    return room_ != 0;
}

Status SaveWalker::walk(OH record, WalkMode mode, uint32_t flags)
{
    const auto wentOn = send(record, StoreMessage::WalkReferences, uint16_t(mode) | flags, toArg(this));
    // Comes before the walk's own answer, which may look fine because isThere said yes to
    // something that couldn't be read.
    TRY(trouble_);
    TRY(wentOn);
    return *wentOn ? Status::Ok : Status::Damaged;
}

// What can't be looked at just now counts as there, and the walk fails: a repair would
// forget the reference.
bool SaveWalker::isThere(Status lookedFor)
{
    if (lookedFor != Status::NoMemory && lookedFor != Status::ReadFailed && lookedFor != Status::DiskFull)
        return lookedFor == Status::Ok;
    // Isn't cleared by later looks that succeed, so walk still finds it at its end.
    trouble_ = lookedFor;
    return true;
}

}
