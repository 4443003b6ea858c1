// Scripts in a book. A small one is a block in the segment of its record, a large one two
// resources: the compiled block, which names the other, and the source.
//
// Sizes that come from a book are checked against their block before anything is read.

#include "base/books/inner/scripts.h"

#include "base/model/blocks.h"
#include "base/model/book.h"
#include "base/model/classes.h"
#include "base/model/graphic.h"
#include "base/model/handlercache.h"
#include "base/model/layer.h"
#include "base/model/resourcedata.h"
#include "base/model/viewer.h"
#include "common/guards.h"
#include "pcode/property.h"

#include <algorithm>

namespace base {
namespace {

// Scripts are stored with 16-bit sizes, and the link to the source record is a 16-bit stored id.
constexpr uint32_t sizeBytes = sizeof(uint16_t), linkBytes = sizeof(uint16_t);

// A size, then so many bytes.
Bytes takeCounted(RecordReader& reader)
{
    uint16_t size = 0;
    reader.fields(size);
    // Points into the block, nothing is copied. If the block is too short, the reader is no longer
    // complete, which callers check once after their last read.
    return reader.take(size);
}

// What takeCounted reads. The size has 16 bits, so there can be at most 65535 bytes.
void putCounted(RecordWriter& writer, Bytes bytes)
{
    writer.fields(uint16_t(bytes.size()));
    writer.out.insert(writer.out.end(), bytes.begin(), bytes.end());
}

// 10 bytes of code and 5 of source lie as size, code, size, source: 2 + 10 + 2 + 5 = 19 bytes. The
// result points into the segment, so the record must stay locked while it is used.
Result<StoredScript> loadNear(OP record, uint16_t offset)
{
    const OP block = ObjNearToOP(record, offset);
    RecordReader reader{{static_cast<const std::byte*>(block), storedBytesFrom(block)}};
    StoredScript script;
    script.compiled = takeCounted(reader);
    script.source = takeCounted(reader);
    if (!reader.complete)
        return Status::Damaged;
    return script;
}

// The compiled record is link, size, code; the source record is size, text. The result holds both
// resources, so its bytes last as long as it does.
Result<StoredScript> loadRecords(ObjFile file, uint16_t storedId, WithSource withSource)
{
    StoredScript script;
    TRY_SET(script.compiledData, ResourceData::load(file, ResourceType::Script, storedId));
    RecordReader reader{script.compiledData.bytes()};
    uint16_t sourceRecord = 0;
    reader.fields(sourceRecord);
    script.compiled = takeCounted(reader);
    // Without WithSource::Yes the source is left empty though the script may have one. Link 0
    // means that there is none.
    if (reader.complete && sourceRecord && withSource == WithSource::Yes) {
        TRY_SET(script.sourceData, ResourceData::load(file, ResourceType::ScriptText, sourceRecord));
        // A new reader that is complete again. The check below covers the first one too, since
        // this branch is entered only if that was complete.
        reader = {script.sourceData.bytes()};
        script.source = takeCounted(reader);
    }
    if (!reader.complete)
        return Status::Damaged;
    return script;
}

Result<StoredScript> loadShared(OP record)
{
    const std::optional<RESREF> shared = sharedScriptOf(record);
    if (!shared)
        return StoredScript();
    // A reference has the plain id, a stored id is one higher. So 0 is free to mean none.
    TRY_SET(ResourceData data, ResourceData::load(fileOfRecord(record), shared->type, uint16_t(shared->id + 1)));
    TRY_SET(StoredScript script, scriptInSharedData(data.bytes()));
    // The script so far only points into the data. Moving it in keeps the lock or the copy alive
    // along with the script.
    script.compiledData = std::move(data);
    return script;
}

// The upper half of a segment is for the objects themselves: they have nowhere else to go.
constexpr uint16_t scriptsEnd = 0x8000;

// Status TooLarge: it has to lie elsewhere.
Result<ScriptPlace> storeNear(OP record, ScriptPlace old, Bytes compiled, Bytes source)
{
    RecordWriter writer;
    putCounted(writer, compiled);
    putCounted(writer, source);
    const auto size = uint32_t(writer.out.size());
    // A script that already has a near block is resized in place, otherwise a new block is made.
    const bool hasBlock = old.handle && old.storage == ScriptStorage::Near;
    // storeScript answers this by making records, and then frees the old block.
    if (hasBlock && old.handle >= scriptsEnd)
        return Status::TooLarge;
    TRY_SET(const uint16_t offset, hasBlock ? resizeNearBlock(record, old.handle, size) : newNearBlock(record, size));
    // A new block at 0x8000 or above is given back at once, as it would take room from objects.
    if (!hasBlock && offset >= scriptsEnd) {
        TRY(freeNearBlock(record, offset));
        return Status::TooLarge;
    }
    std::ranges::copy(writer.out, static_cast<std::byte*>(ObjNearToOP(record, offset)));
    touchQuietly(record);
    return ScriptPlace{offset, ScriptStorage::Near};
}

// Its stored id. It is used once.
Result<uint16_t> makeRecord(ObjFile file, ResourceType type, Bytes data)
{
    // The new resource gets one reference, for the script that will name it. releaseScriptRecord
    // takes it back.
    TRY_SET(const uint16_t id, IconResNew(file, type, nullptr, uint32_t(data.size()), data.data()));
    const auto storedId = uint16_t(id + 1);
    TRY(ask(ResMgrAddRef, file, type, storedId));
    return storedId;
}

// The source comes first, because the compiled record begins with its stored id.
Result<ScriptPlace> storeRecords(ObjFile file, Bytes compiled, Bytes source)
{
    uint16_t sourceRecord = 0;
    if (!source.empty()) {
        RecordWriter text;
        putCounted(text, source);
        TRY_SET(sourceRecord, makeRecord(file, ResourceType::ScriptText, text.out));
    }
    // If the compiled record can't be made, nobody would know the source record, so it is
    // released. With an empty source the id is 0 and nothing happens.
    AtExit undo([&] { releaseScriptRecord(file, ResourceType::ScriptText, sourceRecord); });
    RecordWriter code;
    code.fields(sourceRecord);
    putCounted(code, compiled);
    TRY_SET(const uint16_t scriptRecord, makeRecord(file, ResourceType::Script, code.out));
    undo.cancel();
    return ScriptPlace{scriptRecord, ScriptStorage::Records};
}

// Does nothing for a shared script, which belongs to other objects too.
void freeStorage(OP record, ScriptPlace place)
{
    if (!place.handle)
        return;
    if (place.storage == ScriptStorage::Near) {
        (void)freeNearBlock(record, place.handle);
    } else if (place.storage == ScriptStorage::Records) {
        const ObjFile file = fileOfRecord(record);
        // The link has to be read while the compiled record still exists. If it can't be read, the
        // compiled record is released nevertheless.
        if (const Result<uint16_t> source = sourceRecordOf(file, place.handle))
            releaseScriptRecord(file, ResourceType::ScriptText, *source);
        releaseScriptRecord(file, ResourceType::Script, place.handle);
    }
}

// Tries the segment for small scripts and falls back to records. Only TooLarge leads there; any
// other failure is returned. The caller must write the returned place into the object.
Result<ScriptPlace> storeScript(OP record, ScriptPlace old, Bytes compiled, Bytes source)
{
    Result<ScriptPlace> place = Status::TooLarge;
    if (compiled.size() + source.size() <= nearScriptLimit)
        place = storeNear(record, old, compiled, source);
    if (place.status() == Status::TooLarge)
        place = storeRecords(fileOfRecord(record), compiled, source);
    if (!place)
        return place;
    const bool tookItsBlock = place->storage == ScriptStorage::Near && old.storage == ScriptStorage::Near;
    // The old script goes only once the new one is stored. From near to near it is the same block,
    // resized, and freeing it would destroy the new script.
    if (!tookItsBlock)
        freeStorage(record, old);
    // Cached answers may still name a handler of the old script, or say that there is none.
    HCacheScriptChanged(record);
    return place;
}

}

// The bytes are either the resource itself, locked in its segment, or a copy that was extracted
// from the book. Callers see no difference until they change them, when store is needed.
Result<ResourceData> ResourceData::load(ObjFile file, ResourceType type, uint16_t storedId)
{
    ResourceData data;
    ResMgrMakeRef(file, type, storedId, &data.resource_);
    TRY_SET(const OP inSegment, ResMgrLockRecord(file, type, storedId));
    if (inSegment) {
        data.lock_ = RecordLock(inSegment);
        data.bytes_ = {static_cast<std::byte*>(inSegment), storedBytesFrom(inSegment)};
    } else {
        TRY_SET(const HGLOBAL copy, ask(ResMgrExtract, type, data.resource_.id, data.resource_.book));
        data.copy_ = GlobalBlock(copy);
        data.bytes_ = data.copy_.bytes();
    }
    return data;
}

// A changed copy has to be written back. In a segment the bytes were changed in place, and the
// record only needs to be marked.
Status ResourceData::store() const
{
    if (copy_)
        return ask(ResMgrReplaceData, &resource_, copy_.handle()).status();
    touchQuietly(lock_.op());
    return Status::Ok;
}

// Shared is decided first, because such a place needs no handle. For the others handle 0 is an
// empty script. withSource matters only for records; the other forms have their source at hand.
Result<StoredScript> loadScript(OP record, ScriptPlace place, WithSource withSource)
{
    if (place.storage == ScriptStorage::Shared)
        return loadShared(record);
    if (!place.handle)
        return StoredScript();
    if (place.storage == ScriptStorage::Near)
        return loadNear(record, place.handle);
    if (place.storage == ScriptStorage::Records)
        return loadRecords(fileOfRecord(record), place.handle, withSource);
    return Status::Damaged;
}

// Only points into the data, which the caller must keep.
Result<StoredScript> scriptInSharedData(Bytes data)
{
    TRY_SET(const SharedScriptData parts, readSharedScriptData(data));
    StoredScript script;
    script.compiled = parts.compiled;
    script.source = parts.source;
    return script;
}

// Each kind of record keeps the place of its script in a structure of its own, so the class has to
// be asked first.
ScriptPlace ownScriptOf(OP record)
{
    const auto placeIn = [](const auto& stored) { return ScriptPlace::of(stored.script, stored.scriptForm); };
    switch (classOf(record)) {
    case ObjectClass::Book:
        return placeIn(bookOf(record));
    case ObjectClass::Background:
    case ObjectClass::Page:
        return placeIn(layerOf(record));
    case ObjectClass::Viewer:
        return placeIn(viewerOf(record));
    default:
        return placeIn(scriptedOf(record));
    }
}

std::optional<RESREF> sharedScriptOf(OP record)
{
    // A property that refers to another type of resource counts as no shared script.
    RESREF script;
    if (!getProperty(record, Property::SharedScript, &script) || script.type != ResourceType::SharedScript)
        return std::nullopt;
    return script;
}

// 0 if the script has no source.
Result<uint16_t> sourceRecordOf(ObjFile file, uint16_t scriptRecord)
{
    TRY_SET(const ResourceData data, ResourceData::load(file, ResourceType::Script, scriptRecord));
    if (data.bytes().size() < linkBytes)
        return Status::Damaged;
    return loadNumber<uint16_t>(data.bytes().data());
}

// Changes only the link. References are not counted here: the caller releases the source that was
// linked before.
Status linkSourceRecord(ObjFile file, uint16_t scriptRecord, uint16_t sourceRecord)
{
    TRY_SET(const ResourceData data, ResourceData::load(file, ResourceType::Script, scriptRecord));
    if (data.bytes().size() < linkBytes)
        return Status::Damaged;
    storeNumber<uint16_t>(data.bytes().data(), sourceRecord);
    return data.store();
}

void releaseScriptRecord(ObjFile file, ResourceType type, uint16_t storedId)
{
    STATUS ignored;
    if (storedId)
        ResMgrReleaseRef(&ignored, file, type, storedId, 1);
}

// Hands out copies that the caller frees with freeScriptData. For a shared script there are only
// the sizes, and both handles stay null.
Result<void> CdbGetObjScript(OP object, ScriptPlace place, SCRIPTDATA* out)
{
    *out = {.storage = place.storage};
    TRY_SET(const StoredScript script, loadScript(object, place, WithSource::Yes));
    if (place.storage != ScriptStorage::Shared) {
        TRY_SET(GlobalBlock compiled, copyToGlobal(script.compiled));
        TRY_SET(GlobalBlock source, copyToGlobal(script.source));
        // Released only when both copies exist. If the second fails, the first is freed and the
        // caller gets none.
        out->compiled = compiled.release();
        out->source = source.release();
    }
    out->compiledSize = uint16_t(script.compiled.size());
    out->sourceSize = uint16_t(script.source.size());
    return {};
}

Result<uint32_t> CdbGetObjScriptSize(OP object, ScriptPlace place)
{
    TRY_SET(const StoredScript script, loadScript(object, place, WithSource::Yes));
    // 100 bytes of code and 20 of source take 124 bytes in a segment, with two sizes, and 126
    // otherwise, with the link.
    const uint32_t around = 2 * sizeBytes + (place.storage == ScriptStorage::Near ? 0 : linkBytes);
    return uint32_t(script.compiled.size() + script.source.size() + around);
}

// Returns the new place, which replaces old. After this call old must not be used again.
Result<ScriptPlace> CdbSetObjScript(OP object, ScriptPlace old, const SCRIPTDATA* script)
{
    // One whose source was dropped comes back this way, when its replacement is undone.
    if (!script->source && !script->compiled) {
        CdbRemoveObjScript(object, old);
        return ScriptPlace();
    }
    const LockedGlobal compiled(script->compiled), source(script->source);
    // A global block may be larger than what was asked for, so the true sizes come with it. A
    // smaller one would be read past its end.
    if (compiled.bytes().size() < script->compiledSize || source.bytes().size() < script->sourceSize)
        return Status::BadArgument;
    return storeScript(object, old, compiled.bytes().first(script->compiledSize),
                       source.bytes().first(script->sourceSize));
}

void CdbRemoveObjScript(OP object, ScriptPlace place)
{
    if (!place.handle)
        return;
    freeStorage(object, place);
    // After the storage is gone, so that no answer from the old script stays in the cache.
    HCacheScriptChanged(object);
}

Result<void> CdbDropObjScriptSource(OP record, ScriptPlace place)
{
    if (!place.handle)
        return {};
    if (place.storage == ScriptStorage::Records) {
        const ObjFile file = fileOfRecord(record);
        // The order matters: first the link is read, then cleared, then the source released. If
        // clearing fails, the script still has its source, and the link never names a released
        // record.
        TRY_SET(const uint16_t source, sourceRecordOf(file, place.handle));
        TRY(linkSourceRecord(file, place.handle, 0));
        releaseScriptRecord(file, ResourceType::ScriptText, source);
    } else {
        TRY_SET(const StoredScript script, loadScript(record, place));
        // Its size too. What is freed stays in the file, where the text could still be read.
        std::byte* const source = const_cast<std::byte*>(script.source.data()) - sizeBytes;
        // With 10 bytes of code and 5 of source, the source's size lies at 12. The 7 bytes from 12
        // to 18 are cleared, then the block shrinks to 14, and its last two bytes are the size 0.
        std::fill_n(source, sizeBytes + script.source.size(), std::byte{});
        TRY(resizeNearBlock(record, place.handle, uint32_t(script.compiled.size() + 2 * sizeBytes)));
    }
    touch(record);
    return {};
}

// Goes through global copies, so the two objects may lie in different books. A shared place yields
// no copies, and the result is then an empty place.
Result<ScriptPlace> CdbCopyObjScript(OP target, OP source, ScriptPlace place)
{
    SCRIPTDATA copy;
    // Set up before anything is fetched, so the copies are freed on every way out.
    const AtExit freeCopy([&] { freeScriptData(&copy); });
    TRY(CdbGetObjScript(source, place, &copy));
    // The target is taken to have no script of its own yet: none is freed here.
    return CdbSetObjScript(target, {}, &copy);
}

// Clears the handles too, so a second call does nothing.
void freeScriptData(SCRIPTDATA* script)
{
    for (const HGLOBAL block : {script->compiled, script->source})
        if (block)
            GlobalFree(block);
    *script = {};
}

}
