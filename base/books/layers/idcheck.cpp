// The ID table's part in the walk through a book. It leads the walk to every object,
// and mends what it can: entries without a record go, and ids become unique,
// ordered and lower than the next one to be given out.

#include "base/books/inner/layers.h"

#include "base/model/graphic.h"
#include "base/model/viewer.h"

#include <algorithm>

namespace base {
namespace {

// More entries would not fit 64 KB.
constexpr size_t capacityLimit = 10923;

// The walk enters through walkIdTable, which validates the table's head and array before any entry
// is read. A walk that doesn't check merely visits the listed records; one that does hands over to
// IdCheck, whose stages build on each other. Entries without a usable record are zeroed, the
// zeroed ones squeezed out, ids mended, and only then is each entry compared with its record and
// the record visited. Mending needs a walk that may repair; without that, a bad entry makes the
// walk fail. The id counter belongs to the table's owner, so idsOf fetches both together.
bool isWindowSegment(OP owner) { return classOf(owner) == ObjectClass::WindowSegment; }

// Viewers keep their id in a different record type from the scripted objects, so the class decides
// where to look. The record must not be null.
Stored<uint32_t>& ownId(OP record)
{
    return classOf(record) == ObjectClass::Viewer ? viewerOf(record).id : scriptedOf(record).id;
}

// The table and the next id of a layer or window segment.
struct Ids {
    OP table;
    Stored<uint32_t>* next;
};

// A layer keeps its next id in the object table, a window segment in its own record. A layer that
// lacks either table ends in BadValue, just as an owner of another class does.
Result<Ids> idsOf(const Walk& walk, OP owner)
{
    if (!owner)
        return walk.fail(WalkFinding::NoOwner);
    if (isLayer(owner) && idTableOfLayer(owner) && objectTableOfLayer(owner))
        return Ids{idTableOfLayer(owner), &objectTableOfLayer(owner)->nextId};
    if (isWindowSegment(owner)) {
        TRY_SET(WindowSegmentRecord * segment, walk.at<WindowSegmentRecord>(owner));
        if (const OP table = tableAt<IDTABLE>(owner, segment->idTable, ObjectClass::IdTable))
            return Ids{table, &segment->nextId};
    }
    return walk.fail(WalkFinding::BadValue);
}

class IdCheck {
public:
    IdCheck(const Walk& walk, IDTABLE& table, Stored<uint32_t>& nextId) : walk_(walk), table_(table), nextId_(nextId) {}

    Status run()
    {
        TRY(findBadEntries());
        if (walk_.mayRepair())
            dropEmptyEntries();
        // Mending may use up one fresh id per entry, so that many must remain. The sum is taken in
        // 64 bits because it could wrap in 32: with 5 entries a next id of 4294967290 still
        // passes, with 6 it does not.
        if (uint64_t{nextId_} + table_.count > UINT32_MAX) {
            walk_.warn("Running out of legal ObjIDs.", nextId_);
            return Status::Damaged;
        }
        if (walk_.mayRepair()) {
            mendDifferingIds();
            mendDuplicateIds();
        }
        return checkEntries();
    }

private:
    std::span<IdEntry> entries() const { return idTableEntries(&table_); }
    OP recordOf(const IdEntry& entry) const { return listedRecordAt(&table_, entry.object); }

    // Zero only marks the entry as empty. The array keeps its length until dropEmptyEntries, so
    // indexes and spans held by findBadEntries stay valid.
    void clear(IdEntry& entry) const
    {
        entry.object = 0;
        walk_.touch();
    }

    uint32_t freshId()
    {
        const uint32_t id = nextId_;
        ++nextId_;
        return id;
    }

    // Entry and record change together, or checkEntries would find them differing. The entry must
    // have a record, which holds once findBadEntries and dropEmptyEntries have run.
    void renumber(IdEntry& entry, uint32_t id) const
    {
        entry.id = id;
        ownId(recordOf(entry)) = id;
        walk_.touch();
    }

