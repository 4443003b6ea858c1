// Windows and boxes come up by themselves, also at the wish of somebody whom the user doesn't trust. What he does just
// then was meant for what showed before. So it is asked of each click, key and window: has he asked for this, and has
// he seen it?
//
// - He has asked for what answers the last thing that he did (`last`, `hasAsked`).
// - He has seen a window where he has clicked into it, and all of it once it has stood for a while (`knownPart`). A
//   box, another book in the same window (`arrival`), what lay below a stranger's window (`uncovered`) and what a
//   stranger's page has laid over his own within it (`covered`) he has seen after a short rest.
// - A menu bar that a stranger's page has brought there (`newBars`), also by moving its window (`movedAt`) or by going
//   itself (`untrustedUntil`), he has seen once he has paused. Whoever plays clicks on and on, or as soon as the game
//   says so.
//
// A click or key that comes too soon does nothing. A click into a stranger's window that has come between him and what
// he was heading for only tells him that it is there. A busy program takes up clicks and keys late: input.cpp drops
// those whose window has gone meanwhile.
//
// A stranger's window hears what he types only where he has gone himself (`goal`): by a click there, by the desktop's
// own means, or because the window where he was has led him there. The program's own menus and dialogs hear him all the
// same.
//
// So the window with the keys may not be the one where he is. The desktop gives the keys to what comes up by itself.
// The program gives them to another window, too (`tellDesktop`), and he goes along only where that is for him, his own
// books or the same page. When the window where he is goes, the next is the one where he has been before it
// (`visited`): by a click, a key or the desktop's own means. In a stranger's window where he has only been led, on the
// way to that one, he hasn't been.
//
// No window comes under his pointer, where it would take the next click, unless he is at home there, and none of a
// stranger's over the one where he works, but what the page there shows itself. Which that is the desktop knows before
// the program does (`wishedWindow`): he may have clicked into one that a dialog has disabled, or while a script was
// busy.
//
//   What happens                        Who asks            What decides
//   he clicks                           noteUserClicks      hasComeBetween, newSince
//   he presses a key                    noteUserPresses     goal, arrival, gone
//   he closes a window                  noteUserCloses      visited
//   the desktop gives keys to a window  noteUserComes       whether strangers' windows have come or gone just
//                                                           before, or he has left another program
//   the program does                    noteHandingOn       whose script runs, and whose window had them
//   the window with the keys goes       goalWithout         visited
//   a box, or another book in a window  LetUserLook         hasAsked
//   he presses a menu bar               mayOpenMenuAt       newBars, movedAt, whether he has paused since
//   a window is shown, moved or sized   mayMove             isAtHome, knownPart, where he works, isAwaited
//   a window goes from there            noteGivingWay       whether it showed
//   a part of one is placed             notePartPlaced      whether what isn't its server's lies there, or goes along
//   a window wants to be in front       mayComeToFront      the same, and whether he is elsewhere
//   a window wants the keys             mayActivate         gone, the activation guard

#include "platform/inner/attention.h"

#include "platform/inner/dialog.h"
#include "platform/inner/menu.h"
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
bool (*isExpected)() = [] { return true; };
bool (*ownWork)() = [] { return false; };

bool trustsNobody = false;

using Moment = std::chrono::steady_clock::time_point;
Moment now() { return std::chrono::steady_clock::now(); }
constexpr std::chrono::milliseconds shortRest(500);
constexpr std::chrono::milliseconds longEnoughToSee(1500);
// Who types slowly has his eyes on the keys.
constexpr std::chrono::milliseconds restFromText(1500);

// What the user did last.
struct Act {
    // Other: a key that types nothing, or the end of a window or of a dialog of his own books.
    enum Kind { Click, UnheardClick, Letter, Other };
    Kind kind = Click;
    HWND window = 0;
    QPoint at;  // the pointer
    Moment when;
    int intrusions = 0;                     // since then
    std::optional<std::string> ended = {};  // whose window or dialog has gone by it: he waits for what follows
} last;

