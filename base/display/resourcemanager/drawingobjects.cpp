// The bitmaps, icons, cursors and palettes that are made of resources, shared by those who hold them.
//
// Between calls:
// - An entry lives while a slot names it.
// - An entry whose resource has changed is stale: it stays with its holders, and nobody else gets it.
// - An image is made when it is drawn. All together keep to a limit: the one that was drawn longest ago goes until
//   then.

#include "base/display/endabledrawing.h"
#include "base/display/inner/resources.h"

#include "base/store/screen.h"
#include "platform/image.h"

#include <deque>
#include <map>

namespace base {
namespace {

// A few bytes can claim the largest bitmap, and a page has room for hundreds.
constexpr int64_t mostPixels = 256 << 20;
// Of the largest one, with its mask.
constexpr int64_t pixelsOfIcon = 2 * 256 * 256;

// A bitmap as it looks in a smaller size.
struct SmallerImage {
    HBITMAP image = 0;
    SIZE pixels;
};

int64_t areaOf(SIZE pixels) { return int64_t{pixels.cx} * pixels.cy; }

struct CacheEntry : LockedPicture {
    ObjFile file = 0;
    ResourceHolder holder;
    std::deque<SmallerImage> smaller;  // the newest is the last; buttons of one size can differ by a pixel each way
    uint32_t uses = 0;
    uint64_t lastDrawn = 0;
    bool isStale = false;

    int64_t heldPixels() const
    {
        if (!image || resource.type != ResourceType::Bitmap)
            return image ? pixelsOfIcon : 0;
        return areaOf(pixels) * (mask ? 2 : 1) + pixelsInSmaller();
    }
    int64_t pixelsInSmaller() const
    {
        int64_t all = 0;
        for (const SmallerImage& each : smaller)
            all += areaOf(each.pixels);
        return all;
    }
};

// By the number that slots hold; none is used twice.
std::map<uint32_t, CacheEntry> cache;
uint32_t lastNumber = 0;
uint64_t drawings = 0;

bool isPicture(ResourceType type) { return type <= ResourceType::Icon || type == ResourceType::Palette; }

bool destroy(const CacheEntry& picture)
{
    if (!picture.image)
        return true;
    for (const SmallerImage& each : picture.smaller)
        DeleteObject(each.image);
    if (picture.resource.type == ResourceType::Cursor)
        return DestroyCursor(picture.image);
    if (picture.resource.type == ResourceType::Icon)
        return DestroyIcon(picture.image);
    const bool maskGone = !picture.mask || DeleteObject(picture.mask);
    return DeleteObject(picture.image) && maskGone;
}

void keepToLimit()
{
    int64_t all = 0;
    std::vector<CacheEntry*> held;
    for (auto& [number, entry] : cache)
        if (const int64_t pixels = entry.heldPixels()) {
            all += pixels;
            held.push_back(&entry);
        }
    std::ranges::sort(held, {}, &CacheEntry::lastDrawn);
    for (CacheEntry* const oldest : held) {
        if (all <= mostPixels)
            break;
        all -= oldest->heldPixels();
        destroy(*oldest);
        oldest->image = oldest->mask = 0;
        oldest->smaller.clear();
    }
}

Result<BitmapData> measureBitmap(CacheEntry& picture, Bytes data)
{
    TRY_SET(const BitmapData bitmap, readBitmapData(data));
    const int pixelX = storeScreen.onePixelX, pixelY = storeScreen.onePixelY;
    const SIZE own = bitmap.dib.size;
    const ResourceHolder& holder = picture.holder;
    picture.pixels = {holder.width > 0 ? std::max(1, MulDiv(holder.width, 1, pixelX)) : own.cx,
                      holder.height > 0 ? std::max(1, MulDiv(holder.height, 1, pixelY)) : own.cy};
    picture.sizeTwips = {picture.pixels.cx * pixelX, picture.pixels.cy * pixelY};
    return bitmap;
}

Status makeImage(CacheEntry& picture)
{
    TRY_SET(const HeldData data, holdData({picture.file, picture.resource.type, picture.resource.id}));
    if (picture.resource.type != ResourceType::Bitmap) {
        TRY_SET(picture.image, makeObject(picture.resource.type, data.bytes));
        return Status::Ok;
    }
    TRY_SET(const BitmapData bitmap, measureBitmap(picture, data.bytes));
    TRY_SET(const MaskedBitmap made,
            makeMaskedBitmap(bitmap.dib, picture.pixels, picture.holder.owner ? bitmap.keyColor() : std::nullopt));
    picture.image = made.image;
    picture.mask = made.mask;
    return Status::Ok;
}

Result<uint32_t> ensureEntry(const Place& place, const ResourceHolder* holder)
{
    for (const auto& [number, entry] : cache)
        if (!entry.isStale && entry.file == place.file && entry.resource.type == place.type
            && entry.resource.id == place.id && (!holder || entry.holder.owner == holder->owner))
            return number;

    CacheEntry entry;
    entry.resource = {place.type, place.id, bookOfFile(place.file)};
    entry.file = place.file;
    if (holder)
        entry.holder = *holder;
    TRY_SET(const HeldData data, holdData(place));
    if (place.type == ResourceType::Bitmap)
        TRY(measureBitmap(entry, data.bytes));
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

const LockedPicture* lockedPicture(const RESSLOT* slot)
{
    CacheEntry* const entry = findEntry(*slot);
    if (!entry)
        return nullptr;
    entry->lastDrawn = ++drawings;
    if (!entry->image) {
        if (EndableDrawing::isEnded() || makeImage(*entry) != Status::Ok)
            return nullptr;
        keepToLimit();
    }
    return entry;
}

HBITMAP smallerImage(const RESSLOT* slot, SIZE pixels)
{
    CacheEntry& entry = *findEntry(*slot);
    std::deque<SmallerImage>& all = entry.smaller;
    if (const auto found = std::ranges::find(all, pixels, &SmallerImage::pixels); found != all.end())
        return found->image;
    const HBITMAP made = makeStretchedBitmap(entry.image, pixels).valueOr(0);
    if (!made)
        return 0;
    all.push_back({made, pixels});
    while (entry.pixelsInSmaller() > areaOf(entry.pixels)) {
        DeleteObject(all.front().image);
        all.pop_front();
    }
    return made;
}

void ResMgrFlushGDICache(ObjFile file, std::optional<ResourceType> type, uint16_t storedId)
{
    for (auto& [number, entry] : cache)
        if (entry.file == file && (!type || entry.resource.type == *type)
            && (storedId == 0 || entry.resource.id + 1 == storedId))
            entry.isStale = true;
}

}
