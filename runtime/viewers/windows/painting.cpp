// Drawing into the page window. The store draws in pixels from the page's corner and knows
// nothing of scrolling or magnification: it gets a context that is set up for both.
//
// WM_PAINT asks the store, which answers with Notice::Paint, which calls the store's
// call-back. Changes to a page come the second half of that way only.

#include "runtime/viewers/notices.h"

#include "base/display/damage.h"
#include "base/display/paint.h"
#include "common/guards.h"
#include "platform/image.h"
#include "platform/input.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/inner/windows.h"
#include "runtime/viewers/offscreen.h"

namespace runtime {
namespace {

PageEffect nextEffect;
bool warnsOfMemory = true;

RECT visiblePagePixels(const VIEWER& viewer)
{
    const SIZE client = clientSizeOf(viewer.hwndClient);
    const int zoom = viewer.magnification;
    return {viewer.scrollX, viewer.scrollY, viewer.scrollX + (client.cx + zoom - 1) / zoom,
            viewer.scrollY + (client.cy + zoom - 1) / zoom};
}

void mapToPage(HDC context, const VIEWER& viewer)
{
    if (viewer.magnification != 1) {
        SetMapMode(context, MM_ANISOTROPIC);
        SetWindowExtEx(context, 1, 1, nullptr);
        SetViewportExtEx(context, viewer.magnification, viewer.magnification, nullptr);
    }
    SetWindowOrgEx(context, viewer.scrollX, viewer.scrollY, nullptr);
}

void copyArea(HDC to, HDC from, const RECT& area)
{
    const SIZE size = sizeOf(area);
    StretchBlt(to, area.left, area.top, size.cx, size.cy, from, area.left, area.top, size.cx, size.cy, SRCCOPY);
}

void playEffect(const PageEffect& effect, const VIEWER& viewer, HDC composed, const RECT& area)
{
    const SIZE size = clientSizeOf(viewer.hwndClient);
    const HDC window = GetDC(viewer.hwndClient);
    const AtExit release([&] { ReleaseDC(viewer.hwndClient, window); });
    const OffScreen picture(window, size);
    if (!picture)
        return;
    const int level = SaveDC(picture.context());
    mapToPage(picture.context(), viewer);
    copyArea(picture.context(), composed, area);
    RestoreDC(picture.context(), level);
    effect(window, picture.context(), size);
    ValidateRect(viewer.hwndClient, nullptr);
}

// Magnified pages are drawn small and enlarged, so that they look the same at every size.
// False: no memory.
bool drawComposed(const VIEWER& viewer, PAINTREC record, const RECT& area, const PageEffect& effect)
{
    const HDC window = record.hdc;
    const OffScreen composed(window, sizeOf(area));
    if (!composed)
        return false;
    SetWindowOrgEx(composed.context(), area.left, area.top, nullptr);
    record.hdc = composed.context();
    STATUS status;
    CdbUnionDamage(&status, viewer.instance);
    record.callback(&record, &area, SRCCOPY);
    if (effect)
        playEffect(effect, viewer, composed.context(), area);
    copyArea(window, composed.context(), area);
    return true;
}

void drawArea(const VIEWER& viewer, PAINTREC& record, const RECT& area, const PageEffect& effect)
{
    const bool magnified = viewer.magnification != 1, isDrawnAnew = magnified || effect;
    if (isDrawnAnew) {
        if (drawComposed(viewer, record, area, effect)) {
            warnsOfMemory = true;
            return;
        }
        if (magnified && record.upperLevels && std::exchange(warnsOfMemory, false))
            RuntimeMessageBox(RuntimeText::NoMemoryToMagnify, MB_SYSTEMMODAL | MB_ICONASTERISK);
    }
    // Between objects that have moved far apart the window needs nothing.
    record.callback(&record, isDrawnAnew ? &area : nullptr, SRCCOPY);
}

}

void setNextPageEffect(PageEffect effect) { nextEffect = std::move(effect); }

bool PaintClient(VIEWER& viewer)
{
    const HWND window = viewer.hwndClient;
    PAINTSTRUCT paint;
    BeginPaint(window, &paint);
    const AtExit end([&] { EndPaint(window, &paint); });
    if (IsRectEmpty(&paint.rcPaint) || isScreenLocked(viewer) || viewer.noPageYet)
        return true;

    // Page pixels that are only partly covered count too.
    const int more = viewer.magnification == 1 ? 0 : viewer.magnification;
    const POINT from = pagePointOf(viewer, {paint.rcPaint.left, paint.rcPaint.top});
    const POINT to = pagePointOf(viewer, {paint.rcPaint.right + more, paint.rcPaint.bottom + more});
    const RECT page{from.x, from.y, to.x, to.y};
    STATUS status;
    CdbPaintClient(&status, viewer.instance, &page, paint.hdc, 0, 0);
    return status == Status::Ok || status == Status::Failed;
}

void drawRequest(VIEWER& viewer, const PAINTREC& request)
{
    const HWND window = viewer.hwndClient;
    const RECT visible = visiblePagePixels(viewer);
    RECT area;
    if (!IntersectRect(&area, &visible, &request.rect) || (!request.hdc && state.previewed && isMainViewer(viewer)))
        return;
    const PageEffect effect = std::exchange(nextEffect, {});
    if (effect)
        area = visible;

    PAINTREC record = request;
    if (!request.hdc)
        record.hdc = GetDC(window);
    const HDC context = record.hdc;
    const bool hidesCaret = viewer.caret.shown && HideCaret(window);
    const int level = SaveDC(context);
    mapToPage(context, viewer);
    // It is drawn by inverting, so it comes off before and goes on again afterwards.
    const std::optional<RECT> focus = shownFocusRectangle(viewer);
    if (focus)
        DrawFocusRect(context, &*focus);
    const AtExit restore([&] {
        if (focus)
            DrawFocusRect(context, &*focus);
        RestoreDC(context, level);
        if (!request.hdc)
            ReleaseDC(window, context);
        if (hidesCaret)
            ShowCaret(window);
    });
    drawArea(viewer, record, area, effect);
}

}
