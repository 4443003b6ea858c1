// The part that user properties have in the walk through a book: their huge data is all
// that leads out of the segment.

#include "base/books/inner/userproplist.h"

#include "base/model/arguments.h"
#include "base/model/walk.h"

namespace base {
namespace {

Status walkEntry(const Walk& walk, UserPropEntry& entry)
{
    // Obsolete entries are let through only while a book is translated. In other modes, and for
    // other unknown kinds, the entry is a bad value.
    if (entry.kind > UserPropKind::Huge)
        return walk.translates() && entry.kind == UserPropKind::Obsolete ? Status::Ok
                                                                         : walk.fail(WalkFinding::BadValue);
    // The stored hash must be that of the name, since entries are stored with both; a wrong one
    // can be put right from the name.
    if (walk.checks()) {
        TRY_SET(const std::string_view name, walk.text(ObjNearHandleToOP(walk.op(), entry.name)));
        const auto hash = uint16_t(nameHash(name));
        TRY(walk.requireOrMend(entry.hash == hash, [&] { entry.hash = hash; }));
    }
    // Huge data is handed to the walk in every mode, a near value is only tested for being
    // readable, and only by a check.
    if (entry.kind == UserPropKind::Huge) {
        TRY_SET(auto* const huge, walk.byHandle<UserPropHuge>(entry.value));
        return walk.hugeData(huge->id, huge->size);
    }
    if (walk.checks() && !userPropBlock(entry.kind, recordOfNearHandle(walk.op(), entry.value)))
        return walk.fail(WalkFinding::Unreadable);
    return Status::Ok;
}

Status walkList(const Walk& walk, uint16_t list)
{
    if (list == noNearHandle)
        return Status::Ok;
    TRY_SET(auto* const head, walk.byHandle<UserPropHead>(list));
    // This must come before the entries are visited: with a count no greater than the capacity,
    // the block checked next covers them all. A count of 5 with a capacity of 4 stops here.
    TRY(walk.require(head->capacity >= head->count && head->capacity < UserPropHead::capacityLimit));
    TRY(walk.block(head, userPropListBytes(head->capacity)));
    for (UserPropEntry& entry : std::span(reinterpret_cast<UserPropEntry*>(head + 1), head->count))
        TRY(walkEntry(walk, entry));
    return Status::Ok;
}

}

Result<void> UserPropWalkRefs(OP owner, uint16_t list, uint32_t mode, WALKCTX* context)
{
    return runWalk(owner, mode, *context, [&](const Walk& walk) { return walkList(walk.in("UserProp"), list); });
}

Result<void> UserPropCheck(OP owner, uint16_t list, uint32_t mode, WALKCTX* context)
{
    // Only the low word of the mode is replaced by Check; the caller's flags in the high word are
    // kept.
    return UserPropWalkRefs(owner, list, MAKELONG(uint16_t(WalkMode::Check), HIWORD(mode)), context);
}

}
