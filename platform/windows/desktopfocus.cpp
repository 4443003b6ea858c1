// Which window has the keys on the user's desktop. The program gives them to the one that it makes active, and the
// desktop to others, at the user's wish or by itself: each follows the other.

#include "platform/inner/native.h"

#include "platform/inner/attention.h"
#include "platform/inner/keyboard.h"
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
    HWND wished = 0;         // where the user goes on once a dialog lets him
    uint32_t since = 0, askedAt = 0;
} focusReports;

void askDesktopForKeys(Native& native)
{
    native.requestActivate();
    // Qt asks as of his last click or key in a window. Some desktops refuse that once he has closed one, or they have
    // given the keys to another by themselves. From a window of our own they may go on as of now.
    const uint32_t now = desktopNow();
    if (const Native* const holder = nativeOf(desktopFocus()); holder && holder != &native)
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
    announce(native, News::Keys, [&native, wasHeaded = isHeadedFor(native.top)] {
        focusReports.askedAt = desktopTime();
        // He may have gone to another meanwhile.
        if (focusReports.asked == &native && (isHeadedFor(native.top) || !wasHeaded))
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
    if (const Window* const wished = ownWindow(r.wished); wished && !wished->has(WS_DISABLED))
        activateWindow(std::exchange(r.wished, 0), WA_ACTIVE);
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
    r.wished = 0;
    // No window has it, too, when the program has hidden its last.
    r.elsewhere = !focus && std::ranges::any_of(natives(), &QWindow::isVisible);
    if (!focus) {
        releaseAllKeys();
        activateWindow(0, WA_ACTIVE);
    } else if (native) {
        // A disabled window got it by a click: typing goes on in its dialog, or in the box that stops all windows.
        if (const Window* w = ownWindow(native->top); w && w->has(WS_DISABLED)) {
            activateWindow(w->id, WA_ACTIVE);
            if (Window* const instead = ownWindow(queue.active);
                instead && instead->native && instead->native->isVisible()) {
                // A stranger's page would get what he types when its dialog has gone. Nor does it get that when his own
                // has gone.
                const bool isOwn = isKeysGuardUp() && !isStrangers(native->top);
                r.wished = isOwn && instead->owner != native->top ? native->top : 0;
                // Until he clicks into that dialog he means his own window, though nothing comes of it.
                if (mayTakePress(instead->id, native->top))
                    return giveKeysTo(*instead->native);
                instead->native->besideUntil = now + quietTime;  // xfwm4 gives the keys to what rises
                raiseTop(*instead);
            }
        } else if (w) {
            const HWND his = native->hasOthersKeys ? goalWithout(w->id) : 0;
            activateWindow(his ? his : w->id, WA_ACTIVE);
        }
    }
}

bool IsUserElsewhere()
{
    const bool reported = focusReports.elsewhere;
    // At the start the desktop passes the keys on to other programs whenever a question has gone.
    return isKeysGuardUp() && !isStarting() ? desktopIsElsewhere().value_or(reported) : reported;
}

HWND GetFocusOfUser()
{
    const HWND focus = GetFocus();
    if (const Native* const n = isKeysGuardUp() && desktopFrames() ? nativeOf(desktopFocus()) : nullptr)
        return n->hasOthersKeys || n->top == GetTopLevelWindow(focus) ? focus : n->top;
    return IsUserElsewhere() ? 0 : focus;
}

HWND wishedWindow()
{
    const FocusReports& r = focusReports;
    // The desktop may not have carried out yet what the program has asked for.
    if (r.wished || !isKeysGuardUp() || (r.asked && desktopTime() - r.askedAt < quietTime))
        return r.wished;
    const HWND top = GetTopLevelWindow(GetFocusOfUser());
    return top == GetTopLevelWindow(GetActiveWindow()) ? 0 : top;
}

void tellDesktop(Window& w, HWND before)
{
    // A minimised one would come back by it.
    if (!w.native || !desktopFrames() || isPopUp(w) || !w.native->isVisible() || w.has(WS_MINIMIZE))
        return;
    if (QGuiApplication::focusWindow() == w.native.get() && !focusReports.asked) {
        // No news later, when a list that this press has dropped is active.
        if (std::exchange(focusReports.adopted, w.native.get()) != w.native.get())
            noteHandingOn(before, w.id);
        return;
    }
    // He would type on into a window that he hasn't seen yet.
    if ((isKeysGuardUp() || !w.native->minimisedByUs) && !(mayTakeKeys() && mayComeToFront(w)))
        return w.native->alert(0);
    noteHandingOn(before, w.id);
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
