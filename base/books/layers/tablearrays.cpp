// The arrays of a layer's two tables. A table without room for anything has no
// array: its handle is noNearHandle, and in a layer of an old version its offset 0.

#include "base/books/inner/layers.h"

#include "base/model/blocks.h"

namespace base {

Status resizeArray(OP table, Stored<uint16_t>& handle, size_t bytes)
{
    if (bytes > UINT16_MAX)
        return Status::TooLarge;
    if (handle == noNearHandle) {
        if (bytes != 0) {
            TRY_SET(handle, newHandleBlock(table, bytes));
        }
    } else if (bytes == 0) {
        TRY(ObjFreeNearHandle(table, handle));
        handle = noNearHandle;
    } else {
        TRY(ObjReallocNearHandle(table, handle, uint32_t(bytes)));
    }
    return Status::Ok;
}

Status arrayToHandle(OP table, Stored<uint16_t>& field, size_t bytes)
{
    const uint16_t offset = field;
    uint16_t handle = noNearHandle;
    if (offset != 0) {
        TRY_SET(const RecordLock array, lockNear(table, offset));
        if (array.op() == table)
            return Status::Damaged;
        // Old versions left anything in the class word, and a class would be asked before the block is freed.
        ObjSetNearTag(array.op(), uint16_t(ObjectClass::MemoryBlock));
        if (bytes != 0) {
            TRY_SET(handle, ObjCopyNearToHandle(table, offset, uint32_t(bytes)));
        }
        (void)freeNearBlock(table, offset);
    }
    field = handle;
    touchQuietly(table);
    return Status::Ok;
}

Status arrayToNear(OP table, Stored<uint16_t>& field, size_t bytes)
{
    const uint16_t handle = field;
    uint16_t offset = 0;
    if (handle != noNearHandle) {
        TRY_SET(offset, ObjCopyHandleToNear(table, handle, uint32_t(bytes)));
        (void)ObjFreeNearHandle(table, handle);
    }
    field = offset;
    touchQuietly(table);
    return Status::Ok;
}

}
