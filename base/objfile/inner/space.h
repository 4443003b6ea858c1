// Which ranges of a file are free. The last one has no end: the file may grow up
// to 4 GiB.
#pragma once

#include "base/objfile/format.h"

#include <vector>

namespace base {

class FreeSpace {
public:
    explicit FreeSpace(uint32_t from) : extents_{{from, uint32_t(0 - from)}} {}
    // Damaged: not a list that anybody could rely on.
    static Result<FreeSpace> read(std::span<const std::byte> stored);

    // The smallest range that is long enough; of equal ones the last.
    Result<uint32_t> take(uint64_t bytes);
    void give(uint32_t position, uint64_t bytes);

    uint32_t end() const { return extents_.back().position; }  // of what is in use
    size_t count() const { return extents_.size(); }
    uint64_t total() const;
    std::vector<Extent> freePartsOf(const Extent& range) const;
    std::span<const Extent> extents() const { return extents_; }
    // A list with room for that many entries. When there are more, the shortest are
    // left out.
    std::vector<std::byte> write(uint16_t entries) const;

    // Known to hold nothing that is in use. What was read, or given by a damaged book, may be: ask holdsOnlyFreeSpace.
    bool isProven = true;

private:
    FreeSpace() = default;

    std::vector<Extent> extents_;
};

}
