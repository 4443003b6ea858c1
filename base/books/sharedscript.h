// The shared script of a book, a layer or a viewer. These keep it in a near block of its
// own, a StoredResourceRef, which is made when one is first set.
#pragma once

#include "base/model/resources.h"
#include "common/result.h"

namespace base {

#pragma GCC visibility push(default)

// 0, and an empty reference, when the record has none.
Result<int> getSharedScript(OP record, uint16_t block, RESREF* out);
// Touches the record. Null: none from now on.
Status setSharedScript(OP record, Stored<uint16_t>& block, const RESREF* script, int forceCopy);
// Gives up the use of the resource, and frees the block.
Status freeSharedScript(OP record, Stored<uint16_t>& block);

#pragma GCC visibility pop

}
