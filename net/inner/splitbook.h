// Books that are cut into parts of one size, so that a reader fetches only what he looks
// at. "atlas.vlk" is part 0; the others are "atlas.001", "atlas.002" ... beside its source.
// They are only read, and only on the network thread.
#pragma once

#include "base/objfile/streams.h"

#include <span>

namespace net {

struct PartFormat {
    uint32_t size = 0;    // 0: the book is one file
    bool packed = false;  // all but part 0
};

// To a record that is open. False: too many such books are open.
bool attachParts(ObjFileStream& stream, PartFormat format);
void detachParts(ObjFileStream& stream);
// When the thread ends: unpacked parts leave no files behind.
void dropAllParts();
bool isSplit(const ObjFileStream& stream);
// Answers the bytes read: fewer at the end, and where a part can't be had.
uint32_t readParts(const ObjFileStream& stream, uint32_t position, std::span<std::byte> buffer);

}
