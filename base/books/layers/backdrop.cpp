// The picture behind a background's objects: a bitmap resource, and a style that
// says how it is laid out.
//
// The record holds one use of the resource. The picture is loaded while the record
// has both a resource and a style and is prepared for display; it is kept here and
// never in the book.

#include "base/books/inner/layers.h"

#include "base/display/damage.h"
#include "base/model/prepare.h"
#include "common/guards.h"

#include <map>

namespace base {
namespace {

using LayerName = std::pair<ObjFile, OH>;

// Slots stay where they are while they are loaded.
std::map<LayerName, std::unique_ptr<RESSLOT>> loadedPictures;

LayerName nameOf(OP background) { return {fileOfRecord(background), handleOfRecord(background)}; }

LayerExtra* backdropOf(OP background) { return findExtra(background, LayerExtra::currentVersion); }

ResourceType typeOf(const LayerExtra& extra) { return ResourceType(extra.backdropType.get()); }

void dropPicture(OP background)
{
    if (const auto dropped = loadedPictures.extract(nameOf(background)))
        (void)ResMgrUnlockObjectGDI(dropped.key().first, dropped.mapped().get());
}

// The one that was loaded before stays when this fails.
Status loadPicture(OP background, ResourceType type, uint16_t storedId)
{
    auto slot = std::make_unique<RESSLOT>();
    slot->type = type;
    slot->storedId = storedId;
    const ResourceHolder holder{.owner = background};
    TRY(ResMgrLockObjectGDI(fileOfRecord(background), slot.get(), &holder, 1));
    dropPicture(background);
    loadedPictures[nameOf(background)] = std::move(slot);
    return Status::Ok;
}

}

Result<ARG> getBackdrop(OP background, RESREF* out)
{
    *out = {};
    const LayerExtra* const extra = backdropOf(background);
    if (!extra || extra->backdropId == 0)
        return 0;
    return ResMgrMakeRef(fileOfRecord(background), typeOf(*extra), extra->backdropId, out);
}

Result<ARG> setBackdrop(OP background, const RESREF* resource, int forceCopy)
{
    if (resource && resource->id == 0)
        resource = nullptr;
    RESREF old;
    TRY_SET(const ARG hasOne, getBackdrop(background, &old));
    if (resource ? hasOne && old.book == resource->book && old.type == resource->type && old.id == resource->id
                 : !hasOne)
        return 0;
    if (resource && resource->type != ResourceType::Bitmap)
        return Status::WrongResourceType;
    TRY_SET(LayerExtra * extra, ensureExtra(background));

    // The old one is given up last, when nothing can fail any more.
    const ObjFile file = fileOfRecord(background);
    StoredResourceRef fresh{};
    if (resource) {
        TRY(ResMgrAssignRef(file, &fresh, ResourceType::Bitmap, forceCopy, resource));
        AtExit giveBack([&] { (void)ask(ResMgrReleaseRef, file, fresh.type, fresh.storedId, 0); });
        if (extra->backdropStyle != 0)
            TRY(loadPicture(background, fresh.type, fresh.storedId));
        giveBack.cancel();
    } else {
        dropPicture(background);
    }
    if (hasOne)
        (void)ask(ResMgrReleaseRef, file, typeOf(*extra), extra->backdropId, 0);
    extra->backdropType = uint16_t(fresh.type.get());
    extra->backdropId = fresh.storedId;
    touch(background);
    if (extra->backdropStyle == 0)
        return 0;
    damageLayer(background, DAMAGE_WHOLE_VIEW);
    return 1;
}

Result<ARG> setBackdropStyle(OP background, uint16_t style)
{
    TRY_SET(LayerExtra * extra, ensureExtra(background));
    if (style == extra->backdropStyle)
        return 1;
    if (style == 0)
        dropPicture(background);
    else if (extra->backdropStyle == 0 && extra->backdropId != 0)
        TRY(loadPicture(background, typeOf(*extra), extra->backdropId));
    extra->backdropStyle = style;
    touch(background);
    damageLayer(background, DAMAGE_WHOLE_VIEW);
    return 1;
}

bool backdropShows(OP background, ResourceType type, uint16_t storedId)
{
    const RESSLOT* const slot = backdropSlotOf(background);
    return slot && slot->type == type && slot->storedId == storedId;
}

Result<void> LayerLoadBackdrop(OP background, LAYERENTRY*, uint16_t options)
{
    LayerUnloadBackdrop(background, options);
    const LayerExtra* const extra = backdropOf(background);
    if (!(options & (PREPARE_FREE_PICTURES | PREPARE_DISPLAY)) || !extra || !extra->backdropStyle || !extra->backdropId)
        return {};
    return loadPicture(background, typeOf(*extra), extra->backdropId);
}

void LayerUnloadBackdrop(OP background, uint16_t options)
{
    if (options & RELEASE_ALL)
        dropPicture(background);
}

const RESSLOT* backdropSlotOf(OP background)
{
    const auto found = loadedPictures.find(nameOf(background));
    return found == loadedPictures.end() ? nullptr : found->second.get();
}

}
