// Which window has the keys on the user's desktop. The program gives them to the one that it makes active, and the
// desktop to others, at the user's wish or by itself: each follows the other.

#include "platform/inner/native.h"

#include "platform/inner/attention.h"
#include "platform/inner/xserver.h"

#include <QGuiApplication>

namespace platform {
namespace {

// The desktop reports its focus late and in between: only what has been stable
// for a while counts, and a press that brought it is taken first.
struct FocusReports {
    QWindow* seen = nullptr;
    QWindow* adopted = nullptr;
    QWindow* asked = nullptr;
    bool elsewhere = false;  // the user has gone on in another program
    HWND left = 0;           // from this window
    uint32_t since = 0, askedAt = 0;
} focusReports;

void askDesktopForKeys(Native& native)
{
    native.requestActivate();
    // Whom he doesn't trust gets no more than the desktop gives by itself, once he is there.
    if (!mayAskForKeys())
        return;
    // Qt asks as of his last click or key in a window. Some desktops refuse that once he has closed one, or they have
    // given the keys to another by themselves. From a window of our own they may go on as of now: also from the same, as
    // the desktop may have yet to give them to the one that was asked for before.
    const uint32_t now = desktopNow();
    if (nativeOf(desktopFocus()))
        askForKeys(uint32_t(native.winId()), now);
}

void giveKeysTo(Native& native)
{
    native.minimisedByUs = focusReports.elsewhere = false;
    // Some desktops still give them to the window that was to have them a moment ago.
    if (Native* const before = nativeOf(focusReports.asked))
        before->besideUntil = desktopTime() + quietTime;
    native.besideUntil = desktopTime();
    focusReports.asked = &native;
    focusReports.askedAt = desktopTime();
    announce(native, News::Keys, [&native] {
        focusReports.askedAt = desktopTime();
        // He may have gone to another meanwhile.
        if (focusReports.asked == &native)
            askDesktopForKeys(native);
    });
}

}

void settleFocus(Queue& queue)
{
    FocusReports& r = focusReports;
    const uint32_t now = desktopTime();
    QWindow* const focus = QGuiApplication::focusWindow();
    if (focus)
        r.elsewhere = false;
    if (isUntold(r.asked, News::Keys))
        return;
    if (r.asked) {
        if (now - r.askedAt < quietTime) {
            queue.lookAgainIn(quietTime + 1 - (now - r.askedAt));
            return;
        }
        r.adopted = std::exchange(r.asked, nullptr);
    }
    if (focus != r.seen) {
        r.seen = focus;
        r.since = now;
    }
    Native* const native = nativeOf(focus);
    const Window* const top = native ? ownWindow(native->top) : nullptr;
    // A dialog may have disabled it since, and come up without the keys.
    const bool isDialogDue = top && top->has(WS_DISABLED) && queue.active != 0 && queue.active != top->id;
    if (focus == r.adopted && !isDialogDue)
        return;
    if (now - r.since < stableTime) {
        queue.lookAgainIn(stableTime + 1 - (now - r.since));
        return;
    }
    if (native && pressWaitsFor(native->top))
        return;
    // It holds the keyboard while the user moves a window by its frame. A locked screen does so all night.
    if (!focus && nativeOf(desktopFocus())) {
        queue.lookAgainIn(quietTime);
        return;
    }
    r.adopted = focus;
    if (native && native->hasOthersKeys && queue.active)
        return;
    // No window has it, too, when the program has hidden its last.
    r.elsewhere = !focus && std::ranges::any_of(natives(), &QWindow::isVisible);
    if (!focus) {
        r.left = queue.active;
        activateWindow(0, WA_ACTIVE);
    } else if (native) {
        // A disabled window got it by a click: typing goes on in its dialog, or in the box that stops all windows.
        if (const Window* w = ownWindow(native->top); w && w->has(WS_DISABLED)) {
            activateWindow(w->id, WA_ACTIVE);
            if (Window* const instead = ownWindow(queue.active);
                instead && instead->native && instead->native->isVisible())
                giveKeysTo(*instead->native);
        } else if (w) {
            activateWindow(w->id, WA_ACTIVE);
        }
    }
}

bool IsUserElsewhere()
{
    // While somebody is at work whom he doesn't trust, what Qt has told may be too old.
    const bool reported = focusReports.elsewhere;
    return mayHoldMouse() ? reported : desktopIsElsewhere().value_or(reported);
}

HWND FocusOnReturn() { return IsUserElsewhere() ? FocusOnReturnTo(focusReports.left) : GetFocus(); }

HWND FocusOnReturnTo(HWND window)
{
    const Window* const w = ownWindow(window);
    return w ? w->focusOnReturn : 0;
}

HWND GetFocusOfUser() { return IsUserElsewhere() ? 0 : GetFocus(); }

void tellDesktop(Window& w)
{
    // A minimised one would come back by it.
    if (!w.native || !desktopFrames() || isPopUp(w) || !w.native->isVisible() || w.has(WS_MINIMIZE))
        return;
    if (QGuiApplication::focusWindow() == w.native.get() && !focusReports.asked) {
        // No news later, when a list that this press has dropped is active.
        focusReports.adopted = w.native.get();
        return;
    }
    // He would type on into a window that he hasn't seen yet.
    if (!w.native->minimisedByUs && IsUserElsewhere())
        return w.native->alert(0);
    giveKeysTo(*w.native);
}

bool isFocusUnsettled()
{
    const FocusReports& r = focusReports;
    return desktopFrames() && QGuiApplication::focusWindow() != (r.asked ? r.asked : r.adopted);
}

bool isHandingOn(const Native& holder)
{
    const QWindow* const next = focusReports.asked;
    return next && next != &holder && QGuiApplication::focusWindow() == &holder;
}

bool isFocusAdopted() { return !focusReports.asked && focusReports.adopted == QGuiApplication::focusWindow(); }

}
