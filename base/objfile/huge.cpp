// Pages of huge data. They are read one after the other, as far as an id asks for.

#include "base/objfile/inner/huge.h"

#include <algorithm>

namespace base {

// Goes by the size alone: loadNext clears entries without a bookPos, so these count as free
// whatever size the file gave them.
uint16_t HugePage::used() const
{
    return uint16_t(std::ranges::count_if(entries, [](const HugeDataEntry& e) { return e.size != 0; }));
}

// Changes the table only once the page has proved sound, so after a failure the next call tries
// the same page again.
Result<void> HugeTable::loadNext()
{
    const size_t number = pages_.size();
    std::vector<std::byte> bytes(nextBytes_);
    TRY(read_(nextPos_, bytes.data(), nextBytes_));
    // A script that heard of a part of the book may have wanted the same page meanwhile.
    if (pages_.size() != number)
        return {};
    RecordReader reader{bytes};
    HugePageHeader header;
    reader.fields(header);
    if (!reader.complete || !header.isSound(nextBytes_, uint16_t(number)))
        return Status::Damaged;
    HugePage page = {std::vector<HugeDataEntry>(header.capacity), nextPos_, nextBytes_};
    for (HugeDataEntry& entry : page.entries) {
        reader.fields(entry);
        // A page fresh from the book has no copies in the temporary file, whatever the stored
        // field holds.
        entry.tempPos = 0;
        entry.size = entry.bytes();
        if (entry.bookPos == 0)
            entry = {};
    }
    pages_.push_back(std::move(page));
    nextPos_ = header.nextPos;
    nextBytes_ = nextPos_ ? header.nextSize : uint16_t(0);
    return {};
}

Result<void> HugeTable::loadAll()
{
    while (nextPos_ != 0)
        TRY(loadNext());
    return {};
}

// The pointer holds until makeFree enlarges the page, which may move its entries.
Result<HugeDataEntry*> HugeTable::find(uint16_t id)
{
    // Entries count from 1: id 0x1003 is page 1, index 3, and so entries[2]. Index 0 names none.
    const size_t page = id >> 12, index = id & 0xFFF;
    while (pages_.size() <= page && nextPos_ != 0)
        TRY(loadNext());
    if (index == 0 || page >= pages_.size() || index > pages_[page].entries.size())
        return Status::BadArgument;
    HugeDataEntry& entry = pages_[page].entries[index - 1];
    if (entry.size == 0)
        return Status::BadArgument;
    return &entry;
}

// Looks through the pages in order and reads the rest of the chain before it adds a new page. The
// entry stays free until the caller gives it a size; a second call before that would answer the
// same id.
Result<uint16_t> HugeTable::makeFree()
{
    for (uint16_t number = 0; number < hugePages; number++) {
        if (number == pages_.size()) {
            if (nextPos_ == 0)
                pages_.push_back({std::vector<HugeDataEntry>(hugePageStep)});
            else
                TRY(loadNext());
        }
        auto& entries = pages_[number].entries;
        auto free = std::ranges::find(entries, 0u, &HugeDataEntry::size);
        if (free == entries.end()) {
            if (entries.size() == hugePageEntries)
                continue;
            // Growing at the end leaves the ids that were given out before as they are.
            free = entries.insert(free, hugePageStep, {});
        }
        // The fifth entry of page 2 gives 5 | 2 << 12, which is 0x2005.
        return uint16_t((free - entries.begin() + 1) | number << 12);
    }
    return Status::TooManyHuge;
}

std::vector<std::byte> HugeTable::write(size_t index) const
{
    const HugePage& page = pages_[index];
    // The last page in memory passes on nextPos_ and nextBytes_, so pages not read yet stay in the
    // chain. Any other needs the final bookPos of the page behind it before it is written.
    const bool isLast = index + 1 == pages_.size();
    RecordWriter writer;
    writer.fields(HugePageHeader{.number = uint16_t(index),
                                 .nextPos = isLast ? nextPos_ : pages_[index + 1].bookPos,
                                 .nextSize = isLast ? nextBytes_ : pages_[index + 1].bytes(),
                                 .capacity = uint16_t(page.entries.size()),
                                 .used = page.used()});
    for (const HugeDataEntry& entry : page.entries)
        writer.fields(HugeDataEntry{.size = entry.bytes(), .bookPos = entry.bookPos});
    return std::move(writer.out);
}

}
