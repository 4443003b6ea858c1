// Resources that travel with objects from one book into another. Read resources.h first.
#pragma once

#include "base/model/resources.h"
#include "common/result.h"

#include <map>

namespace base {

struct ResourceLikeness;

// For one copy from one book: what each stored id has become.
struct RESREMAP {
    std::map<std::pair<ResourceType, uint16_t>, uint16_t> storedIds;
};

#pragma GCC visibility push(default)

// Null: no memory.
RESREMAP* ResMgrNewRemapTable();
void ResMgrFreeRemapTable(RESREMAP* table);

// Stored ids of a resource of the book that has the same name and bytes; NotFound without one.
Result<uint16_t> ResMgrFindByContent(uint16_t book, const ResourceLikeness* like);
Result<uint16_t> ResMgrFindCopy(uint16_t book, const RESREF* original);

// As ResMgrRemapRef for data that have come in a stream, and stay the caller's. Only the table prevents a copy.
Result<uint16_t> remapResourceBlock(ObjFile target, RESREMAP* table, ResourceType type, uint16_t oldStoredId,
                                    HGLOBAL data);

#pragma GCC visibility pop

}
