// What a page or background needs between its file and its use: old records are
// brought up to date, and for display the objects take pens, patterns and pictures.
// The bodies lie in base/books/layers/.
#pragma once

#include "base/objfile/objfile.h"
#include "common/result.h"

namespace base {

struct BookEntry;
struct LAYERENTRY;

// The first argument of StoreMessage::Prepare and Release.
enum PrepareOptions : uint16_t {
    PREPARE_FREE_PICTURES = 1,
    PREPARE_DISPLAY = 2,
    PREPARE_FIRST_LOAD = 4,  // what the file holds of handles and indexes is of no use
    PREPARE_REFRESH = 8,
    RELEASE_ALL = 7,
};

// The second argument of StoreMessage::Prepare.
struct PrepareRequest {
    ObjFile file = 0;
    LAYERENTRY* layer = nullptr;  // may be null
};

#pragma GCC visibility push(default)

// Any record that was read from a book or a stream, or is new. A failure takes nothing.
Result<void> ObjUpgradeLoaded(LAYERENTRY* layer, OP record, uint16_t options);
Result<void> LayerUpgradeLoaded(OP record, LAYERENTRY* layer, uint16_t options);
// Give back what those have taken. The entry may be null.
void LayerPurge(OP record, LAYERENTRY* layer);
void releaseLoadedObjects(OP record, uint16_t options);
// Only the tables of a layer of version 512 or below, and the version.
Result<void> LayerSetVersion514(OP record);
// After a change of how the whole book looks.
void ViewRefreshAll(BookEntry* book);

#pragma GCC visibility pop

}
