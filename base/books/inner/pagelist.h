// The order of a book's pages, and of its backgrounds. Each list is a directory in the
// book's segment; it names chunks, which have segments of their own and hold the entries.
//
// Between calls:
// - The directory tells how many entries each chunk holds, so that a position is found
//   with one chunk in memory.
// - No chunk holds more than the directory's limit. Empty ones stay.
#pragma once

#include "base/model/book.h"
#include "base/model/store.h"
#include "base/model/stored.h"
#include "base/tables/objectclass.h"

#include <functional>

namespace base {

class Walk;

struct ChunkHead {
    static constexpr uint16_t capacityLimit = 5040;

    uint8_t holdsPages : 1, isChunk : 1, : 6;
    Stored<uint16_t> capacity, count;
};
static_assert(liesInPlace<ChunkHead>(5));

struct DirectoryHead {
    static constexpr uint16_t capacityLimit = 10922;

    Stored<uint16_t> capacity, count;
    Stored<uint16_t> chunkLimit;
};

struct DirectoryEntry {
    Stored<uint16_t> count;
    Stored<OH> chunk;
};
static_assert(liesInPlace<DirectoryHead>(6) && liesInPlace<DirectoryEntry>(6));

struct ListShape {
    ObjectClass layerClass;
    uint16_t chunkCapacity;
    uint16_t directoryCapacity, directoryGrowth;
    uint16_t nameBuckets;
};

constexpr ListShape shapeOf(LayerList list)
{
    return list == LayerList::Pages ? ListShape{ObjectClass::Page, 256, 32, 16, 32}
                                    : ListShape{ObjectClass::Background, 64, 4, 2, 16};
}

// A locked chunk whose block holds what its head says.
class Chunk {
public:
    static Result<Chunk> of(OP record);
    // A new, empty one.
    static Result<OH> make(ObjFile file, LayerList list);

    OP op() const { return head_; }
    bool isFull() const { return head_->count == head_->capacity; }
    std::span<ListEntry> entries() const { return {reinterpret_cast<ListEntry*>(head_ + 1), head_->count}; }

    // All three touch it.
    void insert(size_t index, const ListEntry& entry) const;
    void remove(size_t index, size_t count = 1) const;
    void write(size_t index, const ListEntry& entry) const;

private:
    explicit Chunk(ChunkHead* head) : head_(head) {}

    ChunkHead* head_;
};

ListEntry listEntryOf(const LayerCreation& layer, LayerList list);
// Leaves it in lastLookup, and answers its handle.
OH noteLookup(const ListEntry& entry, uint16_t position);

// An entry of a list. Its chunk stays in memory; the entry is there until the list changes.
struct ListPlace {
    RecordLock lock;
    Chunk chunk;
    uint16_t chunkIndex;
    uint16_t index;  // in the chunk
    uint16_t position;

    const ListEntry& entry() const { return chunk.entries()[index]; }
};

enum class Direction { Forward, Backward };

// One of the lists of a locked book, whose directory has been looked at. Not to be kept
// while others may change the list. What isn't there is NotFound.
class PageList {
public:
    using Wanted = std::function<bool(const ListEntry&)>;

    static Result<PageList> of(OP book, LayerList list);
    // Gives a new book the directory and one empty chunk.
    static Status make(OP book, LayerList list);

    std::span<DirectoryEntry> directory() const { return {reinterpret_cast<DirectoryEntry*>(head_ + 1), head_->count}; }
    uint32_t size() const;

    Result<ListPlace> at(uint32_t position) const;
    // The first that is wanted, beginning with the one at that position.
    Result<ListPlace> find(const Wanted& wanted, uint32_t from = 0, Direction direction = Direction::Forward) const;
    Result<ListPlace> findNumber(uint32_t number) const;
    Result<ListPlace> findLayer(OH layer) const;

    // Behind the end is at the end. After a failure the order is as it was.
    Status insert(uint32_t position, const ListEntry& entry);
    void remove(const ListPlace& place) const;

private:
    PageList(OP book, LayerList list, DirectoryHead* head) : book_(book), list_(list), head_(head) {}

    // The chunk's first entry, whether it has one or not.
    Result<ListPlace> openChunk(size_t chunkIndex) const;
    template<auto column> Result<ListPlace> findInChunk(size_t chunkIndex, uint32_t key) const;
    template<auto column> Result<ListPlace> findByKey(uint32_t key, uint32_t likelyPosition) const;
    size_t chunkOf(uint32_t position) const;

    Status addChunk(size_t chunkIndex);
    Status moveEntries(size_t fromChunk, size_t first, size_t count, size_t toChunk, size_t place) const;
    Status makeRoom(size_t chunkIndex);

    OP book_;
    LayerList list_;
    DirectoryHead* head_;
};

// The book's answers to FindPage, NavigatePages, FindLayerPosition and SetPageSkipped.
Result<OH> BookPageLookup(OP book, PageBy by, ARG key);
Result<OH> BookPageNavigate(OP book, PageBy by, uint16_t start, uint16_t fallback);
Result<uint16_t> findLayerPosition(OP book, LayerList list, OH layer);
Result<int> setPageSkipped(OP book, uint32_t number, bool skipped);

// The directory's part in the book's walk.
Status walkDirectory(const Walk& walk, uint16_t nearOffset);

}
