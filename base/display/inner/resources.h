// What the files of the resource manager share.
#pragma once

#include "base/display/resourcerequests.h"
#include "base/model/classes.h"
#include "base/model/resourcedata.h"
#include "base/model/resourcerecords.h"

namespace base {

struct BookEntry;

using Bytes = std::span<const std::byte>;

// A resource of a book that is open.
struct Place {
    ObjFile file = 0;
    ResourceType type{};
    uint16_t id = 0;

    static Place stored(ObjFile file, ResourceType type, uint16_t storedId)
    {
        return {file, type, uint16_t(storedId - 1)};
    }
    uint16_t storedId() const { return uint16_t(id + 1); }
};

// The data of a resource: where they lie, or a copy of huge ones.
struct HeldData {
    RecordLock lock;
    GlobalBlock copy;
    Bytes bytes;
};

// findingresources.cpp

Result<BookEntry*> bookEntryOf(uint16_t book);
Result<Place> placeOf(const RESREF& resource);
// 0 for a book that is still being made.
uint16_t bookOfFile(ObjFile file);
Result<ARG> sendToTable(ObjFile file, ResourceType type, StoreMessage message, Argument first = {},
                        Argument second = {});
// In today's form.
Result<RecordLock> lockResource(const Place& place);
Result<HeldData> holdData(const Place& place);
Result<GlobalBlock> copyData(const Place& place);
// For a book that gets it: a shared script from a URL stays there.
Result<GlobalBlock> copyDataFor(uint16_t book, const Place& place);
Result<std::string> nameOf(const Place& place);

// remapping.cpp

// The stored id of a resource of any book in this one, which gets a copy when it has none that is equal.
Result<uint16_t> findOrCopy(uint16_t book, const RESREF& source);

// changes.cpp

// The clients may do anything meanwhile: no record may be locked.
void tellViewers(const Place& place);
Status replaceData(const RESREF& resource, HGLOBAL data);
// The same when the data say that they are of the resource's type.
Status replaceByBlock(const RESREF& resource, HGLOBAL data);
Result<uint16_t> addData(ObjFile file, ResourceType type, const char* name, Bytes data);

// filtercalls.cpp

Result<ARG> callFilter(FILTERPARAM& call);
// For the messages that answer a block.
Result<GlobalBlock> blockFromFilter(FILTERPARAM call);
// An icon, cursor, bitmap or palette.
Result<HANDLE> makeObject(ResourceType type, Bytes data);

}