    // Of several entries for one record, the one with the record's own id stays.
    bool isSound(IdEntry& entry, std::span<IdEntry> later) const
    {
        const OP record = recordOf(entry);
        if (!record) {
            // Something scripted is stored there, but listedRecordAt does not accept it for this
            // kind of table. The warning tells this case from an entry that leads nowhere; both
            // are unsound.
            if (storedNear<ScriptedRecord>(&table_, entry.object))
                walk_.warn("Bad ObjType for Segment of this type.", entry.id);
            return false;
        }
        for (IdEntry& other : later) {
            if (other.object != entry.object)
                continue;
            // Two entries with ids 5 and 8 for a record that says 8: the first is unsound and gets
            // cleared by the caller, the second stays. If the record says 5, the first stays and
            // clears the second. If neither id matches, the last entry is left for
            // mendDifferingIds.
            if (!walk_.mayRepair() || entry.id != ownId(record))
                return false;
            clear(other);
        }
        return true;
    }

    Status findBadEntries() const
    {
        const auto all = entries();
        for (size_t i = 0; i < all.size(); i++) {
            if (all[i].object == 0 || isSound(all[i], all.subspan(i + 1)))
                continue;
            if (!walk_.mayRepair())
                return walk_.fail(WalkFinding::Unreadable, all[i].id);
            clear(all[i]);
        }
        return Status::Ok;
    }

    void dropEmptyEntries()
    {
        // The survivors move to the front in their old order and the count shrinks by the length
        // of the tail; the capacity stays as it is.
        const auto dropped = std::ranges::remove_if(entries(), [](const IdEntry& entry) { return entry.object == 0; });
        table_.count -= int64_t(dropped.size());
        // The next id is raised above the ids in the entries and those in the records, since
        // either may survive the mending. It is worked out in 64 bits because 4294967295 + 1 would
        // wrap to 0.
        uint64_t next = nextId_;
        for (const IdEntry& entry : entries())
            next = std::max({next, uint64_t{entry.id} + 1, uint64_t{ownId(recordOf(entry))} + 1});
        if (!dropped.empty() || next != nextId_) {
            nextId_ = uint32_t(std::min<uint64_t>(next, noObjectId));
            walk_.touch();
        }
    }

    void mendDifferingIds()
    {
        const auto all = entries();
        for (size_t i = 0; i < all.size(); i++) {
            const uint32_t own = ownId(recordOf(all[i]));
            if (all[i].id == own)
                continue;
            // Strictly between the neighbours, so that an accepted id keeps the order. The left
            // neighbour has been mended by now, the right one not yet.
            const auto fitsHere = [&](uint32_t id) {
                return (i == 0 || all[i - 1].id < id) && (i + 1 == all.size() || id < all[i + 1].id);
            };
            walk_.warn("Chainging bad ObjID.", own);
            // The record's id is preferred, then the entry's. With entries 2, 5, 9 and a middle
            // record that says 7, the entry becomes 7; if the record says 12, it is given 5
            // instead. A fresh id may land out of order here, which the later sort puts right.
            renumber(all[i], fitsHere(own) ? own : fitsHere(all[i].id) ? all[i].id.get() : freshId());
        }
    }

    void sortEntries() const
    {
        const auto byId = [](const IdEntry& a, const IdEntry& b) { return a.id < b.id; };
        if (!std::ranges::is_sorted(entries(), byId)) {
            // Stable, so that of several entries with one id the earlier keeps its place, and with
            // it the id.
            std::ranges::stable_sort(entries(), byId);
            walk_.touch();
        }
    }

    // Sorting first brings equal ids together, so comparing with the last kept id is enough. Ids
    // 3, 3, 7 with next id 9 become 3, 9, 7, and the second sort makes that 3, 7, 9.
    void mendDuplicateIds()
    {
        sortEntries();
        std::optional<uint32_t> taken;
        for (IdEntry& entry : entries()) {
            if (entry.id.get() != taken) {
                taken = entry.id;
            } else {
                renumber(entry, freshId());
                walk_.warn("Changing duplicate ObjID.", nextId_);
            }
        }
        sortEntries();
    }

