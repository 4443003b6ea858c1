// An object that isn't active in place has no window, and is drawn like the others of its page. So is
// any object for paper.

#include "activex/inner/site.h"

#include "activex/inner/host.h"
#include "base/model/handlers.h"
#include "common/guards.h"
#include "platform/draw.h"
#include "platform/image.h"

namespace activex {
namespace {

// Puts a context back as it is now.
[[nodiscard]] auto keptState(HDC context)
{
    // The state is saved while the closure is being made and restored when the returned guard
    // dies. A caller must therefore keep the guard in a named variable; dropped at once, it would
    // restore before anything was drawn.
    return AtExit([context, before = SaveDC(context)] { RestoreDC(context, before); });
}

}

void drawHatch(HDC context, RECT rect, Hatch kind, int width)
{
    // Each row sets two bits of eight, shifted by one from row to row, which gives diagonal lines.
    // The rows are 16 bits wide because CreateBitmap wants every scan line padded to a word.
    constexpr uint16_t rows[] = {0x11, 0x22, 0x44, 0x88, 0x11, 0x22, 0x44, 0x88};
    constexpr uint32_t patternAndTarget = 0xA000C9;
    // The band grows outwards but still covers the outermost pixel of the object. With a width of
    // 4, the rectangle grows by 3 on each side, so 3 pixels of the band lie outside and 1 inside.
    if (kind == Hatch::BorderOutside)
        InflateRect(&rect, width - 1, width - 1);
    const HBITMAP pattern = CreateBitmap(8, 8, 1, 1, rows);
    const HBRUSH brush = CreatePatternBrush(pattern);
    {
        // This block ends before the brush is deleted: restoring the context takes the brush out
        // of it, and GDI can't properly delete a brush that is still selected.
        const auto kept = keptState(context);
        if (kind != Hatch::Whole)
            ExcludeClipRect(context, rect.left + width, rect.top + width, rect.right - width, rect.bottom - width);
        SelectObject(context, brush);
        // A monochrome pattern paints its 0 bits in the text colour and its 1 bits in the
        // background colour. Combined by AND, white leaves the target as it is and black draws the
        // lines.
        SetTextColor(context, RGB(255, 255, 255));
        SetBkColor(context, RGB(0, 0, 0));
        PatBlt(context, rect.left, rect.top, rect.right - rect.left, rect.bottom - rect.top, patternAndTarget);
    }
    DeleteObject(brush);
    DeleteObject(pattern);
}

void Site::draw(HDC context, ControlDrawing how)
{
    if (isEmpty())
        return drawOutline(context);
    // Drawing runs the object's own code, which may lead back here; the flag that is set below
    // ends such a nested call.
    if (!isConnected_ || isDrawing_)
        return;
    const Replaced drawing(isDrawing_, true);
    if (how == ControlDrawing::AsPicture) {
        if (isVisible() && !isHiddenFromReaders_)
            drawObject(context, context, 1);
        return;
    }

    const bool isAuthor = isAuthorMode();
    // An object active in place paints its own window. In author mode, nothing is drawn at other
    // magnifications than 1.
    if (inPlace || !isDrawable() || (isAuthor && mapping_.magnification != 1))
        return;
    const RECT place = placeOnPage();
    if (isAuthor)
        (isServer() ? FillRect : FrameRect)(context, &place, GetStockObject(LTGRAY_BRUSH));
    // Some controls only get ready the first time.
    drawObject(context, 0, isAuthor && !isServer() ? 2 : 1);
    if (isOpenElsewhere_)
        drawHatch(context, place, Hatch::Whole);
}

void Site::drawObject(HDC context, HDC device, int times)
{
    RECT place = placeOnPage();
    if (IsRectEmpty(&place))
        return;
    // The guard comes before the first change, so the font, the brush, the clipping and both
    // origins set below are undone together on return.
    const auto kept = keptState(context);
    SelectObject(context, GetStockObject(SYSTEM_FONT));
    SelectObject(context, GetStockObject(LTGRAY_BRUSH));
    IntersectClipRect(context, place.left, place.top, place.right, place.bottom);
    // Controls count from their own corner, as in their window.
    if (!isServer()) {
        // The corner is turned into device units before the origins change, since LPtoDP uses the
        // mapping in force. Then logical 0, 0 falls on that corner and the scale stays. A place of
        // 100, 50, 180, 90 becomes 0, 0, 80, 40. The clipping set above is kept in device units
        // and doesn't move.
        POINT corner = {place.left, place.top};
        LPtoDP(context, &corner, 1);
        SetWindowOrgEx(context, 0, 0, nullptr);
        SetViewportOrgEx(context, corner.x, corner.y, nullptr);
        OffsetRect(&place, -place.left, -place.top);
    }
    for (; times > 0; --times)
        if (FAILED(callOn(viewObject_, &IViewObject::Draw, DVASPECT_CONTENT, device, context, &place)))
            GuardedCall([&] { return OleDraw(object_.get(), DVASPECT_CONTENT, context, &place); });
}

// All that an empty site shows.
void Site::drawOutline(HDC context) const
{
    const RECT box = placeOnPage();
    const LONG left = box.left + 1, top = box.top + 1;
    // The outline lies inside the box: one from 0 to 10 gets lines at 1 and 8. In a tiny box, the
    // maximum keeps right and bottom from passing left and top.
    const LONG right = std::max(left, box.right - 2), bottom = std::max(top, box.bottom - 2);
    const POINT corners[] = {{left, top}, {right, top}, {right, bottom}, {left, bottom}, {left, top}};
    Polyline(context, corners, std::size(corners));
}

void Site::drawInWindow()
{
    const HWND window = pageWindow();
    if (!window || !record_)
        return;
    const HDC context = GetDC(window);
    {
        const auto kept = keptState(context);
        // Only a mapping mode with free extents can magnify, and an isotropic one needs the window
        // extent set before the viewport's. A page pixel x lands at (x - scrollX) * magnification,
        // just as toClient computes it: with a scroll of 10 and a magnification of 2, pixel 15
        // lands at 10.
        SetMapMode(context, MM_ISOTROPIC);
        SetWindowExtEx(context, 1, 1, nullptr);
        SetViewportExtEx(context, mapping_.magnification, mapping_.magnification, nullptr);
        SetWindowOrgEx(context, mapping_.scrollX, mapping_.scrollY, nullptr);
        draw(context, ControlDrawing::InView);
    }
    ReleaseDC(window, context);
}

void Site::repaintNow()
{
    if (!isConnected_ || !view_)
        return;
    drawInWindow();
    // The object of another program is part of the page's image too, and others may lie above it.
    if (isServer() && record_)
        host::VLDamagedObject(view_, REDRAW_OBJECT, record_, view_);
}

void Site::setOpenElsewhere(bool isOpen)
{
    // The flag must be set before the repaint, because draw reads it to decide on the hatch.
    isOpenElsewhere_ = isOpen;
    repaintNow();
}

}
