// The directory of an open book: where its segments are.
//
// Its blocks are read when somebody asks for a segment below them, and stay in
// memory while the book is open (4 MB at most). They are written by a save only.
#pragma once

#include "base/objfile/format.h"
#include "base/objfile/inner/cache.h"
#include "base/objfile/objfile.h"

#include <functional>
#include <memory>
#include <vector>

namespace base {

// What a copy of a segment takes in a file.
struct StoredSize {
    uint32_t imageBytes = 0;
    uint32_t bytes = 0;  // with its tables; 0: they were never read
    bool withTables = false;
};

// A segment, whether it is in memory or not.
struct SegmentSlot : BlockSlot {
    ObjSegment* segment = nullptr;  // in memory
    StoredSize inBook, inTemporary;
    uint16_t number = 0;
    uint16_t mainClass = 0;
    bool isUnreadable = false;  // the book says so
};

constexpr int directoryLevels = 4;

// Block of a level: the digits of a segment's number that lead to it say which.
struct DirBlock {
    uint32_t bookPos = 0;
    uint16_t segments = 0;  // below it
    bool isFull = false;
    bool isUnreadable = false;  // the book says so
    bool isLoaded = false;
    bool isChanged = false;

    bool exists() const { return bookPos || isLoaded; }
};

// As the block above holds it.
DirEntry entryOf(const DirBlock& block, int level);

struct DirLeaf {
    SegmentSlot slots[entriesOfBlock];
};

class Directory {
public:
    // Reads a block of the book.
    using ReadBlock = std::function<Result<void>(uint32_t position, void* to, uint32_t bytes)>;

    explicit Directory(ReadBlock read);

    // Of a book: what its header says about the root.
    void openRoot(uint32_t position, uint16_t segments, bool isFull);

    // Null when its leaf isn't in memory or holds no such segment.
    SegmentSlot* findLoaded(uint16_t number) const
    {
        DirLeaf* const leaf = leaves_[number & 0xFFF].get();
        return leaf ? &leaf->slots[number >> 12] : nullptr;
    }
    // Reads what it needs. SegmentMissing; Damaged: another one lies in its place.
    Result<SegmentSlot*> find(uint16_t number);
    // A free entry; its number is set. It counts only after `added`.
    Result<SegmentSlot*> findFree();
    void added(uint16_t number);
    void removed(uint16_t number);
    // The entry will be written by the next save.
    void changed(uint16_t number) { block(3, number).isChanged = true; }

    DirBlock& block(int level, uint16_t number) { return blocks_[start(level) + (number & mask(level))]; }
    const DirBlock& block(int level, uint16_t number) const
    {
        return const_cast<Directory*>(this)->block(level, number);
    }
    // Of a block that is loaded.
    std::vector<std::byte> write(int level, uint16_t index) const;
    Result<void> load(int level, uint16_t index);

    // All segments that are known now: those never asked for are left out.
    template<class Visit> void forLoaded(Visit visit)
    {
        for (const auto& leaf : leaves_)
            if (leaf)
                for (SegmentSlot& slot : leaf->slots)
                    if (!slot.isEmpty())
                        visit(slot);
    }

    static constexpr uint16_t blockBytes(int level) { return level == 3 ? leafBytes : nodeBytes; }

private:
    static constexpr uint16_t mask(int level) { return uint16_t((1 << 4 * level) - 1); }
    static constexpr size_t start(int level) { return ((size_t{1} << 4 * level) - 1) / 15; }

    Result<void> descend(uint16_t number);
    int chooseChild(int level, uint16_t index);

    ReadBlock read_;
    std::vector<DirBlock> blocks_;                  // level by level
    std::vector<std::unique_ptr<DirLeaf>> leaves_;  // by the lower digits of their segments
};

}