Moment lastPress;    // of a key or a button
Moment pausedUntil;  // for long enough to see what is there

// The window where he has gone. 0: he has met another on his way there. Nothing: he has just started the program.
std::optional<HWND> goal;
std::vector<HWND> visited;  // where he has gone himself, the last one last

// The desktop may give the keys to another window by it, a little later.
struct {
    bool isNew = false;  // nobody has heard of the desktop since
    Moment when;
} changeOfStrangers;

// What has come up last, and he hasn't asked for.
struct {
    HWND window = 0;  // in that one; 0: a box in front of all
    Moment when;
    std::chrono::milliseconds rest;  // before keys count
} arrival;

// A stranger's window, where he was (`goal`), which has left the keys to one of his own.
struct {
    Moment when;
    Moment typesUntil;  // for that window still
    std::string by;     // whose script has taken it away
} gone;

// Where something else shows since then.
struct NewThere {
    Region place;
    Moment when;

    void add(const Region& more) { add(more, now() - when >= shortRest); }
    void add(Region more, bool isRestSeen)
    {
        if (more.isEmpty())
            return;
        if (!isRestSeen)
            more |= place;
        *this = {more, now()};
    }
};
NewThere uncovered;  // strangers' windows have been there, or have pushed his own there
NewThere covered;    // parts of strangers' windows have come over what isn't theirs there
NewThere newBars;    // others have brought menu bars, or laid them open: once he has paused he has seen them

bool goesByItself = false;  // a window

QRect placeOf(const Window& w) { return QRect(w.rect.left, w.rect.top, w.width(), w.height()); }

bool isGuarded() { return isKeysGuardUp() && desktopFrames(); }

// It comes or goes because he, or one of his own books, wants it so.
bool isByUser(const Native& native) { return originOfDialogs().empty() && (!goesByItself || native.isUnwanted); }

bool isWhereHeActed(QPoint pointer)
{
    constexpr int steadyHand = 8;
    return (pointer - last.at).manhattanLength() <= steadyHand;
}

// Qt calls a minimised one visible.
bool shows(const Native& native) { return native.isVisible() && !(native.windowStates() & Qt::WindowMinimized); }

bool hasStoodForLong(const Native& native, Moment when = now()) { return when - native.placedAt >= longEnoughToSee; }

Region knownPart(const Native& native, Moment when = now())
{
    const Region place = shows(native) ? native.frameGeometry() : QRect();
    return hasStoodForLong(native, when) ? place : native.known & place;
}

// Of the screen: where nobody else's window lies over this one.
Region uncoveredPart(const Window& w)
{
    Region part = Native::wherever;
    for (HWND above = GetWindow(w.id, GW_HWNDPREV); above; above = GetWindow(above, GW_HWNDPREV)) {
        const Window* const other = ownWindow(above);
        if (other && other->has(WS_VISIBLE) && !mayTakePress(w.id, above))
            part -= placeOf(*other);
    }
    return part;
}

// Of the surface: what isn't this server's there, in one of its windows.
Region placeOfOthers(HWND server, const Window& around, const QRect& within)
{
    if (!mayTakePress(server, around.id))
        return within;
    const POINT corner = clientOnSurface(around);
    Region place;
    for (const Window* const part : around.children) {
        const QRect common = rectangleOf(part->rect).translated(corner.x, corner.y) & within;
        if (!common.isEmpty() && part->has(WS_VISIBLE))
            place |= placeOfOthers(server, *part, common);
    }
    return place;
}

bool isAtHome(QPoint pointer)
{
    const auto isUnderPointer = [](const Native* n) {
        return n->isVisible() && std::ranges::count(desktopWindowsUnderPointer(), uint32_t(n->winId()));
    };
    const auto isHere = [&](const Native* n) {
        // Whose frame it is the desktop doesn't tell.
        const bool isOnFrame = !n->geometry().contains(pointer);
        // Another program's window may be in front of ours.
        return knownPart(*n).contains(pointer) && (isOnFrame || std::ranges::any_of(natives(), isUnderPointer));
    };
    return !IsUserElsewhere() && (isWhereHeActed(pointer) || std::ranges::any_of(natives(), isHere));
}

