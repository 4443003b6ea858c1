// The walk through a book: StoreMessage::WalkReferences goes from record to record,
// to collect what they refer to, to translate handles after a compacting save, or
// to look for damage. Every class answers it for its own record, like this:
//
//     Status walkThing(const Walk& walk)
//     {
//         TRY_SET(Thing* thing, walk.record<Thing>());
//         TRY(walk.userProperties(thing->userProperties));     // these know all three modes
//         TRY(walk.resource(ResourceType::Icon, thing->icon));
//         return walk.checks() ? walk.require(thing->style <= 63) : Status::Ok;
//     }
//     ...
//     case StoreMessage::WalkReferences: return answerWalk(status, record, first, second, walkThing);
//
// A step that answers a failure has reported it already: pass it on and no more.
#pragma once

#include "base/model/resources.h"
#include "base/objfile/objfile.h"
#include "common/result.h"
#include "common/stored.h"

#include <string_view>

namespace base {

// The message's first argument is a mode and any of the flags.
enum class WalkMode : uint16_t { Collect, Translate, Check };
enum WalkFlags : uint32_t {
    WALK_MAY_REPAIR = 1 << 16,
    WALK_CHECKS_RESOURCE_TYPE = 1 << 17,
    WALK_ONE_RESOURCE_SEGMENT = 1 << 20,
    WALK_TRUSTS_TEXT_PAGE = 1 << 21,  // a background doesn't look for the page whose texts it holds
};

enum class WalkReference : uint16_t {
    Segment = 11,            // the record itself takes part
    HugeData = 13,           // value: the id
    Resource = 14,           // value: id << 16 | type
    ResourceTable = 0xFFFE,  // value: count << 16 | type
};

enum class WalkFinding : uint16_t {
    None = 0,
    Unreadable = 1,
    BadOffset = 2,
    BadHandle = 3,
    BadResource = 4,
    BadHugeData = 5,
    BadValue = 6,
    NoOwner = 8,
    Warning = 9,  // doesn't fail the check
};

#pragma GCC visibility push(default)

// Whoever leads a walk: the message's second argument. Classes use it through Walk.
struct WALKCTX {
    ObjFile file = 0;
    ResourceType walkedType{};  // of the table that the walk is under

    // What report() is to tell.
    WalkFinding errorKind = WalkFinding::None;
    const char* structureName = nullptr;
    uint32_t data = 0;

    virtual ~WALKCTX() = default;

    // For WalkReference::Segment the answer is how often the record has been met now.
    virtual Result<uint32_t> reportReference(ObjectClass reporterClass, OH reporter, WalkReference kind,
                                             uint32_t value) = 0;
    // A record that is only pointed at, not walked into. 0 is good.
    virtual Status refer(OH record) = 0;
    virtual Result<OH> translateHandle(OH record) = 0;
    virtual Result<uint16_t> translateHugeData(uint16_t id) = 0;
    virtual Result<ARG> send(OH record, StoreMessage message, ARG first, ARG second) = 0;

    virtual bool hasRecord(OH record) = 0;
    virtual bool hasResource(ResourceType type, uint16_t storedId) = 0;
    virtual bool hasHugeData(uint16_t id, uint32_t size) = 0;
    // False: parts of a damaged record lie over each other, or it would have less to look at.
    virtual bool mayLookAt(size_t) { return true; }
    // Fails only when the finding can't be written down.
    virtual Status report(OP record, uint32_t mode) = 0;
};

// One record's part in a walk. Cheap to copy.
class Walk {
public:
    Walk(OP record, uint32_t mode, WALKCTX& context) : record_(record), mode_(mode), context_(&context) {}

    bool collects() const { return uint16_t(mode_) == uint16_t(WalkMode::Collect); }
    bool translates() const { return uint16_t(mode_) == uint16_t(WalkMode::Translate); }
    bool checks() const { return uint16_t(mode_) == uint16_t(WalkMode::Check); }
    bool mayRepair() const { return checks() && mode_ & WALK_MAY_REPAIR; }
    uint32_t mode() const { return mode_; }
    WALKCTX& context() const { return *context_; }
    OP op() const { return record_; }

    // The same walk, whose findings name a structure, or give a value (the object's id) where
    // they have none of their own.
    Walk in(const char* structureName) const;
    Walk about(uint32_t data) const;

    // Steps for all three modes.

    // First step of a segment's principal record. False: it has been collected before, and is done.
    Result<bool> enter() const;
    // A record of another segment that is reached only from here: collected in its turn. 0 is none.
    Status child(Stored<OH>& handle) const;
    // One that is only pointed at, like the book or an owner.
    Status link(Stored<OH>& handle) const;
    Status hugeData(Stored<uint16_t>& id, uint32_t size) const;
    // A stored id of 0 is none. The second forgets a missing resource when it may repair.
    Status resource(ResourceType type, uint16_t storedId) const;
    Status dispensableResource(ResourceType type, Stored<uint16_t>& storedId) const;
    // A record's script field, and the two bits that tell its form.
    Status script(uint16_t field, uint8_t form) const;
    // The near offset of a StoredResourceRef, or 0.
    Status sharedScript(uint16_t nearOffset) const;
    Status userProperties(uint16_t list) const;
    // Passes the walk on, in its mode.
    Status visit(OH record) const;
    Status visitNear(uint16_t nearOffset) const;

    // What lies in a block of the book, in any mode; else Unreadable.

    Status block(const void* from, size_t bytes) const;
    template<class R> Result<R*> at(void* from) const
    {
        TRY(block(from, sizeof(R)));
        return static_cast<R*>(from);
    }
    template<class R> Result<R*> record() const { return at<R>(record_); }
    template<class R> Result<R*> near(uint16_t offset) const { return at<R>(ObjNearToOP(record_, offset)); }
    template<class R> Result<R*> byHandle(uint16_t handle) const { return at<R>(ObjNearHandleToOP(record_, handle)); }
    Result<std::string_view> text(const void* from) const;
    // Of a near offset; 0 is good.
    Status nearText(uint16_t offset) const;

    // Findings

    Status require(bool holds) const { return holds ? Status::Ok : fail(WalkFinding::BadValue); }
    Status fail(WalkFinding kind) const { return fail(kind, data_); }
    Status fail(WalkFinding kind, uint32_t data) const;
    void warn(const char* text, uint32_t data) const;
    // What doesn't hold is mended when that is allowed, else it is a BadValue.
    Status requireOrMend(bool holds, auto mend) const
    {
        if (holds || !mayRepair())
            return require(holds);
        mend();
        touch();
        return Status::Ok;
    }
    // After a change to the record's segment.
    void touch() const;

private:
    Status reportReference(WalkReference kind, uint32_t value) const;
    Status translate(Stored<OH>& handle) const;

    OP record_;
    uint32_t mode_;
    WALKCTX* context_;
    const char* structureName_ = nullptr;
    uint32_t data_ = 0;
};

#pragma GCC visibility pop

// The steps take a const Walk& and answer a Status. Modes that we don't know ask for nothing.
Result<void> runWalk(OP record, uint32_t mode, WALKCTX& context, auto steps)
{
    const Walk walk(record, mode, context);
    return walk.collects() || walk.translates() || walk.checks() ? statusOf(steps(walk)) : Status::Ok;
}

// A handler's answer to the message.
ARG answerWalk(STATUS* status, OP record, ARG first, ARG second, auto steps)
{
    answer(status, [&] { return runWalk(record, uint32_t(first), *reinterpret_cast<WALKCTX*>(second), steps); });
    return *status == 0;
}

}
