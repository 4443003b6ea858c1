// The screen's measures, and page units in its pixels.

#include "ext/win/win.h"

#include "platform/draw.h"

namespace {

constexpr int64_t unitsPerInch = 1440;

int screenValue(int index)
{
    const HDC context = CreateCompatibleDC(0);
    if (!context)
        return 0;
    const int value = GetDeviceCaps(context, index);
    DeleteDC(context);
    return value;
}

// Never 0, so that one may divide by it.
SIZE pixelsPerInch()
{
    static const SIZE perInch{std::max(DisplayLogPixelsX(), 1), std::max(DisplayLogPixelsY(), 1)};
    return perInch;
}

}

int HorizontalDisplaySize() { return screenValue(HORZSIZE); }
int VerticalDisplaySize() { return screenValue(VERTSIZE); }
int HorizontalDisplayRes() { return screenValue(HORZRES); }
int VerticalDisplayRes() { return screenValue(VERTRES); }
int DisplayLogPixelsX() { return screenValue(LOGPIXELSX); }
int DisplayLogPixelsY() { return screenValue(LOGPIXELSY); }
int DisplayBitsPerPixel() { return screenValue(BITSPIXEL); }
int DisplayColorPlanes() { return screenValue(PLANES); }
int DisplayAspectX() { return screenValue(ASPECTX); }
int DisplayAspectY() { return screenValue(ASPECTY); }
int DisplayAspectXY() { return screenValue(ASPECTXY); }

int xPixelsFromUnits(int units) { return int(int64_t{units} * pixelsPerInch().cx / unitsPerInch); }
int yPixelsFromUnits(int units) { return int(int64_t{units} * pixelsPerInch().cy / unitsPerInch); }
int xUnitsFromPixels(int16_t pixels) { return int(pixels * unitsPerInch / pixelsPerInch().cx); }
int yUnitsFromPixels(int16_t pixels) { return int(pixels * unitsPerInch / pixelsPerInch().cy); }
