// Painting. The store never draws into a window by itself: it hands its client
// a PAINTREC with Notice::Paint, and the client prepares a device context and
// calls the record's call-back.
#pragma once

#include "common/types.h"

namespace base {

struct PAINTREC;

// Paints all of the rectangle (pixels from the page's corner), and whatever else
// is damaged; with null only that. The raster operation counts for copies only.
using PAINTPROC = void (*)(PAINTREC* record, const RECT* rect, uint32_t operation);

struct PAINTREC {
    HDC hdc = 0;  // 0: the client takes that of its window
    RECT rect;    // what needs painting, in pixels from the page's corner
    PAINTPROC callback = nullptr;
    void* data = nullptr;      // the call-back's
    bool upperLevels = false;  // there are objects that draw straight into the window
    bool printing = false;
};

// What the output goes to: 0 for the screen.
enum PrintModeBits : uint16_t {
    PRINT_ON = 0x0001,
    PRINT_COLOURS = 0x0002,
    // What PrinterProbe finds out.
    PRINT_CLIPS_REGIONS = 0x0010,
    PRINT_CLIPS_RECTS = 0x0020,
    PRINT_CAPS_FAIL = 0x0040,
    PRINT_POSTSCRIPT = 0x1000,
};

// The parts of scroll bars, as the text engine has prepared them.
struct ScrollBarStrip {
    HDC hdc = 0;
    HBITMAP bitmap = 0, bitmapBefore = 0;
    int tallestPagePixels = 0;  // no scroll bar that shows whole is longer
};

#pragma GCC visibility push(default)

// For WM_PAINT and for printing. With a region (pixels), that is drawn instead of
// the rectangle (page units). Cancelled when the user has ended it: then not all of it is drawn. On paper any failure
// means that.
void CdbPaintClient(STATUS* status, uint16_t instance, const RECT* rect, HDC hdc, uint16_t printMode, HRGN region);
// 1 one image, 2 two images, 3 none.
void CdbSetImageMemoryModel(STATUS* status, uint16_t instance, uint16_t model);

// The call-backs.
void IMDrawLevels(PAINTREC* record, const RECT* rect, uint32_t operation);
void IMPrintDrawLevels(PAINTREC* record, const RECT* rect, uint32_t operation);
void IMBitBlt(PAINTREC* record, const RECT* rect, uint32_t operation);

// For looking at the level images, 0 or 1, while hunting a fault.
void IMShowBmp(int index);
void IMBlackOutBmp(int index);
void IMInvertBmp(int index);
// Draws every view again.
void IMDraw();

ScrollBarStrip& cachedScrollBarStrip();
int IMDeleteCachedSBBitmap();

// Set by CdbPaintClient while it runs, and by whoever prints without a view.
uint16_t& modeOfPrinting();
uint16_t PrinterProbe(uint16_t printMode, HDC printer);

#pragma GCC visibility pop

inline bool isPrinting() { return modeOfPrinting() & PRINT_ON; }

}