    Status checkEntries() const
    {
        // A copy: an object that mends itself may move the array.
        const std::vector<IdEntry> all(entries().begin(), entries().end());
        for (size_t i = 0; i < all.size(); i++) {
            const uint32_t id = all[i].id;
            const OP record = recordOf(all[i]);
            if (!record)
                return walk_.in("Null OO in table.").fail(WalkFinding::Unreadable, id);
            const bool inOrder = i == 0 || all[i - 1].id < id;
            // Runs after any mending, so a walk that may repair is held to the same rules as one
            // that may not.
            TRY(walk_.in("Invalid ObjID.").about(id).require(id < nextId_ && id == ownId(record) && inOrder));
            TRY(walk_.about(id).visitNear(all[i].object));
        }
        return Status::Ok;
    }

    const Walk& walk_;
    IDTABLE& table_;
    // Refers to the counter inside the owner's stored record, so drawing a fresh id changes the
    // book directly.
    Stored<uint32_t>& nextId_;
};

}

// The table's owner decides what an offset may lead to: viewers for a window segment, scripted
// objects otherwise. Null means that the entry has no usable record.
OP listedRecordAt(OP table, uint16_t nearOffset)
{
    const OP owner = principalOf(table);
    if (!owner || !isWindowSegment(owner))
        return scriptedObjectAt(table, nearOffset);
    const auto viewer = lockNear(table, nearOffset);
    return viewer && classOf(viewer->op()) == ObjectClass::Viewer && viewer->as<ViewerRecord>() ? viewer->op()
                                                                                                : nullptr;
}

Status walkIdTable(const Walk& walk)
{
    TRY_SET(IDTABLE * table, walk.record<IDTABLE>());
    const OP owner = principalOf(table);
    if (!owner || !(isLayer(owner) || isWindowSegment(owner)))
        return walk.fail(WalkFinding::NoOwner);
    TRY(walk.require(table->capacity >= table->count && (table->capacity == 0 || table->entries != noNearHandle)));
    // A window segment's table may leave its owner at 0; a layer's table has its link followed in
    // either case.
    if (isLayer(owner) || table->owner != 0)
        TRY(walk.link(table->owner));
    if (table->count != 0) {
        if (table->capacity >= capacityLimit)
            return walk.fail(WalkFinding::Unreadable);
        TRY(walk.block(ObjNearHandleToOP(table, table->entries), table->count * sizeof(IdEntry)));
    }

    if (walk.checks()) {
        TRY_SET(const Ids ids, idsOf(walk, owner));
        return IdCheck(walk, *table, *ids.next).run();
    }
    // Size and entries are fetched anew in each round, since no copy is held across the visits.
    for (size_t i = 0; i < idTableEntries(table).size(); i++) {
        const IdEntry entry = idTableEntries(table)[i];
        if (!listedRecordAt(table, entry.object))
            return walk.fail(WalkFinding::Unreadable, entry.id);
        TRY(walk.visitNear(entry.object));
    }
    return Status::Ok;
}

Result<OP> WalkResolveRecord(OP anyOfSegment, uint32_t mode, WALKCTX* walk)
{
    if (const OP principal = principalOf(anyOfSegment))
        return principal;
    return Walk(anyOfSegment, mode, *walk).fail(WalkFinding::NoOwner);
}

// The table is sorted by id, not by offset, so this search is linear. Offset 0 marks an empty
// entry and is never matched; on failure the caller's id is left unwritten.
Result<void> WalkIdOfHandle(OP owner, uint16_t object, uint32_t mode, WALKCTX* context, uint32_t* id)
{
    const Walk walk(owner, mode, *context);
    TRY_SET(const Ids ids, idsOf(walk, principalOf(owner)));
    for (const IdEntry& entry : idTableEntries(ids.table)) {
        if (object != 0 && entry.object == object) {
            *id = entry.id;
            return {};
        }
    }
    return walk.fail(WalkFinding::BadValue);
}

}