std::optional<Moment::duration> wayOfInput;  // from the desktop's clock to ours, when nothing is in the way

// When he did it: the program may have been too busy to hear of it.
Moment momentOf(uint64_t timestamp)
{
    const Moment::duration way = now().time_since_epoch() - std::chrono::milliseconds(timestamp);
    return timestamp == 0 || !wayOfInput ? now() : now() - (way - *wayOfInput);
}

Moment arrivalIn(HWND window) { return arrival.window == 0 || arrival.window == window ? arrival.when : Moment(); }

// Since when he can have seen what a click there presses.
Moment newSince(const Native& native, QPoint pointer, bool triesAgain)
{
    // The second click of a double click could press what the first has brought there.
    const bool isSecond = last.window != native.top && isWhereHeActed(pointer) && isGuarded();
    // Who tries again means what he sees, though windows come and go there all the time. Among themselves strangers may
    // do that.
    const HWND pressed = WindowFromPoint({pointer.x(), pointer.y()});
    const bool isUncovered = !triesAgain && !isStrangers(pressed) && uncovered.place.contains(pointer);
    const bool isCovered = !triesAgain && covered.place.contains(pointer);
    return std::max({arrivalIn(pressed), triesAgain || isSecond ? last.when : Moment(),
                     isUncovered ? uncovered.when : Moment(), isCovered ? covered.when : Moment()});
}

// Whoever may have him click there to his harm.
bool isUntrusted(HWND window) { return trustsNobody || isStrangers(window); }

QRect placeOfPart(const Window& w, const RECT& part)
{
    return rectangleOf(part).translated(w.rect.left + w.shift.x, w.rect.top + w.shift.y);
}

void notePress(Moment when)
{
    if (when - std::exchange(lastPress, when) >= longEnoughToSee)
        pausedUntil = when;
}

void noteNewBar(const Region& place) { newBars.add(place, hasPausedSince(newBars.when)); }

void noteBarsIn(const Region& place)
{
    for (const Native* const each : natives())
        if (const Window& w = *ownWindow(each->top); each->isVisible())
            noteNewBar(place & placeOfPart(w, barPlace(w)));
}

void uncover(const Region& place)
{
    uncovered.add(place);
    noteBarsIn(place);
}

// He was on his way to what he has seen there.
bool hasComeBetween(const Native& native, QPoint pointer, Moment when)
{
    const auto isKnown = [&](const Native* n) {
        return mayTakePress(native.top, n->top)
            && (knownPart(*n, when) & uncoveredPart(*ownWindow(n->top))).contains(pointer);
    };
    return isGuarded() && !isWayland() && native.type() != Qt::ToolTip && std::ranges::none_of(natives(), isKnown);
}

// An open menu takes the clicks beside it, too.
Native& clickedThrough(Native& taker, QPoint pointer)
{
    const Window* const below = taker.type() == Qt::ToolTip && !taker.geometry().contains(pointer)
        ? ownWindow(GetTopLevelWindow(WindowFromPoint({pointer.x(), pointer.y()})))
        : nullptr;
    return below && below->native ? *below->native : taker;
}

// A page that takes its window away may go on in another, whichever has the keys meanwhile.
bool goesOnInNext() { return now() - gone.when < shortRest; }
bool isNextOfPage(HWND window) { return goesOnInNext() && isStrangers(window) && originOfDialogs() == gone.by; }

void visit(HWND window)
{
    goal = window;
    std::erase(visited, window);
    visited.push_back(window);
}

HWND askerOf(HWND window)
{
    while (isDialog(window) && GetParent(window))
        window = GetParent(window);
    return window;
}

// Menus, lists and dialogs come and go, and he stays where he is.
bool canBeGoal(const Native& native) { return native.type() != Qt::ToolTip && !isDialog(native.top); }

