// What follows records of several kinds in a transfer stream: texts, fonts, resources, scripts,
// user properties and rare data. Each reader stands beside its writer.
//
// What a reader has made stands in its record before the next thing can fail, and goes when that is freed.

#include "base/authoring/inner/elements.h"

#include "base/display/storedimages.h"
#include "base/model/blocks.h"
#include "base/model/classes.h"
#include "base/model/context.h"
#include "base/model/handlers.h"
#include "base/model/layer.h"
#include "base/model/root.h"
#include "base/model/scripts.h"
#include "base/model/streams.h"
#include "base/model/userproperties.h"
#include "base/model/viewer.h"
#include "base/tables/storemessage.h"

namespace base {
namespace {

// A font goes into the stream without a size before it, so writeFont and readFont must both count
// on this number.
constexpr uint32_t fontBytes = storedSize<FDESC>();

struct RareResource {
    Stored<uint16_t> RareData::*type, RareData::*storedId;
};
// The order here is the order of the resources in the stream. Writer and reader both walk this
// table, so they stay in step.
constexpr RareResource rareResources[] = {
    {&RareData::dragImageType, &RareData::dragImageId},
    {&RareData::noDropImageType, &RareData::noDropImageId},
    {&RareData::sharedScriptType, &RareData::sharedScriptId},
};

Status writeRare(XFERSTREAM* stream, OP object)
{
    const RareData* const stored = rareDataOf(object);
    if (!stored)
        return Status::Damaged;
    RareData rare{};
    // Only the bytes that the stored version has are copied. The rest stay zero, so a resource
    // that an older version doesn't know has id 0 and nothing is written for it.
    std::memcpy(static_cast<void*>(&rare), stored, GraphicRareSize(stored->version));
    // Cleared before the block is written, because the reader learns from the id in that block
    // whether a resource follows.
    if (areScriptsLeftBehind)
        rare.sharedScriptId = 0;
    TRY(written(XferWriteBlock(stream, &rare, GraphicRareSize(rare.version))));
    for (const auto [type, storedId] : rareResources)
        TRY(writeHeldResource(stream, ResourceType((rare.*type).get()), rare.*storedId));
    return Status::Ok;
}

Status readRare(XFERSTREAM* stream, OP object)
{
    RareData given{};
    TRY_SET(const uint32_t size, XferReadLong(stream));
    // The size varies with the version, so readBlock can't be used. It must first fit into the
    // buffer, and only then can the version be read from the bytes and the size be held against
    // it.
    if (size > sizeof given || !XferRead(stream, &given, size) || size != GraphicRareSize(given.version))
        return Status::EndOfStream;
    TRY_SET(RareData* const rare, GraphicRareEnsure(object));
    rare->allowDrag = given.allowDrag;
    rare->allowDrop = given.allowDrop;
    for (const auto [type, storedId] : rareResources) {
        TRY_SET(const uint16_t own, readHeldResource(stream, ResourceType((given.*type).get()), given.*storedId));
        rareDataOf(object)->*type = given.*type;
        rareDataOf(object)->*storedId = own;
    }
    return Status::Ok;
}

}

// While this is set, the writers put empty script places and zero ids into the stream. The readers
// need no such switch, since a zero id already tells them that no resource follows.
bool areScriptsLeftBehind = false;

Result<GlobalBlock> writeStream(const std::function<Status(XFERSTREAM*)>& work)
{
    XFERSTREAM stream;
    if (!XferOpenWrite(&stream))
        return Status::NoMemory;
    GlobalBlock block;
    {
        // The guard fills the block when the inner scope ends, so the return has to stand outside
        // that scope. When the work fails, the guard still closes the stream on the way out.
        const AtExit close([&] { block = GlobalBlock(XferCloseWrite(&stream)); });
        TRY(work(&stream));
    }
    return block;
}

Status readStream(HGLOBAL block, const std::function<Status(XFERSTREAM*)>& work)
{
    XFERSTREAM stream;
    if (!XferOpenRead(&stream, block))
        return Status::EndOfStream;
    const AtExit close([&] { XferCloseRead(&stream); });
    return work(&stream);
}

Status writeBytes(XFERSTREAM* stream, const void* bytes, uint32_t count)
{
    // XferPut reports no failure, so the room must be secured before it is called.
    TRY(written(XferReserve(stream, count)));
    XferPut(stream, bytes, count);
    return Status::Ok;
}

Status writeString(XFERSTREAM* stream, std::string_view text)
{
    // The length travels as a 16-bit word. 65535 characters still fit, while 65536 would be
    // written as length 0 with all the characters behind it.
    if (text.size() > UINT16_MAX)
        return Status::CopyFailed;
    TRY(written(XferWriteWord(stream, uint16_t(text.size()))));
    return writeBytes(stream, text.data(), uint32_t(text.size()));
}

Result<std::string> readCharacters(XFERSTREAM* stream, uint16_t length)
{
    std::string text(length, '\0');
    return XferRead(stream, text.data(), length) ? Result(text) : Status::EndOfStream;
}

Result<std::string> readString(XFERSTREAM* stream)
{
    TRY_SET(const uint16_t length, XferReadWord(stream));
    return readCharacters(stream, length);
}

Status readBlock(XFERSTREAM* stream, void* bytes, uint32_t count)
{
    // Reads what XferWriteBlock wrote, size first. The size is compared before anything reaches
    // the buffer: another size is Damaged, and too few bytes behind the right one are EndOfStream.
    TRY_SET(const uint32_t size, XferReadLong(stream));
    if (size != count)
        return Status::Damaged;
    return XferRead(stream, bytes, count) ? Status::Ok : Status::EndOfStream;
}

Status writeNearString(XFERSTREAM* stream, OP record, uint16_t text)
{
    TRY_SET(const std::string_view characters, storedText(ObjNearToOP(record, text)));
    return writeString(stream, characters);
}

Status readNearString(XFERSTREAM* stream, OP record, Stored<uint16_t>& text)
{
    TRY_SET(const std::string characters, readString(stream));
    TRY_SET(text, ObjSetNearString(record, 0, characters.c_str()));
    return Status::Ok;
}

Status writeFont(XFERSTREAM* stream, FontId font)
{
    FDESC description;
    BookFontGetDesc(font, &description);
    return writeBytes(stream, writeRecord(description).data(), fontBytes);
}

Result<FontId> readFont(XFERSTREAM* stream)
{
    std::byte bytes[fontBytes];
    if (!XferRead(stream, bytes, fontBytes))
        return Status::EndOfStream;
    TRY_SET(FDESC description, readRecord<FDESC>(bytes));
    description.setFace(description.face());
    return ask(BookFontAddRef, &description);
}

Status writeHeldResource(XFERSTREAM* stream, ResourceType type, uint16_t storedId)
{
    // Nothing at all is written for id 0. That works because the record holding the id goes into
    // the stream first, and readHeldResource is given that same id and skips likewise.
    if (storedId == 0)
        return Status::Ok;
    RESREF resource;
    ResMgrMakeRef(storeContext.file, type, storedId, &resource);
    return XferWriteResource(stream, &resource).status();
}

Result<uint16_t> readHeldResource(XFERSTREAM* stream, ResourceType type, uint16_t oldStoredId)
{
    if (oldStoredId == 0)
        return uint16_t{0};
    TRY_SET(const RESREF resource, XferReadResource(stream, type, oldStoredId));
    // Stored ids are one higher than resource ids, which leaves 0 free for none. A resource with
    // id 0 is stored as 1.
    return uint16_t(resource.id + 1);
}

Status writeSharedScript(XFERSTREAM* stream, OP record, uint16_t block)
{
    TRY_SET(const StoredResourceRef* const stored, storedNear<StoredResourceRef>(record, block));
    StoredResourceRef held = *stored;
    if (areScriptsLeftBehind)
        held.storedId = 0;
    TRY(written(XferWriteBlock(stream, &held, sizeof held)));
    return writeHeldResource(stream, held.type, held.storedId);
}

Status readSharedScript(XFERSTREAM* stream, OP record, Stored<uint16_t>& block)
{
    StoredResourceRef given{};
    TRY(readBlock(stream, &given, sizeof given));
    // The type matters only when a resource follows, so with id 0 it isn't looked at.
    if (given.storedId != 0 && given.type != ResourceType::SharedScript)
        return Status::Damaged;
    // The block is made before the resource is taken. After that nothing can fail until the new id
    // stands in the block, so no resource is left without an owner.
    TRY_SET(block, newNearBlock(record, sizeof given));
    TRY_SET(const uint16_t own, readHeldResource(stream, given.type, given.storedId));
    *static_cast<StoredResourceRef*>(ObjNearToOP(record, block)) = {given.type, own, {}};
    return Status::Ok;
}

template<class Record> Status writeScriptAndProperties(XFERSTREAM* stream, Record& record)
{
    // Even without a script something is written, because the reader reads a script in every case
    // before it comes to the properties.
    const ScriptPlace script = areScriptsLeftBehind ? ScriptPlace() : ScriptPlace::of(record.script, record.scriptForm);
    TRY(CdbWriteObjScriptToStream(stream, &record, script));
    return written(UserPropWriteStream(stream, &record, record.userProperties));
}

template<class Record> Status readScriptAndProperties(XFERSTREAM* stream, Record& record)
{
    TRY_SET(const ScriptPlace script, CdbReadObjScriptFromStream(stream, &record));
    record.script = script.handle;
    record.scriptForm = uint8_t(script.storage);
    TRY_SET(record.userProperties, UserPropReadStream(stream, &record));
    // The data of its stored images are the original's, and haven't come along.
    if constexpr (std::is_same_v<Record, LAYERREC>)
        ImageListDiscard(&record, 1);
    return Status::Ok;
}

// The templates are defined in this source file, so others can link only to the record types named
// here. A further type used elsewhere needs its own pair of lines.
template Status writeScriptAndProperties(XFERSTREAM*, LAYERREC&);
template Status writeScriptAndProperties(XFERSTREAM*, ViewerRecord&);
template Status readScriptAndProperties(XFERSTREAM*, LAYERREC&);
template Status readScriptAndProperties(XFERSTREAM*, ViewerRecord&);

Status readExtraData(XFERSTREAM* stream, OP record)
{
    // The message counts it once more.
    TRY(sendMessage(record, StoreMessage::ReadExtraData, stream));
    return RootReleaseClass(record).status();
}

// The handle of the rare data is left standing on purpose. Its value is of no use to a copy, but
// readStreamedParts tells from it whether rare data follow.
void blankStreamedParts(ScriptedRecord& copy)
{
    copy.name = copy.userProperties = noNearHandle;
    copy.script = 0;
    copy.scriptForm = 0;
}

Status writeStreamedParts(XFERSTREAM* stream, OP object)
{
    ScriptedRecord& record = scriptedOf(object);
    TRY_SET(const std::string_view name, storedText(ObjNearHandleToOP(object, record.name)));
    TRY(writeString(stream, name));
    TRY(writeScriptAndProperties(stream, record));
    return record.rareData != noNearHandle ? writeRare(stream, object) : Status::Ok;
}

// The stored record is the one from the stream. The object's own handle for rare data has been
// cleared by then and can't say whether any follow.
Status readStreamedParts(XFERSTREAM* stream, OP object, const ScriptedRecord& stored)
{
    ScriptedRecord& record = scriptedOf(object);
    TRY_SET(const std::string name, readString(stream));
    TRY_SET(record.name, ObjSetIndexedString(object, noNearHandle, name.c_str()));
    TRY(readScriptAndProperties(stream, record));
    return stored.rareData != noNearHandle ? readRare(stream, object) : Status::Ok;
}

}
