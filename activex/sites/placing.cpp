// Where an object lies. The record has its bounds in page units, the object its extent in hundredths of a
// millimetre and its place in pixels; either side may change them, and the other one follows without answering back.

#include "activex/inner/site.h"

#include "activex/inner/host.h"
#include "base/model/context.h"
#include "base/model/graphic.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/draw.h"
#include "platform/input.h"

namespace activex {
namespace {

constexpr int pageUnitsPerInch = 1440;

SIZE pixelsPerInch()
{
    const HDC screen = GetDC(0);
    const SIZE resolution = {GetDeviceCaps(screen, LOGPIXELSX), GetDeviceCaps(screen, LOGPIXELSY)};
    ReleaseDC(0, screen);
    return resolution;
}

// The absolute values give a positive size for a rectangle with swapped edges too.
SIZE extentOf(const RECT& rect) { return {std::abs(rect.right - rect.left), std::abs(rect.bottom - rect.top)}; }

}

SIZE himetricOfPixels(SIZE pixels)
{
    const SIZE inch = pixelsPerInch();
    // MulDiv rounds to the nearest and doesn't overflow in between. At 96 pixels per inch, 1 pixel
    // becomes 26 units, and pixelsOfHimetric turns 26 back into 1.
    return {MulDiv(himetricPerInch, pixels.cx, inch.cx), MulDiv(himetricPerInch, pixels.cy, inch.cy)};
}

SIZE pixelsOfHimetric(SIZE himetric)
{
    const SIZE inch = pixelsPerInch();
    return {MulDiv(inch.cx, himetric.cx, himetricPerInch), MulDiv(inch.cy, himetric.cy, himetricPerInch)};
}

RECT Site::bounds() const
{
    RECT rect;
    if (STATUS status = 0; record_)
        host::VLOLEGet(&status, record_, Property::PlainBounds, toArg(&rect), 0, view_);
    return rect;
}

// The object may ask for this at any time, also in the middle of the store's work on another book.
bool Site::changeBounds(const RECT& onPage)
{
    // Bounds that don't survive the way into the record's narrower coordinates and back are
    // refused rather than stored cut off.
    if (!record_ || widened(clamped(onPage)) != onPage)
        return false;
    // Equal bounds count as success and leave the store alone.
    if (onPage == bounds())
        return true;
    // While this is set, resize returns at once, so the store's notice of the new bounds doesn't
    // travel back to the object that asked for them.
    const Replaced resizing(isResizing_, true);
    const SavedContext saved;
    return (view_ == 0 || ask(host::VLVerifyID, view_, HandleKind::Instance, view_))
        && ask(host::VLOLESet, record_, Property::PlainBounds, packPoint(onPage.left, onPage.top),
               packPoint(onPage.right, onPage.bottom), view_);
}

RECT Site::toClient(const RECT& onPage) const
{
    RECT pixels;
    host::VLFixPenRect(&pixels, &onPage, view_);
    // Scrolling is taken off before zooming, as it is counted in unmagnified pixels. With a scroll
    // of 10 and a zoom of 2, a left edge at 60 comes out at 100.
    OffsetRect(&pixels, -mapping_.scrollX, -mapping_.scrollY);
    const int zoom = mapping_.magnification;
    return {pixels.left * zoom, pixels.top * zoom, pixels.right * zoom, pixels.bottom * zoom};
}

RECT Site::placeOnPage() const
{
    const RECT onPage = bounds();
    RECT pixels;
    // Neither scroll nor zoom is applied here: the drawing code puts both into the context's
    // mapping, and they would count twice.
    host::VLFixPenRect(&pixels, &onPage, view_);
    return pixels;
}

RECT Site::rectangle() const { return toClient(bounds()); }

bool Site::setMapping(const ViewMapping& mapping)
{
    // The new mapping is stored in any case; the result only tells whether anything differs from
    // the old one.
    const ViewMapping old = std::exchange(mapping_, mapping);
    return old.magnification != mapping.magnification || old.scrollX != mapping.scrollX
        || old.scrollY != mapping.scrollY;
}

POINT Site::toPage(POINT point) const
{
    host::VLClientToPage(&point, int16_t(mapping_.scrollX), int16_t(mapping_.scrollY), mapping_.magnification, view_);
    return point;
}

POINT Site::toClient(POINT point) const
{
    host::VLPageToClient(&point, int16_t(mapping_.scrollX), int16_t(mapping_.scrollY), mapping_.magnification, view_);
    return point;
}

POINT Site::cursorOnPage()
{
    POINT cursor;
    GetCursorPos(&cursor);
    ScreenToClient(pageWindow(), &cursor);
    return toPage(cursor);
}

bool Site::liesInObject(POINT onPage)
{
    const RECT place = rectangle();
    return PtInRect(&place, toClient(onPage));
}

std::optional<SIZE> Site::extentInPixels() const
{
    SIZE extent;
    if (FAILED(callOn(ole_, &IOleObject::GetExtent, DVASPECT_CONTENT, &extent)))
        return {};
    return pixelsOfHimetric(extent);
}

void Site::setObjectRects(const RECT& pixels)
{
    // An object may answer with a new extent or rectangle during the call. The flag makes
    // FitSiteToExtent and acceptRectangle ignore that, which would otherwise change the record.
    const Replaced setting(isSettingRectangles_, true);
    if (!isOfClass(touchyPlayer) || !isAuthorMode())
        callOn(as<IOleInPlaceObject>(), &IOleInPlaceObject::SetObjectRects, &pixels, &pixels);
}

void Site::applyRectangle() { setObjectRects(rectangle()); }

// The size that the object has taken instead.
std::optional<SIZE> Site::resize(const RECT& pixels)
{
    // The change came from changeBounds, so the object is not told again.
    if (isResizing_)
        return {};
    const Replaced setting(isSettingRectangles_, true);
    const SIZE shown = extentOf(pixels);
    // The extent is the size without zoom, while the rectangles given to the object are magnified.
    // At a magnification of 2, an object shown 200 pixels wide gets an extent for 100.
    const SIZE size = {shown.cx / mapping_.magnification, shown.cy / mapping_.magnification};
    const SIZE extent = himetricOfPixels(size);
    callOn(ole_, &IOleObject::SetExtent, DVASPECT_CONTENT, &extent);
    setObjectRects(pixels);
    const std::optional<SIZE> taken = extentInPixels();
    // Nothing is returned when the object took the size it was given, and also when its extent
    // can't be read. If 100 was asked for and it took 120, the result is 120, without zoom.
    return taken != size ? taken : std::nullopt;
}

// True means that the object chose another size, not that the call succeeded.
bool Site::setBounds(const RECT& onPage) { return resize(toClient(onPage)).has_value(); }

std::optional<SIZE> Site::setSize(SIZE onPage)
{
    const RECT old = bounds();
    const auto taken = resize(toClient(RECT{old.left, old.top, old.left + onPage.cx, old.top + onPage.cy}));
    if (!taken)
        return {};
    POINT size = {taken->cx, taken->cy};
    // The size taken is already free of zoom and is no position, so it is converted with a
    // magnification of 1 and no scroll.
    host::VLClientToPage(&size, 0, 0, 1, view_);
    return SIZE{size.x, size.y};
}

bool Site::setExtent(const RECT& onPage)
{
    const SIZE size = extentOf(onPage);
    // This goes straight from page units to the extent, without rounding to pixels: 720 units,
    // half an inch, become half of himetricPerInch.
    const SIZE extent = {size.cx * himetricPerInch / pageUnitsPerInch, size.cy * himetricPerInch / pageUnitsPerInch};
    return SUCCEEDED(callOn(ole_, &IOleObject::SetExtent, DVASPECT_CONTENT, &extent));
}

void Site::FitSiteToExtent()
{
    // While the site itself is setting rectangles, the extent is only an echo of that and is left
    // alone.
    const std::optional<SIZE> size = isSettingRectangles_ ? std::nullopt : extentInPixels();
    if (!size)
        return;
    const RECT old = bounds();
    // The upper left corner stays. The opposite one is found in client pixels, where the extent
    // can be added after magnifying, and is then taken back to the page.
    const POINT corner = toClient(POINT{old.left, old.top});
    const POINT opposite =
        toPage({corner.x + size->cx * mapping_.magnification, corner.y + size->cy * mapping_.magnification});
    changeBounds({old.left, old.top, opposite.x, opposite.y});
}

HRESULT Site::acceptRectangle(const RECT& pixels)
{
    // Shared by all sites: while one accepts a rectangle, requests from any other are refused too.
    static bool isAccepting = false;
    if (isAccepting || isSettingRectangles_ || !isConnected_ || !isShown_ || !isVisible())
        return E_UNEXPECTED;
    const Replaced accepting(isAccepting, true);
    const POINT corner = toPage({pixels.left, pixels.top}), opposite = toPage({pixels.right, pixels.bottom});
    if (!changeBounds({corner.x, corner.y, opposite.x, opposite.y}))
        return E_UNEXPECTED;
    // An empty rectangle is recorded, but not passed on to the object.
    if (pixels.left == pixels.right || pixels.top == pixels.bottom)
        return S_OK;
    RECT clip;
    GetClientRect(pageWindow(), &clip);
    return inPlace ? callOn(inPlace, &IOleInPlaceObject::SetObjectRects, &pixels, &clip) : E_UNEXPECTED;
}

}
