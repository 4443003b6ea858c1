// What a save overwrites in a book is kept beside it until the save is complete.
// Whatever ends it in between, the old book can be put back.
#pragma once

#include "base/objfile/format.h"
#include "base/objfile/streams.h"

#include <string>
#include <vector>

namespace base {

using StoredHeader = std::array<std::byte, headerBytes>;

struct Range {
    uint32_t position = 0;
    uint64_t bytes = 0;
};

// Whether the save that would have left `after` is the last that has begun, and was cut short.
bool isCutShort(const StoredHeader& now, const StoredHeader& after);
// What the save is about to overwrite, the header among it. It is on the disk when
// this answers. The new header tells later whether the save was complete. Answers the
// marks that the book must have while the save runs.
Result<uint32_t> keepOld(const ObjFileStream& book, BookLocatorReader& reader, uint64_t bookBytes,
                         const StoredHeader& after, std::vector<Range> ranges);
// A book that changes gets its header three times: before all else the old one with the marks, behind all else the new
// one with them, and then without. Old bytes go back only into a book with the marks, and the time, of the save that
// kept them.
StoredHeader withMarks(StoredHeader header, uint32_t marks, const StoredHeader& after);
// It is on the disk when this answers.
Result<void> writeHeader(BookLocatorReader& book, HANDLE file, uint32_t base, const StoredHeader& header);
// The save that had these marks is complete.
void forgetOld(const ObjFileStream& book, uint32_t marks);
// Puts back what a save has left half done; nothing when there is no such save. While
// one goes on at another machine this waits for its end, some seconds at most, and then
// answers OpenFailed. A book that this process has open is changed through its stream,
// at once. A failure leaves everything as it is, to be tried again. False: there is a
// file for it that this user can't read or mustn't believe.
Result<bool> undoBrokenSave(const std::string& book, ObjFileStream* open = nullptr);

}
