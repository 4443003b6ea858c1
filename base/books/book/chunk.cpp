// The class of the chunks that the lists of pages and backgrounds consist of.

#include "base/books/inner/pagelist.h"

#include "base/model/answer.h"
#include "base/model/classes.h"
#include "base/model/loaded.h"
#include "base/model/walk.h"
#include "base/store/objectvalues.h"
#include "base/tables/storemessage.h"
#include "base/value/stack.h"
#include "pcode/property.h"
#include "util/config.h"

#include <algorithm>

namespace base {
namespace {

// Keeps a run of list entries in one segment: a ChunkHead and, right behind it, room for a fixed
// number of ListEntry, whose total size is worked out here. PTableMsgProc sends walks to walkChunk
// and other messages to handleMessage, which has Chunk::of check the head before it touches an
// entry. Entries stand without gaps in front, and the changes to them end in touchQuietly. A chunk
// doesn't know its place in the list, so findPage takes the position of its first entry from
// lastLookup, which it then overwrites.
constexpr uint32_t chunkBytes(size_t capacity) { return uint32_t(sizeof(ChunkHead) + capacity * sizeof(ListEntry)); }

Status initialise(OP record, LayerList list)
{
    // The whole chunk must fit before the head is written, since the head promises that capacity
    // to later readers.
    TRY(storedArray<std::byte>(record, chunkBytes(shapeOf(list).chunkCapacity)));
    *static_cast<ChunkHead*>(record) = {list == LayerList::Pages, true, shapeOf(list).chunkCapacity, 0};
    return Status::Ok;
}

Result<size_t> indexWhere(const Chunk& chunk, auto field, uint32_t key)
{
    const auto entries = chunk.entries();
    // The first match wins. In a chunk of pages, a search by background therefore finds the first
    // page that has it.
    const auto found = std::ranges::find_if(entries, [&](const ListEntry& entry) { return entry.*field == key; });
    if (found == entries.end())
        return Status::NotFound;
    return size_t(found - entries.begin());
}

// The position that it leaves counts on from the one that was there: that of the chunk's first entry.
Result<OH> findPage(const Chunk& chunk, PageBy by, uint32_t key)
{
    // For PageBy::Index the key is the index itself, counted within this chunk; the other kinds
    // replace it by a search.
    size_t index = key;
    if (by == PageBy::Id || by == PageBy::BackgroundId) {
        TRY_SET(index, indexWhere(chunk, by == PageBy::Id ? &ListEntry::number : &ListEntry::background, key));
    } else if (by != PageBy::Index) {
        internalError(852);
        return Status::NotFound;
    }
    if (index >= chunk.entries().size())
        return Status::NotFound;
    // If lastLookup.index was 40 for the chunk's first entry, index 3 gives position 43.
    return noteLookup(chunk.entries()[index], uint16_t(lastLookup.index + index));
}

OH insertLayer(const Chunk& chunk, uint16_t index, const LayerCreation& layer)
{
    if (chunk.isFull()) {
        internalError(722);
        return 0;
    }
    const bool holdsPages = static_cast<const ChunkHead*>(chunk.op())->holdsPages;
    const ListEntry entry = listEntryOf(layer, holdsPages ? LayerList::Pages : LayerList::Backgrounds);
    // An index past the end appends: 9 in a chunk of 5 entries becomes 5.
    chunk.insert(std::min<size_t>(index, chunk.entries().size()), entry);
    return entry.layer;
}

// The same buffer serves both directions: it is the source when writes is set and the target
// otherwise.
Status accessEntry(const Chunk& chunk, uint16_t index, bool writes, ListEntry& buffer)
{
    if (index >= chunk.entries().size())
        return Status::NotFound;
    if (writes)
        chunk.write(index, buffer);
    else
        buffer = chunk.entries()[index];
    return Status::Ok;
}

bool collectReferences(const Chunk& chunk, LayerCollection& request)
{
    // toSkip and toAdd are counted down in the caller's request, so the next chunk goes on where
    // this one ended. With toSkip 5 and toAdd 3, a chunk of 4 matching entries leaves 1 and 3; the
    // next one skips one entry and adds three.
    const bool wantsPages = request.layerClass == ObjectClass::Page;
    for (const ListEntry& entry : chunk.entries()) {
        if (request.toAdd == 0)
            break;
        // Tested before the skipping, so pages of other backgrounds don't use up toSkip.
        if (wantsPages && request.background != noLayerNumber && entry.background != request.background)
            continue;
        if (request.toSkip > 0) {
            request.toSkip--;
            continue;
        }
        VALUE layer;
        // In a chunk of backgrounds, number is the background's own number, hence the other kind
        // of key.
        const PageBy by = wantsPages ? PageBy::Id : PageBy::BackgroundId;
        if (!VALUEnewLAYER(request.packet, &layer, request.book, request.layerClass, by, entry.number)
            || !STACKpushFront(request.packet, request.stack, layer))
            return false;
        request.toAdd--;
    }
    return true;
}

Result<int> setSkipped(const Chunk& chunk, uint32_t number, bool skipped)
{
    TRY_SET(const size_t index, indexWhere(chunk, &ListEntry::number, number));
    // Changed in a copy and put back by Chunk::write, which also touches the segment.
    ListEntry entry = chunk.entries()[index];
    entry.skipped = skipped;
    chunk.write(index, entry);
    return 1;
}

Status walkChunk(const Walk& walk)
{
    TRY_SET(const bool isFirstVisit, walk.enter());
    if (!isFirstVisit)
        return Status::Ok;
    TRY_SET(auto* const head, walk.record<ChunkHead>());
    // The capacity is limited before a size is computed from it, and the count before the span is
    // formed.
    TRY(walk.require(head->capacity >= head->count && head->capacity <= ChunkHead::capacityLimit));
    TRY(walk.block(head, chunkBytes(head->capacity)));
    const std::span entries(reinterpret_cast<ListEntry*>(head + 1), head->count);
    if (walk.checks()) {
        TRY(walk.require(head->isChunk));
        // listEntryOf gives backgrounds a background of 0, so another value there is a finding.
        TRY(walk.require(head->holdsPages
                         || std::ranges::all_of(entries, [](auto& entry) { return entry.background == 0; })));
    }
    for (ListEntry& entry : entries)
        TRY(entry.layer != 0 ? walk.child(entry.layer) : walk.fail(WalkFinding::BadHandle));
    return Status::Ok;
}

Answer handleMessage(OP record, StoreMessage message, ARG first, ARG second)
{
    // Comes before Chunk::of, because a new segment has no valid head yet.
    if (message == StoreMessage::Initialise)
        return initialise(record, LayerList(second));
    const auto chunk = Chunk::of(record);
    // A damaged chunk still lets itself be freed; to other messages it answers with the error.
    if (!chunk)
        return message == StoreMessage::Free ? Status::Ok : chunk.status();
    switch (message) {
    case StoreMessage::FindPage:
        return findPage(*chunk, PageBy(first), uint32_t(second));
    case StoreMessage::InsertListEntry:
        return insertLayer(*chunk, uint16_t(first), *pointerIn<const LayerCreation>(second));
    case StoreMessage::FindLayerPosition:
        return indexWhere(*chunk, &ListEntry::layer, OH(second));
    case StoreMessage::RemoveListEntry:
        // An index past the end removes the last entry: 9 among 5 becomes 4. An empty chunk stays
        // as it is.
        if (const size_t count = chunk->entries().size())
            chunk->remove(std::min<size_t>(uint16_t(first), count - 1));
        return 0;
    case StoreMessage::AccessListEntry:
        // The low word of first is the index; a high word other than 0 asks for writing.
        return accessEntry(*chunk, LOWORD(first), HIWORD(first) != 0, *pointerIn<ListEntry>(second));
    case StoreMessage::CollectLayerReferences:
        return collectReferences(*chunk, *pointerIn<LayerCollection>(first));
    case StoreMessage::SetPageSkipped:
        return setSkipped(*chunk, uint32_t(first), second & 1);
    default:
        return 0;
    }
}

}

Result<Chunk> Chunk::of(OP record)
{
    TRY_SET(auto* const head, storedAt<ChunkHead>(record));
    // Room for the full capacity is checked, not just for the entries in use, so that insert can
    // fill the chunk up without asking again.
    TRY(storedBehind<ListEntry>(head, head->capacity));
    if (head->count > head->capacity)
        return Status::Damaged;
    return Chunk(head);
}

Result<OH> Chunk::make(ObjFile file, LayerList list)
{
    TRY_SET(const OH chunk,
            ask(ObjNewSeg, file, uint16_t(ObjectClass::PageList), chunkBytes(shapeOf(list).chunkCapacity)));
    // A segment that couldn't be initialised is freed here, so the caller gets either a usable
    // chunk or an error.
    if (const auto done = sendMessage(file, chunk, StoreMessage::Initialise, 0, list); !done) {
        (void)ask(ObjFreeSeg, file, chunk);
        return done.status();
    }
    return chunk;
}

void Chunk::insert(size_t index, const ListEntry& entry) const
{
    assert(!isFull() && index <= head_->count);
    // The count goes up first so that entries() takes in the free slot. Inserting at 1 among 4
    // entries moves 1 to 3 up to 2 to 4, from the back because the ranges overlap.
    ++head_->count;
    std::ranges::copy_backward(entries().subspan(index, head_->count - index - 1), entries().end());
    write(index, entry);
}

void Chunk::remove(size_t index, size_t count) const
{
    assert(index + count <= head_->count);
    // Removing 2 at index 1 from 5 entries moves 3 and 4 down to 1 and 2, and the count becomes 3.
    // What lies behind the count isn't cleared.
    std::ranges::copy(entries().subspan(index + count), &entries()[index]);
    head_->count -= int64_t(count);
    touchQuietly(head_);
}

void Chunk::write(size_t index, const ListEntry& entry) const
{
    entries()[index] = entry;
    touchQuietly(head_);
}

ListEntry listEntryOf(const LayerCreation& layer, LayerList list)
{
    // A page keeps its background's number beside its own; a background has its own number in that
    // second field.
    if (list == LayerList::Pages)
        return {layer.backgroundNumber, layer.pageNumber, layer.page, layer.skipped};
    return {0, layer.backgroundNumber, layer.background, layer.skipped};
}

OH noteLookup(const ListEntry& entry, uint16_t position)
{
    // Leaves what was found in lastLookup for the caller, who gets no more than the layer's handle
    // as the answer.
    lastLookup = {entry.layer, entry.number, position, entry.background, entry.skipped != 0};
    return entry.layer;
}

ARG PTableMsgProc(STATUS* status, OP chunk, StoreMessage message, ARG first, ARG second)
{
    if (message == StoreMessage::WalkReferences)
        return answerWalk(status, chunk, first, second, walkChunk);
    return deliver(status, [&] { return handleMessage(chunk, message, first, second); });
}

ARG PTableGetProp(STATUS* status, OP record, Property property, ARG, ARG second)
{
    if (property != Property::CountedPages)
        return 0;
    return answer(status, [&]() -> Result<ARG> {
        TRY_SET(const Chunk chunk, Chunk::of(record));
        // Counts within this one chunk, and noLayerNumber takes in pages of any background.
        // Skipped pages count too.
        return std::ranges::count_if(chunk.entries(), [background = uint32_t(second)](const ListEntry& entry) {
            return background == noLayerNumber || entry.background == background;
        });
    });
}

}
