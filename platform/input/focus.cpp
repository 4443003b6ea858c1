// Which window the user works with: activation, focus, capture. Everything
// happens inside the call, in the order that programs rely on; the desktop is
// told afterwards.

#include "platform/inner/tree.h"

namespace platform {
namespace {

std::vector<HWND> topsOfThread(const Queue& queue)
{
    std::lock_guard hold(treeLock);
    std::vector<HWND> result;
    for (const Window* w : topWindows())
        if (w->queue.get() == &queue)
            result.push_back(w->id);
    return result;
}

void sendIfAlive(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (Window* w = ownWindow(window))
        send(*w, message, wParam, lParam);
}

// It shows who has the focus.
void edgeOutdated(HWND window)
{
    if (Window* const w = ownWindow(window); w && w->exStyle & WS_EX_CLIENTEDGE)
        frameOutdated(*w);
}

void giveFocus(Queue& queue, HWND window)
{
    const HWND before = queue.focus;
    if (before == window)
        return;
    queue.focus = window;
    edgeOutdated(before);
    edgeOutdated(window);
    sendIfAlive(before, WM_KILLFOCUS, window, 0);
    if (queue.focus == window)
        sendIfAlive(window, WM_SETFOCUS, before, 0);
}

bool takesFocus(const Window& w)
{
    if (!w.has(WS_VISIBLE))
        return false;
    for (const Window* each = &w; each; each = each->parent)
        if (each->style & (WS_DISABLED | WS_MINIMIZE) || (each->parent && !each->has(WS_VISIBLE)))
            return false;
    return true;
}

bool contains(const Window& w, HWND window) { return window && (w.id == window || IsChild(w.id, window)); }

// The one that takes its place: its owner, else the next below it.
HWND heirOf(const Window& w)
{
    std::lock_guard hold(treeLock);
    const auto fits = [&](const Window* o) {
        return o && o != &w && o->queue == w.queue && o->has(WS_VISIBLE)
            && !(o->style & (WS_DISABLED | WS_MINIMIZE | WS_CHILD)) && !(o->exStyle & WS_EX_TOOLWINDOW);
    };
    if (fits(anyWindow(w.owner)))
        return w.owner;
    for (const Window* o : topWindows())
        if (fits(o))
            return o->id;
    return 0;
}

HWND enabledOwned(HWND window)
{
    std::lock_guard hold(treeLock);
    for (const Window* o : topWindows())
        if (o->owner == window && o->has(WS_VISIBLE) && o->queue.get() == queueHere)
            if (const HWND found = o->has(WS_DISABLED) ? enabledOwned(o->id) : o->id)
                return found;
    return 0;
}

}

// 0: another application has taken over.
bool activateWindow(HWND window, int how)
{
    Queue& queue = queueOfThread();
    Window* w = ownWindow(window);
    if (w && w->has(WS_DISABLED)) {
        window = enabledOwned(window);
        // Back from another program the user may come to a window beside the dialog that waits.
        if (!window && !queue.active)
            window = heirOf(*w);
        w = ownWindow(window);
        if (!w)
            return false;
    }
    if (queue.active == window)
        return true;
    const HWND before = queue.active;
    queue.active = window;
    queue.menuKey = 0;  // who lets go of Alt here has closed the other one with it
    if (Window* old = ownWindow(before)) {
        old->focusOnReturn = contains(*old, queue.focus) ? queue.focus : 0;
        send(*old, WM_NCACTIVATE, 0, window);
        if (old->alive())
            send(*old, WM_ACTIVATE, MAKELONG(WA_INACTIVE, old->has(WS_MINIMIZE)), window);
    }
    if (!before != !window) {
        for (const HWND top : topsOfThread(queue))
            sendIfAlive(top, WM_ACTIVATEAPP, window != 0, 0);
        if (!window && queue.active == 0)
            giveFocus(queue, 0);
    }
    if (!w || !w->alive() || queue.active != window)
        return queue.active == window;

    place(*w, HWND_TOP, w->rect, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
    send(*w, WM_NCACTIVATE, 1, before);
    if (w->alive())
        send(*w, WM_ACTIVATE, MAKELONG(uintptr_t(how), w->has(WS_MINIMIZE)), before);
    if (w->alive() && queue.active == window) {
        if (!contains(*w, queue.focus))
            giveFocus(queue, w->has(WS_MINIMIZE) ? 0 : window);
        tellDesktop(*w);
    }
    return queue.active == window;
}

void leaveActive(Window& w)
{
    Queue& queue = *w.queue;
    // Told while it has the focus still, which it gives back to the same child when it returns.
    if (queue.active == w.id) {
        const HWND heir = heirOf(w);
        if (!heir || !activateWindow(heir, WA_ACTIVE))
            activateWindow(0, WA_ACTIVE);
    }
    const Window* const above = w.parent;
    leaveFocus(w, above && takesFocus(*above) ? above->id : 0);
}

// Hidden, disabled or dying: neither keys nor the mouse belong to it any more.
void leaveFocus(Window& w, HWND heir)
{
    Queue& queue = *w.queue;
    if (contains(w, queue.capture))
        queue.capture = 0;
    if (contains(w, queue.focus))
        giveFocus(queue, heir);
}

HWND SetFocus(HWND window)
{
    Queue& queue = queueOfThread();
    const HWND before = queue.focus;
    if (window == before)
        return before;
    if (window) {
        Window* w = ownWindow(window);
        if (!w || !takesFocus(*w)) {
            SetLastError(w ? ERROR_ACCESS_DENIED : ERROR_INVALID_WINDOW_HANDLE);
            return 0;
        }
        if (!activateWindow(topOf(*w).id, WA_ACTIVE) || !w->alive())
            return 0;
    }
    giveFocus(queue, window);
    return before;
}

HWND GetFocus() { return queueHere ? queueHere->focus : 0; }

HWND SetActiveWindow(HWND window)
{
    Queue& queue = queueOfThread();
    const HWND before = queue.active;
    const Window* w = ownWindow(window);
    if (window && (!w || w->parent)) {
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return 0;
    }
    return activateWindow(window, WA_ACTIVE) ? before : 0;
}

HWND GetActiveWindow() { return queueHere ? queueHere->active : 0; }

HWND SetCapture(HWND window)
{
    Queue& queue = queueOfThread();
    if (window && !ownWindow(window)) {
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return 0;
    }
    const HWND before = std::exchange(queue.capture, window);
    captureChanged(queue);
    return before;
}

bool ReleaseCapture()
{
    SetCapture(0);
    return true;
}

HWND GetCapture() { return queueHere ? queueHere->capture : 0; }

}
