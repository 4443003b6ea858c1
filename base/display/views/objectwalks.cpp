// Walking the objects of layers and groups.

#include "base/display/inner/objects.h"

#include "base/model/containers.h"
#include "base/model/group.h"
#include "base/model/layer.h"
#include "base/model/textrecords.h"

namespace base {
namespace {

// More than a segment can hold. Damaged groups may list each other, and themselves, many times over.
constexpr int mostObjects = 0x10000 / sizeof(GraphicRecord);

// Collects the objects that a layer or group shows or hides, depth first and in member order. A
// group that draws its members isn't listed; its members stand in its place, and a hidden group
// makes them count as hidden. The counter runs over the whole walk, so each walk needs a Gatherer
// of its own.
class Gatherer {
public:
    explicit Gatherer(OP segment) : segment_(segment) {}

    void add(uint16_t nearOffset, bool inVisibleGroup, int depth)
    {
        const OP object = ObjNearToOP(segment_, nearOffset);
        // Groups count as well as plain objects, but an offset that leads nowhere doesn't. Past
        // the limit the size is 0, so the object is skipped.
        const size_t size = object && ++met_ <= mostObjects ? storedBytesFrom(object) : 0;
        if (size < sizeof(GraphicRecord))
            return;
        const CLASSROW& row = ClassRowOfObject(object);
        // The bytes must cover a GraphicRecord before the class is looked up, and the whole
        // instance of that class before anything else is read.
        if (size < row.constants.instanceSize)
            return;
        const bool shows = inVisibleGroup && graphicOf(object).visible;
        if (!row.has(Behaviour::DrawsMembers))
            found.push_back({object, &row, shows});
        else if (depth <= deepestGroup)
            addMembers(object, shows, depth + 1);
    }

    void addMembers(OP group, bool shows, int depth)
    {
        for (const GroupMember& member : membersOfGroup(group))
            add(member.object, shows, depth);
    }

    std::vector<PlacedObject> found;

private:
    OP segment_;
    int met_ = 0;
};

}

std::vector<PlacedObject> objectsOfLayer(OP layer)
{
    Gatherer gatherer(layer);
    for (const uint16_t member : membersOfLayer(layer))
        gatherer.add(member, true, 0);
    // A member isn't moved by a plain return, so without std::move the vector would be copied.
    return std::move(gatherer.found);
}

std::vector<PlacedObject> objectsOfGroup(OP group)
{
    Gatherer gatherer(group);
    // Depth 1, as if the group itself had been met at depth 0. Groups around it have no say in
    // what shows.
    gatherer.addMembers(group, graphicOf(group).visible, 1);
    return std::move(gatherer.found);
}

OP outermostGroup(OP object)
{
    OP outermost = nullptr;
    // The bound ends the climb when damaged records contain each other. Null comes back for an
    // object outside any group.
    for (int depth = 0; depth <= deepestGroup; depth++) {
        object = containerOf(object);
        if (!isGroup(object))
            break;
        outermost = object;
    }
    return outermost;
}

bool drawsTextDirect(OP object, const CLASSROW& row)
{
    return row.has(Behaviour::Text) && fieldOf(object).drawTextDirect;
}

}
