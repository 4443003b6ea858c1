// The check of a book: the principal record of each segment is asked to look at itself
// and at all that it holds. The segments that the header names come first.

#include "base/books/check.h"

#include "base/books/inner/corruptionlog.h"
#include "base/model/classes.h"
#include "base/objfile/near.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "platform/file.h"
#include "platform/input.h"

#include <cstring>

namespace base {
namespace {

// Set in every check of a whole book. None of our own classes looks at it.
constexpr uint32_t wholeBookFlag = 1 << 18;

using WriteLines = std::function<Status(std::string_view lines)>;

class Checker final : public SaveWalker {
public:
    Checker(ObjFileRecord& book, int level, WriteLines write)
        : SaveWalker(book.number), book_(book), repairs_(level == CHECK_AND_REPAIR), write_(std::move(write))
    {
    }

    Status run(const Contents& contents, Progress& progress)
    {
        for (const Root& root : rootsOf(book_.header)) {
            walkedType = root.isResourceTable() ? root.type() : walkedType;
            TRY(checkSegment(HIWORD(root.record), root.isResourceTable() ? uint32_t(WALK_CHECKS_RESOURCE_TYPE) : 0));
        }
        for (const uint16_t number : contents.segments) {
            if (checked_[number])
                continue;
            TRY(checkSegment(number, 0));
            TRY(progress.tell(SaveProgress::Scan, checkedCount_, contents.segments.size(), 100));
        }
        return hasFailed_ ? Status::Damaged : Status::Ok;
    }

    Result<ARG> send(OH record, StoreMessage message, ARG first, ARG second) override
    {
        const auto lock = lockRecord(file, record);
        if (!lock) {
            TRY(note(nullptr, WalkFinding::BadHandle, "Failed to Lock OHANDLE", record));
            return lock.status() == Status::SegmentMissing ? Status::Damaged : lock.status();
        }
        const ObjSegment& segment = *segmentOf(lock->op());
        if (repairs_ || message != StoreMessage::WalkReferences || &segment == watched_)
            return SaveWalker::send(record, message, first, second);

        const Replaced watching(watched_, &segment);
        const std::vector<std::byte> before(segment.memory, segment.memory + segment.end);
        const auto answered = SaveWalker::send(record, message, first, second);
        if (segment.end != before.size() || std::memcmp(segment.memory, before.data(), before.size()) != 0)
            TRY(note(lock->op(), WalkFinding::Warning, "Segment changed while (SysSaveSave == 1)", 0));
        return answered;
    }

    Status report(OP record, uint32_t) override
    {
        isSound_ = isSound_ && errorKind == WalkFinding::Warning;
        TRY_SET(const std::string line, corruptionLine(record, *this));
        return write_(line);
    }

private:
    Status note(OP record, WalkFinding kind, const char* text, uint32_t value)
    {
        errorKind = kind;
        structureName = text;
        data = value;
        return report(record, 0);
    }

    // The heap's own chains, and the class of each block.
    Status checkArena(OH principal)
    {
        const NearCensus census{.context = this,
                                .isClass =
                                    [](void* self, uint16_t number) {
                                        const void* const table = static_cast<Checker*>(self)->book_.classTable;
                                        return ClassRowFlag(static_cast<const CLASSTABLE*>(table), ObjectClass(number))
                                            != 0;
                                    },
                                .report =
                                    [](void* self, OP record, const char* what, uint32_t value) {
                                        static_cast<Checker*>(self)->note(record, WalkFinding::Unreadable, what, value);
                                    }};
        TRY_SET(const RecordLock lock, lockRecord(file, principal));
        return ObjNearCheck(lock.op(), 1, 1, repairs_ ? nearRepairsSize : 0, &census).status();
    }

    Status examine(OH principal, uint32_t flags)
    {
        isSound_ = true;
        Status status =
            walk(principal, WalkMode::Check, flags | wholeBookFlag | (repairs_ ? uint32_t(WALK_MAY_REPAIR) : 0));
        if (status == Status::Ok)
            status = checkArena(principal);
        // No damage without a line that tells where.
        if (status == Status::Damaged && isSound_) {
            const auto lock = lockRecord(file, principal);
            TRY(note(lock ? lock->op() : nullptr, WalkFinding::Unreadable, nullptr, principal));
        }
        // What a record has reported and then mended doesn't count.
        return status == Status::Ok && !isSound_ && !repairs_ ? Status::Damaged : status;
    }

    Status checkSegment(uint16_t number, uint32_t flags)
    {
        checked_.set(number);
        checkedCount_++;
        const Status status = examine(principalOfSegment(number), flags);
        if (status == Status::Ok)
            return status;
        hasFailed_ = true;
        TRY(write_("\r\n"));
        return status == Status::Damaged && !repairs_ ? Status::Ok : status;
    }

    ObjFileRecord& book_;
    const bool repairs_;
    const WriteLines write_;
    std::bitset<65536> checked_;
    size_t checkedCount_ = 0;
    bool hasFailed_ = false;
    bool isSound_ = true;                  // nothing but warnings about the present segment
    const ObjSegment* watched_ = nullptr;  // whose bytes a step further out will compare
};

bool checksAnything(int level) { return level == CHECK_ALL || level == CHECK_AND_REPAIR; }

}

Result<void> checkBook(ObjFileRecord& file, const Contents& contents, Progress& progress, int level)
{
    if (!checksAnything(level))
        return {};
    const AtExit restoreCursor([before = SetCursor(LoadCursor(0, IDC_WAIT))] { SetCursor(before); });
    TRY_SET(const HANDLE log, CorruptionLogOpen(file));
    const AtExit close([&] { CloseHandle(log); });
    return Checker(file, level, std::bind_front(CorruptionLogWrite, log)).run(contents, progress);
}

Result<void> ObjCheckBook(ObjFile file, HWND progressWindow, int level)
{
    if (!checksAnything(level))
        return {};
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    Progress progress(progressWindow);
    TRY(progress.begin(*open, nullptr));
    TRY_SET(const Contents contents, scanBook(*open, progress));
    TRY(checkBook(*open, contents, progress, level));
    return {};
}

Result<void> findProblems(ObjFile file, std::string* lines)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    Progress unseen(0);
    TRY_SET(const Contents contents, scanBook(*open, unseen));
    const auto append = [&](std::string_view more) {
        *lines += more;
        return Status::Ok;
    };
    TRY(Checker(*open, CHECK_ALL, append).run(contents, unseen));
    return {};
}

}
