// The inside of a frame, from the outside in: status bar, tiled viewers, the mat, scroll bars
// and the page window. Borders of neighbours lie on each other, so a bar takes one pixel less
// than it is wide.

#include "runtime/viewers/geometry.h"

#include "pcode/property.h"
#include "platform/monitor.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/framestyles.h"
#include "runtime/viewers/inner/layout.h"
#include "runtime/viewers/inplaceframe.h"
#include "runtime/viewers/viewerprops.h"

namespace runtime {
namespace {

struct ScrollBars {
    bool horizontal = false, vertical = false;

    // Gives what the bars take from the page window, one pixel less than each is wide: with bars
    // 17 pixels wide and both present, 16 by 16. The vertical one costs width, the horizontal one
    // height.
    SIZE room() const
    {
        const SIZE bars = state.display.scrollBars;
        return {vertical ? bars.cx - 1 : 0, horizontal ? bars.cy - 1 : 0};
    }
};

SIZE operator+(SIZE a, SIZE b) { return {a.cx + b.cx, a.cy + b.cy}; }

SIZE operator-(SIZE a, SIZE b) { return {a.cx - b.cx, a.cy - b.cy}; }

SIZE notNegative(SIZE size) { return {std::max(size.cx, 0), std::max(size.cy, 0)}; }

// A preview of the main viewer gives its page window all the room there is and has no scroll bars,
// whatever the page measures.
bool isPreview(const VIEWER& viewer) { return state.previewed && isMainViewer(viewer); }

// The page in pixels of the screen, unlike pageWidthPx and pageHeightPx, which stay as they are at
// magnification 1. A page 300 wide needs 600 at magnification 2.
SIZE pageExtent(const VIEWER& viewer)
{
    return {viewer.pageWidthPx * viewer.magnification, viewer.pageHeightPx * viewer.magnification};
}

bool mayScroll(const VIEWER& viewer) { return viewer.scrollBarSwitch && viewer.scrollBarsWanted && !isPreview(viewer); }

// Each may take the room that makes the other one necessary.
ScrollBars ScrollBarsNeeded(const VIEWER& viewer, SIZE room)
{
    if (!mayScroll(viewer))
        return {};
    const SIZE page = pageExtent(viewer), bar = state.display.scrollBars;
    ScrollBars bars;
    // The first answer for the horizontal bar ignores the vertical one. A bar is given only where
    // the room exceeds its own thickness.
    bars.horizontal = page.cx > room.cx && room.cy > bar.cy;
    bars.vertical = page.cy > room.cy - bars.room().cy && room.cx > bar.cx;
    // Asked again, since the vertical bar may have narrowed the room. With bars of 17, a room of
    // 200 by 200 and a page of 190 by 210, the first test says no, the vertical bar is needed, and
    // 190 no longer fits in 184, so both appear. No third round is needed: this line can only add
    // a horizontal bar when the vertical one is already there.
    bars.horizontal = page.cx > room.cx - bars.room().cx && room.cy > bar.cy;
    return bars;
}

int statusBarRoom(const VIEWER& viewer)
{
    // A preview counts the bar even if the reader's setting is off. A height of zero means there
    // is no bar yet and must not become a room of -1.
    return (viewer.readerStatusBar || isPreview(viewer)) && viewer.statusBar.height ? viewer.statusBar.height - 1 : 0;
}

SIZE roomOfTilesAndStatusBar(const VIEWER& viewer)
{
    // What the frame holds besides the page window and its scroll bars. ViewerSyncLayout keeps
    // this sum in viewer.extras, and ViewerRelayout compares the two to learn how far the frame
    // must grow.
    const RECT& margins = viewer.tiling.margins;
    return {margins.left + margins.right, margins.top + margins.bottom + statusBarRoom(viewer)};
}

// Borders, caption and menu. Only the window knows whether its menu wraps at this width.
SIZE outsideOf(const VIEWER& viewer, int frameWidth)
{
    // Tall enough that even a menu of several lines leaves some client area, so that the
    // difference below is the full height of the menu.
    constexpr int tall = 10000;
    RECT rect{0, 0, frameWidth, tall};
    SendMessage(viewer.hwndFrame, WM_NCCALCSIZE, 0, LPARAM(&rect));
    return SIZE{frameWidth, tall} - sizeOf(rect);
}

void place(HWND window, POINT at, SIZE size, uint32_t flags = 0)
{
    // The stacking order stays as it is, so the 0 for the window to insert after is ignored, and
    // laying out never activates anything.
    SetWindowPos(window, 0, at.x, at.y, size.cx, size.cy, SWP_NOZORDER | SWP_NOACTIVATE | flags);
}

// It is painted on the mat, which shows no change there by itself.
void damageCornerOfScrollBars(const VIEWER& viewer)
{
    const RECT corner = cornerOfScrollBars(viewer);
    InvalidateRect(viewer.hwndFrame, &corner, false);
}

void LayoutClientArea(VIEWER& viewer, bool centre)
{
    RECT room = roomAboveStatusBar(viewer);
    // The side and bottom borders of the bar fall outside the frame. With a client area of 400 by
    // 300 and a bar 20 high, room.bottom is 281, and the bar goes to -1, 281 with a size of 402 by
    // 20, one pixel beyond the edge on three sides. Without room for a bar its window is left
    // alone.
    if (const int height = clientSizeOf(viewer.hwndFrame).cy - room.bottom)
        place(viewer.statusBar.window, {-1, room.bottom}, {room.right + 2, height + 1});
    const RECT tools = inPlaceBorderSpace(viewer.instance);
    room = {room.left + tools.left, room.top + tools.top, room.right - tools.right, room.bottom - tools.bottom};
    LayoutTiledViewers(viewer, room);

    const SIZE available = notNegative(sizeOf(room));
    const ScrollBars bars = ScrollBarsNeeded(viewer, available);
    // What page and bars would like to have. If 500 by 400 are available and the page is 300 by
    // 600 with bars of 17, only the vertical bar is needed, so wanted is 316 by 600, spare 184 by
    // 0 and the page window 300 by 400. Centred, it starts 92 pixels from the left.
    const SIZE wanted = isPreview(viewer) ? available : pageExtent(viewer) + bars.room();
    const SIZE spare = notNegative(available - wanted);
    const SIZE client = notNegative(available - spare - bars.room()), bar = state.display.scrollBars;
    const POINT at{room.left + (centre ? spare.cx / 2 : 0), room.top + (centre ? spare.cy / 2 : 0)};
    // Once before the bars move and once after, because the corner is worked out from where they
    // stand: its old place and its new one both need painting.
    damageCornerOfScrollBars(viewer);
    // Both bars reach one pixel past the page window at either end, so that their borders lie on
    // those of their neighbours. A bar that is not needed is moved too, but hidden.
    place(viewer.hScroll, {at.x - 1, at.y + client.cy}, {client.cx + 2, bar.cy},
          bars.horizontal ? SWP_SHOWWINDOW : SWP_HIDEWINDOW);
    place(viewer.vScroll, {at.x + client.cx, at.y - 1}, {bar.cx, client.cy + 2},
          bars.vertical ? SWP_SHOWWINDOW : SWP_HIDEWINDOW);
    place(viewer.hwndClient, at, client);
    damageCornerOfScrollBars(viewer);
}

}

RECT roomAboveStatusBar(const VIEWER& viewer)
{
    const SIZE inside = clientSizeOf(viewer.hwndFrame);
    // A frame lower than its status bar leaves a room of height 0, not a negative one.
    return {0, 0, inside.cx, inside.cy - std::min(statusBarRoom(viewer), inside.cy)};
}

RECT cornerOfScrollBars(const VIEWER& viewer)
{
    // There is a corner only between two bars. With one of them hidden the rectangle is empty.
    if (!IsWindowVisible(viewer.hScroll) || !IsWindowVisible(viewer.vScroll))
        return {};
    RECT across, down;
    GetWindowRect(viewer.hScroll, &across);
    GetWindowRect(viewer.vScroll, &down);
    RECT corner{across.right, down.bottom, down.right, across.bottom};
    // Window rectangles are in coordinates of the screen. The count of 2 converts the rectangle as
    // its two corner points.
    MapWindowPoints(0, viewer.hwndFrame, reinterpret_cast<POINT*>(&corner), 2);
    return corner;
}

void ViewerSyncLayout(VIEWER& viewer)
{
    // Before the first showing the request is only noted. Otherwise this call settles it, which is
    // why the mark is cleared before the work.
    viewer.pending.layout = !viewer.wasShown;
    if (!viewer.wasShown || viewer.closing)
        return;
    // A property that can't be read counts as not centred.
    const Result<ARG> centre = getProperty(viewer.instance, viewer.viewerRef, Property::CenterClient);
    LayoutClientArea(viewer, centre && *centre);
    // After the page window has its size, since the ranges are measured from it.
    SetScrollRanges(viewer);
    // The next ViewerRelayout measures its growth against this, so it must describe the layout
    // just made.
    viewer.extras = roomOfTilesAndStatusBar(viewer);
    viewer.frameClientSize = clientSizeOf(viewer.hwndFrame);
}

bool ViewerRelayout(VIEWER& viewer)
{
    // A maximised one keeps them for later.
    if (!IsZoomed(viewer.hwndFrame) && (viewer.pending.size || viewer.pending.clientSize))
        return false;
    // True is returned only when the work has been put off, with pending.relayout set for
    // ApplyDeferredGeometry.
    viewer.pending.relayout = !viewer.wasShown || IsIconic(viewer.hwndFrame) || isScreenLocked(viewer);
    if (viewer.pending.relayout)
        return true;
    // A status bar that takes 19 pixels makes this 0 by 19. The frame grows by as much, so the
    // page window keeps its size.
    const SIZE growth = roomOfTilesAndStatusBar(viewer) - viewer.extras;
    if (!IsZoomed(viewer.hwndFrame) && growth != SIZE{}) {
        // At another width the menu bar may take another number of lines.
        const SIZE frame = sizeOf(frameRectOf(viewer));
        const SIZE wrapping = outsideOf(viewer, frame.cx + growth.cx) - outsideOf(viewer, frame.cx);
        // A frame that had no room to grow by all of it doesn't shrink by all of it either.
        const SIZE missing = viewer.tiling.missing;
        // If a growth of 100 found room for only 60, missing is 40. When the same 100 are given
        // back, 40 are kept and the frame shrinks by 60, to where it began.
        const SIZE kept{std::clamp(-growth.cx, 0, missing.cx), std::clamp(-growth.cy, 0, missing.cy)};
        const SIZE wanted = frame + growth + wrapping + kept;
        SetViewerGeometry(viewer, {}, wanted);
        // The frame is measured again, as SetViewerGeometry may not have granted all of wanted.
        viewer.tiling.missing = notNegative(missing - kept + wanted - sizeOf(frameRectOf(viewer)));
    }
    ViewerSyncLayout(viewer);
    return false;
}

void ViewerSizeChanged(VIEWER& viewer, bool fitFrameToPage, bool centre)
{
    // Fitting has its own way of putting the work off, in SetViewerClientSize. The other way
    // leaves the frame alone and lays out only what is inside, so centre has no effect there.
    if (fitFrameToPage)
        SetViewerClientSize(viewer, {viewer.pageWidthPx, viewer.pageHeightPx}, centre);
    else if (isScreenLocked(viewer) || IsIconic(viewer.hwndFrame))
        viewer.pending.layout = true;
    else
        ViewerSyncLayout(viewer);
}

void SetViewerClientSize(VIEWER& viewer, SIZE client, bool centre)
{
    // The latest wish wins: a size of the frame noted earlier would contradict this one.
    viewer.pending.size.reset();
    if (!canResize(viewer)) {
        viewer.pending.clientSize = notNegative(client);
        // Once centring has been asked for, a later request without it doesn't take it back before
        // the noted size is applied.
        viewer.centred |= centre;
        viewer.pending.layout = true;
        return;
    }
    viewer.pending.clientSize.reset();
    viewer.centred = false;
    const SIZE frame = frameSizeFor(viewer, notNegative(client));
    // Without centring, a position that was noted earlier is passed on with the size.
    SetViewerGeometry(viewer, centre ? CentredPosition(viewer, frame) : viewer.pending.position, frame);
    ViewerSyncLayout(viewer);
}

SIZE frameSizeFor(VIEWER& viewer, SIZE client)
{
    const SIZE page = pageExtent(viewer), screen = state.display.screen;
    const auto around = [&](ScrollBars bars) {
        const SIZE inside = client + bars.room() + roomOfTilesAndStatusBar(viewer);
        // The height of the menu depends on the width of the frame, and that on the borders. So
        // the width of the borders is asked first, at the width of the screen, and then everything
        // at the resulting width: 300 inside and borders of 8 ask at 308.
        return inside + outsideOf(viewer, inside.cx + outsideOf(viewer, screen.cx).cx);
    };
    // What the screen cuts off has to be scrolled too.
    const SIZE plain = around({});
    // The bar is added to the frame, so it doesn't cover a page window that would fit. If the
    // plain frame is 1100 high on a screen of 1000, the frame gets a vertical bar's width more and
    // is then cut to 1000.
    const SIZE frame = around({mayScroll(viewer) && (page.cx > client.cx || plain.cx > screen.cx),
                               mayScroll(viewer) && (page.cy > client.cy || plain.cy > screen.cy)});
    return {std::min(frame.cx, screen.cx), std::min(frame.cy, screen.cy)};
}

SIZE clientSizeFor(VIEWER& viewer, SIZE frame)
{
    // The opposite way of frameSizeFor: from the outer size inwards. It must take off the same
    // parts, or a noted frame size gives a child the wrong room.
    const SIZE room = notNegative(frame - outsideOf(viewer, frame.cx) - roomOfTilesAndStatusBar(viewer));
    return notNegative(room - ScrollBarsNeeded(viewer, room).room());
}

POINT CentredPosition(const VIEWER& viewer, SIZE frame)
{
    const RECT room = roomOf(viewer);
    // A frame larger than the room hangs over equally on both sides: 1000 in a room from 0 to 800
    // starts at -100.
    return {(room.left + room.right - frame.cx) / 2, (room.top + room.bottom - frame.cy) / 2};
}

RECT FrameBorderSize(const VIEWER& viewer)
{
    if (FrameStyleOf(viewer) == FrameStyle::Shadowed)
        return shadowedBorders;
    const auto style = uint32_t(GetWindowLong(viewer.hwndFrame, GWL_STYLE));
    int width = style & WS_BORDER ? GetSystemMetrics(SM_CXBORDER) : 0;
    // A sizing frame replaces the width of the thin border and isn't added to it. The dialog frame
    // counts only in the System style, since a window with a caption has WS_DLGFRAME set as well.
    if (style & WS_THICKFRAME)
        width = GetSystemMetrics(SM_CXFRAME);
    else if (FrameStyleOf(viewer) == FrameStyle::System
             && (style & WS_DLGFRAME || GetWindowLong(viewer.hwndFrame, GWL_EXSTYLE) & WS_EX_DLGMODALFRAME))
        width = GetSystemMetrics(SM_CXDLGFRAME);
    return {width, width, width, width};
}

PageFit::PageFit(VIEWER& viewer) : viewer_(viewer), inside_(clientSizeOf(viewer.hwndFrame))
{
    const SIZE page = pageExtent(viewer), shown = clientSizeOf(viewer.hwndClient);
    // Only a viewer that sizes itself and has no size waiting is to be held to its page. A
    // property that can't be read counts as off.
    const bool fits = canResize(viewer) && !viewer.pending.size && !viewer.pending.clientSize
        && quietlyGet(viewer.viewerRef, Property::AutoSize).value_or(0);
    // Each direction for itself: a page that is cut off below may still fit exactly across.
    across_ = fits && shown.cx == page.cx;
    down_ = fits && shown.cy == page.cy;
}

void PageFit::restore()
{
    // How much the client area has lost since the constructor. If the menu has taken another 20
    // pixels, the frame gets 20 higher, but only in a direction in which the page fitted before. A
    // gain is negative and shrinks it.
    const SIZE taken = inside_ - clientSizeOf(viewer_.hwndFrame);
    const SIZE growth{across_ ? taken.cx : 0, down_ ? taken.cy : 0};
    if (growth != SIZE{})
        SetViewerGeometry(viewer_, {}, sizeOf(frameRectOf(viewer_)) + growth);
}

SIZE clientSizeOf(HWND window)
{
    RECT client;
    GetClientRect(window, &client);
    return sizeOf(client);
}

RECT clientInFrame(HWND frame)
{
    RECT rect;
    GetWindowRect(frame, &rect);
    // Moved to 0, 0 first, so the client area that comes back is counted from the corner of the
    // frame.
    OffsetRect(&rect, -rect.left, -rect.top);
    SendMessage(frame, WM_NCCALCSIZE, 0, LPARAM(&rect));
    return rect;
}

RECT frameRectOf(const VIEWER& viewer)
{
    RECT frame;
    GetWindowRect(viewer.hwndFrame, &frame);
    POINT origin;
    if (GetWindowLong(viewer.hwndFrame, GWL_STYLE) & WS_CHILD)
        ClientToScreen(GetParent(viewer.hwndFrame), &origin);
    OffsetRect(&frame, -origin.x, -origin.y);
    return frame;
}

RECT roomOf(const VIEWER& viewer)
{
    // A parent that is only noted counts already, even if it is none, in which case the room is
    // that of the monitor.
    const HWND parent = viewer.pending.parent.value_or(GetParent(viewer.hwndFrame));
    if (viewer.viewerType != ViewerType::Child || !parent)
        return MonitorOf(state.mainFrame);
    SIZE inside = clientSizeOf(parent);
    // A parent whose own size is still waiting is measured as it will be, so that a child centred
    // during a lock fits the size to come.
    if (VIEWER* const above = ViewerFromWindow(parent); above && above->pending.clientSize)
        inside = *above->pending.clientSize;
    else if (above && above->pending.size)
        inside = clientSizeFor(*above, *above->pending.size);
    return {0, 0, inside.cx, inside.cy};
}

bool canResize(const VIEWER& viewer)
{
    // Where this is false, SetViewerClientSize notes the size and changes nothing.
    return viewer.wasShown && !isScreenLocked(viewer) && !IsIconic(viewer.hwndFrame) && !IsZoomed(viewer.hwndFrame);
}

}
