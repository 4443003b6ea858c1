// Compares a book's list of free space with what the book holds. One wrong bit in the list would otherwise make a
// save write over sound records.

#include "base/objfile/file.h"

#include <algorithm>

namespace base {
namespace {

// Collects the places a book occupies and checks that no free extent overlaps one. listUsed
// gathers the free list's own block, directory blocks, segments, huge pages with their data and
// the header, loading what it needs on the way. holdsOnlyFreeSpace then walks these and the
// extents side by side, both sorted by position. Whatever can't be read makes the answer false.
struct Used {
    uint32_t position;
    uint64_t bytes;
    SegmentSlot* longer = nullptr;  // its tables follow, and nobody has read how long they are
};

Result<void> listDirectory(Directory& directory, int level, uint16_t index, std::vector<Used>& used)
{
    if (!directory.block(level, index).exists())
        return {};
    TRY(directory.load(level, index));
    used.push_back({directory.block(level, index).bookPos, Directory::blockBytes(level)});
    for (int digit = 0; digit < entriesOfBlock; digit++) {
        // Each level adds four bits above those of the levels before: digit 2 at level 1 under
        // index 3 gives 0x23.
        const auto below = uint16_t(index | digit << 4 * level);
        if (level + 1 < directoryLevels) {
            TRY(listDirectory(directory, level + 1, below, used));
        } else if (SegmentSlot& slot = *directory.findLoaded(below); slot.inBook.bytes != 0) {
            used.push_back({slot.bookPos, slot.inBook.bytes});
        } else {
            used.push_back({slot.bookPos, slot.inBook.imageBytes, &slot});
        }
    }
    return {};
}

// Sorted by position.
Result<std::vector<Used>> listUsed(ObjFileRecord& file)
{
    std::vector<Used> used = {{file.header.freePos, file.header.freeSize}};
    TRY(listDirectory(file.directory, 0, 0, used));
    TRY(file.huge.loadAll());
    for (const HugePage& page : file.huge.pages()) {
        used.push_back({page.bookPos, page.bookBytes});
        for (const HugeDataEntry& entry : page.entries)
            used.push_back({entry.bookPos, entry.bytes()});
    }
    // Position 0 stands for something that has no place in the book. This must come before the
    // header is added, which really begins at 0.
    std::erase_if(used, [](const Used& u) { return u.position == 0; });
    used.push_back({0, uint64_t{file.book->base} + headerBytes});
    std::ranges::sort(used, {}, &Used::position);
    return used;
}

}

bool holdsOnlyFreeSpace(ObjFileRecord& file, const FreeSpace& space)
{
    const auto used = listUsed(file);
    if (!used)
        return false;
    // The header's entry at 0 lies before any extent, so the inner loop advances at least once and
    // next[-1] exists.
    auto next = used->begin();
    uint64_t usedEnd = 0;
    for (const Extent& extent : space.extents()) {
        for (; next != used->end() && next->position <= extent.position; ++next)
            usedEnd = std::max(usedEnd, next->position + next->bytes);
        // Only the nearest segment in front of the extent is measured. Tables of an earlier one
        // would have to run over the start of this one before they reached the extent.
        if (const Used& before = next[-1]; before.longer) {
            const auto bytes = measureInBook(file, *before.longer);
            if (!bytes)
                return false;
            usedEnd = std::max(usedEnd, uint64_t{before.position} + *bytes);
        }
        const bool isLast = &extent == &space.extents().back();
        // Touching is allowed, overlapping isn't: an extent at 1000 with length 200 may be
        // followed by a record at 1200 but not at 1100. The last extent reaches to 4 GiB, so no
        // record may begin behind it.
        if (usedEnd > extent.position
            || (next != used->end() && (isLast || next->position - extent.position < extent.length)))
            return false;
    }
    return true;
}

}
