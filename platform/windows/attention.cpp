// Scripts move windows by timers, too, while the user is on his way to another program. One that followed his pointer would
// take the next click there, and what he types then.
//
// So none comes under the pointer, or stays there by moving, unless he is at home: in a window of this program where it has
// stood for a while, or since he clicked into it. One that covers the screen for a moment adds nothing to that.
//
// Nor does a click or a key count that he meant for what was there before: those that follow too soon are dropped, until he
// stops for a look. That goes for a window, too, that a page has taken from under his pointer.

#include "platform/inner/attention.h"

#include "platform/inner/dialog.h"
#include "platform/inner/xserver.h"
#include "platform/input.h"

#include <QCursor>
#include <QGuiApplication>
#include <QMouseEvent>

#include <algorithm>

namespace platform {
namespace {

bool (*guard)() = [] { return false; };
bool (*activationGuard)(HWND, HWND) = [](HWND, HWND) { return true; };
bool (*pressGuard)(HWND, HWND) = [](HWND, HWND) { return true; };
int intrusions = 0;
QPoint actedAt;          // where the pointer was when the user last clicked or pressed a key
bool isMainDue = false;  // the program has shown no window yet, or only dialogs

// The second click of a double click could press what the first has uncovered.
struct Press {
    const Native* window = nullptr;  // null: whatever shows there is new
    QPoint at;
    std::chrono::steady_clock::time_point when;
    const Native* refusedBy = nullptr;  // it didn't count there
} lastPress;
// The last one that the user typed on for what was there before.
std::chrono::steady_clock::time_point strayKey;
constexpr std::chrono::milliseconds shortestLook(500);

QRect placeOf(const Window& w) { return QRect(w.rect.left, w.rect.top, w.width(), w.height()); }

bool isGuarded()
{
    static bool wasGuarded = false;
    const bool is = isKeysGuardUp() && desktopFrames();
    if (!std::exchange(wasGuarded, is) && is) {
        actedAt = QCursor::pos();
        isMainDue = std::ranges::none_of(natives(), &QWindow::isVisible);
    }
    return is;
}

QRect homeIn(const Native& native)
{
    constexpr std::chrono::seconds longEnough(1);
    if (!native.isVisible())
        return {};
    const QRect place = native.frameGeometry();
    return std::chrono::steady_clock::now() - native.placedAt < longEnough ? native.home & place : place;
}

bool isUnderPointer(const Native* native)
{
    return native->isVisible() && std::ranges::count(desktopWindowsUnderPointer(), uint32_t(native->winId()));
}

bool isAtHome(QPoint pointer)
{
    const auto isHere = [&](const Native* n) {
        // Whose frame it is the desktop doesn't tell.
        const bool isOnFrame = !n->geometry().contains(pointer);
        // Another program's window may be in front of ours.
        return homeIn(*n).contains(pointer) && (isOnFrame || std::ranges::any_of(natives(), isUnderPointer));
    };
    return !IsUserElsewhere() && (pointer == actedAt || std::ranges::any_of(natives(), isHere));
}

// When he did it: the program may have been too busy to hear of it.
std::chrono::steady_clock::time_point momentOf(const QMouseEvent& event)
{
    using Clock = std::chrono::steady_clock;
    static std::optional<Clock::duration> least;  // from the desktop's clock to ours
    const Clock::time_point now = Clock::now();
    const Clock::duration way = now.time_since_epoch() - std::chrono::milliseconds(event.timestamp());
    if (!least || way < *least || way - *least > std::chrono::minutes(1))  // that clock begins again now and then
        least = way;
    return now - (way - *least);
}

// Another size leaves it where it is, unless it grows along with him.
bool mayGrow(const Native& native, const QRect& place)
{
    return native.framePosition() == place.topLeft() && isUnderPointer(&native) && MayIntrude();
}

}

void SetKeysGuard(bool (*isUp)()) { guard = isUp; }
void SetActivationGuard(bool (*mayActivate)(HWND, HWND)) { activationGuard = mayActivate; }
void SetPressGuard(bool (*mayTake)(HWND, HWND)) { pressGuard = mayTake; }

bool isKeysGuardUp() { return guard(); }
bool mayTakePress(HWND holder, HWND pressed) { return pressGuard(holder, pressed); }

bool MayIntrude()
{
    constexpr int most = 4;
    return !isKeysGuardUp() || intrusions++ < most;
}

void LetUserLook()
{
    ForgetInput();
    if (!isKeysGuardUp())
        return;
    strayKey = std::chrono::steady_clock::now();
    lastPress = {nullptr, {}, strayKey};
}

void noteGivingWay(const Window& w, std::optional<RECT> next)
{
    if (!w.has(WS_VISIBLE) || !w.queue->ui || !isGuarded())
        return;
    // One that waits until the user comes has covered nothing.
    const Window* const shown = ownWindow(GetTopLevelWindow(w.id));
    if (!shown || !shown->native || !shown->native->isVisible())
        return;
    RECT place;
    GetWindowRect(w.id, &place);
    Region uncovered = rectangleOf(place);
    if (next) {
        OffsetRect(&*next, place.left - w.rect.left, place.top - w.rect.top);
        uncovered -= rectangleOf(*next);
    }
    if (uncovered.isEmpty())
        return;
    std::vector<HWND> below;
    if (w.parent) {
        below = {w.parent->id};
    } else {
        std::lock_guard hold(treeLock);
        for (auto each = topWindows().rbegin(); each != topWindows().rend() && *each != &w; ++each)
            below.push_back((*each)->id);
    }
    const auto now = std::chrono::steady_clock::now();
    for (const HWND each : below) {
        const Window* const top = ownWindow(GetTopLevelWindow(each));
        const Region here = top ? uncovered & placeOf(*top) : Region();
        // The user's own menu may close while a script of somebody else's runs.
        if (here.isEmpty() || !top->native || activationGuard(w.id, each) || mayTakePress(w.id, each))
            continue;
        Native& native = *top->native;
        if (now - std::exchange(native.uncoveredAt, now) >= shortestLook)
            native.uncovered = {};
        native.uncovered |= here;
    }
}

bool noteUserClicks(Native& window, const QMouseEvent& click)
{
    constexpr int steadyHand = 8;
    static bool isMeant = true;  // the last press, and so its release
    const QPoint pointer = click.globalPosition().toPoint();
    if (click.type() == QEvent::MouseButtonPress) {
        const Press press{&window, pointer, momentOf(click)};
        Press before = std::exchange(lastPress, press);
        // Who tries again means what he sees, though windows come and go there all the time.
        if (before.refusedBy != &window && window.uncoveredAt > before.when && window.uncovered.contains(pointer))
            before = {nullptr, {}, window.uncoveredAt};
        const bool isSamePlace = (pointer - before.at).manhattanLength() <= steadyHand;
        const bool isNew = !before.window || (before.window != &window && isSamePlace && isGuarded());
        isMeant = !isNew || press.when - before.when >= shortestLook;
        if (!isMeant)  // until he stops for a look
            lastPress = {before.window, pointer, press.when, &window};
    }
    if (!isMeant)
        return false;
    intrusions = 0;
    actedAt = pointer;
    window.home = window.frameGeometry();
    return true;
}

bool noteUserPresses(int key)
{
    // The first half of Alt+F4 is no answer to what the program does.
    if (key >= Qt::Key_Shift && key <= Qt::Key_ScrollLock)
        return true;
    if (const auto now = std::chrono::steady_clock::now(); now - strayKey < shortestLook) {
        strayKey = now;
        return false;
    }
    intrusions = 0;
    if (isKeysGuardUp())
        actedAt = QCursor::pos();
    return true;
}

// The desktop carries out what it was asked before the user went on elsewhere: who asks all the time would hold him.
bool mayTakeKeys() { return !IsUserElsewhere() && MayIntrude(); }

HWND windowOfUser()
{
    HWND window = GetActiveWindow();
    while (isDialog(window) && GetParent(window))
        window = GetParent(window);
    return window;
}

bool mayActivate(const Window& w)
{
    const HWND active = GetActiveWindow(), focus = GetFocus();
    const bool hasFocus = IsChild(active, focus);
    // One that has just become active passes the keys on to a part of itself.
    if (w.id == active || (!hasFocus && GetTopLevelWindow(w.id) == active))
        return true;
    const HWND before = hasFocus && !isDialog(active) ? focus : windowOfUser();
    return !before || activationGuard(before, w.id);
}

bool mayMove(const Window& w)
{
    if (!isGuarded() || isPopUp(w) || isWayland())
        return true;
    const QRect place = placeOf(w);
    // The user waits for the main window.
    if (isMainDue && !w.owner) {
        isMainDue = isDialog(w.id);
        w.native->home = place;
        return true;
    }
    // It would take the next click that he makes there, and what he types then.
    if (w.keptBehind && w.keptBehind == windowOfUser())
        for (const HWND each : {w.keptBehind, GetActiveWindow()})
            if (const Window* const his = ownWindow(each); his && placeOf(*his).intersects(place))
                return false;
    const QPoint pointer = QCursor::pos();
    const bool may =
        !place.contains(pointer) || QGuiApplication::mouseButtons() || isAtHome(pointer) || mayGrow(*w.native, place);
    if (may) {
        w.native->home = homeIn(*w.native) & place;
        w.native->placedAt = std::chrono::steady_clock::now();  // the desktop reports it later
    }
    return may;
}

bool mayComeToFront(const Window& w)
{
    // A dialog before the main window has had the keys, and the desktop has given them to another program.
    const bool isAwaited = isMainDue && !w.owner && !isDialog(w.id);
    return !isGuarded() || isPopUp(w) || ((isAwaited || !IsUserElsewhere()) && mayMove(w));
}

}
