// How resources lie in a book. Each type that is used has a table, whose handle stands in the
// header of the file; it gives out the ids, keeps the names and points to the records. Only the
// resource manager (base/model/resources.h) sends them messages.
//
// To a table:
//     AddResourceEntry      name or null, handle of a record -> id
//     DeleteResource        id
//     FindResourceId        ResourceBy, key -> id
//     FindResourceRecord    ResourceBy, key -> handle
//     GetResourceRecord     id -> handle
//     SetResourceName       id, name or null
//     GetResourceName       id, std::string*
//     GetResourceChanges    id -> how often it was replaced, up to 255 and round again
//                           allResources -> a number that is another one after each replacement
//     ReplaceResourceData   id, global block
//     FindEqualResource     ResourceLikeness* -> id
//     UpgradeResource       id -> 0 when it needs none
// To a record:
//     AddResourceUse, DropResourceUse, GetResourceUses -> the count
//     CopyResourceData      -> a new global block
//     UpgradeResource       -> the same, in today's format
// The bodies lie in base/books/resourcerecords/.
#pragma once

#include "base/model/resources.h"
#include "common/result.h"

namespace base {

constexpr ARG allResources = 0xFFFF;

// The principal record of a segment of its own. The lists are near handles; 0 is none.
struct ResourceTableRecord {
    Stored<uint16_t> capacity, count;  // of both lists, which are parallel
    Stored<uint16_t> nextId;
    Stored<OH> lastSegment;
    Stored<uint16_t> segmentSlots, segmentList;
    Stored<uint16_t> entryList, nameList;
};
static_assert(liesInPlace<ResourceTableRecord>(18));

struct ResourceEntry {
    uint8_t reserved;
    uint8_t changeCount;
    Stored<OH> record;
    Stored<uint16_t> id;
};
static_assert(liesInPlace<ResourceEntry>(8));

// The block is a length, which counts the NUL, and the text.
struct ResourceNameEntry {
    Stored<uint16_t> block, hash;
};
static_assert(liesInPlace<ResourceNameEntry>(4));

struct ResourceSegmentSlot {
    Stored<uint16_t> inUse;
    Stored<OH> segment;
};
static_assert(liesInPlace<ResourceSegmentSlot>(6));

// The principal record of a segment of resources.
struct ResourceSegmentHead {
    Stored<uint16_t> version;
    Stored<uint16_t> count;
    Stored<ResourceType> type;
};
static_assert(liesInPlace<ResourceSegmentHead>(6));

// All there was of a record before changes were tracked.
struct ResourceRecord {
    static constexpr uint16_t oldVersion = 513, currentVersion = 514;

    Stored<uint16_t> version;
    Stored<uint16_t> uses;
    Stored<uint32_t> size;
    uint8_t isHuge : 1, : 7;
    Stored<uint16_t> data;  // near handle or id of huge data; 0: none
};
static_assert(liesInPlace<ResourceRecord>(11));

struct CurrentResourceRecord : ResourceRecord {
    Stored<uint16_t> extraBits;
};
static_assert(liesInPlace<CurrentResourceRecord>(13));

struct ResourceLikeness {
    ResourceType type{};
    const char* name = nullptr;  // null or empty: one without a name
    std::span<const std::byte> data;
};

#pragma GCC visibility push(default)

// The table of a type; NotFound while the book has had no such resource.
Result<OH> ResMgrGetTypeDir(ObjFile file, ResourceType type);
Result<void> ResMgrSetTypeDir(ObjFile file, ResourceType type, OH table);
Result<OH> ResMgrGetOrCreateTypeDir(ObjFile file, ResourceType type);

// An empty table in a segment of its own.
Result<OH> IconResTabNew(ObjFile file);
// The data of a locked record where it lies; none for huge data.
Result<std::span<std::byte>> nearDataOfResource(OP record);

#pragma GCC visibility pop

}
