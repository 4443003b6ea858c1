// The blocks that hang off a scripted object: name, user properties and rare data.
//
// They have near handles. Layers up to version 512 keep them in plain near blocks
// instead; the layer's version alone tells which form an object's are in.

#include "base/model/handlers.h"

#include "base/model/blocks.h"
#include "base/model/containers.h"
#include "base/model/layer.h"
#include "base/model/resources.h"
#include "base/model/scripts.h"
#include "base/model/stored.h"
#include "base/model/userproperties.h"

#include <cstring>

namespace base {
namespace {

// Set as the class of a block about to be copied or freed, so that it is handled as mere memory.
constexpr uint16_t plainBlock = uint16_t(ObjectClass::MemoryBlock);

// Fails as damaged where the principal is no layer, because then there is no version to tell the
// form by.
Result<bool> layerHasNearForm(OP object)
{
    const OP layer = principalOf(object);
    if (!isLayer(layer))
        return Status::Damaged;
    return layerOf(layer).version <= LAYERREC::lastNearVersion;
}

// Of rare data that lie whole in their block.
Result<uint16_t> rareSizeAt(OP block)
{
    // The version is the first byte and decides how long the data must be. An unknown version, or
    // a block shorter than its version needs, counts as damaged.
    TRY_SET(const uint8_t* version, storedAt<uint8_t>(block));
    const uint16_t size = GraphicRareSize(*version);
    if (size == 0 || storedBytesFrom(block) < size)
        return Status::Damaged;
    return size;
}

// Takes noNearHandle for nothing to free, so callers can pass fields that were never filled.
void freeHandle(OP object, uint16_t handle)
{
    if (handle != noNearHandle)
        (void)ObjFreeNearHandle(object, handle);
}

// Old blocks bear their object's class, which would be asked before they are freed.
OP untagged(OP object, uint16_t nearOffset)
{
    const OP block = ObjNearToOP(object, nearOffset);
    if (storedBytesFrom(block) > 0)
        ObjSetNearTag(block, plainBlock);
    return block;
}

// From near blocks to handles in two stages: first copy every part, then free the old ones and
// change the record. A failure in the first stage frees the copies and leaves the record pointing
// to its old blocks. The mark for a missing part changes from 0 to noNearHandle.
Status upgrade(OP object)
{
    ScriptedRecord& record = scriptedOf(object);
    uint16_t name = noNearHandle, userProperties = noNearHandle, rareData = noNearHandle;
    AtExit dropCopies([&] {
        freeHandle(object, name);
        freeHandle(object, rareData);
        if (userProperties != noNearHandle)
            UserPropListFreeHandle(object, userProperties);
    });

    if (record.name) {
        TRY_SET(const std::string_view text, storedText(untagged(object, record.name)));
        TRY_SET(name, ObjSetIndexedString(object, noNearHandle, text.data()));
    }
    if (record.userProperties) {
        TRY_SET(userProperties, UserPropListToHandle(object, record.userProperties));
    }
    if (record.rareData) {
        TRY_SET(const uint16_t size, rareSizeAt(untagged(object, record.rareData)));
        TRY_SET(rareData, ObjCopyNearToHandle(object, record.rareData, size));
    }
    // The copies now belong to the record. This must stay behind the last step that can fail and
    // before the first old block is freed.
    dropCopies.cancel();

    for (const uint16_t old : {record.name, record.rareData})
        if (old)
            (void)freeNearBlock(object, old);
    if (record.userProperties)
        UserPropListFree(object, record.userProperties);
    record.name = name;
    record.userProperties = userProperties;
    record.rareData = rareData;
    return Status::Ok;
}

// From handles to near blocks, one part after another. Each handle is freed only once its near
// copy exists.
Status downgrade(OP object)
{
    ScriptedRecord& record = scriptedOf(object);

    // Clears the field first because 0 is the near form's mark for a missing part; a field holding
    // noNearHandle must end as 0 and not be taken for an offset.
    const uint16_t rareData = std::exchange(record.rareData, 0);
    if (rareData != noNearHandle) {
        TRY_SET(const uint16_t size, rareSizeAt(ObjNearHandleToOP(object, rareData)));
        TRY_SET(record.rareData, ObjCopyHandleToNear(object, rareData, size));
        freeHandle(object, rareData);
    }

    const uint16_t userProperties = std::exchange(record.userProperties, 0);
    if (userProperties != noNearHandle) {
        TRY_SET(record.userProperties, UserPropListToNear(object, userProperties));
        UserPropListFreeHandle(object, userProperties);
    }

    const uint16_t name = std::exchange(record.name, 0);
    if (name != noNearHandle) {
        TRY_SET(const std::string_view text, storedText(ObjNearHandleToOP(object, name)));
        // The string copy ends in a zero and lies outside the segment, so it holds while a new
        // block is allocated there.
        TRY_SET(record.name, ObjSetNearString(object, 0, std::string(text).c_str()));
        freeHandle(object, name);
    }
    return Status::Ok;
}

// Gives up the resources the data refer to before the block itself. It reads them from a local
// copy, so the loop doesn't depend on the block staying in place.
void freeRareData(OP object)
{
    const RareData* const block = rareDataOf(object);
    if (!block)
        return;
    RareData rare{};
    // Copies only as much as the version has; the rest stays zero. With version 1 the shared
    // script's id is therefore 0, and the loop passes over it.
    std::memcpy(static_cast<void*>(&rare), block, GraphicRareSize(block->version));

    const std::pair<uint16_t, uint16_t> resources[] = {{rare.dragImageType, rare.dragImageId},
                                                       {rare.noDropImageType, rare.noDropImageId},
                                                       {rare.sharedScriptType, rare.sharedScriptId}};
    for (const auto& [type, storedId] : resources)
        if (storedId)
            (void)ask(ResMgrReleaseRef, fileOfRecord(object), ResourceType(type), storedId, 0);
    // The address is looked up again, as releasing resources may have moved the block.
    ObjSetNearTag(rareDataOf(object), plainBlock);
    freeHandle(object, scriptedOf(object).rareData);
}

}

// Leaves each field with the mark for a missing part, so nothing refers to freed memory
// afterwards.
void freeScriptedParts(OP object)
{
    ScriptedRecord& record = scriptedOf(object);
    freeHandle(object, std::exchange(record.name, noNearHandle));
    if (record.script)
        CdbRemoveObjScript(object, ScriptPlace::of(record.script, record.scriptForm));
    record.script = 0;
    if (record.userProperties != noNearHandle)
        (void)UserPropDeleteAll(object, std::exchange(record.userProperties, noNearHandle));
    freeRareData(object);
    // Set whether or not freeRareData found a readable block.
    record.rareData = noNearHandle;
}

// Does nothing for layers newer than the near form. Older ones must come through here before code
// that expects handles touches the object's parts.
Result<void> ScriptedObjUpgrade(OP object)
{
    TRY_SET(const bool isOld, layerHasNearForm(object));
    if (isOld)
        TRY(upgrade(object));
    return {};
}

Result<void> ScriptedObjDowngrade(OP object)
{
    if (!principalOf(object))
        return Status::Damaged;
    TRY_SET(const bool isOld, layerHasNearForm(object));
    if (isOld)
        TRY(downgrade(object));
    return {};
}

// Null means either no rare data or data that can't be read, with an unknown version or too short
// a block. The pointer leads into the segment, so don't keep it across calls that allocate there.
RareData* rareDataOf(OP object)
{
    const OP block = ObjNearHandleToOP(object, scriptedOf(object).rareData);
    return block && rareSizeAt(block) ? static_cast<RareData*>(block) : nullptr;
}

// Makes the block if there is none and grows an older one to the current size. What was there
// stays, and only the added bytes are zeroed.
Result<RareData*> GraphicRareEnsure(OP object)
{
    ScriptedRecord& record = scriptedOf(object);
    // Counts the bytes to keep: 0 for a new block, which is then zeroed whole, and everything
    // before the shared script for one of version 1.
    uint16_t kept = 0;
    if (record.rareData == noNearHandle) {
        TRY_SET(record.rareData, newHandleBlock(object, sizeof(RareData)));
    } else {
        TRY_SET(kept, rareSizeAt(ObjNearHandleToOP(object, record.rareData)));
        if (kept < sizeof(RareData))
            TRY(ObjReallocNearHandle(object, record.rareData, sizeof(RareData)));
    }
    // Taken only now, since growing the block may have moved it.
    TRY_SET(RareData* const rare, storedByHandle<RareData>(object, record.rareData));
    std::memset(reinterpret_cast<std::byte*>(rare) + kept, 0, sizeof(RareData) - kept);
    rare->version = RareData::currentVersion;
    return rare;
}

// Version 1 ends where the shared script begins, version 2 is the whole structure. 0 stands for a
// version not known here, which callers must treat as a failure.
uint16_t GraphicRareSize(uint8_t version)
{
    return version == 1 ? offsetof(RareData, sharedScriptType) : version == 2 ? sizeof(RareData) : 0;
}

}
