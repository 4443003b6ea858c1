// Handles of pens, brushes and pictures under indexes of 16 bits, which is all the
// room that a record has for one.

#include "base/store/screen.h"

#include "platform/draw.h"
#include "platform/image.h"
#include "platform/memory.h"

namespace base {

// Keeps each handle in a slot of a vector, under an index one higher than its place, so that 0 can
// mean none. Adding looks for a free slot and fills it. The deleting functions destroy the handle
// and clear its slot only if that worked; the caller must pick the one that suits the handle,
// since the stored kind is not compared.
GdiRegistry gdiRegistry;

namespace {

bool isStockObject(HANDLE handle)
{
    constexpr int stock[] = {BLACK_BRUSH, DKGRAY_BRUSH, GRAY_BRUSH, LTGRAY_BRUSH, WHITE_BRUSH,
                             NULL_BRUSH,  BLACK_PEN,    NULL_PEN,   WHITE_PEN};
    return std::ranges::any_of(stock, [&](int which) { return GetStockObject(which) == handle; });
}

int release(GdiRegistry& registry, uint16_t index, auto destroy)
{
    const HANDLE handle = registry.handleAt(index);
    return handle && destroy(handle) && GdiRegClear(registry, index);
}

}

int GdiRegInit(GdiRegistry& registry, uint16_t count)
{
    try {
        registry = {std::vector<GdiRegistry::Entry>(count)};
        return 1;
    } catch (const std::bad_alloc&) {
        return 0;
    }
}

uint16_t GdiRegFindFree(GdiRegistry& registry)
{
    const size_t count = registry.entries.size();
    // Starts at the last hit and wraps round: with 4 slots and lastHit 2 the order is 2, 3, 0, 1,
    // and a hit at place 3 answers index 4.
    for (size_t step = 0; step < count; step++) {
        const size_t place = (registry.lastHit + step) % count;
        if (registry.entries[place].kind == GdiKind::Free) {
            registry.lastHit = uint16_t(place);
            return uint16_t(place + 1);
        }
    }
    return 0;
}

uint16_t GdiRegAdd(GdiRegistry& registry, HANDLE handle, GdiKind kind, PictureRoom room)
{
    const uint16_t index = GdiRegFindFree(registry);
    // With a full registry the index is 0, which GdiRegSet refuses: nothing is stored.
    GdiRegSet(registry, index, handle, kind, std::move(room));
    return index;
}

int GdiRegSet(GdiRegistry& registry, uint16_t index, HANDLE handle, GdiKind kind, PictureRoom room)
{
    if (index == 0 || index > registry.entries.size())
        return 0;
    registry.entries[index - 1] = {kind, handle, std::move(room)};
    return 1;
}

int GdiRegClear(GdiRegistry& registry, uint16_t index) { return GdiRegSet(registry, index, 0, GdiKind::Free); }

int GdiRegDeleteObject(GdiRegistry& registry, uint16_t index)
{
    // A stock object belongs to the system: the answer is 1, but object and slot stay.
    return isStockObject(registry.handleAt(index)) || release(registry, index, DeleteObject);
}

int GdiRegDeleteMetaFile(GdiRegistry& registry, uint16_t index) { return release(registry, index, DeleteMetaFile); }

int GdiRegGlobalFree(GdiRegistry& registry, uint16_t index)
{
    // GlobalFree answers null on success, unlike the Delete functions.
    return release(registry, index, [](HGLOBAL block) { return GlobalFree(block) == 0; });
}

}
