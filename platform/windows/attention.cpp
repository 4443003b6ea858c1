// Scripts move windows by timers, too, while the user is on his way to another program. One that followed his pointer would
// take the next click there, and what he types then.
//
// So none comes under the pointer, or stays there by moving, unless he is at home: in a window of this program where he knows it
// (`knownPart`, `actedAt`). One that covers the screen for a moment adds nothing to that.
//
// Nor does a click or a key count that he meant for what was there before, until he has stopped for a look: where a script that he
// doesn't trust has had something else come up, or any script a box that answers nothing of his (`lastChange`), and for clicks
// also where a stranger's has uncovered it (`uncovered`), or his click before has brought it there (`lastPress`). A window that he
// hasn't asked for may cover what he is on his way to. Beyond what he knows of the windows of whoever shows it, it hears nothing
// there until he has clicked into it twice.
//
// Where he is the desktop knows before the program does: he may have clicked into a window that a dialog has disabled, or while a
// script was busy (`wishedWindow`). No stranger's window covers that one; `Window::keptBehind` names it. A window that has the keys
// only because another was taken away is not where he is (`heir`).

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
bool (*isAnswer)() = [] { return true; };
int intrusions = 0;
QPoint actedAt;          // where the pointer was when the user last clicked or pressed a key
bool isMainDue = false;  // the program has shown no window yet, or only dialogs
bool hasClickedLast = false;

using Moment = std::chrono::steady_clock::time_point;

struct Press {
    const Native* window = nullptr;
    QPoint at;
    Moment when;
    bool isMeant = true;       // and so its release
    bool isForOthers = false;  // and so what he types next
} lastPress;
struct {
    HWND window = 0;  // 0: a box has come up in front of all
    Moment when;
    bool isAmidText = false;  // in a book of his own
} lastChange;
Moment lastLetter, lastAnswer;
HWND heir = 0;  // has the keys only because a script has taken away the window where he was
constexpr std::chrono::milliseconds shortestLook(500);
// Who types slowly has his eyes on the keys.
constexpr std::chrono::milliseconds pauseInText(1500);
constexpr int steadyHand = 8;
const Region wherever(QRect(QPoint(-0x8000, -0x8000), QPoint(0x7fff, 0x7fff)));

QRect placeOf(const Window& w) { return QRect(w.rect.left, w.rect.top, w.width(), w.height()); }

bool isGuarded()
{
    static bool wasGuarded = false;
    const bool is = isKeysGuardUp() && desktopFrames();
    if (!std::exchange(wasGuarded, is) && is) {
        actedAt = QCursor::pos();
        isMainDue = std::ranges::none_of(natives(), &QWindow::isVisible);
        for (Native* each : natives())
            each->home = wherever;
    }
    return is;
}

// Where he has clicked into it, it has come at his wish, or has stood for long enough.
Region knownPart(const Native& native)
{
    constexpr std::chrono::milliseconds longEnough(1500);
    const bool isNew = std::chrono::steady_clock::now() - native.placedAt < longEnough;
    return !native.isVisible() ? Region()
        : isNew                ? native.home & native.frameGeometry()
                               : Region(native.frameGeometry());
}

// His own book has it come, or it answers what he has just done. A script can wait with that until he is on his way elsewhere.
bool isAwaited()
{
    const auto hasStayed = [] {
        return (QCursor::pos() - actedAt).manhattanLength() <= steadyHand
            || std::chrono::steady_clock::now() - lastPress.when < shortestLook;
    };
    return originOfDialogs().empty() || (isAnswer() && hasStayed());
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
        return knownPart(*n).contains(pointer) && (isOnFrame || std::ranges::any_of(natives(), isUnderPointer));
    };
    return !IsUserElsewhere() && (pointer == actedAt || std::ranges::any_of(natives(), isHere));
}

// When he did it: the program may have been too busy to hear of it.
Moment momentOf(const QMouseEvent& event)
{
    static std::optional<Moment::duration> least;  // from the desktop's clock to ours
    const Moment now = std::chrono::steady_clock::now();
    const Moment::duration way = now.time_since_epoch() - std::chrono::milliseconds(event.timestamp());
    if (!least || way < *least || way - *least > std::chrono::minutes(1))  // that clock begins again now and then
        least = way;
    return now - (way - *least);
}

