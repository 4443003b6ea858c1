// Place, size, order and showing of windows, and the messages that tell them.

#include "platform/inner/tree.h"

#include "common/guards.h"

#include <ranges>

namespace platform {
namespace {

// Changes where windows lie, how large they are, their order and whether they show, and sends the
// messages about it. Showing, hiding, moving and ordering all end in place(), which sets the
// rectangle, asks the window for its client area, marks what must be painted and sends
// WM_WINDOWPOSCHANGED; defaultPosChanged makes WM_MOVE and WM_SIZE out of that. A handler may
// destroy the window during a message, so w.alive() is tested before more is done with it. The
// lists of siblings run from top to bottom and change under treeLock. Rectangles of children count
// from the client area of their parent.
constexpr uint32_t clientStays = 0x800, clientSizeStays = 0x1000;  // flags of WINDOWPOS for the default procedure
constexpr uint32_t states = WS_MINIMIZE | WS_MAXIMIZE;
// Top-level windows are parked here, far off any screen, 112 wide and 27 high. Minimised children
// get a place from minimisedChild instead.
constexpr RECT minimisedPlace = {-32000, -32000, -32000 + 112, -32000 + 27};

SIZE sizeOf(const RECT& r) { return {r.right - r.left, r.bottom - r.top}; }
POINT cornerOf(const RECT& r) { return {r.left, r.top}; }

// Gives the index at which to insert w into a list that must not contain it at the time. With two
// topmost windows among five, an ordinary window gets 5 for HWND_BOTTOM and 2 for HWND_TOP. After
// the window at index 0 it also gets 2, as the result is held to its own group; a topmost one sent
// after index 3 gets min(4, 2) = 2.
size_t indexAfter(const std::vector<Window*>& all, const Window& w, HWND after)
{
    const auto isTop = [](const Window* o) { return (o->exStyle & WS_EX_TOPMOST) != 0; };
    // Topmost windows keep together above the others.
    const size_t topmost = w.parent ? 0 : size_t(std::count_if(all.begin(), all.end(), isTop));
    // Among children WS_EX_TOPMOST has no effect on the order: they form a single group.
    const bool isTopmost = !w.parent && isTop(&w);
    if (after == HWND_BOTTOM)
        return isTopmost ? topmost : all.size();
    // HWND_TOP, HWND_TOPMOST and HWND_NOTOPMOST name no window, so the search is left out for
    // them. They end at the last line, as does a handle that isn't among the siblings: at the top
    // of the window's own group.
    if (after != HWND_TOP && after < HWND_NOTOPMOST)
        for (size_t i = 0; i < all.size(); i++)
            if (all[i]->id == after)
                return isTopmost ? std::min(i + 1, topmost) : std::max(i + 1, topmost);
    return isTopmost ? 0 : topmost;
}

// Whether the order has changed.
bool reorder(Window& w, HWND after)
{
    // A window can't follow itself. The search would not find it once it is out of the list, and
    // would send it to the top.
    if (after == w.id)
        return false;
    // The topmost bit has to change before indexAfter runs, which reads it to choose the group.
    // The old style is kept to tell a change of the bit from none.
    const uint32_t exStyle = w.exStyle;
    if (after == HWND_TOPMOST)
        w.exStyle |= WS_EX_TOPMOST;
    else if (after == HWND_NOTOPMOST)
        w.exStyle &= ~WS_EX_TOPMOST;
    std::lock_guard hold(treeLock);
    std::vector<Window*>& all = siblingsOf(w);
    const auto here = std::find(all.begin(), all.end(), &w);
    // Taken as a number before the erasing, which makes the iterator invalid. The window must be
    // in the list, as erase() may not get its end.
    const ptrdiff_t before = here - all.begin();
    all.erase(here);
    const auto now = ptrdiff_t(indexAfter(all, w, after));
    all.insert(all.begin() + now, &w);
    // Both indexes count places with the window taken out, so equal ones mean that it stays. In A,
    // B, C, putting B after A gives 1 and 1. A change of the topmost bit counts even where the
    // index is the same, as for a window without siblings.
    return now != before || exStyle != w.exStyle;
}

// Owned windows lie above their owner.
void raiseOwned(Window& w)
{
    // Each one goes to the top of its group in turn, so going backwards leaves the first of the
    // list above the later ones. The windows that it owns follow at once and land above it.
    for (const HWND each : std::views::reverse(ownedBy(w.id)))
        if (Window* o = ownWindow(each)) {
            reorder(*o, HWND_TOP);
            raiseOwned(*o);
        }
}

RECT maximisedPlace(Window& w)
{
    // The window may have changed these values in its answer to WM_GETMINMAXINFO, so the result
    // need not be the work area.
    const MINMAXINFO limits = askLimits(w);
    return {limits.ptMaxPosition.x, limits.ptMaxPosition.y, limits.ptMaxPosition.x + limits.ptMaxSize.x,
            limits.ptMaxPosition.y + limits.ptMaxSize.y};
}

// A minimised child is its caption at its parent's bottom edge, beside the others.
RECT minimisedChild(const Window& w)
{
    const int width = GetSystemMetrics(SM_CXMIN), height = GetSystemMetrics(SM_CYMIN);
    const SIZE room = sizeOf(w.parent->client);
    // At least one to a row, or a parent narrower than one caption would lead to a division by
    // zero below.
    const int inRow = std::max(1, int(room.cx) / width);
    int place = 0;
    for (const Window* other : w.parent->children)
        place += other != &w && other->has(WS_MINIMIZE);
    // Rows fill from the left and pile up from the bottom. With captions of 160 by 30 in a room of
    // 500 by 300, three fit in a row; with four others minimised, x is 4 % 3 * 160 = 160 and y is
    // 300 - 2 * 30 = 240.
    const int x = place % inRow * width, y = room.cy - (place / inRow + 1) * height;
    return {x, y, x + width, y + height};
}

void showOwned(Window& w, bool show)
{
    // From the last to the first: what comes back lies above what came before it.
    for (const HWND each : std::views::reverse(ownedBy(w.id)))
        if (Window* const o = ownWindow(each))
            followOwner(*o, show);
}

// Turns a SW_ value into the new state, minimised, maximised or neither, and into whether to
// activate; place() then carries it out. The result tells whether the window was visible before,
// not whether the call worked.
bool show(Window& w, int how)
{
    const bool wasVisible = w.has(WS_VISIBLE);
    if (how == SW_HIDE) {
        // Hidden for its own sake, it must not come back with its owner: followOwner shows only
        // windows with this mark.
        w.goneWithOwner = false;
        if (wasVisible)
            hideWindow(w);
        return wasVisible;
    }
    const uint32_t before = w.style & states;
    uint32_t after = before;
    bool activates = !w.parent;
    switch (how) {
    case SW_SHOWMINNOACTIVE:
        activates = false;
        [[fallthrough]];
    case SW_SHOWMINIMIZED:
    case SW_MINIMIZE:
        after = WS_MINIMIZE;
        break;
    case SW_SHOWMAXIMIZED:
        after = WS_MAXIMIZE;
        break;
    case SW_SHOWNOACTIVATE:
        activates = false;
        after = 0;
        break;
    case SW_SHOWNA:
        activates = false;
        break;
    case SW_SHOW:
        break;
    case SW_RESTORE:
        // Restoring a minimised window leads back to maximised if it was so before, and only a
        // second SW_RESTORE to its normal size.
        after = before == WS_MINIMIZE && w.wasMaximised ? WS_MAXIMIZE : 0;
        break;
    default:
        after = 0;
    }
    // The window may refuse to be opened by answering 0. Nothing has been changed up to here, so
    // it simply stays minimised.
    if (before == WS_MINIMIZE && after != WS_MINIMIZE && !send(w, WM_QUERYOPEN, 0, 0))
        return wasVisible;
    if (!wasVisible)
        send(w, WM_SHOWWINDOW, 1, 0);
    if (!w.alive())
        return wasVisible;

    RECT wanted = w.rect;
    // Some desktops restore a minimised window that is raised.
    uint32_t flags = SWP_SHOWWINDOW | (activates && after != WS_MINIMIZE ? 0 : SWP_NOZORDER | SWP_NOACTIVATE);
    if (after != before) {
        // Only the rectangle of the normal state is kept. From minimised to maximised w.restored
        // stays as it was, or the window would later be restored to its parking place.
        if (!before)
            w.restored = w.rect;
        w.wasMaximised = after == WS_MINIMIZE && before == WS_MAXIMIZE;
        // Has to come before place(), which leaves minimised and maximised windows out of the size
        // limits. Otherwise 112 by 27 could be widened to the smallest tracking size.
        w.style = (w.style & ~states) | after;
        if (!w.parent && after != WS_MAXIMIZE)
            stateChanged(w);
        wanted = after == WS_MAXIMIZE && desktopFrames() && !w.parent ? maximiseTop(w)
            : after == WS_MAXIMIZE                                    ? maximisedPlace(w)
            : !after                                                  ? w.restored
            : w.parent                                                ? minimisedChild(w)
                                                                      : minimisedPlace;
        // Has place() ask for the client area anew and send its message even if the rectangle
        // happens to be the same in both states.
        flags |= SWP_FRAMECHANGED;
    }
    place(w, HWND_TOP, wanted, flags);
    if (!w.alive())
        return wasVisible;
    // Owned windows vanish with a minimised owner and return when it is opened. Between normal and
    // maximised they are left alone.
    if (!w.parent && after != before && (after == WS_MINIMIZE || before == WS_MINIMIZE))
        showOwned(w, after != WS_MINIMIZE);
    if (w.alive() && after == WS_MINIMIZE && (activates || w.parent))
        leaveActive(w);
    // It may have been active while it was minimised, when nobody had the focus.
    if (w.alive() && activates && before == WS_MINIMIZE && queueHere->active == w.id) {
        if (!queueHere->focus)
            SetFocus(w.id);
        tellDesktop(w);
    }
    return wasVisible;
}

}

// Others, such as a popup without WS_THICKFRAME, may take any size: place() then doesn't ask for
// limits.
bool asksLimits(uint32_t style) { return style & WS_THICKFRAME || !(style & (WS_POPUP | WS_CHILD)); }

MINMAXINFO askLimits(Window& w)
{
    const RECT area = w.parent ? RECT{0, 0, sizeOf(w.parent->client).cx, sizeOf(w.parent->client).cy} : workArea();
    const int frame = w.has(WS_THICKFRAME) ? GetSystemMetrics(SM_CXFRAME) : 0;
    MINMAXINFO limits{};
    // A maximised window is larger than the area by its sizing frame, which thus lies outside on
    // all sides. With a frame of 4 in an area of 1920 by 1040 at 0, 0, it starts at -4, -4 and
    // measures 1928 by 1048.
    limits.ptMaxPosition = {area.left - frame, area.top - frame};
    limits.ptMaxSize = {area.right - area.left + 2 * frame, area.bottom - area.top + 2 * frame};
    limits.ptMinTrackSize = {GetSystemMetrics(SM_CXMINTRACK), GetSystemMetrics(SM_CYMINTRACK)};
    limits.ptMaxTrackSize = {GetSystemMetrics(SM_CXMAXTRACK), GetSystemMetrics(SM_CYMAXTRACK)};
    send(w, WM_GETMINMAXINFO, 0, addressOf(&limits));
    // The answer to the message may hold a maximum below the minimum. The minimum wins then, as
    // std::clamp in place() is undefined for limits the wrong way round.
    limits.ptMaxTrackSize.x = std::max(limits.ptMaxTrackSize.x, limits.ptMinTrackSize.x);
    limits.ptMaxTrackSize.y = std::max(limits.ptMaxTrackSize.y, limits.ptMinTrackSize.y);
    return limits;
}

// The desktop's frame is for windows that leave their own to the layer.
bool framedByDesktop(const Window& w) { return !w.parent && w.has(WS_CAPTION) && w.leftToDefault; }

// Sets w.client from the answer to WM_NCCALCSIZE, in the same coordinates as w.rect, which must be
// set already. A new window gets the plain rectangle, as there is no earlier state to compare
// with.
void askClientArea(Window& w, bool creating)
{
    RECT client = w.rect;
    // Reset before the question, so that framedByDesktop doesn't go by what an earlier one left
    // here.
    w.leftToDefault = false;
    if (creating) {
        send(w, WM_NCCALCSIZE, 0, addressOf(&client));
    } else {
        WINDOWPOS position{w.id, 0, w.rect.left, w.rect.top, w.width(), w.height(), 0};
        // In: the window's rectangle twice and the client area so far. Out: the first rectangle,
        // which the window has replaced by its new client area.
        NCCALCSIZE_PARAMS asked{{w.rect, w.rect, w.client}, &position};
        send(w, WM_NCCALCSIZE, 1, addressOf(&asked));
        client = asked.rgrc[0];
    }
    // Borders may take more than a small window has. A right edge of 5 with a left one of 10
    // becomes 10, so widths and heights don't fall below zero.
    client.right = std::max(client.right, client.left);
    client.bottom = std::max(client.bottom, client.top);
    w.client = client;
}

void linkWindow(Window& w, Window* parent, HWND after)
{
    std::lock_guard hold(treeLock);
    // Set first, as the list of siblings and the meaning of topmost in indexAfter depend on it.
    w.parent = parent;
    std::vector<Window*>& all = siblingsOf(w);
    all.insert(all.begin() + ptrdiff_t(indexAfter(all, w, after)), &w);
    layoutChanged();
}

void unlinkWindow(Window& w)
{
    std::lock_guard hold(treeLock);
    // The list is that of the old parent and has to be found before w.parent is cleared.
    std::erase(siblingsOf(w), &w);
    w.parent = nullptr;
    layoutChanged();
}

namespace {

// What the change uncovered, of the window and of what lies below it.
void repaintAfter(Window& w, const Region& seenBefore, const RECT& rectBefore, const RECT& clientBefore, bool shows,
                  bool ordered, bool frameChanged)
{
    const Region seen = wholeVisible(w);
    const SIZE size = sizeOf(w.client), sizeBefore = sizeOf(clientBefore);
    const uint32_t style = w.kind->description.style;
    // A top-level window takes its pixels along.
    const bool moved = w.parent && cornerOf(w.rect) != cornerOf(rectBefore);
    // The client area begins elsewhere within the window, as after a menu or a border came or
    // went: the old pixels no longer lie where they belong.
    const bool shifted = w.client.left - w.rect.left != clientBefore.left - rectBefore.left
        || w.client.top - w.rect.top != clientBefore.top - rectBefore.top;
    const bool redraws =
        (style & CS_HREDRAW && size.cx != sizeBefore.cx) || (style & CS_VREDRAW && size.cy != sizeBefore.cy);
    if (shows || moved || shifted || redraws) {
        addUpdate(w, seen, true, Children::All);
        frameOutdated(w);
    } else {
        // What was a border or a bar may be client area now.
        const POINT corner = clientOnSurface(w);
        const QRect clientWas(corner.x, corner.y, sizeBefore.cx, sizeBefore.cy);
        // Only old client pixels that were visible are kept; this works since the corner is the
        // same as before in this branch. When a client area grows from 100 to 120 wide, its first
        // 100 columns stay and the new 20 are marked.
        addUpdate(w, seen - (seenBefore & clientWas), true, Children::All);
        if (frameChanged || sizeOf(w.rect) != sizeOf(rectBefore))
            frameOutdated(w);
    }
    if (w.parent) {
        // What the window has left bare is for the parent and its other children to paint. Without
        // WS_CLIPSIBLINGS siblings may draw over each other, so after a new order the window's own
        // area is painted again from the parent up.
        Region uncovered = seenBefore - seen;
        if (ordered && !w.has(WS_CLIPSIBLINGS))
            uncovered |= seen;
        addUpdate(*w.parent, uncovered, true, Children::All);
    }
}

}

// The one way by which rectangle, order and visibility change together. The flags say which
// arguments count: after is ignored with SWP_NOZORDER, the corner with SWP_NOMOVE, the size with
// SWP_NOSIZE.
void place(Window& w, HWND after, RECT wanted, uint32_t flags)
{
    const RECT rectBefore = w.rect, clientBefore = w.client;
    const Region seenBefore = wholeVisible(w);
    // Moves the wanted rectangle to the present corner with its size kept, before SWP_NOSIZE
    // measures from that corner. For a window at 10, 10, a wanted {0, 0, 200, 80} becomes {10, 10,
    // 210, 90}.
    if (flags & SWP_NOMOVE)
        OffsetRect(&wanted, w.rect.left - wanted.left, w.rect.top - wanted.top);
    if (flags & SWP_NOSIZE) {
        wanted.right = wanted.left + w.width();
        wanted.bottom = wanted.top + w.height();
    }
    wanted.right = std::max(wanted.right, wanted.left);
    wanted.bottom = std::max(wanted.bottom, wanted.top);
    // Only a change of size asks for the limits. The corner stays where it was wanted: with a
    // minimum of 120, a width of 50 grows to the right.
    if (sizeOf(wanted) != sizeOf(w.rect) && asksLimits(w.style) && !(w.style & states)) {
        const MINMAXINFO limits = askLimits(w);
        wanted.right =
            wanted.left + std::clamp(wanted.right - wanted.left, limits.ptMinTrackSize.x, limits.ptMaxTrackSize.x);
        wanted.bottom =
            wanted.top + std::clamp(wanted.bottom - wanted.top, limits.ptMinTrackSize.y, limits.ptMaxTrackSize.y);
    }
    const bool shows = flags & SWP_SHOWWINDOW && !w.has(WS_VISIBLE);
    const bool hides = flags & SWP_HIDEWINDOW && w.has(WS_VISIBLE);
    const bool ordered = !(flags & SWP_NOZORDER) && reorder(w, after);
    if (ordered && !w.parent)
        raiseOwned(w);

    w.rect = wanted;
    if (sizeOf(w.rect) != sizeOf(rectBefore) || flags & SWP_FRAMECHANGED || shows) {
        // askClientArea hands w.client over as the old client area, so it must be the one from the
        // start of this call.
        w.client = clientBefore;
        askClientArea(w, false);
        if (shows || flags & SWP_FRAMECHANGED)
            w.framed = framedByDesktop(w);
    } else {
        // A mere move takes the client area along without asking the window.
        OffsetRect(&w.client, w.rect.left - rectBefore.left, w.rect.top - rectBefore.top);
    }
    if (!w.alive())
        return;
    if (shows) {
        w.style |= WS_VISIBLE;
        w.goneWithOwner = false;
    }
    if (hides) {
        // A hidden window has nothing left to paint, so what was still marked is dropped.
        forgetUpdate(w);
        w.style &= ~WS_VISIBLE;
    }
    layoutChanged();
    // While the desktop shows it still: else that gives the keys to a window of its own choice, and ours comes too
    // late.
    if (hides)
        leaveActive(w);
    if (!w.alive())
        return;
    if (!w.parent) {
        presentTop(w, !(flags & SWP_NOACTIVATE) || queueHere->active == w.id);
        if (!w.alive())
            return;
        if (ordered && after == HWND_TOP)
            raiseTop(w);
        layoutChanged();
    }

    // Compared with the state at the beginning, so a call that asks for what is already there
    // sends no WM_WINDOWPOSCHANGED.
    const bool changed =
        w.rect != rectBefore || w.client != clientBefore || shows || hides || ordered || flags & SWP_FRAMECHANGED;
    if (changed) {
        if (!(flags & SWP_NOREDRAW))
            repaintAfter(w, seenBefore, rectBefore, clientBefore, shows, ordered, flags & SWP_FRAMECHANGED);
        WINDOWPOS told{w.id, after, w.rect.left, w.rect.top, w.width(), w.height(), flags};
        // The flags now tell what has happened rather than what was asked for. If the window only
        // moved, SWP_NOSIZE and clientSizeStays are set even if the caller gave a size, and
        // defaultPosChanged sends WM_MOVE without WM_SIZE.
        told.flags &= ~(SWP_SHOWWINDOW | SWP_HIDEWINDOW | SWP_NOZORDER);
        told.flags |= (shows ? SWP_SHOWWINDOW : 0) | (hides ? SWP_HIDEWINDOW : 0) | (ordered ? 0 : SWP_NOZORDER)
            | (cornerOf(w.rect) == cornerOf(rectBefore) ? SWP_NOMOVE : 0)
            | (sizeOf(w.rect) == sizeOf(rectBefore) ? SWP_NOSIZE : 0)
            | (cornerOf(w.client) == cornerOf(clientBefore) ? clientStays : 0)
            | (sizeOf(w.client) == sizeOf(clientBefore) ? clientSizeStays : 0);
        w.sized = w.sized || (told.flags & (clientStays | clientSizeStays)) == 0;
        send(w, WM_WINDOWPOSCHANGED, 0, addressOf(&told));
    }
    // Done even when nothing has changed, so SetWindowPos without SWP_NOACTIVATE activates a
    // visible window that already lies on top.
    if (w.alive() && !w.parent && w.has(WS_VISIBLE) && !(flags & (SWP_NOACTIVATE | SWP_HIDEWINDOW)))
        activateWindow(w.id, WA_ACTIVE);
}

void followOwner(Window& w, bool show)
{
    // Going, it concerns the visible windows; coming back, only those that went with their owner.
    // One that the program had hidden itself stays hidden.
    if (show ? w.goneWithOwner : w.has(WS_VISIBLE)) {
        w.goneWithOwner = true;  // until it shows
        send(w, WM_SHOWWINDOW, show, show ? SW_PARENTOPENING : SW_PARENTCLOSING);
    }
    // The desktop minimises these, too, but doesn't bring them back. Scripts may have hidden their owner since.
    if (w.alive() && !w.has(WS_MINIMIZE))
        showOwned(w, show);
}

void hideWindow(Window& w)
{
    if (!w.has(WS_VISIBLE))
        return;
    send(w, WM_SHOWWINDOW, 0, 0);
    if (!w.alive())
        return;
    // The three flags for place, size and order leave visibility as the only thing to change.
    place(w, HWND_TOP, w.rect, SWP_NOMOVE | SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE | SWP_HIDEWINDOW);
}

void defaultPosChanged(Window& w, const WINDOWPOS& told)
{
    if (!(told.flags & clientStays))
        send(w, WM_MOVE, 0, MAKELONG(uintptr_t(w.client.left + w.shift.x), uintptr_t(w.client.top + w.shift.y)));
    // WM_MOVE may have ended the window, and its size is sent only if it still lives.
    if (!(told.flags & clientSizeStays) && w.alive()) {
        const SIZE size = sizeOf(w.client);
        const int state = w.has(WS_MINIMIZE) ? SIZE_MINIMIZED : w.has(WS_MAXIMIZE) ? SIZE_MAXIMIZED : SIZE_RESTORED;
        send(w, WM_SIZE, WPARAM(state), MAKELONG(uintptr_t(size.cx), uintptr_t(size.cy)));
    }
}

bool SetWindowPos(HWND window, HWND after, int x, int y, int width, int height, uint32_t flags)
{
    return change(window, [&](Window& w) {
        place(w, after, {x, y, x + width, y + height}, flags);
        return true;
    });
}

bool MoveWindow(HWND window, int x, int y, int width, int height, bool repaint)
{
    return SetWindowPos(window, 0, x, y, width, height, SWP_NOZORDER | SWP_NOACTIVATE | (repaint ? 0 : SWP_NOREDRAW));
}

bool ShowWindow(HWND window, int how)
{
    return change(window, [&](Window& w) { return show(w, how); });
}

// The zeros don't count because of the flags. As SWP_NOACTIVATE is missing, a visible top-level
// window is activated as well.
bool BringWindowToTop(HWND window) { return SetWindowPos(window, HWND_TOP, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE); }

bool EnableWindow(HWND window, bool enable)
{
    return change(window, [&](Window& w) {
        const bool wasDisabled = w.has(WS_DISABLED);
        // Already as wanted: no messages. As in the other cases, the result is whether it was
        // disabled before the call.
        if (wasDisabled == !enable)
            return wasDisabled;
        if (!enable) {
            // While the window is still enabled, it ends what it is in the middle of and gives up
            // the focus; only then is it marked as disabled.
            send(w, WM_CANCELMODE, 0, 0);
            leaveFocus(w);
        }
        w.style = enable ? w.style & ~WS_DISABLED : w.style | WS_DISABLED;
        if (w.alive())
            send(w, WM_ENABLE, enable, 0);
        return wasDisabled;
    });
}

HWND SetParent(HWND window, HWND parent)
{
    return change(window, [&](Window& w) -> HWND {
        Window* const above = ownWindow(parent);
        // A window below itself would close the chain of parents into a ring, and walks up that
        // chain, such as clientOnScreen, would not end. A parent of 0 is allowed and makes it a
        // top-level window.
        if ((parent && !above) || parent == window || IsChild(window, parent)) {
            SetLastError(ERROR_INVALID_PARAMETER);
            return 0;
        }
        const HWND before = w.parent ? w.parent->id : 0;
        const bool visible = w.has(WS_VISIBLE);
        // Hidden while it changes sides, so that the old parent paints the bare area. SW_SHOWNA
        // brings it back in the same state and without activating it.
        if (visible)
            hideWindow(w);
        if (!w.alive())
            return before;
        unlinkWindow(w);
        linkWindow(w, above, HWND_TOP);
        if (visible)
            ShowWindow(window, SW_SHOWNA);
        return before;
    });
}

namespace {

// Top left of the client area on the screen.
POINT clientOnScreen(const Window& w)
{
    // Adds up the corners on the way to the top-level window, whose w.shift comes on top. A
    // child's client area at 10, 20 in a window's at 100, 130 with no shift is at 110, 150.
    const POINT corner = cornerOf(w.client), from = w.parent ? clientOnScreen(*w.parent) : w.shift;
    return {from.x + corner.x, from.y + corner.y};
}

}

bool GetWindowRect(HWND window, RECT* rect)
{
    return look(window, [&](const Window& w) {
        *rect = w.rect;
        // A child's rectangle counts from its parent's client area and is moved to the screen
        // here. That of a top-level window is given as it stands, without w.shift.
        if (w.parent) {
            const POINT above = clientOnScreen(*w.parent);
            OffsetRect(rect, above.x, above.y);
        }
        return true;
    });
}

bool GetClientRect(HWND window, RECT* rect)
{
    return look(window, [&](const Window& w) {
        *rect = {0, 0, w.client.right - w.client.left, w.client.bottom - w.client.top};
        return true;
    });
}

bool ClientToScreen(HWND window, POINT* point)
{
    return look(window, [&](const Window& w) {
        const POINT corner = clientOnScreen(w);
        *point = {point->x + corner.x, point->y + corner.y};
        return true;
    });
}

bool ScreenToClient(HWND window, POINT* point)
{
    return look(window, [&](const Window& w) {
        const POINT corner = clientOnScreen(w);
        *point = {point->x - corner.x, point->y - corner.y};
        return true;
    });
}

int MapWindowPoints(HWND from, HWND to, POINT* points, uint32_t count)
{
    POINT shift, target;
    if ((from && !ClientToScreen(from, &shift)) || (to && !ClientToScreen(to, &target)))
        return 0;
    shift = {shift.x - target.x, shift.y - target.y};
    for (uint32_t i = 0; i < count; i++)
        points[i] = {points[i].x + shift.x, points[i].y + shift.y};
    // The shift that all points got, x in the low word and y in the high one. A shift of nothing
    // gives 0 too, the same as a failure.
    return int(MAKELONG(uintptr_t(shift.x), uintptr_t(shift.y)));
}

}
