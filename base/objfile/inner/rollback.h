// What a save overwrites in a book is kept beside it until the save is complete.
// Whatever ends it in between, the old book can be put back.
#pragma once

#include "base/objfile/format.h"
#include "base/objfile/streams.h"

#include <span>
#include <string>
#include <vector>

namespace objfile {

using StoredHeader = std::array<std::byte, headerBytes>;

struct Range {
    uint32_t position = 0;
    uint64_t bytes = 0;
};

// What the save is about to overwrite, the header among it. It is on the disk when
// this answers. The new header tells later whether the save was complete.
Result<void> keepOld(const ObjFileStream& book, BookLocatorReader& reader, uint64_t bookBytes,
                     const StoredHeader& after, std::vector<Range> ranges);
// The save is complete.
void forgetOld(const std::string& book);
// Puts back what a save has left half done; nothing when there is no such save. A
// book that this process has open is changed through its stream. A failure leaves
// everything as it is, to be tried again.
Result<void> undoBrokenSave(const std::string& book, ObjFileStream* open = nullptr);

}