void noteVisit(const Native& native)
{
    if (canBeGoal(native))
        visit(native.top);
}

// Once that window has gone. 0: nowhere that is left.
HWND goalBefore(HWND going)
{
    const auto isThere = [&](HWND each) {
        const Window* const w = ownWindow(each);
        return each != going && w && w->native && shows(*w->native);
    };
    const auto found = std::find_if(visited.rbegin(), visited.rend(), isThere);
    return found == visited.rend() ? 0 : *found;
}

// He has left another program or the bare desktop, and the keys come to this window of a stranger's in place of the one
// where he was.
bool isInPlaceOfHis(const Native& native)
{
    // As the program knows it: the desktop may still call it minimised while it comes back with this one.
    const Window* const his = ownWindow(goal.value_or(0));
    return isStrangers(native.top) && !isHeadedFor(native.top) && canBeGoal(native) && his && his->has(WS_VISIBLE)
        && !his->has(WS_MINIMIZE) && desktopHasChosen(native);
}

// There, by a script or the program.
void noteComing(Native& native, const Region& place)
{
    // What his own books, the program or the desktop bring tricks him into nothing, but where a script has put it
    // unseen.
    if (originOfDialogs().empty()) {
        if (!shows(native))
            native.placedAt = now();
        return;
    }
    native.known = hasAsked() ? Native::wherever : knownPart(native) & place;
    native.placedAt = now();  // the desktop reports it later
}

void noteMoving(Native& native, const QRect& place)
{
    // The desktop may put it elsewhere than the program wishes.
    if (!originOfDialogs().empty() && (!shows(native) || place.topLeft() != native.frameGeometry().topLeft()))
        native.movedAt = now();
    noteComing(native, place);
}

// What he types there is for the active window, if the desktop has given it the keys only because it has come up.
const Native& typedInto(const Native& reached)
{
    const HWND meant = GetActiveWindow() ? GetActiveWindow() : goal.value_or(0);
    const Window* const active = reached.hasOthersKeys ? ownWindow(meant) : nullptr;
    return active && active->native ? *active->native : reached;
}

// Of the program itself, though they belong to a stranger's window.
bool isForMenuOrDialog(HWND window, int key)
{
    if (isDialog(window))
        return originOfDialogs().empty();
    const bool opensMenu = key == Qt::Key_F10 || QGuiApplication::keyboardModifiers() & Qt::AltModifier;
    return opensMenu || selectedInBar(window) >= 0;
}

// The part of that window where he types, perhaps a page of another book within it. 0: unknown.
HWND focusIn(HWND top)
{
    const Window* const w = ownWindow(top);
    return w && top != GetActiveWindow() ? w->focusOnReturn : GetFocus();
}

// The one where he would stop typing. 0: none.
HWND losesKeysTo(const Window& w)
{
    const HWND active = GetActiveWindow(), focus = GetFocus();
    const bool hasFocus = IsChild(active, focus);
    // One that has just become active passes the keys on to a part of itself.
    if (!hasFocus && GetTopLevelWindow(w.id) == active)
        return 0;
    if (goal && goesOnInNext())
        return *goal;
    if (!active)
        return FocusOnReturn();
    return hasFocus && !isDialog(active) && !wishedWindow() ? focus : windowOfUser();
}

// It may lay one of another server over itself, which leaves it the keys.
bool isShownByPageOfUser(const Window& w)
{
    return isStrangers(w.id) && !originOfDialogs().empty() && activationGuard(0, losesKeysTo(w));
}

}

GoesByItself::GoesByItself() { goesByItself = true; }
GoesByItself::~GoesByItself() { goesByItself = false; }

void SetKeysGuard(bool (*isUp)()) { guard = isUp; }
void SetActivationGuard(bool (*mayActivate)(HWND, HWND)) { activationGuard = mayActivate; }
void SetPressGuard(bool (*mayTake)(HWND, HWND)) { pressGuard = mayTake; }
void SetExpectation(bool (*isAnswer)()) { isExpected = isAnswer; }
void SetOwnWork(bool (*isNow)()) { ownWork = isNow; }

