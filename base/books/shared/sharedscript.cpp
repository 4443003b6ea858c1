// The shared script of a book, a layer or a viewer. Its block counts as one use of the resource.

#include "base/books/sharedscript.h"

#include "base/model/blocks.h"
#include "base/model/handlercache.h"
#include "base/model/stored.h"

namespace base {

// The return value passes on what ResMgrMakeRef reports, so a caller can tell a record without a
// script from one whose script was found.
Result<int> getSharedScript(OP record, uint16_t block, RESREF* out)
{
    *out = {};
    if (block == 0)
        return 0;
    TRY_SET(const auto* const held, storedNear<StoredResourceRef>(record, block));
    return ResMgrMakeRef(fileOfRecord(record), held->type, held->storedId, out);
}

// A null script leaves an existing block allocated; only freeSharedScript gives it back.
Status setSharedScript(OP record, Stored<uint16_t>& block, const RESREF* script, int forceCopy)
{
    if (block == 0) {
        if (!script)
            return Status::Ok;
        // The new block's number is in the record before the assignment, so if that fails, later
        // calls still find the block.
        TRY_SET(block, newNearBlock(record, sizeof(StoredResourceRef)));
    }
    TRY_SET(auto* const held, storedNear<StoredResourceRef>(record, block));
    TRY(ResMgrAssignRef(fileOfRecord(record), held, ResourceType::SharedScript, forceCopy, script));
    touch(record);
    HCachePurge();
    return Status::Ok;
}

Status freeSharedScript(OP record, Stored<uint16_t>& block)
{
    if (block == 0)
        return Status::Ok;
    TRY_SET(auto* const held, storedNear<StoredResourceRef>(record, block));
    // If the release fails, the block and its number stay as they were.
    if (held->type == ResourceType::SharedScript && held->storedId != 0)
        TRY(ask(ResMgrReleaseRef, fileOfRecord(record), held->type, held->storedId, 0));
    // The exchange clears the number before the block is freed, so the record never names a freed
    // block.
    return freeNearBlock(record, std::exchange(block, 0)).status();
}

}
