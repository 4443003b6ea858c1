// Groups, and how objects get into and out of containers: layers and groups.
//
// The bounds of a group enclose those of its members. It remembers where they all
// stood when that was last worked out, and scales them from there, so that many
// small changes of size don't add up their rounding.
// The bodies lie in base/graphics/groups/.
#pragma once

#include "base/model/graphic.h"
#include "common/result.h"

#include <span>

namespace base {

struct GroupMember {
    Stored<uint16_t> object;  // near offset
    Stored<RECT16> bounds;    // within the group's frame
};
static_assert(liesInPlace<GroupMember>(10));

struct GroupRecord : GraphicRecord {
    uint8_t autoRadioButtons : 1, : 7;
    uint8_t moreFlags;
    Stored<uint16_t> memberCount;
    Stored<RECT16> frame;      // its bounds when those of the members were noted
    Stored<uint16_t> members;  // near offset of the GroupMember table, from the back to the front; 0: none
};
static_assert(liesInPlace<GroupRecord>(48));

inline GroupRecord& groupOf(OP group) { return *static_cast<GroupRecord*>(group); }

#pragma GCC visibility push(default)

// No more than the table's block holds; empty where the group is damaged. Good until the members change.
std::span<GroupMember> membersOfGroup(OP group);
// The table from now on; the members' owner is the caller's business. A failure changes nothing.
Status setMembersOfGroup(OP group, std::span<const GroupMember> members);
// Where a member stands when the group has these bounds, going by the notes.
RECT16 placeOfMember(OP group, const GroupMember& member, RECT16 bounds);
// Frees a group that no container lists, and leaves its members as they are.
void freeGroupAlone(OP group);
// After members have come, gone or changed their bounds. The groups round it follow.
void recomputeGroupBounds(OP group);

// The place in the drawing order of its layer or group, or -1.
int ObjectIndexInParent(OP object);
// Afterwards it has no owner. 0 when it was not listed.
Result<int> ObjectUnlinkFromParent(OP object);
// An index beyond the end puts it in front of all.
Result<void> ObjectInsertInContainer(OP object, OP container, uint16_t index);
// In front of all that is there. When that fails the object stays where it was.
Result<void> ObjectMoveToContainer(OP object, OP container);

#pragma GCC visibility pop

}
