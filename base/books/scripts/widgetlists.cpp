// The widget lists of a layer. It has two indexes, for "before" and for "after". An index
// names a list for each message, and that the objects. All are near blocks of its segment.
//
// No list is empty, and none has an object twice.

#include "base/books/widgetlists.h"

#include "base/books/inner/scripts.h"
#include "base/books/packing.h"
#include "base/model/blocks.h"
#include "base/model/classes.h"
#include "base/model/compaction.h"
#include "base/model/containers.h"
#include "base/model/graphic.h"
#include "base/model/handlercache.h"
#include "base/model/layer.h"
#include "base/model/loaded.h"
#include "base/model/requests.h"
#include "base/model/scripthandlers.h"
#include "base/model/walk.h"
#include "base/store/objectvalues.h"
#include "base/tables/storemessage.h"
#include "base/value/heap.h"
#include "base/value/stack.h"
#include "common/guards.h"
#include "platform/letters.h"

#include <algorithm>
#include <set>

namespace base {
namespace {

// Entries by which a full table grows, so that not every append has to resize the block.
constexpr uint16_t growth = 4;

// Head of a block whose entries follow it directly. The first `count` entries are in use, and the
// block has room for `capacity`. With room for four it takes 4 + 4 * 4 = 20 bytes.
struct Index {
    struct Entry {
        // Compared before the name, to spare reading the list of each message that can't match.
        Stored<uint16_t> nameHash;
        // Offset of the message's NameList in the same segment. It is 0 only within removeObject,
        // as the mark of an entry about to go.
        Stored<uint16_t> list;
    };

    Stored<uint16_t> count, capacity;
};
static_assert(liesInPlace<Index>(4) && liesInPlace<Index::Entry>(4));

// Head of the objects that handle one message, laid out as an index is: entries directly behind
// the head, 6 + 4 * 8 = 38 bytes with room for four.
struct NameList {
    struct Entry {
        Stored<uint32_t> id;
        // The classes at the time of listing. For a notification addListeners asks the objects
        // themselves again and takes only the id from here.
        Stored<ObjectClass> objectClass, layerClass;
    };

