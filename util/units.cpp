// Page units and pixels.

#include "util/units.h"

#include "platform/draw.h"

#include <algorithm>

namespace util {
namespace {

constexpr int64_t twipsPerInch = 1440, pointsPerInch = 72;

GDIMETRICS metrics;

struct Axis {
    int32_t origin, perInch, halfInch;
};

Axis horizontal() { return {metrics.originX, metrics.perInchX, metrics.halfInchX}; }
Axis vertical() { return {metrics.originY, metrics.perInchY, metrics.halfInchY}; }

// Before a device is set there is nothing to divide by.
int64_t divided(int64_t a, int64_t b) { return b ? a / b : 0; }

int64_t withSign(int64_t sign, int64_t value) { return sign < 0 ? -value : value; }

int pixels(Axis axis, int page)
{
    const int64_t product = int64_t{axis.perInch} * page;
    return int((product + withSign(product, twipsPerInch / 2)) / twipsPerInch);
}

int pageUnits(Axis axis, int client) { return int(divided(twipsPerInch * client, axis.perInch)); }

int zoomedPixels(Axis axis, int value, int64_t unitsPerInch)
{
    const int64_t product = int64_t{metrics.zoom} * axis.perInch * value / 100;
    return int((product + withSign(value, unitsPerInch / 2)) / unitsPerInch);
}

// The sign tells which way to round.
int unzoomed(Axis axis, int64_t value, int sign, int64_t unitsPerInch)
{
    const int64_t atFullSize = divided(100 * unitsPerInch * value, metrics.zoom);
    return int(divided(atFullSize + withSign(sign, axis.halfInch), axis.perInch));
}

int printerPixels(Axis axis, int page) { return zoomedPixels(axis, page, twipsPerInch) + axis.origin; }

// Rounds by the sign that the value has before the origin is taken off; saved
// layouts depend on it.
int pageUnitsOfPrinter(Axis axis, int printer)
{
    return unzoomed(axis, int64_t{printer} - axis.origin, printer, twipsPerInch);
}

}
}

using namespace util;

int InitMetrics(HDC device, int originX, int originY, int zoom, int printerPage)
{
    SetConversionDC(device);
    metrics.originX = originX;
    metrics.originY = originY;
    metrics.zoom = zoom;
    metrics.printerPage = printerPage;
    return 1;
}

HDC SetConversionDC(HDC device)
{
    const HDC before = metrics.device;
    if (device) {
        metrics.device = device;
        metrics.perInchX = GetDeviceCaps(device, LOGPIXELSX);
        metrics.perInchY = GetDeviceCaps(device, LOGPIXELSY);
        metrics.halfInchX = metrics.perInchX / 2;
        metrics.halfInchY = metrics.perInchY / 2;
    }
    return before;
}

GDIMETRICS* GetGDIMetrics(GDIMETRICS* to)
{
    *to = metrics;
    return to;
}

void RestoreGDIMetrics(const GDIMETRICS* from) { metrics = *from; }

uint32_t GetPPIXY() { return MAKELONG(metrics.perInchX, metrics.perInchY); }

int GetGDIScale() { return metrics.zoom; }

int PXTtoCXT(int x) { return metrics.printerPage ? PXTtoPPXT(x) : pixels(horizontal(), x); }
int PYTtoCYT(int y) { return metrics.printerPage ? PYTtoPPYT(y) : pixels(vertical(), y); }

int CXTtoPXT(int x)
{
    return metrics.printerPage ? PPXTtoPXT(x) : std::clamp(pageUnits(horizontal(), x), INT16_MIN, INT16_MAX);
}

int CYTtoPYT(int y) { return metrics.printerPage ? PPYTtoPYT(y) : pageUnits(vertical(), y); }

int PXTtoPPXT(int x) { return printerPixels(horizontal(), x); }
int PYTtoPPYT(int y) { return printerPixels(vertical(), y); }
int PPXTtoPXT(int x) { return pageUnitsOfPrinter(horizontal(), x); }
int PPYTtoPYT(int y) { return pageUnitsOfPrinter(vertical(), y); }

int FmPXTtoCXT(int x) { return zoomedPixels(horizontal(), x, twipsPerInch); }
int FmPYTtoCYT(int y) { return zoomedPixels(vertical(), y, twipsPerInch); }
int FmCXTtoPXT(int x) { return unzoomed(horizontal(), x, x, twipsPerInch); }
int FmCYTtoPYT(int y) { return unzoomed(vertical(), y, y, twipsPerInch); }
int CYTtoTYT(int y) { return unzoomed(vertical(), y, y, pointsPerInch); }
int TYTtoCYT(int y) { return zoomedPixels(vertical(), y, pointsPerInch); }

POINT PageToClient(int x, int y, int scrollX, int scrollY, uint16_t scale)
{
    const int64_t dx = int64_t{PXTtoCXT(x)} - scrollX, dy = int64_t{PYTtoCYT(y)} - scrollY;
    return {LONG(dx * scale), LONG(dy * scale)};
}

void PageToClientPoly(const POINT* from, POINT* to, int count, int scrollX, int scrollY, uint16_t scale)
{
    for (int i = 0; i < count; i++)
        to[i] = PageToClient(from[i].x, from[i].y, scrollX, scrollY, scale);
}

POINT ClientToPage(int x, int y, int scrollX, int scrollY, uint16_t scale)
{
    return {CXTtoPXT(int(divided(x, scale) + scrollX)), CYTtoPYT(int(divided(y, scale) + scrollY))};
}

POINT16* CopyPOINTtoPOINT16(POINT16* to, const POINT* from, int count)
{
    const auto narrow = [](LONG value) { return int16_t(std::clamp<LONG>(value, INT16_MIN, INT16_MAX)); };
    for (int i = 0; i < count; i++)
        to[i] = {narrow(from[i].x), narrow(from[i].y)};
    return to;
}

POINT* CopyPOINT16toPOINT(POINT* to, const POINT16* from, int count)
{
    for (int i = 0; i < count; i++)
        to[i] = {from[i].x, from[i].y};
    return to;
}