bool hasSeen(Moment change, Moment endOfPause)
{
    return change == Moment() || !desktopFrames() || endOfPause - change >= longEnoughToSee;
}
bool hasPausedSince(Moment change) { return hasSeen(change, pausedUntil); }
Moment endOfPause() { return pausedUntil; }

bool IsKeptForLater(HWND window)
{
    const Window* const w = ownWindow(window);
    return w && w->native && w->native->waitsForUser;
}

void TrustNobody() { trustsNobody = true; }

bool isKeysGuardUp() { return guard(); }
bool isAtOwnWork() { return ownWork(); }
bool mayTakePress(HWND holder, HWND pressed) { return pressGuard(holder, pressed); }
bool isStrangers(HWND window) { return !mayTakePress(window, 0); }

bool mayTakeKeysOf(HWND before, HWND window)
{
    const HWND focus = before ? focusIn(before) : 0;
    return before == window || mayTakePress(window, focus ? focus : before);
}

bool MayIntrude()
{
    constexpr int most = 4;
    return !isKeysGuardUp() || isAtOwnWork() || last.intrusions++ < most;
}

bool hasAsked()
{
    const std::string origin = originOfDialogs();
    const bool isAtOnce = now() - last.when < shortRest;
    return (isAtOnce && last.ended == origin)
        || (isExpected() && (origin.empty() || isAtOnce || isWhereHeActed(QCursor::pos())));
}

bool isHeadedFor(HWND window)
{
    const bool isInHisWay = last.kind == Act::UnheardClick && goal == HWND(0) && window == last.window;
    return !isGuarded() || !goal || (mayTakeKeysOf(*goal, window) && !isInHisWay);
}

void LetUserLook(HWND window)
{
    forgetInputOf(window);
    const bool isOwn = originOfDialogs().empty();
    // A letter that he types into a text asks for nothing, and the next ones are no answer.
    const bool isTyping = last.kind == Act::Letter && now() - last.when < restFromText;
    if (!isOwn || isTyping || !hasAsked())
        arrival = {window, now(), isOwn && isTyping ? restFromText : shortRest};
}

void noteAnswer()
{
    last.kind = Act::Other;
    last.when = now();
    last.ended = "";
    arrival = {};
}

void noteGivingWay(const Window& w, std::optional<RECT> next)
{
    if (!w.queue->ui)
        return;
    if (!next && w.native)
        noteKeysGo(*w.native);
    // What he has done in his notes within it, or before he knew it, was no answer.
    if (!next && w.id == last.window && last.kind != Act::UnheardClick && !originOfDialogs().empty()
        && mayTakePress(w.id, GetFocusOfUser()))
        last.ended = originOfDialogs();
    if (!w.native || !isGuarded())
        return;
    // In a game he may have closed one there again and again.
    const bool isByHim = isByUser(*w.native);
    // Where a box has lain Wayland doesn't tell.
    if (isUntrusted(w.id) && !(next && isByHim) && !(isWayland() && isDialog(w.id)))
        noteBarsIn(Region(w.native->frameGeometry()) - rectangleOf(next.value_or(RECT{})));
    if (!isStrangers(w.id) || isByHim)
        return;
    // One that he doesn't see has covered nothing. The program may bring it back there, when he comes.
    if (!shows(*w.native)) {
        if (!hasAsked()) {
            w.native->known = {};
            w.native->placedAt = now();
        }
        return;
    }
    if (!w.has(WS_VISIBLE))
        return;
    if (!next && goal == w.id && isStrangers(GetFocusOfUser()))
        gone = {now(), now() + shortRest, originOfDialogs()};
    // Wayland tells no window where it is, and moves none for its program.
    if (isWayland() && next && next->right - next->left >= w.width() && next->bottom - next->top >= w.height())
        return;
    // Nor has one where it only wishes to be.
    Region cleared = uncoveredPart(w) & w.native->frameGeometry();
    // A window that moves takes along what of others lies within it.
    if (next && next->left == w.rect.left && next->top == w.rect.top)
        cleared -= rectangleOf(*next);
    uncovered.add(isWayland() && !cleared.isEmpty() ? Region(Native::wherever) : cleared);
}