    // Offset of the message's name, a near text of its own that freeList frees along with the
    // list.
    Stored<uint16_t> name;
    Stored<uint16_t> count, capacity;
};
static_assert(liesInPlace<NameList>(6) && liesInPlace<NameList::Entry>(8));

// An index or a list, checked. Good until it grows.
template<class Head> struct Table {
    using Entry = typename Head::Entry;

    // Null when there is no table. The entries are empty then, so loops over them and removeIf
    // need no test of their own.
    Head* head = nullptr;
    std::span<Entry> entries;

    // Offset 0 is an empty one.
    static Result<Table> at(OP layer, uint16_t offset)
    {
        Table table;
        if (!offset)
            return table;
        TRY_SET(table.head, storedNear<Head>(layer, offset));
        TRY_SET(const std::span room, storedBehind<Entry>(table.head, table.head->capacity));
        // A count above the capacity would let the entries reach beyond the room behind the head,
        // so such a table is refused as a whole.
        if (table.head->count > room.size())
            return Status::Damaged;
        table.entries = room.first(table.head->count);
        return table;
    }

    // The table may move, or come to be.
    static Status append(OP layer, Stored<uint16_t>& offset, Entry entry)
    {
        // `offset` is the place that names the table, in the layer, in an index entry or in a
        // local variable. It is updated when the block moves or is first made.
        TRY_SET(Table table, at(layer, offset));
        const size_t count = table.entries.size();
        // Without a table the count is 0, so the first append makes room for 4 entries. The fifth
        // finds count and capacity both 4 and resizes to 8.
        if (!table.head || count == table.head->capacity) {
            const auto size = uint32_t(sizeof(Head) + (count + growth) * sizeof(Entry));
            TRY_SET(offset, table.head ? resizeNearBlock(layer, offset, size) : newNearBlock(layer, size));
            // The block may lie elsewhere now, so the head is fetched again before anything is
            // written through it. Only the capacity is set: a new block has to come zeroed, as the
            // count below is merely raised.
            TRY_SET(table.head, storedNear<Head>(layer, offset));
            table.head->capacity = uint16_t(count + growth);
        }
        // Written by way of the head, because `entries` may still view the old place and ends
        // before the new entry anyway.
        reinterpret_cast<Entry*>(table.head + 1)[count] = entry;
        ++table.head->count;
        touchQuietly(layer);
        return Status::Ok;
    }

    void removeIf(auto goes)
    {
        // The entries that stay move to the front in their old order, and remove_if answers the
        // leftover tail. The capacity remains: with two of five gone, the count is 3 and the room
        // still 8, ready for later appends.
        const size_t gone = std::ranges::remove_if(entries, goes).size();
        if (gone == 0)
            return;
        entries = entries.first(entries.size() - gone);
        head->count = uint16_t(entries.size());
        touchQuietly(head);
    }
};

constexpr MessageCategory categories[] = {MessageNotifyBefore, MessageNotifyAfter};

// Slot 0 is "before" and slot 1 "after"; a category other than MessageNotifyAfter leads to slot 0.
// The answer is a reference so that append can store the offset of a new or moved index in the
// layer itself.
Stored<uint16_t>& indexOf(OP layer, uint16_t category)
{
    return layerOf(layer).widgetLists[category == MessageNotifyAfter];
}

Result<std::string_view> nameOf(OP layer, const Table<NameList>& list)
{
    // An index entry has to name a list, so a missing one is damage here and not an empty answer.
    return list.head ? storedText(ObjNearToOP(layer, list.head->name)) : Status::Damaged;
}

bool holds(const Table<NameList>& list, uint32_t id)
{
    return std::ranges::any_of(list.entries, [&](const NameList::Entry& entry) { return entry.id == id; });
}

// Null: nobody wants to hear of it.
Result<Index::Entry*> findMessage(OP layer, uint16_t category, uint16_t hash, const char* name)
{
    TRY_SET(const auto index, Table<Index>::at(layer, indexOf(layer, category)));
    // For some names the hash settles nothing. Then each entry is compared by name, whatever its
    // hash.
    const bool anyHash = !HashTellsName(name);
    for (Index::Entry& entry : index.entries) {
        if (entry.nameHash != hash && !anyHash)
            continue;
        TRY_SET(const auto list, Table<NameList>::at(layer, entry.list));
        TRY_SET(const std::string_view listed, nameOf(layer, list));
        // An equal hash isn't proof, as two names may share one. The entry answered lies in the
        // index itself and is good only until the index grows.
        if (sameName(listed.data(), name))
            return &entry;
    }
    return {nullptr};
}

// Offset 0 names no block, which covers a list that never got its name and a layer without an
// index. A failure to free is dropped, since the callers are cleaning up and have nobody to tell.
void freeBlock(OP layer, uint16_t offset)
{
    if (offset)
        (void)freeNearBlock(layer, offset);
}

void freeList(OP layer, uint16_t offset)
{
    const auto list = Table<NameList>::at(layer, offset);
    if (!list || !list->head)
        return;
    // The name goes first, because its offset stands in the list's own block.
    freeBlock(layer, list->head->name);
    freeBlock(layer, offset);
}

void freeIndex(OP layer, uint16_t offset)
{
    const auto index = Table<Index>::at(layer, offset);
    if (!index)
        return;
    // The lists go before the index, whose entries are what leads to them.
    for (const Index::Entry& entry : index->entries)
        freeList(layer, entry.list);
    freeBlock(layer, offset);
}

Status addHandler(OP layer, const HandlerVisitor::Handler& handler)
{
    const NameList::Entry object{handler.objectId, classOf(handler.object), classOf(layer)};
    TRY_SET(Index::Entry* const known, findMessage(layer, handler.category, handler.nameHash, handler.name));
    if (known) {
        TRY_SET(const auto list, Table<NameList>::at(layer, known->list));
        // A second handler for the same message in one script adds nothing, which keeps each
        // object in a list once.
        return holds(list, object.id) ? Status::Ok : Table<NameList>::append(layer, known->list, object);
    }

    Stored<uint16_t> offset;
    // The list gets its object and its name before the index learns of it. If a step fails the
    // guard frees what there is, and the index never names a list without a name.
    TRY(Table<NameList>::append(layer, offset, object));
    AtExit undo([&] { freeList(layer, offset); });
    TRY_SET(const auto list, Table<NameList>::at(layer, offset));
    TRY_SET(list.head->name, ObjSetNearString(layer, uint16_t{0}, handler.name));
    TRY(Table<Index>::append(layer, indexOf(layer, handler.category), {handler.nameHash, offset}));
    undo.cancel();
    return Status::Ok;
}

// Takes the object out of both indexes. An index that loses its last entry keeps its block, with a
// count of 0, so a nonzero offset in the layer doesn't prove that anybody listens.
Status removeObject(OP layer, uint32_t id)
{
    for (const MessageCategory category : categories) {
        TRY_SET(auto index, Table<Index>::at(layer, indexOf(layer, category)));
        for (Index::Entry& entry : index.entries) {
            TRY_SET(auto list, Table<NameList>::at(layer, entry.list));
            list.removeIf([&](const NameList::Entry& object) { return object.id == id; });
            // An emptied list is freed at once, but its entry is only marked with 0. Removing the
            // entry here would shift the others under the loop.
            if (list.entries.empty())
                freeList(layer, std::exchange(entry.list, 0));
        }
        index.removeIf([](const Index::Entry& entry) { return entry.list == 0; });
    }
    return Status::Ok;
}

// The object is asked to name its handlers, and the visitor passes each of them to addHandler.
// Should that fail, the object is taken out of every list again rather than left in some of them.
Status addObject(OP layer, OP object)
{
    struct Adding {
        OP layer;
        Status status = Status::Ok;
    } adding{layer};
    const HandlerVisitor visitor{[](void* context, const HandlerVisitor::Handler& handler) -> int {
                                     auto& to = *static_cast<Adding*>(context);
                                     to.status = addHandler(to.layer, handler);
                                     // Nonzero asks the scan to stop. A later handler would
                                     // otherwise overwrite the failure with its own status.
                                     return to.status != Status::Ok;
                                 },
                                 &adding};
    const Status scanned = sendMessage(object, StoreMessage::ScanHandlers, &visitor).status();
    // A script that can't be read hears of nothing, but must not keep its page from being shown.
    if (adding.status == Status::Ok && (scanned == Status::Ok || scanned == Status::Damaged))
        return Status::Ok;
    removeObject(layer, scriptedOf(object).id);
    // The failure to add comes first, since the scan may have ended just because the visitor
    // stopped it.
    return adding.status == Status::Ok ? scanned : adding.status;
}

// Calls back with the name and the objects of each message.
Status forEachList(OP layer, uint16_t category, auto visit)
{
    TRY_SET(const auto index, Table<Index>::at(layer, indexOf(layer, category)));
    for (const Index::Entry& entry : index.entries) {
        TRY_SET(const auto list, Table<NameList>::at(layer, entry.list));
        TRY_SET(const std::string_view name, nameOf(layer, list));
        visit(name, list);
    }
    return Status::Ok;
}

// `make` answers the value of an element, as value functions do.
template<class Element> Result<VALUE> listOf(ENVPACKET* packet, const std::vector<Element>& elements, auto make)
{
    const HeapSection section(packet->heap);
    VALUE list;
    // The list starts empty and grows by one value at a time. Every failure on the way is reported
    // as NoMemory, whatever caused it.
    if (!VALUEnewSTACK(packet, &list, 0))
        return Status::NoMemory;
    for (const Element& element : elements)
        if (VALUE value; !make(&value, element) || !STACKpushOne(packet, list, value))
            return Status::NoMemory;
    return list;
}

// The head is checked before the size of the block is worked out from its capacity, and only then
// is the table opened in the usual way. A list with room for four claims 38 bytes.
template<class Head> Result<Table<Head>> checkTable(const Walk& walk, uint16_t offset)
{
    TRY_SET(Head* const head, walk.near<Head>(offset));
    TRY(walk.require(head->count <= head->capacity));
    TRY(walk.block(head, sizeof(Head) + head->capacity * sizeof(typename Head::Entry)));
    return Table<Head>::at(walk.op(), offset);
}

Status checkIndex(const Walk& walk, uint16_t offset)
{
    if (!offset)
        return Status::Ok;
    TRY_SET(const auto index, checkTable<Index>(walk, offset));
    for (const Index::Entry& entry : index.entries) {
        TRY_SET(auto list, checkTable<NameList>(walk, entry.list));
        TRY(walk.nearText(list.head->name));
        // An id is stale when the layer has no such object any more. The first stale one names the
        // complaint, but mending removes all of them in one go.
        const auto isGone = [&](const NameList::Entry& object) { return !findObjectOfLayer(walk.op(), object.id); };
        if (const auto gone = std::ranges::find_if(list.entries, isGone); gone != list.entries.end())
            TRY(walk.about(gone->id).requireOrMend(false, [&] { list.removeIf(isGone); }));
    }
    return Status::Ok;
}

Status addListeners(NotificationRecord& record, OP layer, uint16_t category, uint16_t hash)
{
    TRY_SET(const Index::Entry* const entry, findMessage(layer, category, hash, record.message.c_str()));
    // A layer that doesn't know the message gives offset 0, hence an empty table and no listeners.
    TRY_SET(const auto list, Table<NameList>::at(layer, entry ? entry->list.get() : 0));
    for (const NameList::Entry& listed : list.entries)
        if (const OP object = findObjectOfLayer(layer, listed.id))
            record.listeners.push_back({listed.id, classOf(object), classOf(layer)});
    return Status::Ok;
}

}

// Collects who is to hear of a message, from the layer itself and then from its backgrounds. Null
// means that nobody is.
Result<std::unique_ptr<NotificationRecord>> findListeners(VALUE layer, const MSGPACKET& message)
{
    std::vector<OP> layers;
    for (const LAYERENTRY* entry = layerEntryOf(layer); entry && entry->record; entry = entry->background)
        if (indexOf(entry->record, MessageNotifyBefore) || indexOf(entry->record, MessageNotifyAfter))
            layers.push_back(entry->record);
    if (layers.empty())
        return {nullptr};

    auto record = std::make_unique<NotificationRecord>();
    record->message = message.name;
    for (const OP each : layers)
        TRY(addListeners(*record, each, MessageNotifyBefore, message.hashBefore));
    // All "before" listeners of all layers come first, then all "after" ones, and this marks the
    // border. With two before and three after there are five listeners, and firstAfter is 2.
    record->firstAfter = record->listeners.size();
    for (const OP each : layers)
        TRY(addListeners(*record, each, MessageNotifyAfter, message.hashAfter));
    // A layer may have an index and yet nobody for this message. The caller gets null for that as
    // well, never an empty record.
    if (record->listeners.empty())
        record.reset();
    return record;
}

Result<void> CdbAddToWidgetLists(OP object)
{
    const OP layer = principalOf(object);
    const Status added = isLayer(layer) ? addObject(layer, object) : Status::Ok;
    // Purged even after a failure, as the lists may have been changed and restored by then.
    HCachePurge();
    return added;
}

Result<void> CdbRemoveFromWidgetLists(OP object)
{
    const OP layer = principalOf(object);
    // An object whose principal isn't a layer is in no list, so there is nothing to remove and no
    // error.
    const Status removed = isLayer(layer) ? removeObject(layer, scriptedOf(object).id) : Status::Ok;
    HCachePurge();
    return removed;
}

Result<void> CdbRebuildWidgetLists(OP layer)
{
    auto& lists = layerOf(layer).widgetLists;
    // The old indexes are set aside, not freed, so that the new ones start from nothing and the
    // old can return if the rebuilding fails.
    uint16_t unwanted[] = {std::exchange(lists[0], 0), std::exchange(lists[1], 0)};
    Status added = Status::Ok;
    std::set<OP> known;  // a damaged layer may list one thousands of times
    const auto enumerated = forEachObject(layer, {}, [&](OP object) {
        // The hotwords of a background's record fields lie with a page.
        if (principalOf(object) == layer && known.insert(object).second)
            added = addObject(layer, object);
        return added != Status::Ok;
    });
    const Status outcome = added == Status::Ok ? enumerated.status() : added;
    for (size_t n = 0; n < std::size(unwanted); n++)
        freeIndex(layer, outcome == Status::Ok ? unwanted[n] : std::exchange(lists[n], unwanted[n]).get());
    HCachePurge();
    TRY(outcome);
    return {};
}

void freeWidgetLists(OP layer)
{
    for (Stored<uint16_t>& index : layerOf(layer).widgetLists)
        freeIndex(layer, std::exchange(index, 0));
}

// Goes by the lists, not by the script: it answers the messages under which the object is listed.
// An object outside a layer gets an empty list.
Result<VALUE> CdbWidgetListToStack(OP object, ENVPACKET* packet, uint16_t category)
{
    std::vector<std::string> names;
    if (const OP layer = principalOf(object); isLayer(layer))
        TRY(forEachList(layer, category, [&](std::string_view name, const Table<NameList>& list) {
            if (holds(list, scriptedOf(object).id))
                names.emplace_back(name);
        }));
    return listOf(packet, names, [&](VALUE* out, const std::string& name) { return newString(packet, out, name); });
}

Result<VALUE> CdbLayerWidgetListToStack(OP layer, ENVPACKET* packet, VALUE layerReference)
{
    // Answers nonzero to the first handler of whatever name, which is enough to know that a script
    // has one.
    const HandlerVisitor any{[](void*, const HandlerVisitor::Handler&) { return 1; }};
    std::vector<ListedObject> objects;
    // The lists aren't consulted here; each object is scanned anew. One whose scan fails is left
    // out without ending the enumeration.
    TRY(forEachObject(layer, {}, [&](OP object) {
        const Result<ARG> hasOne = sendMessage(object, StoreMessage::ScanHandlers, &any);
        if (hasOne && *hasOne && principalOf(object) == layer)
            objects.push_back({classOf(object), scriptedOf(object).id});
        return false;
    }));
    return listOf(packet, objects, [&](VALUE* out, const ListedObject& object) {
        return VALUEnewGRAPHIC(packet, out, layerReference, object.objectClass, ObjectBy::Id, object.id);
    });
}

// `list` is the offset of one of the two indexes, not of a single message's list. 0 passes as a
// layer without that index.
Result<void> CdbCheckWidgetList(OP layer, uint16_t list, uint32_t mode, WALKCTX* context)
{
    return runWalk(layer, mode, *context, [&](const Walk& walk) { return checkIndex(walk.in("WidgetList"), list); });
}

// Works from the outside in: index, then each list, then its name. An offset is handed to follow
// before the code reads through it, since follow takes it by reference and may change it.
Status copyWidgetLists(Packing& packing, OP layer)
{
    for (Stored<uint16_t>& place : layerOf(layer).widgetLists) {
        TRY(packing.follow(place));
        TRY_SET(const auto index, Table<Index>::at(layer, place));
        for (Index::Entry& entry : index.entries) {
            TRY(packing.follow(entry.list));
            TRY_SET(NameList* const list, storedNear<NameList>(layer, entry.list));
            TRY(packing.follow(list->name));
        }
    }
    return Status::Ok;
}

}
