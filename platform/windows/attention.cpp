// Scripts move windows by timers, too, while the user is on his way to another program. One that followed his pointer would
// take the next click there, and what he types then.
//
// So none comes under the pointer, or stays there by moving, unless he is at home: where he has clicked into a window of
// this program, or where its windows lay when it began. Home only shrinks until he acts again: a window that covers the
// screen for a moment adds nothing to it.

#include "platform/inner/attention.h"

#include "platform/inner/xserver.h"
#include "platform/input.h"

#include <QCursor>
#include <QGuiApplication>

#include <algorithm>

namespace platform {
namespace {

bool (*guard)() = [] { return false; };
bool (*activationGuard)(HWND, HWND) = [](HWND, HWND) { return true; };
int intrusions = 0;
QPoint actedAt;          // where the pointer was when the user last clicked or pressed a key
bool isMainDue = false;  // the program has no window yet

QRect placeOf(const Window& w) { return QRect(w.rect.left, w.rect.top, w.width(), w.height()); }

bool isGuarded()
{
    static bool wasGuarded = false;
    const bool is = isKeysGuardUp() && desktopFrames();
    if (!std::exchange(wasGuarded, is) && is) {
        actedAt = QCursor::pos();
        isMainDue = std::ranges::none_of(natives(), &QWindow::isVisible);
        for (Native* each : natives())
            each->home = each->frameGeometry();
    }
    return is;
}

bool isAtHome(QPoint pointer)
{
    const auto isHomeIn = [&](const Native* n) {
        return n->isExposed() && (n->home & n->frameGeometry()).contains(pointer);
    };
    return !IsUserElsewhere() && (pointer == actedAt || std::ranges::any_of(natives(), isHomeIn));
}

// Another size leaves it where it is.
bool staysUnderPointer(const Native& native, const QRect& place)
{
    return native.isVisible() && native.framePosition() == place.topLeft()
        && std::ranges::count(desktopWindowsUnderPointer(), uint32_t(native.winId()));
}

}

void SetKeysGuard(bool (*isUp)()) { guard = isUp; }
void SetActivationGuard(bool (*mayActivate)(HWND, HWND)) { activationGuard = mayActivate; }

bool isKeysGuardUp() { return guard(); }

bool MayIntrude()
{
    constexpr int most = 4;
    return !isKeysGuardUp() || intrusions++ < most;
}

void noteUserClicks(Native& window, QPoint pointer)
{
    intrusions = 0;
    actedAt = pointer;
    window.home = window.frameGeometry();
}

void noteUserReturns(Native& window)
{
    for (Native* each : natives())
        each->home = {};
    window.home = window.frameGeometry();
}

void noteUserPresses(int key)
{
    // The first half of Alt+F4 is no answer to what the program does.
    if (key >= Qt::Key_Shift && key <= Qt::Key_ScrollLock)
        return;
    intrusions = 0;
    if (isKeysGuardUp())
        actedAt = QCursor::pos();
}

// The desktop carries out what it was asked before the user went on elsewhere: who asks all the time would hold him.
bool mayTakeKeys() { return !IsUserElsewhere() && MayIntrude(); }

bool mayActivate(const Window& w)
{
    const HWND before = GetActiveWindow();
    return !before || before == w.id || activationGuard(before, w.id);
}

bool mayMove(const Window& w)
{
    if (!isGuarded() || isPopUp(w))
        return true;
    const QRect place = placeOf(w);
    // The user waits for the main window.
    if (isMainDue && !w.owner) {
        isMainDue = false;
        w.native->home = place;
        return true;
    }
    const QPoint pointer = QCursor::pos();
    const bool may = !place.contains(pointer) || QGuiApplication::mouseButtons() || isAtHome(pointer)
        || staysUnderPointer(*w.native, place);
    if (may)
        w.native->home &= place;
    return may;
}

bool mayComeToFront(const Window& w) { return !isGuarded() || isPopUp(w) || (!IsUserElsewhere() && mayMove(w)); }

}
