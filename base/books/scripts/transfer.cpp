// Scripts in a transfer stream: the handle, and unless that is 0 the storage and what it holds.

#include "base/books/inner/scripts.h"

#include "base/model/transfer.h"
#include "base/tables/objectclass.h"
#include "common/guards.h"

namespace base {
namespace {

// Only the status of the write is passed on. The resource reference is built afresh from file,
// type and stored id, so the caller needs no open resource.
Status writeRecord(XFERSTREAM* stream, ObjFile file, ResourceType type, uint16_t storedId)
{
    RESREF resource;
    ResMgrMakeRef(file, type, storedId, &resource);
    return XferWriteResource(stream, &resource).status();
}

// Its stored id in the book that it has come into.
Result<uint16_t> readRecord(XFERSTREAM* stream, ResourceType type, uint16_t oldStoredId)
{
    TRY_SET(const RESREF resource, XferReadResource(stream, type, oldStoredId));
    // A stored id is one more than the resource's own id, which leaves 0 free to mean "none":
    // resource 6 is stored as 7.
    return uint16_t(resource.id + 1);
}

// Reads in the order in which CdbWriteObjScriptToStream writes: the script record, then its text
// if it has one. If that first read fails there is nothing to undo yet, so the guard is set up
// after it.
Result<ScriptPlace> readRecords(XFERSTREAM* stream, ObjFile file, uint16_t oldHandle)
{
    TRY_SET(const uint16_t script, readRecord(stream, ResourceType::Script, oldHandle));
    uint16_t source = 0;
    // The guard captures by reference, so it releases the text under the id that `source` has on
    // leaving, not the one it has here.
    AtExit undo([&] {
        releaseScriptRecord(file, ResourceType::ScriptText, source);
        releaseScriptRecord(file, ResourceType::Script, script);
    });
    // The record just read still names its text by the id from the old book. That id finds the
    // text in the stream, and the link is then set to the new one: a text that was 9 there may be
    // 14 here.
    TRY_SET(const uint16_t oldSource, sourceRecordOf(file, script));
    if (oldSource) {
        TRY_SET(source, readRecord(stream, ResourceType::ScriptText, oldSource));
        TRY(linkSourceRecord(file, script, source));
    }
    undo.cancel();
    return ScriptPlace{script, ScriptStorage::Records};
}

Result<ScriptPlace> readNear(XFERSTREAM* stream, OP object)
{
    TRY_SET(const uint16_t block, XferReadNearBlock(stream, ObjectClass::MemoryBlock, object));
    const ScriptPlace place{block, ScriptStorage::Near};
    // Loading serves only as a test that the block holds a readable script. One that fails is
    // taken out again, so that the object's segment keeps no block that nothing names.
    if (loadScript(object, place))
        return place;
    CdbRemoveObjScript(object, place);
    return Status::Damaged;
}

}

Result<void> CdbWriteObjScriptToStream(XFERSTREAM* stream, OP object, ScriptPlace place)
{
    // A handle of 0 goes out as a single word. The reader stops after it too, so the storage word
    // must stay tied to a nonzero handle.
    if (!XferWriteWord(stream, place.handle) || (place.handle && !XferWriteWord(stream, uint16_t(place.storage))))
        return Status::CopyFailed;
    if (!place.handle)
        return {};
    if (place.storage == ScriptStorage::Near) {
        TRY_SET(const uint32_t size, CdbGetObjScriptSize(object, place));
        return XferWriteBlock(stream, ObjNearToOP(object, place.handle), size) ? Status::Ok : Status::CopyFailed;
    }
    const ObjFile file = fileOfRecord(object);
    TRY_SET(const uint16_t source, sourceRecordOf(file, place.handle));
    TRY(writeRecord(stream, file, ResourceType::Script, place.handle));
    // Nothing in the stream announces the text record. The reader learns of it from the script
    // record, which therefore has to go first.
    return source ? writeRecord(stream, file, ResourceType::ScriptText, source) : Status::Ok;
}

Result<ScriptPlace> CdbReadObjScriptFromStream(XFERSTREAM* stream, OP object)
{
    TRY_SET(const uint16_t oldHandle, XferReadWord(stream));
    if (!oldHandle)
        return ScriptPlace();
    TRY_SET(const uint16_t storage, XferReadWord(stream));
    // A near handle is an offset in the old segment and is of no more use here. For records the
    // old id is still needed, to find the resource in the stream.
    if (storage == uint16_t(ScriptStorage::Near))
        return readNear(stream, object);
    if (storage == uint16_t(ScriptStorage::Records))
        return readRecords(stream, fileOfRecord(object), oldHandle);
    // Its handle would name whatever lies there in this book.
    return Status::Damaged;
}

}