void notePartPlaced(Window& w, const Region& before, POINT insideBefore)
{
    if (!w.queue->ui || !isGuarded() || originOfDialogs().empty())
        return;
    const Region after = wholeVisible(w);
    const POINT inside = clientOnSurface(w);
    const QPoint way(inside.x - insideBefore.x, inside.y - insideBefore.y);
    if (after == before && way.isNull())
        return;
    const Window& top = topOf(w);
    const RECT surface = shownPlace(top);
    const auto onScreen = [&](const Region& part) {
        return part.translated(surface.left, surface.top) & uncoveredPart(top);
    };
    // One of his own makes room for one of theirs.
    if (!isStrangers(w.id))
        return uncover(onScreen(after));
    const Region either = before | after, changed = before ^ after;
    // What lies within it has gone along, and may be cut off now where others come.
    Region ofOthers = placeOfOthers(w.id, w, Native::wherever.boundingRect());
    ofOthers |= ofOthers.translated(-way);
    if (w.parent)
        ofOthers |= placeOfOthers(w.id, *w.parent, either.boundingRect());
    if (ofOthers.isEmpty())
        return;
    uncover(onScreen((way.isNull() ? changed : either) & ofOthers));
    // Only then does it ask the X server for the pointer: a game may move a window thousands of times.
    if (const Region over = onScreen(changed & ofOthers); !over.isEmpty() && !hasAsked())
        covered.add(over);
}

void noteMenuBar(Window& w)
{
    const std::vector<BarMenu> before = std::exchange(w.menus, menusInBar(w));
    // A stranger's page may have left the window to a book of his own.
    w.untrustedUntil = isUntrusted(w.id) ? Moment::max() : std::min(w.untrustedUntil, now());
    if (w.native && !hasPausedSince(w.untrustedUntil))
        for (const BarMenu& menu : w.menus)
            if (!std::ranges::count(before, menu))
                noteNewBar(placeOfPart(w, menu.place));
}

bool mayOpenMenuAt(Window& w, POINT screen)
{
    // A script may have changed the bar, and been busy since.
    noteMenuBar(w);
    const bool isNew = !hasPausedSince(newBars.when) && newBars.place.contains(QPoint(screen.x, screen.y));
    return !isNew && (!w.native || hasPausedSince(w.native->movedAt));
}

void noteTimeOfInput(uint64_t timestamp)
{
    const Moment::duration way = now().time_since_epoch() - std::chrono::milliseconds(timestamp);
    // That clock begins again now and then.
    if (timestamp != 0 && (!wayOfInput || way < *wayOfInput || way - *wayOfInput > std::chrono::minutes(1)))
        wayOfInput = way;
}

HWND noteUserClicks(Native& taker, const QMouseEvent& click)
{
    static HWND clicked = 0;  // by the last press, and so by its release
    const QPoint pointer = click.globalPosition().toPoint();
    const Moment when = momentOf(click.timestamp());
    if (click.type() == QEvent::MouseButtonRelease)
        lastPress = when;  // who holds it hasn't paused
    if (click.type() == QEvent::MouseButtonPress) {
        Native& native = clickedThrough(taker, pointer);
        const bool triesAgain = last.kind == Act::UnheardClick && last.window == native.top;
        const bool isBetween = hasComeBetween(native, pointer, when);
        notePress(when);
        const bool isHeard = !isBetween && when - newSince(native, pointer, triesAgain) >= shortRest;
        native.known = Native::wherever;
        if (isHeard && isDialog(native.top) && isStrangers(native.top))
            visit(askerOf(native.top));  // else what he types there would be refused
        else if (isHeard)
            noteVisit(native);
        else if (isBetween)
            goal = 0;
        if (!isHeard)
            last = {.kind = Act::UnheardClick,
                    .window = native.top,
                    .at = pointer,
                    .when = triesAgain ? last.when : when};  // he clicks again and again, as nothing happens
        clicked = isHeard ? native.top : 0;
    }
    if (clicked) {
        gone = {};
        last = {.kind = Act::Click, .window = clicked, .at = pointer, .when = when};
    }
    return clicked;
}

