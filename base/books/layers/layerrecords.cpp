// The life of a page's or background's record: made, loaded, copied into another
// book, freed.
//
// A layer that could be loaded is of the present version and as large as its class
// says. Nothing else is taken for granted: the book's check must reach it.

#include "base/books/inner/layers.h"

#include "base/books/sharedscript.h"
#include "base/books/widgetlists.h"
#include "base/display/pens.h"
#include "base/display/storedimages.h"
#include "base/display/view.h"
#include "base/model/book.h"
#include "base/model/handlercache.h"
#include "base/model/prepare.h"
#include "base/model/root.h"
#include "base/model/scripts.h"
#include "base/model/userproperties.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"

namespace base {
namespace {

constexpr COLORREF white = 0xFFFFFF;
constexpr uint16_t allBitsUnset = 0xFFFF;
// No book's: the copy's widget lists are made again when it is first used.
constexpr uint32_t foreignStamp = 0xCECECECE;

bool isPage(OP layer) { return classOf(layer) == ObjectClass::Page; }

// The handle is there before the record hears of its creation.
Result<OH> newLayer(ObjectClass layerClass, uint32_t size, LayerCreation& creation, OH& handle)
{
    TRY_SET(handle, ask(ObjNewSeg, creation.file, uint16_t(layerClass), size));
    AtExit discard([&] {
        (void)sendMessage(creation.file, handle, StoreMessage::Free);
        (void)ask(ObjFreeSeg, creation.file, std::exchange(handle, 0));
    });
    TRY(sendMessage(creation.file, handle, StoreMessage::Initialise, &creation));
    if (layerClass == ObjectClass::Page)
        TRY(sendMessage(creation.file, creation.background, StoreMessage::AddPageUse));
    discard.cancel();
    return handle;
}

// All or nothing. The objects convert themselves.
Status convertOldForm(OP layer)
{
    LAYERREC& record = layerOf(layer);
    const OP objects = objectTableOfLayer(layer), ids = idTableOfLayer(layer);
    if (!objects || !ids)
        return Status::Damaged;
    TRY_SET(const uint16_t properties, UserPropListToHandle(layer, record.userProperties));
    AtExit propertiesBack([&] { UserPropListFreeHandle(layer, properties); });
    TRY(ObjTableToHandle(objects));
    AtExit objectsBack([&] { (void)ObjTableToNear(objects); });
    TRY(IdTableToHandle(ids));
    AtExit idsBack([&] { (void)IdTableToNear(ids); });
    if (isPage(layer))
        TRY(recordTextsToHandle(layer));

    propertiesBack.cancel();
    objectsBack.cancel();
    idsBack.cancel();
    UserPropListFree(layer, record.userProperties);
    record.userProperties = properties;
    return Status::Ok;
}

// What only counted in the run that wrote it.
void forgetRunState(OP layer)
{
    if (isPage(layer))
        return;
    BackgroundRecord& background = backgroundOf(layer);
    background.patternBrush = 0;
    background.heldPage = BackgroundRecord::noPage;
    background.fillColor &= white;
}

void freeTable(OP layer, OP table, Stored<uint16_t>& field)
{
    if (table)
        (void)ask(ObjFreeNear, layer, field);
    field = 0;
}

}

Status initialiseLayer(OP layer, const LayerCreation& creation)
{
    LAYERREC& record = layerOf(layer);
    record.version = LAYERREC::currentVersion;
    record.id = isPage(layer) ? creation.pageNumber : creation.backgroundNumber;
    record.book = creation.book;
    record.userProperties = noNearHandle;
    record.extraBits = allBitsUnset;
    if (isPage(layer)) {
        pageOf(layer).background = creation.background;
    } else {
        backgroundOf(layer).pattern = PATTERN_SOLID_FILL;
        backgroundOf(layer).fillColor = white;
        forgetRunState(layer);
    }
    TRY(RootAddClassUse(layer));
    TRY_SET(record.objectTable, newObjectTable(layer));
    TRY_SET(record.idTable, newIdTable(layer));
    if (isPage(layer)) {
        TRY_SET(pageOf(layer).recordTexts, newRecordTextList(layer));
    }
    return Status::Ok;
}

Status layerLoaded(OP layer)
{
    if (layer != principalOf(layer))
        return Status::Damaged;
    TRY(isPage(layer) ? storedAt<PageRecord>(layer).status() : storedAt<BackgroundRecord>(layer).status());
    const KeepUnchanged unchanged(fileOfRecord(layer));
    LAYERREC& record = layerOf(layer);
    if (record.version <= LAYERREC::lastNearVersion)
        TRY(convertOldForm(layer));
    forgetRunState(layer);
    // The objects look at the version to know their own form.
    if (const OP ids = idTableOfLayer(layer))
        TRY(sendMessage(ids, StoreMessage::Loaded));
    if (record.version < LAYERREC::currentVersion) {
        record.extraBits = allBitsUnset;
        record.version = LAYERREC::currentVersion;
    }
    return Status::Ok;
}

// Goes on after a part that can't be freed: the whole segment goes anyway.
Status freeLayer(OP layer)
{
    LAYERREC& record = layerOf(layer);
    HCachePurge();
    ViewsForgetObject(fileOfRecord(layer), handleOfRecord(layer));
    if (isPage(layer)) {
        freeRecordTexts(layer);
    } else {
        BackgroundRecord& background = backgroundOf(layer);
        (void)setBackdrop(layer, nullptr, 0);
        if (background.patternBrush != 0)
            UnlockPattern(background.pattern, std::exchange(background.patternBrush, 0));
    }
    // Fields take their hotwords out of the ID table as they go.
    freeTable(layer, objectTableOfLayer(layer), record.objectTable);
    freeTable(layer, idTableOfLayer(layer), record.idTable);
    freeWidgetLists(layer);

    if (record.script != 0)
        CdbRemoveObjScript(layer, ScriptPlace::of(std::exchange(record.script, 0), record.scriptForm));
    if (record.userProperties != noNearHandle) {
        ImageListDiscard(layer, 0);
        (void)UserPropDeleteAll(layer, std::exchange(record.userProperties, noNearHandle));
    }
    (void)freeSharedScript(layer, record.sharedScript);
    return RootReleaseClass(layer).status();
}

// The copy was made of a loaded layer, and so has the present form.
Status rebindLayer(OP layer, const RebindRequest& rebind)
{
    const OP objects = objectTableOfLayer(layer), ids = idTableOfLayer(layer);
    if (!objects || !ids)
        return Status::Failed;
    TRY(RootRebindClass(layer, &rebind));
    forgetRunState(rebind.copy);
    for (const OP table : {objects, ids}) {
        RebindRequest ofTable = rebind;
        ofTable.copy = ObjNearToOP(rebind.copy, nearOffsetOf(table));
        TRY(sendMessage(table, StoreMessage::RebindToBook, &ofTable));
    }
    return setWidgetStamp(rebind.copy, foreignStamp);
}

Result<RecordLock> lockBookOf(OP layer)
{
    return lockRecord(fileOfRecord(layer), layerOf(layer).book, ObjectClass::Book);
}

Result<OH> newBackgroundRecord(LayerCreation& creation)
{
    return newLayer(ObjectClass::Background, sizeof(BackgroundRecord), creation, creation.background);
}

Result<OH> newPageRecord(LayerCreation& creation)
{
    return newLayer(ObjectClass::Page, sizeof(PageRecord), creation, creation.page);
}

Result<RecordLock> lockBackgroundOf(OP layer)
{
    const OH handle = isPage(layer) ? pageOf(layer).background.get() : handleOfRecord(layer);
    auto background = lockRecord(fileOfRecord(layer), handle, ObjectClass::Background);
    if (background)
        TRY(background->as<BackgroundRecord>());
    return background;
}

}
