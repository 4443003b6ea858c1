// What the tables of resources, their records and their check share.
#pragma once

#include "base/model/classes.h"
#include "base/model/resourcerecords.h"
#include "base/model/walk.h"
#include "base/tables/objectclass.h"
#include "common/globalblock.h"
#include "common/result.h"

namespace base {

using Bytes = std::span<const std::byte>;

// A check takes others for damage; and 65535 could not be stored.
constexpr uint16_t firstId = 100, lastId = 65435;
constexpr uint16_t mostUses = 65435;
constexpr uint16_t capacityLimit = 8192;  // is never reached

// A locked table with the entries that are in use.
struct Table {
    ResourceTableRecord* head;
    std::span<ResourceEntry> entries;
    std::span<ResourceNameEntry> names;

    ObjFile file() const { return fileOfRecord(head); }
};

// Handle 0 would be the segment's principal record.
inline OP blockOf(const void* anyOfSegment, uint16_t handle)
{
    return handle ? ObjNearHandleToOP(const_cast<OP>(anyOfSegment), handle) : nullptr;
}

inline void freeBlock(OP anyOfSegment, uint16_t handle)
{
    if (handle)
        (void)ObjFreeNearHandle(anyOfSegment, handle);
}

// table.cpp

Result<Table> tableAt(OP record);
Result<std::span<ResourceSegmentSlot>> segmentsOf(const ResourceTableRecord& table);
uint16_t hashOf(std::string_view name);
// With its name. The record stays.
void removeEntry(Table& table, size_t position);

// segments.cpp

// A record with a copy of the data, in one of the table's segments or a new one.
Result<OH> placeRecord(ResourceTableRecord& table, ResourceType type, Bytes data);
// With its data, and with its segment when that is empty then.
Status discardRecord(ResourceTableRecord& table, OH record);
Status enterSegment(ResourceTableRecord& table, OH segment);
// Of a record: what its segment says.
Result<ResourceType> typeOf(OP record);

// record.cpp

Status initRecord(OP record, Bytes data);
Result<GlobalBlock> copyData(OP record);
Result<GlobalBlock> upgradedData(OP record);

// resourcecheck.cpp

Status walkTable(const Walk& walk);
Status walkSegment(const Walk& walk);
Status walkRecord(const Walk& walk);

}
