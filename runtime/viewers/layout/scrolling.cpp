// Which part of the page shows, and how large. The origin counts pixels of the page as it is
// at magnification 1.

#include "runtime/viewers/geometry.h"

#include "base/display/view.h"
#include "base/tables/storemessage.h"
#include "generated/scriptmessage.h"
#include "platform/desktoplook.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/inner/input.h"
#include "runtime/viewers/inner/layout.h"
#include "runtime/viewers/viewerprops.h"
#include "util/units.h"

namespace runtime {
namespace {

SIZE visiblePixels(const VIEWER& viewer)
{
    const SIZE client = clientSizeOf(viewer.hwndClient);
    const int zoom = viewer.magnification;
    // Rounded up, so a pixel of the page that shows only in part counts: 101 pixels of the window
    // at magnification 2 show 51. The magnification must be at least 1.
    return {(client.cx + zoom - 1) / zoom, (client.cy + zoom - 1) / zoom};
}

// The upper limit may be negative, where the page is smaller than the window. Taking the lower
// limit last then gives 0: a page of 300 in a window of 400 has a limit of -100 and stays at 0.
int within(int position, int most) { return std::max(0, std::min(position, most)); }

// Controls that have windows of their own must move with the page.
void showOrigin(VIEWER& viewer, POINT origin)
{
    const bool moves = origin != POINT{viewer.scrollX, viewer.scrollY};
    viewer.scrollX = origin.x;
    viewer.scrollY = origin.y;
    if (moves) {
        InvalidateRect(viewer.hwndClient, nullptr, false);
        if (viewer.caret.shown)
            SetCaret(viewer, viewer.caret.position, viewer.caret.size);
    }
    SetScrollPos(viewer.hScroll, SB_CTL, origin.x, IsWindowVisible(viewer.hScroll));
    SetScrollPos(viewer.vScroll, SB_CTL, origin.y, IsWindowVisible(viewer.vScroll));
    // Sent even if the origin is the same, since the magnification may have changed, and with it
    // the place of everything on the page.
    const ViewMapping mapping{viewer.magnification, origin.x, origin.y};
    if (!viewer.noPageYet)
        (void)sendMessage(viewer.instance, viewer.pageRef, StoreMessage::MappingChanged, &mapping, viewer.instance);
}

void scrollTo(VIEWER& viewer, POINT origin)
{
    // Taken before the move, because the page is told both the old and the new origin. Scrolling
    // goes through here; a layout or a new magnification calls showOrigin directly and sends no
    // such message.
    const POINT before = ViewerExtentToPage(viewer);
    showOrigin(viewer, origin);
    UpdateWindow(viewer.hwndClient);
    const HeapSection section(environment.heap);
    tellObject(viewer, viewer.pageRef, ScriptMessage::PageScrolled,
               {pointValue(before), pointValue(ViewerExtentToPage(viewer))});
}

}

void SetScrollRanges(VIEWER& viewer)
{
    const SIZE visible = visiblePixels(viewer);
    // Kept unclamped, so these turn negative when the page is smaller than the window. The bars
    // themselves are given no less than 0.
    viewer.scrollMaxX = viewer.pageWidthPx - visible.cx;
    viewer.scrollMaxY = viewer.pageHeightPx - visible.cy;
    SetScrollRange(viewer.hScroll, SB_CTL, 0, std::max(viewer.scrollMaxX, 0), false);
    SetScrollRange(viewer.vScroll, SB_CTL, 0, std::max(viewer.scrollMaxY, 0), false);
    SetScrollPage(viewer.hScroll, SB_CTL, visible.cx);
    SetScrollPage(viewer.vScroll, SB_CTL, visible.cy);
    // A window that has grown can leave the origin too far along: at 200 with a new limit of 150
    // it goes back to 150.
    showOrigin(viewer, {within(viewer.scrollX, viewer.scrollMaxX), within(viewer.scrollY, viewer.scrollMaxY)});
}

void ViewerScrollMessage(uint32_t message, WPARAM wParam, VIEWER& viewer)
{
    constexpr int lineOnScreen = 16;
    const bool across = message == WM_HSCROLL;
    // A line is the same distance on the screen at each of the usual magnifications: 16 pixels of
    // the page at 1, 4 at 4.
    const int line = lineOnScreen / viewer.magnification;
    const int page = across ? visiblePixels(viewer).cx : visiblePixels(viewer).cy;
    const int most = across ? viewer.scrollMaxX : viewer.scrollMaxY;
    POINT origin{viewer.scrollX, viewer.scrollY};
    // Refers into origin, so only the direction of the message changes and the other one keeps its
    // value.
    LONG& position = across ? origin.x : origin.y;
    switch (LOWORD(wParam)) {
    case SB_LINEUP:
        position -= line;
        break;
    case SB_LINEDOWN:
        position += line;
        break;
    case SB_PAGEUP:
        position -= page;
        break;
    case SB_PAGEDOWN:
        position += page;
        break;
    case SB_THUMBPOSITION:
        position = HIWORD(wParam);
        break;
    case SB_TOP:
        position = 0;
        break;
    case SB_BOTTOM:
        position = most;
        break;
    // Messages sent while the thumb is being dragged end here too. The page moves when it is let
    // go.
    default:
        return;
    }
    position = within(position, most);
    scrollTo(viewer, origin);
}

bool ScrollViewerTo(VIEWER& viewer, POINT origin)
{
    const POINT pixels{PXTtoCXT(origin.x), PYTtoCYT(origin.y)};
    const SIZE visible = visiblePixels(viewer);
    // A script gets an error for a place out of reach, not the nearest possible one. With a page
    // of 500 and 300 visible, 0 to 200 are allowed.
    if (pixels.x != within(pixels.x, viewer.pageWidthPx - visible.cx)
        || pixels.y != within(pixels.y, viewer.pageHeightPx - visible.cy)) {
        raiseError(SeverityNumber, Status::OutOfRange);
        return false;
    }
    scrollTo(viewer, pixels);
    return true;
}

void ScrollIntoView(VIEWER& viewer, const RECT& place)
{
    const SIZE visible = visiblePixels(viewer);
    const auto reach = [](HWND bar, int origin, int start, int end, int room, int most, int before = 0) {
        // Without a scroll bar the reader would find no way back.
        if (!IsWindowVisible(bar))
            return origin;
        // What is too large for the window has been reached where it fills the middle. Else its beginning shows.
        const int middle = origin + room / 2;
        if (end - start > room && start <= middle && middle < end)
            return origin;
        // Moves no further than needed. With the origin at 0 and a room of 300, a place from 350
        // to 400 gives 100, where its end just shows. The outer minimum keeps the beginning in
        // view when the place is larger than the room. Going back, before is added: from 200 to a
        // place at 100 with 150 before it gives -50, which becomes 0.
        const int from = start < origin ? start - before : origin;
        return within(std::min(start, std::max(from, end - room)), most);
    };
    // To the left with half a window of what stands before it: a full line passes on the word that he is writing.
    const POINT origin{reach(viewer.hScroll, viewer.scrollX, PXTtoCXT(place.left), PXTtoCXT(place.right), visible.cx,
                             viewer.scrollMaxX, visible.cx / 2),
                       reach(viewer.vScroll, viewer.scrollY, PYTtoCYT(place.top), PYTtoCYT(place.bottom), visible.cy,
                             viewer.scrollMaxY)};
    // Without this check the page would be told of a scroll that didn't happen.
    if (origin != POINT{viewer.scrollX, viewer.scrollY})
        scrollTo(viewer, origin);
}

void ScrollToFocus(VIEWER& viewer)
{
    if (hasFocusObject(viewer))
        ScrollIntoView(viewer, viewer.focus.place);
}

POINT ViewerExtentToPage(const VIEWER& viewer) { return {CXTtoPXT(viewer.scrollX), CYTtoPYT(viewer.scrollY)}; }

void SetViewerMagnification(VIEWER& viewer, uint16_t magnification, std::optional<POINT> centre)
{
    const SIZE client = clientSizeOf(viewer.hwndClient);
    // Worked out before the magnification changes, as the middle of the window means another point
    // of the page afterwards.
    const POINT point = centre.value_or(pagePointOf(viewer, {client.cx / 2, client.cy / 2}));
    forgetDrawnFocusRectangle(viewer);
    viewer.magnification = magnification;
    CentreViewerOn(viewer, point);
    // The caret is drawn again at its new place and size once the origin is settled.
    if (viewer.caret.shown)
        restoreCaret(viewer);
}

void CentreViewerOn(VIEWER& viewer, POINT centre)
{
    // First: the page window grows with the magnification.
    ViewerSyncLayout(viewer);
    const SIZE visible = visiblePixels(viewer);
    showOrigin(viewer,
               {within(PXTtoCXT(centre.x) - visible.cx / 2, viewer.pageWidthPx - visible.cx),
                within(PYTtoCYT(centre.y) - visible.cy / 2, viewer.pageHeightPx - visible.cy)});
    // showOrigin does this only when the origin moves, but at another magnification everything
    // looks different even from the same origin.
    InvalidateRect(viewer.hwndClient, nullptr, false);
    // A script or a lock paints later, in one go.
    if (!scriptRuns() && !isEndingScreenLock() && !isScreenLocked(viewer))
        UpdateWindow(viewer.hwndClient);
}

}
