// The directory of an open book.
//
// Between calls:
// - A loaded leaf has its slots; all blocks above a loaded one are loaded.
// - A block is marked as changed when one of its entries differs from the book.
//
// The number 0xFFFF names no segment, so the last leaf has one entry less.

#include "base/objfile/inner/directory.h"

#include <array>

namespace base {
namespace {

// Finds the slot of a segment by its 16-bit number, or a free slot for a new one, in a tree whose
// blocks are read when first needed. The way down takes one hexadecimal digit at each level; load
// turns a stored block into the entries of its children or, at the last level, into slots. The
// counts and full marks in the blocks guide findFree, which leaves the counts alone: added and
// removed adjust them along the whole way. A block is written with the positions its children have
// at that moment, so the children need their places in the book first.
constexpr uint32_t capacity(int level, uint16_t index)
{
    const uint32_t all = 65536u >> 4 * level;
    return index == (1 << 4 * level) - 1 ? all - 1 : all;
}

}

Directory::Directory(ReadBlock read) : read_(std::move(read)), blocks_(start(directoryLevels)), leaves_(4096) {}

// Reads nothing: the root is known only by its place until the first load fetches it. With
// position 0 that load makes an empty root.
void Directory::openRoot(uint32_t position, uint16_t segments, bool isFull)
{
    blocks_[0] = {.bookPos = position, .segments = segments, .isFull = isFull};
}

// Decodes a block once. isLoaded is set at the very end, so a block whose reading or checking
// failed is read again by the next call.
Result<void> Directory::load(int level, uint16_t index)
{
    DirBlock& loaded = block(level, index);
    if (loaded.isLoaded)
        return {};
    if (loaded.isUnreadable)
        return Status::ReadFailed;
    std::array<std::byte, leafBytes> bytes;
    const std::span stored = std::span(bytes).first(blockBytes(level));
    if (loaded.bookPos != 0)
        TRY(read_(loaded.bookPos, bytes.data(), blockBytes(level)));
    // A script that heard of a part of the book may have wanted the same block meanwhile.
    if (loaded.isLoaded)
        return {};

    RecordReader reader{stored};
    if (level < 3) {
        // Without a place in the book there is nothing to decode: bytes stays unfilled, the
        // children are left as they are, and the block then counts as loaded.
        for (int digit = 0; loaded.bookPos != 0 && digit < entriesOfBlock; digit++) {
            DirEntry entry;
            reader.fields(entry);
            if (entry.bookPos != 0 && entry.storedSize != blockBytes(level + 1))
                return Status::Damaged;
            // Overwrites the child whole. That is right only while this block isn't loaded,
            // because then no child is either; a second decoding would wipe out loaded states and
            // changed counts. At level 1, index 0x1 and digit 2 give child 0x21.
            block(level + 1, uint16_t(index | digit << 4 * level)) = {.bookPos = entry.bookPos,
                                                                      .segments = entry.segments,
                                                                      .isFull = (entry.full & 1) != 0,
                                                                      .isUnreadable = entry.bookPos != 0
                                                                          && entry.flags & storedUnreadable};
        }
    } else {
        auto leaf = std::make_unique<DirLeaf>();
        int sound = 0, foreign = 0;
        for (int digit = 0; digit < entriesOfBlock; digit++) {
            SegmentSlot& slot = leaf->slots[digit];
            if (loaded.bookPos == 0)
                continue;
            SegmentEntry entry;
            reader.fields(entry);
            slot.bookPos = entry.bookPos;
            slot.number = entry.number;
            slot.mainClass = entry.mainClass;
            slot.isUnreadable = entry.flags & storedUnreadable;
            const bool withTables = entry.flags & storedWithTables;
            // The entry tells only the length without tables, so with tables the second size stays
            // 0 until they are read.
            slot.inBook = {entry.size(), withTables ? 0 : entry.size(), withTables};
            // The stored number must agree with the place: digit 4 of leaf 0x321 has to hold
            // 0x4321. A few foreign entries are let through here, and find refuses each of them
            // when asked for it.
            if (entry.bookPos != 0)
                (entry.number == (index | digit << 12) ? sound : foreign)++;
        }
        // One bad entry costs one segment; nothing but bad ones is no leaf.
        if (foreign > sound)
            return Status::Damaged;
        leaves_[index] = std::move(leaf);
    }
    loaded.isLoaded = true;
    return {};
}

Result<void> Directory::descend(uint16_t number)
{
    for (int level = 0; level < directoryLevels; level++) {
        // Asked before load, which would turn a place without a stored block into an empty loaded
        // one. A mere lookup must not add blocks.
        if (!block(level, number).exists())
            return Status::SegmentMissing;
        TRY(load(level, number & mask(level)));
    }
    return {};
}

Result<SegmentSlot*> Directory::find(uint16_t number)
{
    // A leaf in memory means that all blocks above it are loaded, so the descent can be skipped.
    // The low 12 bits choose the leaf, the top digit the slot.
    if (!leaves_[number & 0xFFF])
        TRY(descend(number));
    SegmentSlot* const slot = findLoaded(number);
    if (slot->isEmpty())
        return Status::SegmentMissing;
    if (slot->number != number)
        return Status::Damaged;
    return slot;
}

// New segments go where most are and where the directory is in memory already.
// Answers the digit of the child, -1 when there is none.
int Directory::chooseChild(int level, uint16_t index)
{
    int best = -1, lowestEmpty = -1;
    const auto childAt = [&](int digit) -> DirBlock& { return block(level + 1, uint16_t(index | digit << 4 * level)); };
    // Counting down leaves lowestEmpty at the lowest digit without a block, while among children
    // of equal rank the highest digit stays.
    for (int digit = entriesOfBlock - 1; digit >= 0; digit--) {
        const DirBlock& child = childAt(digit);
        if (!child.exists()) {
            lowestEmpty = digit;
            continue;
        }
        // The count is tested besides the mark. At level 1, block 0xF has room for 4095 segments,
        // not 4096.
        if (child.isFull || child.isUnreadable
            || child.segments >= capacity(level + 1, uint16_t(index | digit << 4 * level)))
            continue;
        // Being loaded outweighs any count: a loaded child with 3 segments beats one with 200 that
        // must first be read.
        const auto rank = [](const DirBlock& b) { return std::pair(b.isLoaded, b.segments); };
        if (best < 0 || rank(child) > rank(childAt(best)))
            best = digit;
    }
    // A new block is begun only when no existing child has room.
    return best >= 0 ? best : lowestEmpty;
}

Result<SegmentSlot*> Directory::findFree()
{
    // Again when the counts of a damaged book have led to a leaf without a free entry.
    while (!blocks_[0].isFull) {
        uint16_t index = 0;
        int level = 0;
        for (; level < 3; level++) {
            TRY(load(level, index));
            const int digit = chooseChild(level, index);
            if (digit < 0)
                break;
            index = uint16_t(index | digit << 4 * level);
        }
        if (level == 3) {
            TRY(load(level, index));
            for (int digit = index == 0xFFF ? 14 : 15; digit >= 0; digit--) {
                SegmentSlot& slot = leaves_[index]->slots[digit];
                if (slot.isEmpty()) {
                    slot = {};
                    slot.number = uint16_t(index | digit << 12);
                    return &slot;
                }
            }
        }
        // Each round without success marks one more block as full, and the block above then passes
        // over it. So the rounds end at the latest when the root itself is marked.
        block(level, index).isFull = true;
    }
    return Status::NoFileSpace;
}

void Directory::added(uint16_t number)
{
    for (int level = 0; level < directoryLevels; level++) {
        DirBlock& above = block(level, number);
        // Stays at 65535, where a 16-bit sum would wrap round to 0 and make a full root look
        // empty.
        above.segments = uint16_t(std::min<uint32_t>(above.segments + 1u, UINT16_MAX));
        above.isFull = above.segments >= (level == 0 ? UINT16_MAX : 65536u >> 4 * level);
        above.isChanged = true;
    }
}

void Directory::removed(uint16_t number)
{
    for (int level = 0; level < directoryLevels; level++) {
        DirBlock& above = block(level, number);
        // A count that is already 0 in a damaged book stays 0 instead of wrapping round to 65535.
        above.segments = uint16_t(above.segments - (above.segments > 0));
        // One free entry opens the whole way again; a mark left on any block above would hide it
        // from findFree.
        above.isFull = false;
        above.isChanged = true;
    }
}

DirEntry entryOf(const DirBlock& block, int level)
{
    return {.bookPos = block.bookPos,
            .flags = uint16_t(storedSmall | (block.isUnreadable ? storedUnreadable : 0)),
            .storedSize = block.bookPos ? Directory::blockBytes(level) : uint16_t(0),
            .segments = block.segments,
            .full = block.isFull};
}

// The block must be loaded: a leaf is dereferenced without a test, and children not yet decoded
// would be written as if there were none.
std::vector<std::byte> Directory::write(int level, uint16_t index) const
{
    RecordWriter writer;
    for (int digit = 0; digit < entriesOfBlock; digit++) {
        if (level < 3) {
            const DirBlock& child = block(level + 1, uint16_t(index | digit << 4 * level));
            writer.fields(entryOf(child, level + 1));
        } else {
            const SegmentSlot& slot = leaves_[index]->slots[digit];
            // A segment that has no place in the book yet is written as an empty entry. For the
            // others, an image of 65536 bytes becomes 0 in storedSize, which size() turns back
            // into 65536.
            if (slot.bookPos == 0)
                writer.fields(SegmentEntry{});
            else
                writer.fields(SegmentEntry{.bookPos = slot.bookPos,
                                           .flags = uint16_t((slot.inBook.withTables ? storedWithTables : 0)
                                                             | (slot.isUnreadable ? storedUnreadable : 0)),
                                           .storedSize = uint16_t(slot.inBook.imageBytes),
                                           .number = slot.number,
                                           .mainClass = slot.mainClass});
        }
    }
    return std::move(writer.out);
}

}
