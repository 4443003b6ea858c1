// A list of pages or backgrounds as a whole: its directory, finding entries in it, and
// keeping its chunks within their limit while entries come and go.

#include "base/books/inner/pagelist.h"

#include "base/books/layerrange.h"
#include "base/model/blocks.h"
#include "base/model/classes.h"
#include "base/model/loaded.h"
#include "base/model/walk.h"
#include "base/tables/storemessage.h"
#include "base/value/stack.h"
#include "common/guards.h"
#include "pcode/property.h"

#include <algorithm>

namespace base {
namespace {

constexpr uint32_t directoryBytes(size_t capacity)
{
    return uint32_t(sizeof(DirectoryHead) + capacity * sizeof(DirectoryEntry));
}

// The chunk in which a page was last seen, + 1. Lists are in no order of numbers, and reading
// all chunks for each look-up is too slow in a large book. It is only a hint of where to look
// first, so nobody has to keep it true, and books may share a place.
template<auto column> uint16_t& chunkHint(ObjFile file, uint32_t key)
{
    constexpr uint32_t spread = 20011;
    static uint16_t hints[65536];
    return hints[uint16_t(LOWORD(key) + HIWORD(key) + file * spread)];
}

// Sends a message or a get to each chunk in turn, while `take` says so of its answer.
Status askChunks(OP book, LayerList which, auto send, auto take)
{
    // By index: making references may reach the list again.
    for (size_t i = 0;; i++) {
        TRY_SET(const PageList list, PageList::of(book, which));
        if (i >= list.directory().size())
            return Status::Ok;
        TRY_SET(const RecordLock chunk,
                lockRecord(fileOfRecord(book), list.directory()[i].chunk, ObjectClass::PageList));
        TRY_SET(const ARG answered, send(chunk.op()));
        TRY(take(answered));
    }
}

Result<VALUE> listLayers(OP book, ENVPACKET* packet, LayerList list, uint32_t background, LayerRange range = {})
{
    BookEntry* const entry = BookFindByNumber(fileOfRecord(book));
    if (!entry)
        return emptyValue;
    LayerCollection request{
        shapeOf(list).layerClass, BookNewRefVALUE(entry), noValue, packet, range.start, range.count, background};
    const Reference counted(request.book);
    if (!VALUEnewSTACK(packet, &request.stack, 0))
        return Status::NoMemory;
    AtExit undo([&] { VALUEfree(packet, request.stack); });
    TRY(askChunks(
        book, list, [&](OP chunk) { return sendMessage(chunk, StoreMessage::CollectLayerReferences, &request); },
        [](ARG collected) { return collected ? Status::Ok : Status::Failed; }));
    undo.cancel();
    return request.stack;
}

}

Result<PageList> PageList::of(OP book, LayerList list)
{
    TRY_SET(auto* const head, storedNear<DirectoryHead>(book, bookOf(book).list(list).directory));
    TRY(storedBehind<DirectoryEntry>(head, head->capacity));
    // A chunk of fewer entries could not be split.
    if (head->count > head->capacity || head->chunkLimit < 2)
        return Status::Damaged;
    return PageList(book, list, head);
}

Status PageList::make(OP book, LayerList list)
{
    const ListShape shape = shapeOf(list);
    auto& directory = bookOf(book).list(list).directory;
    TRY_SET(directory, newNearBlock(book, directoryBytes(shape.directoryCapacity)));
    auto* const head = static_cast<DirectoryHead*>(ObjNearToOP(book, directory));
    *head = {shape.directoryCapacity, 0, shape.chunkCapacity};
    return PageList(book, list, head).addChunk(0);
}

uint32_t PageList::size() const
{
    uint32_t entries = 0;
    for (const DirectoryEntry& chunk : directory())
        entries += chunk.count;
    return entries;
}

// The number of chunks for a position behind the end.
size_t PageList::chunkOf(uint32_t position) const
{
    const auto chunks = directory();
    size_t i = 0;
    for (; i < chunks.size() && position >= chunks[i].count; i++)
        position -= chunks[i].count;
    return i;
}

Result<ListPlace> PageList::openChunk(size_t chunkIndex) const
{
    const auto chunks = directory();
    TRY_SET(RecordLock lock, lockRecord(fileOfRecord(book_), chunks[chunkIndex].chunk, ObjectClass::PageList));
    TRY_SET(const Chunk chunk, Chunk::of(lock.op()));
    uint32_t position = 0;
    for (const DirectoryEntry& before : chunks.first(chunkIndex))
        position += before.count;
    if (chunk.entries().size() != chunks[chunkIndex].count || position + chunk.entries().size() > noPosition)
        return Status::Damaged;
    return ListPlace{std::move(lock), chunk, uint16_t(chunkIndex), 0, uint16_t(position)};
}

Result<ListPlace> PageList::at(uint32_t position) const
{
    const size_t chunkIndex = chunkOf(position);
    if (chunkIndex == directory().size())
        return Status::NotFound;
    auto place = openChunk(chunkIndex);
    if (place) {
        place->index = uint16_t(position - place->position);
        place->position = uint16_t(position);
    }
    return place;
}

Result<ListPlace> PageList::find(const Wanted& wanted, uint32_t from, Direction direction) const
{
    const int step = direction == Direction::Forward ? 1 : -1;
    // Before position 0 lies one that no list has.
    for (uint32_t position = from;;) {
        TRY_SET(ListPlace place, at(position));
        const auto entries = place.chunk.entries();
        for (size_t index = place.index; index < entries.size(); index += step, position += step) {
            if (wanted(entries[index])) {
                place.index = uint16_t(index);
                place.position = uint16_t(position);
                return place;
            }
        }
    }
}

template<auto column> Result<ListPlace> PageList::findInChunk(size_t chunkIndex, uint32_t key) const
{
    if (chunkIndex >= directory().size())
        return Status::NotFound;
    TRY_SET(ListPlace place, openChunk(chunkIndex));
    const auto entries = place.chunk.entries();
    const auto found = std::ranges::find_if(entries, [&](const ListEntry& entry) { return entry.*column == key; });
    if (found == entries.end())
        return Status::NotFound;
    place.index = uint16_t(found - entries.begin());
    place.position += place.index;
    return place;
}

template<auto column> Result<ListPlace> PageList::findByKey(uint32_t key, uint32_t likelyPosition) const
{
    const ObjFile file = fileOfRecord(book_);
    const uint16_t hint = chunkHint<column>(file, key);
    if (auto place = findInChunk<column>(hint ? hint - 1 : chunkOf(std::min(likelyPosition, size() - 1)), key))
        return place;

    for (size_t i = 0; i < directory().size(); i++) {
        TRY_SET(const ListPlace first, openChunk(i));
        bool isHere = false;
        for (const ListEntry& entry : first.chunk.entries()) {
            chunkHint<column>(file, entry.*column) = uint16_t(i + 1);
            isHere |= entry.*column == key;
        }
        if (isHere)
            return findInChunk<column>(i, key);
    }
    return Status::NotFound;
}

// Most pages of most books are still where they were made.
Result<ListPlace> PageList::findNumber(uint32_t number) const { return findByKey<&ListEntry::number>(number, number); }

Result<ListPlace> PageList::findLayer(OH layer) const { return findByKey<&ListEntry::layer>(layer, 0); }

Status PageList::addChunk(size_t chunkIndex)
{
    if (head_->count == head_->capacity) {
        const size_t capacity = head_->capacity + shapeOf(list_).directoryGrowth;
        if (capacity >= DirectoryHead::capacityLimit)
            return Status::TooLarge;
        auto& offset = bookOf(book_).list(list_).directory;
        TRY_SET(offset, resizeNearBlock(book_, offset, directoryBytes(capacity)));
        head_ = static_cast<DirectoryHead*>(ObjNearToOP(book_, offset));
        head_->capacity = uint16_t(capacity);
    }
    TRY_SET(const OH chunk, Chunk::make(fileOfRecord(book_), list_));
    ++head_->count;
    const auto chunks = directory();
    std::ranges::copy_backward(chunks.subspan(chunkIndex, chunks.size() - chunkIndex - 1), chunks.end());
    chunks[chunkIndex] = {0, chunk};
    touchQuietly(book_);
    return Status::Ok;
}

Status PageList::moveEntries(size_t fromChunk, size_t first, size_t count, size_t toChunk, size_t place) const
{
    TRY_SET(const ListPlace from, openChunk(fromChunk));
    TRY_SET(const ListPlace to, openChunk(toChunk));
    const auto& room = *static_cast<const ChunkHead*>(to.chunk.op());
    if (from.chunk.op() == to.chunk.op() || room.count + count > room.capacity)
        return Status::Damaged;
    for (const ListEntry& entry : from.chunk.entries().subspan(first, count))
        to.chunk.insert(place++, entry);
    from.chunk.remove(first, count);
    directory()[fromChunk].count -= int64_t(count);
    directory()[toChunk].count += int64_t(count);
    touchQuietly(book_);
    return Status::Ok;
}

// A neighbour takes an entry when it can: chunks that are split stay half empty.
Status PageList::makeRoom(size_t chunkIndex)
{
    const auto chunks = directory();
    const size_t count = chunks[chunkIndex].count;
    if (chunkIndex > 0 && chunks[chunkIndex - 1].count < head_->chunkLimit)
        return moveEntries(chunkIndex, 0, 1, chunkIndex - 1, chunks[chunkIndex - 1].count);
    if (chunkIndex + 1 < chunks.size() && chunks[chunkIndex + 1].count < head_->chunkLimit)
        return moveEntries(chunkIndex, count - 1, 1, chunkIndex + 1, 0);
    TRY(addChunk(chunkIndex + 1));
    return moveEntries(chunkIndex, count / 2, count - count / 2, chunkIndex + 1, 0);
}

Status PageList::insert(uint32_t position, const ListEntry& entry)
{
    position = std::min(position, size());
    // Each round that makes room changes which chunk the position falls into.
    for (;;) {
        const auto chunks = directory();
        const auto isFull = [&](size_t i) { return chunks[i].count >= head_->chunkLimit; };
        size_t i = 0;
        uint32_t index = position;
        for (; i < chunks.size() && (index > chunks[i].count || (index == chunks[i].count && isFull(i))); i++)
            index -= chunks[i].count;

        if (i == chunks.size()) {
            TRY(addChunk(i));
        } else if (isFull(i)) {
            TRY(makeRoom(i));
        } else {
            TRY_SET(const ListPlace first, openChunk(i));
            if (first.chunk.isFull())
                return Status::Damaged;
            first.chunk.insert(index, entry);
            ++chunks[i].count;
            touch(book_);
            return Status::Ok;
        }
    }
}

void PageList::remove(const ListPlace& place) const
{
    place.chunk.remove(place.index);
    --directory()[place.chunkIndex].count;
    touch(book_);
}

Status walkDirectory(const Walk& whole, uint16_t nearOffset)
{
    const Walk walk = whole.in("STAB");
    TRY_SET(auto* const head, walk.near<DirectoryHead>(nearOffset));
    TRY(walk.require(head->capacity != 0 && head->capacity >= head->count
                     && head->capacity < DirectoryHead::capacityLimit));
    TRY(walk.block(head, directoryBytes(head->capacity)));
    for (DirectoryEntry& entry : std::span(reinterpret_cast<DirectoryEntry*>(head + 1), head->count)) {
        TRY(entry.chunk != 0 ? walk.child(entry.chunk) : walk.fail(WalkFinding::BadHandle));
        TRY(walk.require(!walk.checks() || entry.count <= head->chunkLimit));
    }
    return Status::Ok;
}

Result<void> BookListInsert(OP book, const LayerCreation* layer, LayerList which, uint16_t position)
{
    TRY_SET(PageList list, PageList::of(book, which));
    TRY(list.insert(position, listEntryOf(*layer, which)));
    return {};
}

Result<int> BookListRemove(OP book, LayerList which, uint16_t position)
{
    TRY_SET(const PageList list, PageList::of(book, which));
    const auto place = list.at(position > list.size() ? list.size() - 1 : position);
    if (place.status() == Status::NotFound)
        return 0;
    TRY(place);
    list.remove(*place);
    return 1;
}

Result<void> BookListEntryAt(OP book, LayerList which, ListEntry* out, uint16_t position)
{
    TRY_SET(const PageList list, PageList::of(book, which));
    if (position >= list.size())
        return Status::Damaged;
    TRY_SET(const ListPlace place, list.at(position));
    *out = place.entry();
    return {};
}

Result<VALUE> listBookLayers(OP book, ENVPACKET* packet, LayerList list, uint32_t background)
{
    return listLayers(book, packet, list, background);
}

Result<VALUE> listLayerRange(OP book, ENVPACKET* packet, LayerList list, const LayerRange* range)
{
    return listLayers(book, packet, list, noLayerNumber, range ? *range : LayerRange());
}

Result<uint32_t> countPagesOf(OP book, uint32_t background)
{
    uint32_t pages = 0;
    TRY(askChunks(
        book, LayerList::Pages, [&](OP chunk) { return getProperty(chunk, Property::CountedPages, 0, background); },
        [&](ARG counted) {
            pages += uint32_t(counted);
            return Status::Ok;
        }));
    return pages;
}

}
