// What later versions added to a layer, in a block of its own, and the stamp there
// that tells whether the layer's widget lists are as new as the book's shared scripts.
//
// Neither making the block nor renewing the lists counts as a change of the book.

#include "base/books/inner/layers.h"

#include "base/books/widgetlists.h"
#include "base/model/blocks.h"

namespace base {
namespace {

constexpr uint16_t lastBackdropStyle = 8;

// 0 for an unknown version.
size_t sizeOfVersion(uint16_t version)
{
    return version == 1 ? LayerExtra::firstVersionSize : version == LayerExtra::currentVersion ? sizeof(LayerExtra) : 0;
}

// Null unless at least the first version's fields are there.
LayerExtra* readableExtra(OP layer)
{
    const OP block = ObjNearToOP(layer, layerOf(layer).extra);
    return storedBytesFrom(block) >= LayerExtra::firstVersionSize ? static_cast<LayerExtra*>(block) : nullptr;
}

Result<const LayerExtra*> extraToCopy(OP layer, uint16_t* size, uint16_t newestVersion)
{
    *size = 0;
    if (layerOf(layer).extra == 0)
        return nullptr;
    const LayerExtra* const extra = readableExtra(layer);
    if (!extra || storedBytesFrom(extra) < sizeOfVersion(extra->version))
        return Status::Damaged;
    *size = extra->version <= newestVersion ? uint16_t(sizeOfVersion(extra->version)) : 0;
    return *size ? extra : nullptr;
}

}

LayerExtra* findExtra(OP layer, uint16_t version)
{
    LayerExtra* const extra = readableExtra(layer);
    const size_t size = extra && extra->version >= version ? sizeOfVersion(extra->version) : 0;
    return size != 0 && storedBytesFrom(extra) >= size ? extra : nullptr;
}

Result<LayerExtra*> ensureExtra(OP layer)
{
    if (LayerExtra* const extra = findExtra(layer, LayerExtra::currentVersion))
        return extra;
    if (const LayerExtra* const cut = readableExtra(layer); cut && cut->version == LayerExtra::currentVersion)
        return Status::Damaged;

    // A block that we don't understand is only forgotten: it may be something else.
    const KeepUnchanged unchanged(fileOfRecord(layer));
    const LayerExtra* const first = findExtra(layer, 1);
    const uint32_t stamp = first ? first->widgetStamp.get() : 0, size = sizeof(LayerExtra);
    LAYERREC& record = layerOf(layer);
    TRY_SET(record.extra, first ? resizeNearBlock(layer, record.extra, size) : newNearBlock(layer, size));
    auto* const extra = static_cast<LayerExtra*>(ObjNearToOP(layer, record.extra));
    *extra = {};
    extra->version = LayerExtra::currentVersion;
    extra->widgetStamp = stamp;
    touchQuietly(layer);
    return extra;
}

uint32_t widgetStamp(OP layer)
{
    const LayerExtra* const extra = findExtra(layer, 1);
    return extra ? extra->widgetStamp.get() : 0;
}

Status setWidgetStamp(OP layer, uint32_t stamp)
{
    TRY_SET(LayerExtra * extra, ensureExtra(layer));
    if (extra->widgetStamp == stamp)
        return Status::Ok;
    std::optional<KeepUnchanged> unchanged;
    if (classOf(layer) == ObjectClass::Page)
        unchanged.emplace(fileOfRecord(layer));
    extra->widgetStamp = stamp;
    touchQuietly(layer);
    return Status::Ok;
}

Result<bool> checkWidgetLists(OP layer, uint32_t stamp)
{
    if (widgetStamp(layer) == stamp)
        return true;
    const KeepUnchanged unchanged(fileOfRecord(layer));
    const auto rebuilt = CdbRebuildWidgetLists(layer);
    const Status renewed = rebuilt ? setWidgetStamp(layer, stamp) : rebuilt.status();
    // A full layer must still load, or nobody could ever make room in it. It is tried again then.
    if (renewed == Status::TooLarge)
        return false;
    TRY(renewed);
    return true;
}

Status checkExtra(const Walk& ofLayer)
{
    const Walk walk = ofLayer.in("ExtraLayerMixenStruct");
    const OP layer = walk.op();
    LayerExtra* const extra = readableExtra(layer);
    if (!extra) {
        if (layerOf(layer).extra != 0) {
            layerOf(layer).extra = 0;
            walk.touch();
        }
        return Status::Ok;
    }
    TRY(walk.require(sizeOfVersion(extra->version) != 0));
    TRY(walk.block(extra, sizeOfVersion(extra->version)));
    if (classOf(layer) == ObjectClass::Page || extra->version == 1 || extra->backdropStyle == 0
        || extra->backdropId == 0)
        return Status::Ok;

    const bool sound = extra->backdropStyle <= lastBackdropStyle
        && walk.context().hasResource(ResourceType(extra->backdropType.get()), extra->backdropId);
    return walk.requireOrMend(sound, [&] { extra->backdropStyle = extra->backdropType = extra->backdropId = 0; });
}

Result<void> LayerExtraEnsure(OP layer) { return ensureExtra(layer).status(); }

Result<const LayerExtra*> BackgroundGetExtra(OP background, uint16_t* size)
{
    return extraToCopy(background, size, LayerExtra::currentVersion);
}

Result<const LayerExtra*> PageGetExtra(OP page, uint16_t* size) { return extraToCopy(page, size, 1); }

}
