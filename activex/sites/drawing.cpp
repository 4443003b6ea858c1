// An object that isn't active in place has no window, and is drawn into that of the page.

#include "activex/inner/site.h"

#include "common/guards.h"
#include "platform/draw.h"
#include "platform/image.h"

namespace activex {

namespace {

// Answers what RestoreDC takes.
int beginPixels(HDC context)
{
    const int before = SaveDC(context);
    SetMapMode(context, MM_TEXT);
    SetWindowOrgEx(context, 0, 0, nullptr);
    return before;
}

// The sign of an object that is being edited in a window of its own.
void drawHatch(HDC context, const RECT& rect)
{
    constexpr uint16_t rows[] = {0x11, 0x22, 0x44, 0x88, 0x11, 0x22, 0x44, 0x88};
    constexpr uint32_t patternAndTarget = 0xA000C9;
    const HBITMAP pattern = CreateBitmap(8, 8, 1, 1, rows);
    const HBRUSH brush = CreatePatternBrush(pattern);
    const int before = beginPixels(context);
    SelectObject(context, brush);
    SetTextColor(context, RGB(255, 255, 255));
    SetBkColor(context, RGB(0, 0, 0));
    PatBlt(context, rect.left, rect.top, rect.right - rect.left, rect.bottom - rect.top, patternAndTarget);
    RestoreDC(context, before);
    DeleteObject(brush);
    DeleteObject(pattern);
}

}

void Site::draw(HDC context)
{
    const bool isAuthor = isAuthorMode();
    if (!isConnected_ || inPlace || isDrawing_ || !isDrawable() || (isAuthor && mapping_.magnification != 1))
        return;
    const Replaced drawing(isDrawing_, true);
    const RECT pixels = rectangle();

    const int before = beginPixels(context);
    const HBRUSH grey = GetStockObject(LTGRAY_BRUSH);
    SelectObject(context, GetStockObject(SYSTEM_FONT));
    SelectObject(context, grey);
    if (isAuthor)
        (isServer() ? FillRect : FrameRect)(context, &pixels, grey);
    IntersectClipRect(context, pixels.left, pixels.top, pixels.right, pixels.bottom);
    RECT place = pixels;
    if (!isServer()) {
        SetViewportOrgEx(context, pixels.left, pixels.top, nullptr);
        OffsetRect(&place, -pixels.left, -pixels.top);
    }
    // Some controls only get ready the first time.
    for (int times = IsRectEmpty(&place) ? 0 : isAuthor && !isServer() ? 2 : 1; times > 0; --times)
        if (FAILED(callOn(viewObject_, &IViewObject::Draw, DVASPECT_CONTENT, 0, context, &place)))
            GuardedCall([&] { return OleDraw(object_.get(), DVASPECT_CONTENT, context, &place); });
    RestoreDC(context, before);

    if (isOpenElsewhere_)
        drawHatch(context, pixels);
}

void Site::repaintNow()
{
    const HWND window = pageWindow();
    if (!window || !record_)
        return;
    const HDC context = GetDC(window);
    draw(context);
    ReleaseDC(window, context);
}

void Site::setOpenElsewhere(bool isOpen)
{
    isOpenElsewhere_ = isOpen;
    repaintNow();
}

}
