// An object that has been read looks at itself, as it would in a check of the book. Its class knows which
// numbers its record may hold; what it points at has been made by the reader, and is taken to be there.

#include "base/authoring/inner/elements.h"

#include "base/model/classes.h"
#include "base/model/containers.h"
#include "base/model/group.h"
#include "base/model/walk.h"
#include "base/tables/storemessage.h"

namespace base {
namespace {

struct Inspector : WALKCTX {
    bool foundDamage = false;

    Result<uint32_t> reportReference(ObjectClass, OH, WalkReference, uint32_t) override { return 1u; }
    Status refer(OH) override { return Status::Ok; }
    Result<OH> translateHandle(OH record) override { return record; }
    Result<uint16_t> translateHugeData(uint16_t id) override { return id; }
    bool hasRecord(OH) override { return true; }
    bool hasResource(ResourceType, uint16_t) override { return true; }
    bool hasHugeData(uint16_t, uint32_t) override { return true; }

    Result<ARG> send(OH record, StoreMessage message, ARG first, ARG second) override
    {
        return sendMessage(file, record, message, first, second);
    }

    Status report(OP, uint32_t) override
    {
        foundDamage |= errorKind != WalkFinding::Warning;
        return Status::Ok;
    }
};

}

Status inspect(OP object)
{
    Inspector inspector;
    inspector.file = fileOfRecord(object);
    (void)sendMessage(object, StoreMessage::WalkReferences, uint16_t(WalkMode::Check) | WALK_MAY_REPAIR, &inspector);
    if (inspector.foundDamage)
        return Status::Damaged;
    if (isGroup(object))
        for (const GroupMember& member : membersOfGroup(object))
            TRY(inspect(objectAt(object, member.object)));
    return Status::Ok;
}

}
