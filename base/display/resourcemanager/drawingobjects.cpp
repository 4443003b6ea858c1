// The bitmaps, icons, cursors and palettes that are made of resources, shared by those who hold them.
//
// Between calls:
// - An entry lives while a slot names it.
// - An entry whose resource has changed is stale: it stays with its holders, and nobody else gets it.

#include "base/display/inner/resources.h"

#include "base/store/screen.h"
#include "platform/image.h"

#include <map>

namespace base {
namespace {

struct CacheEntry : LockedPicture {
    ObjFile file = 0;
    const void* owner = nullptr;
    uint32_t uses = 0;
    bool isStale = false;
};

// By the number that slots hold; none is used twice.
std::map<uint32_t, CacheEntry> cache;
uint32_t lastNumber = 0;

bool isPicture(ResourceType type) { return type <= ResourceType::Icon || type == ResourceType::Palette; }

bool destroy(const LockedPicture& picture)
{
    if (picture.resource.type == ResourceType::Cursor)
        return DestroyCursor(picture.image);
    if (picture.resource.type == ResourceType::Icon)
        return DestroyIcon(picture.image);
    const bool maskGone = !picture.mask || DeleteObject(picture.mask);
    return DeleteObject(picture.image) && maskGone;
}

Status makeBitmaps(LockedPicture& picture, Bytes data, const ResourceHolder* holder)
{
    TRY_SET(const BitmapData bitmap, readBitmapData(data));
    const int pixelX = storeScreen.onePixelX, pixelY = storeScreen.onePixelY;
    const SIZE own = bitmap.dib.size;
    picture.pixels = {holder && holder->width > 0 ? std::max(1, MulDiv(holder->width, 1, pixelX)) : own.cx,
                      holder && holder->height > 0 ? std::max(1, MulDiv(holder->height, 1, pixelY)) : own.cy};
    picture.sizeTwips = {picture.pixels.cx * pixelX, picture.pixels.cy * pixelY};
    TRY_SET(const MaskedBitmap made,
            makeMaskedBitmap(bitmap.dib, picture.pixels, holder ? bitmap.keyColor() : std::nullopt));
    picture.image = made.image;
    picture.mask = made.mask;
    return Status::Ok;
}

Result<uint32_t> ensureEntry(const Place& place, const ResourceHolder* holder)
{
    for (const auto& [number, entry] : cache)
        if (!entry.isStale && entry.file == place.file && entry.resource.type == place.type
            && entry.resource.id == place.id && (!holder || entry.owner == holder->owner))
            return number;

    CacheEntry entry;
    entry.resource = {place.type, place.id, bookOfFile(place.file)};
    entry.file = place.file;
    entry.owner = holder ? holder->owner : nullptr;
    TRY_SET(const HeldData data, holdData(place));
    if (place.type == ResourceType::Bitmap) {
        TRY(makeBitmaps(entry, data.bytes, holder));
    } else {
        TRY_SET(entry.image, makeObject(place.type, data.bytes));
    }
    cache[++lastNumber] = entry;
    return lastNumber;
}

// What a slot from a book says is believed only when it fits.
CacheEntry* findEntry(const RESSLOT& slot)
{
    const auto found = cache.find(slot.held);
    const bool fits = found != cache.end() && found->second.resource.type == slot.type
        && found->second.resource.id + 1 == slot.storedId;
    return fits ? &found->second : nullptr;
}

}

Result<void> ResMgrLockObjectGDI(ObjFile file, RESSLOT* slot, const ResourceHolder* holder, int measure)
{
    slot->held = 0;
    if (slot->storedId == 0 || !isPicture(slot->type))
        return Status::BadResource;
    TRY_SET(slot->held, ensureEntry(Place::stored(file, slot->type, slot->storedId), holder));
    CacheEntry& entry = cache[slot->held];
    entry.uses++;
    if (measure && holder && slot->type == ResourceType::Bitmap) {
        slot->width = int16_t(std::min(entry.sizeTwips.cx, LONG{INT16_MAX}));
        slot->height = int16_t(std::min(entry.sizeTwips.cy, LONG{INT16_MAX}));
    }
    return {};
}

Result<void> ResMgrUnlockObjectGDI(ObjFile file, RESSLOT* slot)
{
    CacheEntry* const entry = findEntry(*slot);
    const uint32_t number = std::exchange(slot->held, 0);
    if (!entry || entry->file != file)
        return Status::BadResource;
    if (--entry->uses != 0)
        return {};
    return destroy(cache.extract(number).mapped()) ? Status::Ok : Status::NoPenOrPattern;
}

const LockedPicture* lockedPicture(const RESSLOT* slot) { return findEntry(*slot); }

void ResMgrFlushGDICache(ObjFile file, std::optional<ResourceType> type, uint16_t storedId)
{
    for (auto& [number, entry] : cache)
        if (entry.file == file && (!type || entry.resource.type == *type)
            && (storedId == 0 || entry.resource.id + 1 == storedId))
            entry.isStale = true;
}

}
