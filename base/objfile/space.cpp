// Free ranges of a file.
//
// Between calls the extents are sorted, have a length, and no two of them touch.
// The last one reaches to 4 GiB, so its length is 0 only when nothing is left.

#include "base/objfile/inner/space.h"

#include <algorithm>

namespace base {
namespace {

// Keeps the free ranges of a book's file in a sorted list of extents. The list enters through
// read, which checks the stored form, and leaves through write, which fits it into a given number
// of entries. In between, take cuts ranges from the front of an extent and give puts them back,
// merging them with their neighbours. All of them rely on the order by position and on the last
// extent being open-ended: its stored length means nothing, and lengthOf works it out from its
// position.
constexpr uint64_t positions = uint64_t{1} << 32;

uint64_t lengthOf(const Extent& extent, bool isLast) { return isLast ? positions - extent.position : extent.length; }

}

// Accepts a list whose extents ascend without overlap; anything else is Damaged. With a count of 3
// and room for 5 more, the block must have 4 + 8 * 8 = 68 bytes.
Result<FreeSpace> FreeSpace::read(std::span<const std::byte> stored)
{
    RecordReader reader{stored};
    FreeListHeader header;
    reader.fields(header);
    // Exactly: the next save fills the whole block, and what follows it may be a record.
    if (!reader.complete || header.count == 0 || stored.size() != 4 + 8 * (size_t{header.count} + header.room))
        return Status::Damaged;
    FreeSpace space;
    space.isProven = false;
    space.extents_.resize(header.count);
    // Starting behind the header keeps the first extent from offering the header's own bytes as
    // free.
    uint64_t end = headerBytes;
    for (Extent& extent : space.extents_) {
        reader.fields(extent);
        const bool isLast = &extent == &space.extents_.back();
        if (extent.position < end || (extent.length == 0 && !isLast))
            return Status::Damaged;
        end = extent.position + lengthOf(extent, isLast);
        // Only the last extent may reach 4 GiB. The sum is done in 64 bits, so a position and
        // length beyond that don't wrap round to a small end.
        if (end > positions || (end == positions && !isLast))
            return Status::Damaged;
    }
    return space;
}

// Best fit: the shortest extent that is long enough, and the later one of equals. With lengths
// 100, 40, 40 and the open end, a request for 40 empties the second 40 and leaves the 100 whole.
Result<uint32_t> FreeSpace::take(uint64_t bytes)
{
    size_t best = extents_.size();
    uint64_t bestLength = UINT64_MAX;
    for (size_t i = 0; i < extents_.size(); i++) {
        const uint64_t length = lengthOf(extents_[i], i + 1 == extents_.size());
        if (length >= bytes && length <= bestLength) {
            best = i;
            bestLength = length;
        }
    }
    // The last byte stays free: a position behind it would be 0.
    const bool isLast = best + 1 == extents_.size();
    if (best == extents_.size() || (isLast && bestLength == bytes))
        return Status::NoFileSpace;
    Extent& extent = extents_[best];
    const uint32_t position = extent.position;
    extent.position += uint32_t(bytes);
    // In the last extent this number may wrap, which does no harm since lengthOf ignores it there.
    // An extent in front of it that is used up must go, as a length of 0 is allowed at the end
    // alone.
    extent.length -= uint32_t(bytes);
    if (extent.length == 0 && !isLast)
        extents_.erase(extents_.begin() + ptrdiff_t(best));
    return position;
}

void FreeSpace::give(uint32_t position, uint64_t bytes)
{
    if (position == 0 || bytes == 0)
        return;
    // The first extent that begins behind the position. An extent that begins exactly there is
    // next[-1], and the overlap test below finds it.
    const auto next = std::ranges::upper_bound(extents_, position, {}, &Extent::position);
    // In 64 bits, so that a range running past 4 GiB gets a large end and is refused as
    // overlapping.
    const uint64_t end = position + bytes;
    // What is free already, in part or whole, comes from a damaged book.
    const bool overlapsNext = next == extents_.end() || end > next->position;
    const bool overlapsBefore = next != extents_.begin() && uint64_t{next[-1].position} + next[-1].length > position;
    if (overlapsNext || overlapsBefore)
        return;
    isProven = false;
    const bool touchesBefore = next != extents_.begin() && next[-1].position + next[-1].length == position;
    const bool touchesNext = end == next->position;
    if (touchesBefore && touchesNext) {
        // If the next extent is the last one, the sum is meaningless, but the merged extent
        // becomes the last and its length isn't read.
        next[-1].length += uint32_t(bytes) + next->length;
        extents_.erase(next);
    } else if (touchesBefore) {
        next[-1].length += uint32_t(bytes);
    } else if (touchesNext) {
        next->position = position;
        next->length += uint32_t(bytes);
    } else {
        extents_.insert(next, {position, uint32_t(bytes)});
    }
}

uint64_t FreeSpace::total() const
{
    uint64_t sum = 0;
    for (const Extent& extent : extents_)
        sum += lengthOf(extent, &extent == &extents_.back());
    return sum;
}

// Cuts each extent to the range. For the range 100 to 200 and free bytes at 80 to 120 and 150 to
// 160, the parts are 100 to 120 and 150 to 160, in ascending order.
std::vector<Extent> FreeSpace::freePartsOf(const Extent& range) const
{
    std::vector<Extent> parts;
    for (const Extent& extent : extents_) {
        const uint64_t from = std::max(extent.position, range.position);
        const uint64_t end = std::min(extent.position + lengthOf(extent, &extent == &extents_.back()),
                                      uint64_t{range.position} + range.length);
        if (from < end)
            parts.push_back({uint32_t(from), uint32_t(end - from)});
    }
    return parts;
}

// The result has 4 + 8 * entries bytes however many extents there are, the size that read insists
// on. There must be at least one entry, because read refuses a count of 0.
std::vector<std::byte> FreeSpace::write(uint16_t entries) const
{
    std::vector<Extent> kept = extents_;
    while (kept.size() > entries) {
        // The shortest goes first, so the least space is lost from the stored list; the list in
        // memory keeps it. The last extent is left out of the search: its length isn't a real one,
        // and the stored list has to end with it.
        const auto shortest = std::min_element(kept.begin(), kept.end() - 1,
                                               [](const Extent& a, const Extent& b) { return a.length < b.length; });
        kept.erase(shortest);
    }
    RecordWriter writer;
    writer.fields(FreeListHeader{uint16_t(kept.size()), uint16_t(entries - kept.size())});
    for (const Extent& extent : kept)
        writer.fields(extent);
    writer.unused(8 * (entries - kept.size()));
    return std::move(writer.out);
}

}
