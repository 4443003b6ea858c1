// What layers and groups have in common: an ordered list of objects, from the back
// to the front, and the messages that ask about it and change its order.
//
// The lists hold near offsets, which in a damaged book may be anything, the
// container itself included. Pointers to members come only from here.
// The bodies lie in base/books/layers/.
#pragma once

#include "base/model/layer.h"
#include "base/model/requests.h"
#include "base/model/stored.h"
#include "base/tables/classkinds.h"
#include "base/tables/objectclass.h"

#include <optional>
#include <vector>

namespace base {

struct Answer;

inline bool isLayer(const void* record) { return record && isLayer(classOf(record)); }

inline bool isGroup(const void* record) { return record && classOf(record) == ObjectClass::Group; }

#pragma GCC visibility push(default)

// The drawn object that begins there, as large as its class needs; null when there is none.
OP objectAt(const void* anyOfSegment, uint16_t nearOffset);
// The same, or a hotword.
OP scriptedObjectAt(const void* anyOfSegment, uint16_t nearOffset);

// The layer or group that owns it; null while it is in none, or where the book is damaged.
OP containerOf(OP object);
// The near offsets that a layer or group lists, and the objects there: Damaged when one is none.
std::vector<uint16_t> offsetsOfContainer(OP container);
Result<std::vector<OP>> objectsOfContainer(OP container);
// The layer's list from now on, with room for that many. A failure changes nothing.
Status setMembersOfLayer(OP layer, std::span<const uint16_t> members, size_t capacity);
// The list of a layer or group, with just the room that it needs. A failure changes nothing. Afterwards adoptMembers
// makes it the owner of all in the list.
Status setMembersOfContainer(OP container, std::span<const uint16_t> members);
void adoptMembers(OP container);

// All in its ID table: members of groups and hotwords too. To those in the page's texts of record fields no
// container leads, since their fields lie on the background.
std::vector<OP> scriptedObjectsOf(OP layer);

// The answer to a message that both kinds of container answer alike; nothing for any other.
std::optional<Result<ARG>> answerAsContainer(OP container, StoreMessage message, ARG first, ARG second);
// The answer to Property::Objects. BufferTooSmall comes with the count too.
Answer copyListOfObjects(OP container, ListedObject* objects, size_t room);

// The number of groups round an object; and how deep a group is in itself, which is 1 without groups in it.
int groupsAround(OP object);
Result<int> depthOfGroup(OP object);

// What lies in an object comes and goes with it: the members of a group at any depth, and the hotwords
// of a field. These put them into the layer's ID table, and take them out.
Status enterContentsOfObject(OP object);
void removeContentsOfObject(OP object);

// Stands around whatever goes down into a group. In a damaged book a group may contain itself, and several may list
// each other many times over; loading a page finds that out, but pages are searched and imported without being loaded.
// So this counts the groups that lie one within the other, and those seen since the outermost: too many of either end
// the work with a status.
class [[nodiscard]] GroupNesting {
public:
    GroupNesting();
    ~GroupNesting();
    GroupNesting(const GroupNesting&) = delete;
    GroupNesting& operator=(const GroupNesting&) = delete;

    Status status() const;
};

#pragma GCC visibility pop

}
