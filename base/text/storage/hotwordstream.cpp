// A hotword in a transfer stream: its class, its record without what that points at, then name,
// script, user properties and rare data.

#include "base/text/inner/runstream.h"

#include "base/classes/layer.h"
#include "base/classes/userproperties.h"
#include "base/graphics/handlers.h"
#include "base/graphics/transfer.h"
#include "base/store/classes.h"
#include "base/text/inner/blocks.h"
#include "base/value/scripts.h"
#include "common/guards.h"

#include <cstring>

namespace text {

namespace {

struct RareResource {
    Stored<uint16_t> RareData::*type, RareData::*storedId;
};
constexpr RareResource rareResources[] = {
    {&RareData::dragImageType, &RareData::dragImageId},
    {&RareData::noDropImageType, &RareData::noDropImageId},
    {&RareData::sharedScriptType, &RareData::sharedScriptId},
};

HotwordRecord withoutParts(HotwordRecord hotword)
{
    hotword.name = hotword.userProperties = noNearHandle;
    hotword.script = 0;
    hotword.scriptForm = 0;
    return hotword;
}

Status written(int done) { return done ? Status::Ok : Status::NoMemory; }

Status writeName(XFERSTREAM* stream, OP hotword)
{
    TRY_SET(const std::string_view name, storedText(ObjNearHandleToOP(hotword, scriptedOf(hotword).name)));
    const auto count = uint16_t(name.size());
    TRY(written(XferWriteWord(stream, count) && XferReserve(stream, count)));
    XferPut(stream, name.data(), count);
    return Status::Ok;
}

Status readName(XFERSTREAM* stream, HotwordRecord& hotword)
{
    TRY_SET(const uint16_t count, ask(XferReadWord, stream));
    std::string name(count, '\0');
    if (!XferRead(stream, name.data(), count))
        return Status::EndOfStream;
    TRY_SET(hotword.name, ask(ObjSetIndexedString, &hotword, noNearHandle, name.c_str()));
    return Status::Ok;
}

Status writeRare(XFERSTREAM* stream, OP hotword)
{
    const RareData* const stored = GraphicRare(hotword);
    if (!stored)
        return Status::Damaged;
    RareData rare{};
    std::memcpy(static_cast<void*>(&rare), stored, GraphicRareSize(stored->version));
    TRY(written(XferWriteBlock(stream, &rare, GraphicRareSize(rare.version))));
    for (const auto [type, storedId] : rareResources) {
        if (rare.*storedId == 0)
            continue;
        RESREF resource;
        TRY(ask(ResMgrMakeRef, fileOfRecord(hotword), ResourceType((rare.*type).get()), rare.*storedId, &resource));
        TRY(ask(XferWriteResource, stream, &resource));
    }
    return Status::Ok;
}

Status readRare(XFERSTREAM* stream, OP hotword)
{
    RareData given{};
    TRY_SET(const uint32_t size, ask(XferReadLong, stream));
    if (size > sizeof given || !XferRead(stream, &given, size) || size != GraphicRareSize(given.version))
        return Status::EndOfStream;
    TRY_SET(RareData* const rare, ask(GraphicRareEnsure, hotword));
    rare->allowDrag = given.allowDrag;
    rare->allowDrop = given.allowDrop;
    for (const auto [type, storedId] : rareResources) {
        if (given.*storedId == 0)
            continue;
        RESREF resource;
        TRY(ask(XferReadResource, stream, &resource, ResourceType((given.*type).get()), given.*storedId));
        GraphicRare(hotword)->*type = uint16_t(resource.type);
        GraphicRare(hotword)->*storedId = uint16_t(resource.id + 1);
    }
    return Status::Ok;
}

// It has none of its parts yet, and is listed in its layer and its owner.
Result<HotwordRecord*> makeHotword(const HotwordRecord& model, HotwordIds ids)
{
    const OP holder = wwHolder();
    uint32_t id = model.id;
    if (ids == HotwordIds::New || LOWORD(IdTableLookup(LayerIdTable(holder), id)) != 0) {
        TRY_SET(id, sendMessage(holder, StoreMessage::NewObjectId));
    }
    const ObjectClass kind =
        classOf(&wwField()) == ObjectClass::RecordField ? ObjectClass::RecordHotword : ObjectClass::Hotword;
    TRY_SET(const uint16_t offset, ask(ObjNewNear, holder, uint16_t(kind), sizeof(HotwordRecord)));
    HotwordRecord& hotword = *hotwordAt(holder, offset) = withoutParts(model);
    hotword.id = id;
    hotword.owner = nearOffsetOf(&wwField());
    hotword.rareData = noNearHandle;
    hotword.pressed = false;

    AtExit undo([&] { wwDestroyHotword(&hotword); });
    TRY(sendMessage(&hotword, StoreMessage::Initialise));
    TRY(ask(IdTableInsert, offset, id, holder, nullptr, 0));
    TRY(wwUpdateHotwordList(&hotword, true));
    undo.cancel();
    return &hotword;
}

}

Status writeHotword(XFERSTREAM* stream, HotwordRecord& hotword)
{
    const HotwordRecord bare = withoutParts(hotword);
    TRY(written(XferWriteWord(stream, uint16_t(ObjectClass::Hotword)) && XferWriteBlock(stream, &bare, sizeof bare)));
    TRY(writeName(stream, &hotword));
    TRY(ask(CdbWriteObjScriptToStream, stream, &hotword, ScriptPlace::of(hotword.script, hotword.scriptForm)));
    TRY(written(UserPropWriteStream(stream, &hotword, hotword.userProperties)));
    return hotword.rareData != noNearHandle ? writeRare(stream, &hotword) : Status::Ok;
}

Result<uint16_t> readHotword(XFERSTREAM* stream, HotwordIds ids)
{
    HotwordRecord model;
    TRY(ask(XferReadWord, stream));  // its class follows from the text that it enters
    TRY_SET(const uint32_t size, ask(XferReadLong, stream));
    if (size != sizeof model || !XferRead(stream, &model, sizeof model))
        return Status::EndOfStream;

    TRY_SET(HotwordRecord* const hotword, makeHotword(model, ids));
    AtExit undo([&] { wwDestroyHotword(hotword); });
    TRY(readName(stream, *hotword));
    TRY_SET(const ScriptPlace script, ask(CdbReadObjScriptFromStream, stream, hotword));
    hotword->script = script.handle;
    hotword->scriptForm = uint8_t(script.storage);
    TRY_SET(hotword->userProperties, ask(UserPropReadStream, stream, hotword));
    if (model.rareData != noNearHandle)
        TRY(readRare(stream, hotword));
    undo.cancel();
    return nearOffsetOf(hotword);
}

}