bool noteUserPresses(const Native& reached, int key, uint64_t timestamp, bool isHeldDown)
{
    const Native& native = typedInto(reached);
    constexpr std::chrono::milliseconds longestForGone(1000);
    // The first half of Alt+F4 is no answer to what the program does.
    if (key >= Qt::Key_Shift && key <= Qt::Key_ScrollLock)
        return true;
    const bool isForWindow = isHeadedFor(native.top);
    if (!isForWindow && !isForMenuOrDialog(native.top, key))
        return false;
    const bool isLetter = key <= Qt::Key_ydiaeresis || key == Qt::Key_unknown;
    const Moment when = momentOf(timestamp);
    notePress(when);
    const bool isHeldSince = isHeldDown && last.when < gone.when;
    if ((when < gone.typesUntil || isHeldSince) && !isStrangers(native.top)) {
        gone.typesUntil = std::min(when + shortRest, gone.when + longestForGone);
        return false;
    }
    // A stranger's page may show others of its windows as it comes.
    const bool isOfPage = isStrangers(arrival.window) && mayTakePress(arrival.window, GetFocus());
    if (when - (isOfPage ? arrival.when : arrivalIn(GetFocus())) < arrival.rest) {
        arrival.when = std::max(arrival.when, when);
        arrival.rest = isLetter ? arrival.rest : shortRest;
        return false;
    }
    if (isForWindow)
        noteVisit(native);
    last = {.kind = isLetter ? Act::Letter : Act::Other, .window = native.top, .at = QCursor::pos(), .when = when};
    return true;
}

void noteChange(const Native& native)
{
    // By a menu that closes he has gone nowhere.
    const bool isHisWay = isByUser(native) && native.type() != Qt::ToolTip;
    if (isGuarded() && isStrangers(native.top) && !isDialog(native.top) && !isHisWay)
        changeOfStrangers.isNew = true;
}

void noteGoing(Native& native)
{
    if (hasStoodForLong(native))
        native.known = Native::wherever;
    noteChange(native);
}

void noteNewState(Native& native)
{
    if (!originOfDialogs().empty())
        noteNewBar(Native::wherever);
    noteComing(native, native.frameGeometry());
    noteChange(native);
}

void noteChangesHeard()
{
    if (std::exchange(changeOfStrangers.isNew, false))
        changeOfStrangers.when = now();
}

void noteUserComes(Native& native)
{
    noteKeysCome();
    const bool isMistaken = isInPlaceOfHis(native);
    native.hasOthersKeys = isMistaken || int32_t(native.besideUntil - desktopTime()) > 0;
    constexpr std::chrono::milliseconds patienceWithDesktop(1500);
    const bool isByChange = changeOfStrangers.isNew || now() - changeOfStrangers.when < patienceWithDesktop;
    // His own window may have the keys only because a stranger's, where he was, makes way for the next. That may have
    // them before the program gives it any.
    const bool isHisWay = isStrangers(native.top) ? isNextOfPage(native.top) : !goesOnInNext();
    if (isMistaken || goal == native.top || !canBeGoal(native) || (goal && isByChange && !isHisWay))
        return;
    // What has just come up, or what a script has made active on its way to the next, has the keys by itself.
    const bool isLed = native.hasOthersKeys || (isStrangers(native.top) && !hasStoodForLong(native));
    if (isLed)
        goal = native.top;
    else
        visit(native.top);
}

void noteUserCloses(const Native& native)
{
    last = {.kind = Act::Other, .window = native.top, .at = QCursor::pos(), .when = now()};
    // Its page, which may have shown it as modal, goes on then.
    if (const std::string origin = originOfDialogs(); !origin.empty() && activationGuard(0, native.top))
        last.ended = origin;
    if (goal != native.top)
        return;
    if (const HWND before = goalBefore(native.top))
        goal = before;
    else
        goal.reset();
}

