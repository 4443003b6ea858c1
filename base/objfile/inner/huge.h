// The huge data of an open book: which ids are in use, and where their bytes are.
#pragma once

#include "base/objfile/format.h"

#include <functional>
#include <vector>

namespace base {

struct HugePage {
    std::vector<HugeDataEntry> entries;
    uint32_t bookPos = 0;
    uint16_t bookBytes = 0;
    bool isChanged = false;

    uint16_t bytes() const { return uint16_t(12 + 12 * entries.size()); }
    uint16_t used() const;
};

class HugeTable {
public:
    using ReadBlock = std::function<Result<void>(uint32_t position, void* to, uint32_t bytes)>;

    explicit HugeTable(ReadBlock read) : read_(std::move(read)) {}

    void open(uint32_t firstPage, uint16_t bytes) { nextPos_ = firstPage, nextBytes_ = bytes; }
    // Of an id in use; BadArgument for all others.
    Result<HugeDataEntry*> find(uint16_t id);
    // An id whose entry is free; the caller fills it. TooManyHuge when there is none.
    Result<uint16_t> makeFree();
    // The page of an id that was found.
    HugePage& pageOf(uint16_t id) { return pages_[id >> 12]; }

    // Those that were read, from the first on. They point to the one behind them, so
    // a page that moves changes the one before.
    std::vector<HugePage>& pages() { return pages_; }
    Result<void> loadAll();
    std::vector<std::byte> write(size_t page) const;

private:
    Result<void> loadNext();

    ReadBlock read_;
    std::vector<HugePage> pages_;
    uint32_t nextPos_ = 0;  // of the first page that isn't read yet
    uint16_t nextBytes_ = 0;
};

}
