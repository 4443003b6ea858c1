// What the store finds out about the screen when it starts, and the drawing
// objects that records name by a 16-bit index.
#pragma once

#include "base/model/pictureroom.h"
#include "common/types.h"

#include <array>
#include <vector>

namespace base {

struct StoreScreen {
    uint32_t colorDepth = 0;
    uint16_t pixelsPerInchX = 0, pixelsPerInchY = 0;
    uint16_t colorCount = 0;

    // In page units.
    int16_t onePixelX = 0, onePixelY = 0;
    int16_t twoPixelsX = 0, twoPixelsY = 0;
    int16_t threePixelsX = 0, threePixelsY = 0;
    int16_t scrollBarWidth = 0, scrollArrowHeight = 0, scrollThumbHeight = 0;

    HBRUSH nullBrush = 0, whiteBrush = 0, blackBrush = 0, greyBrush = 0;
    HPEN blackPen = 0, greyPen = 0;
    HFONT deviceFont = 0;

    bool systemColors = true;
    COLORREF shadowColor = 0, greyTextColor = 0;
};

struct ClipboardFormats {
    uint16_t object = 0, pageAndBackground = 0, page = 0, text = 0, richText = 0, window = 0, hasChromaKey = 0;
};

// The local time at which the store started, as transfers hold it: data with
// these bytes come from this run of this process.
using StartStamp = std::array<uint8_t, 12>;

enum class GdiKind : uint8_t { Free = 0, GlobalBlock = 1, Pen = 3, Brush = 4, Bitmap = 5, MetaFile = 6, Window = 7 };

// Entries are counted from 1. Indexes come from records: any other names nothing.
struct GdiRegistry {
    struct Entry {
        GdiKind kind = GdiKind::Free;
        HANDLE handle = 0;
        PictureRoom room;
    };

    std::vector<Entry> entries;
    uint16_t lastHit = 0;

    HANDLE handleAt(uint16_t index) const { return index && index <= entries.size() ? entries[index - 1].handle : 0; }
};

#pragma GCC visibility push(default)

extern StoreScreen storeScreen;
extern ClipboardFormats storeFormats;
extern StartStamp storeStartStamp;
extern GdiRegistry gdiRegistry;

int GdiRegInit(GdiRegistry& registry, uint16_t count);
// 0: it is full, and the handle stays the caller's.
uint16_t GdiRegFindFree(GdiRegistry& registry);
uint16_t GdiRegAdd(GdiRegistry& registry, HANDLE handle, GdiKind kind, PictureRoom room = {});
int GdiRegSet(GdiRegistry& registry, uint16_t index, HANDLE handle, GdiKind kind, PictureRoom room = {});
int GdiRegClear(GdiRegistry& registry, uint16_t index);
// These delete the thing and free its entry. Stock pens and brushes keep theirs.
int GdiRegDeleteObject(GdiRegistry& registry, uint16_t index);
int GdiRegDeleteMetaFile(GdiRegistry& registry, uint16_t index);
int GdiRegGlobalFree(GdiRegistry& registry, uint16_t index);

#pragma GCC visibility pop

}