HWND goalWithout(HWND going)
{
    if (!isGuarded())
        return 0;
    return goal == going ? goalBefore(going) : goal.value_or(0);
}

void noteHandingOn(HWND before, HWND window)
{
    const bool isOfPage = isNextOfPage(window) || (isStrangers(window) && mayTakeKeysOf(before, window));
    if (!isHeadedFor(before) || !(originOfDialogs().empty() || isOfPage))
        return;
    if (isStrangers(window))
        goal = window;
    else
        visit(window);
}

// The desktop carries out what it was asked before the user went on elsewhere: who asks all the time would hold him.
bool mayTakeKeys() { return !IsUserElsewhere() && MayIntrude(); }

HWND windowOfUser()
{
    HWND window = wishedWindow();
    if (!window)
        window = GetActiveWindow();
    return askerOf(window);
}

HWND FocusOnReturn() { return IsUserElsewhere() ? focusIn(goal.value_or(0)) : GetFocus(); }

HWND FocusOnReturnTo(HWND window)
{
    const Window* const w = ownWindow(window);
    return w ? w->focusOnReturn : 0;
}

bool mayActivate(const Window& w)
{
    // Who comes back to a window types on where he was in it.
    const Window& top = topOf(w);
    const HWND onReturn = top.id == w.id || top.id == GetActiveWindow() ? 0 : top.focusOnReturn;
    const auto mayTakeFrom = [&](HWND before) { return !before || activationGuard(before, w.id); };
    return mayTakeFrom(onReturn) && mayTakeFrom(losesKeysTo(w));
}

void noteRising(const Window& w)
{
    if (!w.native || !shows(*w.native) || !isGuarded())
        return;
    const Region shown = uncoveredPart(w);
    if (!originOfDialogs().empty())
        noteNewBar(Region(placeOfPart(w, barPlace(w))) - shown);
    noteComing(*w.native, shown);
}

bool mayMove(Window& w)
{
    if (isPopUp(w))
        return true;
    if (isAwaited(w)) {
        noteAwaitedComes(w);
        w.menus = menusInBar(w);  // none of them is new to him
        last.at = QCursor::pos();
        return true;
    }
    const QRect place = placeOf(w);
    if (!isGuarded())
        return true;
    if (isWayland()) {
        noteMoving(*w.native, place);
        return true;
    }
    // It would take the next click that he makes there, and what he types then.
    if (w.keptBehind && w.keptBehind == windowOfUser() && !isShownByPageOfUser(w))
        for (const HWND each : {w.keptBehind, GetActiveWindow()})
            if (const Window* const his = ownWindow(each); his && placeOf(*his).intersects(place))
                return false;
    const QPoint pointer = QCursor::pos();
    // Before the main window he waits for whatever comes. Where he knows it already it takes nothing new by another
    // size, though he works elsewhere.
    const bool isWaiting = isMainWindowAwaited() && !IsUserElsewhere();
    const bool may = isWaiting || !place.contains(pointer) || QGuiApplication::mouseButtons() || isAtHome(pointer)
        || knownPart(*w.native).contains(pointer);
    if (may)
        noteMoving(*w.native, place);
    return may;
}

bool mayComeToFront(Window& w)
{
    // What came before the main window has had the keys, and the desktop has given them to another program.
    const bool isDue = isAwaited(w) && (!isDialog(w.id) || isAtOwnWork());
    // What the program itself asks answers him, wherever he is: he has logged out, or closed a window by the taskbar.
    const bool isOwnQuestion = isDialog(w.id) && originOfDialogs().empty() && (isAnsweringEnd() || isExpected());
    if (isOwnQuestion)
        noteComing(*w.native, placeOf(w));
    return isPopUp(w) || isOwnQuestion || ((isDue || !isGuarded() || !IsUserElsewhere()) && mayMove(w));
}

}