bool isExpected()
{
    return isAnswer() || (originOfDialogs().empty() && std::chrono::steady_clock::now() - lastAnswer < shortestLook);
}

Moment changeOf(HWND window)
{
    return lastChange.window == 0 || lastChange.window == window ? lastChange.when : Moment();
}

// Since when he can have seen what a click there presses.
Moment newSince(const Native& native, QPoint pointer, const Press& before)
{
    // The second click of a double click could press what the first has brought there.
    const bool isSecond = (pointer - before.at).manhattanLength() <= steadyHand && isGuarded();
    const bool isTooSoon = before.window == &native ? !before.isMeant : isSecond;
    return std::max({changeOf(WindowFromPoint({pointer.x(), pointer.y()})),
                     native.uncovered.contains(pointer) ? native.uncoveredAt : Moment(),
                     isTooSoon ? before.when : Moment()});
}

// It has come there by itself, and the user was on his way to what he has seen there.
bool hasComeBetween(const Native& native, QPoint pointer)
{
    const auto isKnown = [&](const Native* n) {
        return knownPart(*n).contains(pointer) && mayTakePress(native.top, n->top);
    };
    return isGuarded() && !isWayland() && native.type() != Qt::ToolTip && std::ranges::none_of(natives(), isKnown);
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
void SetExpectation(bool (*hasAsked)()) { isAnswer = hasAsked; }

bool IsKeptForLater(HWND window)
{
    const Window* const w = ownWindow(window);
    return w && w->native && w->native->waitsForUser;
}

bool isKeysGuardUp() { return guard(); }
bool mayTakePress(HWND holder, HWND pressed) { return pressGuard(holder, pressed); }

bool MayIntrude()
{
    constexpr int most = 4;
    return !isKeysGuardUp() || intrusions++ < most;
}

void LetUserLook(HWND window)
{
    forgetInputOf(window);
    const bool isOwn = originOfDialogs().empty();
    const Moment now = std::chrono::steady_clock::now();
    if (!isOwn || !isExpected())
        lastChange = {window, now, isOwn && now - lastLetter < pauseInText};
}

void letUserLookUnlessAsked()
{
    if (!isExpected())
        LetUserLook(0);
}

void noteAnswer()
{
    lastAnswer = std::chrono::steady_clock::now();
    lastLetter = {};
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
    // Nor has one where it only wishes to be.
    Region uncovered = w.parent ? rectangleOf(place) : shown->native->frameGeometry();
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
    const Moment now = std::chrono::steady_clock::now();
    for (const HWND each : below) {
        const Window* const top = ownWindow(GetTopLevelWindow(each));
        const Region here = top ? uncovered & placeOf(*top) : Region();
        // The user's own menu may close while a script of somebody else's runs.
        if (here.isEmpty() || !top->native || activationGuard(w.id, each) || mayTakePress(w.id, each))
            continue;
        Native& native = *top->native;
        // Who tries again means what he sees, though windows come and go there all the time.
        if (!lastPress.isMeant && lastPress.window == &native)
            continue;
        if (now - std::exchange(native.uncoveredAt, now) >= shortestLook)
            native.uncovered = {};
        native.uncovered |= here;
    }
}

bool noteUserClicks(Native& native, const QMouseEvent& click)
{
    const QPoint pointer = click.globalPosition().toPoint();
    if (click.type() == QEvent::MouseButtonPress) {
        const Press before = std::exchange(lastPress, {&native, pointer, momentOf(click)});
        const bool triesAgain = before.window == &native && before.isForOthers && before.when > native.placedAt
            && lastPress.when - before.when >= shortestLook;
        lastPress.isForOthers = !triesAgain && hasComeBetween(native, pointer);
        lastPress.isMeant =
            !lastPress.isForOthers && lastPress.when - newSince(native, pointer, before) >= shortestLook;
        // He clicks again and again, as nothing happens.
        if (!lastPress.isMeant && !before.isMeant && before.window == &native)
            lastPress.when = before.when;
    }
    if (!lastPress.isMeant)
        return false;
    hasClickedLast = true;
    intrusions = 0;
    heir = 0;
    actedAt = pointer;
    native.home = wherever;
    return true;
}

bool noteUserPresses(const Native& native, int key)
{
    // The first half of Alt+F4 is no answer to what the program does.
    if (key >= Qt::Key_Shift && key <= Qt::Key_ScrollLock)
        return true;
    hasClickedLast = false;
    const bool isWithAlt = QGuiApplication::keyboardModifiers() & Qt::AltModifier;
    const bool isStrangers = !mayTakePress(native.top, 0);
    if (!isWithAlt && lastPress.isForOthers && (isStrangers || lastPress.window == &native))
        return false;
    // Where he goes from his own window he goes knowingly, and so into a menu.
    lastPress.isForOthers &= isStrangers && !isWithAlt;
    const Moment now = std::chrono::steady_clock::now();
    const bool typesOn = lastChange.isAmidText && isDialog(native.top) && now - lastLetter < pauseInText;
    if (key <= Qt::Key_ydiaeresis || key == Qt::Key_unknown)
        lastLetter = now;
    if (typesOn || now - changeOf(GetFocus()) < shortestLook) {
        lastChange.when = now;
        return false;
    }
    lastChange.isAmidText = false;
    intrusions = 0;
    heir = 0;
    if (isKeysGuardUp())
        actedAt = QCursor::pos();
    return true;
}

bool isAwaitedByClick()
{
    const Caret& caret = queueOfThread().caret;
    return hasClickedLast && isAwaited() && (!caret.window || caret.hidden);
}

// The desktop carries out what it was asked before the user went on elsewhere: who asks all the time would hold him.
bool mayTakeKeys() { return !IsUserElsewhere() && MayIntrude(); }

HWND windowOfUser()
{
    HWND window = wishedWindow();
    if (!window)
        window = GetActiveWindow();
    while (isDialog(window) && GetParent(window))
        window = GetParent(window);
    return window;
}

void noteHeir(HWND window) { heir = originOfDialogs().empty() ? 0 : window; }

bool mayActivate(const Window& w)
{
    const HWND active = GetActiveWindow(), focus = GetFocus();
    const bool hasFocus = IsChild(active, focus);
    // One that has just become active passes the keys on to a part of itself.
    if (w.id == active || active == heir || (!hasFocus && GetTopLevelWindow(w.id) == active))
        return true;
    const HWND before = hasFocus && !isDialog(active) && !wishedWindow() ? focus : windowOfUser();
    return !before || activationGuard(before, w.id);
}

void noteComing(Native& native, const Region& place)
{
    native.home = isAwaited() ? wherever : knownPart(native) & place;
    native.placedAt = std::chrono::steady_clock::now();  // the desktop reports it later
}

void noteRising(const Window& w)
{
    if (!w.native || !isGuarded())
        return;
    Region seen = wherever;
    for (HWND above = GetWindow(w.id, GW_HWNDPREV); above; above = GetWindow(above, GW_HWNDPREV)) {
        const Window* const other = ownWindow(above);
        if (other && other->has(WS_VISIBLE) && !mayTakePress(w.id, above))
            seen -= placeOf(*other);
    }
    noteComing(*w.native, seen);
}

bool mayMove(const Window& w)
{
    if (!isGuarded() || isPopUp(w) || isWayland())
        return true;
    const QRect place = placeOf(w);
    // The user waits for the main window.
    if (isMainDue && !w.owner) {
        isMainDue = isDialog(w.id);
        w.native->home = wherever;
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
    if (may)
        noteComing(*w.native, place);
    return may;
}

bool mayComeToFront(const Window& w)
{
    // A dialog before the main window has had the keys, and the desktop has given them to another program.
    const bool isAwaited = isMainDue && !w.owner && !isDialog(w.id);
    return !isGuarded() || isPopUp(w) || ((isAwaited || !IsUserElsewhere()) && mayMove(w));
}

}
