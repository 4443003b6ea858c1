// The steps of which every class's answer to the walk consists. Nothing here trusts the
// record: also while references are collected, what is followed is looked at first.

#include "base/model/walk.h"

#include "base/model/classes.h"
#include "base/model/scripts.h"
#include "base/model/userproperties.h"
#include "base/tables/storemessage.h"

namespace base {
namespace {

// The beginning of a script that lies in its record's segment: the size of the compiled
// block, then that block. The size of the source and the source follow it.
struct NearScriptHead {
    // A script with a higher version is refused as damaged, since its layout can't be known here.
    static constexpr uint16_t newestVersion = 568;

    // Counts the bytes that follow this field, not the field itself.
    Stored<uint16_t> compiledSize;
    Stored<uint16_t> version;
    Stored<uint32_t> messageMask;
    Stored<uint16_t> offsets[3];
};
// The struct is laid over stored bytes, so it must have no padding: 2 + 2 + 4 + 3 * 2 = 14.
static_assert(liesInPlace<NearScriptHead>(14));

// Looks at the sizes step by step, each only after the bytes that hold it are known to be there.
// With 100 compiled and 40 source bytes, the size of the source lies at 102, the first check
// covers 104 bytes and the last one 144.
Status checkNearScript(const Walk& walk, uint16_t nearOffset)
{
    constexpr size_t sizeBytes = sizeof(uint16_t);
    TRY_SET(auto* const start, walk.near<Stored<uint16_t>>(nearOffset));
    const size_t compiledSize = *start;
    TRY(walk.block(start, compiledSize + 2 * sizeBytes));
    // Without this, a very small compiledSize would let the head be read past the bytes just
    // checked.
    TRY(walk.require(compiledSize + 2 * sizeBytes >= sizeof(NearScriptHead)));

    const auto& head = *reinterpret_cast<const NearScriptHead*>(start);
    TRY(walk.require(head.version <= NearScriptHead::newestVersion));
    // An offset may equal compiledSize, which is the end of the compiled block, but not go beyond
    // it.
    for (const uint16_t offset : head.offsets)
        TRY(walk.require(offset <= compiledSize));
    const size_t sourceSize = loadNumber<uint16_t>(reinterpret_cast<const std::byte*>(start + 1) + compiledSize);
    TRY(walk.require(compiledSize + sourceSize <= nearScriptLimit));
    return walk.block(start, compiledSize + sourceSize + 2 * sizeBytes);
}

}

// Changes a copy only, so the name holds for the checks made through the result and the caller's
// own walk keeps its name.
Walk Walk::in(const char* structureName) const
{
    Walk walk = *this;
    walk.structureName_ = structureName;
    return walk;
}

Walk Walk::about(uint32_t data) const
{
    Walk walk = *this;
    walk.data_ = data;
    return walk;
}

// True means go on into this segment. While collecting, the context counts how often it was met:
// only the first time gives true, so segments that refer to each other don't make the walk run in
// circles. A count of 0 ends the walk as Damaged.
Result<bool> Walk::enter() const
{
    if (!collects())
        return true;
    TRY_SET(const uint32_t times,
            context_->reportReference(classOf(record_), handleOfRecord(record_), WalkReference::Segment, 0));
    if (times == 0)
        return Status::Damaged;
    return times == 1;
}

// A check comes to each segment by itself.
Status Walk::child(Stored<OH>& handle) const
{
    // Collecting goes down into the child at once; the other modes treat only the handle, through
    // link.
    if (handle == 0)
        return Status::Ok;
    return collects() ? visit(handle) : link(handle);
}

// Unlike child, this never goes into the record: collecting just hands the handle to the context.
Status Walk::link(Stored<OH>& handle) const
{
    if (collects())
        return context_->refer(handle);
    if (translates())
        return translate(handle);
    return context_->hasRecord(handle) ? Status::Ok : fail(WalkFinding::BadHandle, handle);
}

// The size matters to a check alone. A translation writes the new id back into the record, which
// is why id is a reference.
Status Walk::hugeData(Stored<uint16_t>& id, uint32_t size) const
{
    if (collects())
        return reportReference(WalkReference::HugeData, id);
    if (checks())
        return context_->hasHugeData(id, size) ? Status::Ok : fail(WalkFinding::BadHugeData, id);
    TRY_SET(id, context_->translateHugeData(id));
    touch();
    return Status::Ok;
}

Status Walk::resource(ResourceType type, uint16_t storedId) const
{
    if (storedId == 0 || translates())
        return Status::Ok;
    // The type goes into the low word and the id into the high one: type 5 with id 3 is reported
    // as 0x00030005.
    if (collects())
        return reportReference(WalkReference::Resource, MAKELONG(uint16_t(type), storedId));
    return context_->hasResource(type, storedId) ? Status::Ok : fail(WalkFinding::BadResource, storedId);
}

// For a resource the record can do without. When a check finds it missing and repairs are allowed,
// the reference is set to 0 and the walk goes on; otherwise it fails.
Status Walk::dispensableResource(ResourceType type, Stored<uint16_t>& storedId) const
{
    if (!checks())
        return resource(type, storedId);
    if (storedId == 0 || context_->hasResource(type, storedId))
        return Status::Ok;
    if (!mayRepair())
        return fail(WalkFinding::BadResource);
    storedId = 0;
    touch();
    return Status::Ok;
}

// What field means depends on form: the id of a resource for Records, a near offset for Near,
// where 0 is no script.
Status Walk::script(uint16_t field, uint8_t form) const
{
    const Walk walk = in("NearScript");
    if (ScriptStorage(form) == ScriptStorage::Records)
        return walk.resource(ResourceType::Script, field);
    if (!checks())
        return Status::Ok;
    TRY(walk.require(ScriptStorage(form) == ScriptStorage::Near));
    return field ? checkNearScript(walk, field) : Status::Ok;
}

Status Walk::sharedScript(uint16_t nearOffset) const
{
    if (nearOffset == 0 || !checks())
        return Status::Ok;
    const Walk walk = in("SharedScript");
    TRY_SET(const auto* const script, walk.near<StoredResourceRef>(nearOffset));
    return walk.resource(script->type, script->storedId);
}

Status Walk::userProperties(uint16_t list) const { return UserPropWalkRefs(record_, list, mode_, context_).status(); }

// The record's class answers the message by walking its own references; an answer of 0 stops the
// walk as Damaged.
Status Walk::visit(OH record) const
{
    TRY_SET(const ARG wentOn, context_->send(record, StoreMessage::WalkReferences, mode_, toArg(context_)));
    return wentOn ? Status::Ok : Status::Damaged;
}

Status Walk::visitNear(uint16_t nearOffset) const
{
    // A near offset shares the segment of its record, so the high word is taken from the record's
    // handle: 0x00120008 and offset 0x40 give 0x00120040.
    return visit(MAKELONG(nearOffset, HIWORD(handleOfRecord(record_))));
}

// The context is asked last, when the pointer and the number of stored bytes have already passed.
Status Walk::block(const void* from, size_t bytes) const
{
    const bool isThere = from && storedBytesFrom(from) >= bytes && context_->mayLookAt(bytes);
    return isThere ? Status::Ok : fail(WalkFinding::Unreadable);
}

Result<std::string_view> Walk::text(const void* from) const
{
    if (const auto found = storedText(from); from && found && context_->mayLookAt(found->size()))
        return found;
    return fail(WalkFinding::Unreadable);
}

Status Walk::nearText(uint16_t offset) const
{
    return offset ? text(ObjNearToOP(record_, offset)).status() : Status::Ok;
}

// Never returns Ok: it gives the error of the report if there is one, and Damaged otherwise.
// Callers can therefore return its result directly.
Status Walk::fail(WalkFinding kind, uint32_t data) const
{
    context_->errorKind = kind;
    context_->structureName = structureName_;
    context_->data = data;
    TRY(context_->report(record_, mode_));
    return Status::Damaged;
}

// The text takes the place of the structure's name in the report. The result is dropped, so a
// warning doesn't stop the walk.
void Walk::warn(const char* text, uint32_t data) const { in(text).fail(WalkFinding::Warning, data); }

// Quietly: renumbering and repairs are no changes that a script has made.
void Walk::touch() const { touchQuietly(record_); }

Status Walk::reportReference(WalkReference kind, uint32_t value) const
{
    TRY_SET(const uint32_t taken, context_->reportReference(classOf(record_), handleOfRecord(record_), kind, value));
    return taken ? Status::Ok : Status::Damaged;
}

Status Walk::translate(Stored<OH>& handle) const
{
    if (handle == 0)
        return Status::Ok;
    TRY_SET(handle, context_->translateHandle(handle));
    touch();
    return Status::Ok;
}

}
