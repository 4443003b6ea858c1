// Top-level windows on the user's desktop: their frames, places and states there.

#include "platform/inner/native.h"

#include "platform/inner/attention.h"
#include "platform/inner/class.h"
#include "platform/inner/dialog.h"
#include "platform/inner/draw.h"
#include "platform/inner/filechooser.h"
#include "platform/inner/filenames.h"
#include "platform/inner/image.h"
#include "platform/inner/wide.h"
#include "platform/inner/xserver.h"

#include <QGuiApplication>
#include <QIcon>
#include <QPixmap>
#include <QScreen>

namespace platform {
namespace {

constexpr uint32_t longestShow = 200;

// Qt tells the desktop whose a window is only when that comes. Its owner may come later, or anew.
void tellOwned(Native& owner)
{
    if (!desktopFrames())
        return;
    for (Native* each : natives()) {
        if (const Window* const w = ownWindow(each->top); w && w->owner == owner.top)
            each->setTransientParent(&owner);
        if (each->isVisible() && each->type() != Qt::Window && each->transientParent() == &owner)
            tellDesktopOwner(uint32_t(each->winId()), uint32_t(owner.winId()));
    }
}

// On Wayland Qt closes the windows that it owns, as if the user had done so, and the desktop asks whose they are only
// when they come.
void takeDown(Native& native)
{
    std::vector<QWindow*> owned;
    if (isWayland())
        std::ranges::copy_if(QGuiApplication::topLevelWindows(), std::back_inserter(owned),
                             [&](const QWindow* each) { return each->transientParent() == &native; });
    for (QWindow* each : owned)
        each->setTransientParent(nullptr);
    native.destroy();
    for (QWindow* each : owned) {
        each->setTransientParent(&native);
        if (Native* const ours = nativeOf(each); ours && ours->isVisible()) {
            ours->lostOwner = ours->changed = true;
            ours->quietUntil = desktopTime() + quietTime;
            queueHere->lookAgainIn(quietTime);
        }
    }
}

void show(Native& native, bool activates)
{
    tellAll();
    // At the start, and after each question there, no window of ours has the keys, and he waits for the next.
    const bool isWaitedFor = std::ranges::none_of(natives(), &QWindow::isVisible);
    native.setProperty("_q_showWithoutActivating", !activates || (!isWaitedFor && IsUserElsewhere()));
    native.besideUntil = desktopTime() + (!activates && ComesUpWithKeys() ? quietTime : 0);
    native.setVisible(true);
    tellOwned(native);
}

QString titleFor(const Window& w)
{
    // A title bar cuts off what is too long.
    constexpr qsizetype longest = 60;
    QString title = WithTrueNames(w.text);
    if (!titleEnding.empty() && title.size() > longest)
        title = title.left(longest) + "...";
    title += QString::fromStdU16String(Wide(titleEnding));
    // In place of an empty title Qt would show the name of the program's file.
    return title.isEmpty() ? " " : title;
}

Qt::WindowState wantedState(const Window& w)
{
    // Without a title bar it gets the whole screen, not what the desktop's panels leave of it.
    const Qt::WindowState largest = framedByDesktop(w) ? Qt::WindowMaximized : Qt::WindowFullScreen;
    return w.has(WS_MINIMIZE) ? Qt::WindowMinimized : w.has(WS_MAXIMIZE) ? largest : Qt::WindowNoState;
}

Qt::WindowState shownState(const Native& native)
{
    const Qt::WindowStates states = native.windowStates();
    for (const Qt::WindowState state : {Qt::WindowMinimized, Qt::WindowFullScreen, Qt::WindowMaximized})
        if (states & state)
            return state;
    return Qt::WindowNoState;
}

Qt::WindowFlags flagsOf(const Window& w)
{
    const Qt::WindowFlags top = w.exStyle & WS_EX_TOPMOST ? Qt::WindowStaysOnTopHint : Qt::WindowFlags();
    if (!desktopFrames())
        return Qt::Window | Qt::FramelessWindowHint;
    if (isPopUp(w))
        return Qt::ToolTip | Qt::FramelessWindowHint | Qt::WindowDoesNotAcceptFocus;
    // No dialog while it is minimised: some desktops refuse that, others minimise its owner in its place.
    const bool isOwned = w.owner && (!w.has(WS_MINIMIZE) || isWayland());
    Qt::WindowFlags flags = (isOwned || w.exStyle & WS_EX_DLGMODALFRAME ? Qt::Dialog : Qt::Window) | top;
    if (!w.framed)
        return flags | Qt::FramelessWindowHint;
    flags |= Qt::CustomizeWindowHint | Qt::WindowTitleHint;
    if (w.has(WS_SYSMENU))
        flags |= Qt::WindowSystemMenuHint | Qt::WindowCloseButtonHint;
    if (w.has(WS_MINIMIZEBOX))
        flags |= Qt::WindowMinimizeButtonHint;
    if (w.has(WS_MAXIMIZEBOX))
        flags |= Qt::WindowMaximizeButtonHint;
    return flags;
}

SIZE surfaceSize(const Window& w)
{
    const RECT inset = frameInsets(w);
    return {w.width() - inset.left - inset.right, w.height() - inset.top - inset.bottom};
}

// A frameless window may cover what lies below it only in part: it starts with
// those pixels.
void copyFromBelow(Window& w, Surface& target)
{
    const RECT place = shownPlace(w);
    std::lock_guard hold(treeLock);
    const std::vector<Window*>& tops = topWindows();
    for (auto each = tops.rbegin(); each != tops.rend() && *each != &w; ++each) {
        const Window& below = **each;
        if (!below.surface || !below.has(WS_VISIBLE) || below.has(WS_MINIMIZE))
            continue;
        const RECT theirs = shownPlace(below);
        RECT common;
        if (!IntersectRect(&common, &place, &theirs))
            continue;
        copyPixels(target, rectangleOf(common).translated(-place.left, -place.top), *below.surface,
                   {theirs.left - place.left, theirs.top - place.top});
    }
}

// A new surface for a new size: contexts that still draw on the old one do no
// harm. The pixels stay.
bool ensureSurface(Window& w, SIZE size)
{
    if (w.surface && w.surface->width == size.cx && w.surface->height == size.cy)
        return true;
    const std::shared_ptr<Surface> made = MakeSurface(size.cx, size.cy, false);
    if (!made)
        return false;
    if (w.surface) {
        copyPixels(*made, made->rect(), *w.surface, {0, 0});
    } else if (!w.framed) {
        copyFromBelow(w, *made);
    }
    if (w.surface || !w.framed)
        made->dirty = made->rect();
    w.surface = made;
    if (w.native)
        w.native->surface = made;
    return true;
}

// Lets the desktop's reports come in, for a while at most.
template<class Done> void waitForDesktop(Done done)
{
    for (const uint32_t start = desktopTime(); !done() && desktopTime() - start < longestShow;)
        letDesktopAnswer();
}

// A wish to come back is lost on a window that hasn't gone yet, and one for the keys while they haven't.
void waitForMinimised(const Native& native)
{
    if (shownState(native) == Qt::WindowMinimized)
        waitForDesktop([&] { return !native.isExposed() && QGuiApplication::focusWindow() != &native; });
}

// When the window with the keys goes, some desktops give them to one of their own choice, though they have just been
// asked to give them to another.
void waitForHeir(const Native& going)
{
    // Wayland gives them away only by itself.
    if (isWayland() || !isHandingOn(going))
        return;
    tellAll();
    waitForDesktop([&] { return !isHandingOn(going); });
}

// Wayland ends a program whose window takes a size of its own while the desktop has it fill the screen. Of a wish of
// the user the program may not have heard yet.
bool mayBeSized(const Native& native)
{
    if (!isWayland())
        return true;
    waitForDesktop([&] { return !native.fillsScreen || native.windowStates() & Native::filling; });
    return !native.fillsScreen;
}

struct Limits {
    QSize least = QSize(0, 0), most = QSize(16777215, 16777215);
};

// None for a window without the desktop's frame.
std::optional<Limits> limitsOf(Window& w)
{
    if (!desktopFrames() || !w.framed)
        return {};
    const SIZE size = surfaceSize(w);
    Limits found;
    if (w.has(WS_MAXIMIZE) || w.has(WS_MINIMIZE))
        return found;
    if (!w.has(WS_THICKFRAME))
        return Limits{QSize(size.cx, size.cy), QSize(size.cx, size.cy)};
    const MINMAXINFO limits = askLimits(w);
    const RECT inset = frameInsets(w);
    const int across = inset.left + inset.right, down = inset.top + inset.bottom;
    found.least = QSize(std::max(1, limits.ptMinTrackSize.x - across), std::max(1, limits.ptMinTrackSize.y - down));
    // Only what the program itself has set: the desktop knows its monitors better.
    if (limits.ptMaxTrackSize.x < GetSystemMetrics(SM_CXMAXTRACK))
        found.most.setWidth(std::max(1, limits.ptMaxTrackSize.x - across));
    if (limits.ptMaxTrackSize.y < GetSystemMetrics(SM_CYMAXTRACK))
        found.most.setHeight(std::max(1, limits.ptMaxTrackSize.y - down));
    return found;
}

// Before the size: Qt cuts each new one to the limits in force.
void setLimits(Native& native, const std::optional<Limits>& limits)
{
    if (!limits)
        return;
    native.setMinimumSize(limits->least);
    native.setMaximumSize(limits->most);
}

void setLimits(Window& w)
{
    const std::optional<Limits> limits = limitsOf(w);
    if (w.native)
        setLimits(*w.native, limits);
}

void noteShift(Window& w)
{
    if (!desktopFrames() || w.has(WS_MINIMIZE))
        return;
    const RECT inset = frameInsets(w);
    const QPoint content = w.native->geometry().topLeft();
    w.shift = {content.x() - w.rect.left - inset.left, content.y() - w.rect.top - inset.top};
}

// Wayland tells of a window's place only the monitor, and Qt would take it to another if it seemed to lie there.
std::optional<QPoint> placeOnWayland(const Window& w)
{
    return isWayland() && !isPopUp(w) ? std::optional(w.native->screen()->geometry().topLeft()) : std::nullopt;
}

RECT placeOnDesktop(const Window& w)
{
    const RECT inset = frameInsets(w);
    const QPoint corner = w.native->framePosition();
    const QSize size = w.native->size();
    return {corner.x(), corner.y(), corner.x() + size.width() + inset.left + inset.right,
            corner.y() + size.height() + inset.top + inset.bottom};
}

// A dialog without an owner must stay in front all the same: of the window that the user worked in.
QWindow* windowBehind(const Native& dialog)
{
    QWindow* found = nullptr;
    for (Native* other : natives())
        if (other != &dialog && other->isVisible() && other->type() != Qt::ToolTip && (!found || other->isActive()))
            found = other;
    return found;
}

// What the desktop asks only when a window comes: whether it is a dialog, and on Wayland all of its frame. A title bar
// that comes later Qt would draw there itself, below that of the desktop.
void destroyForNewFrame(Window& w)
{
    if (!w.native || !w.native->isVisible())
        return;
    const Qt::WindowFlags before = w.native->flags(), now = flagsOf(w);
    if (isWayland() ? before != now : bool((before ^ now) & Qt::WindowType_Mask))
        takeDown(*w.native);
}

void prepareNative(Window& w)
{
    if (!w.native)
        w.native = std::make_shared<Native>(w.id);
    Native& native = *w.native;
    native.surface = w.surface;
    native.setFlags(flagsOf(w));
    const Window* const owner = ownWindow(w.owner);
    QWindow* above = owner ? owner->native.get() : nullptr;
    if (QWindow* const files = chooserBelow(); files && (!above || above == files->transientParent()))
        above = files;
    if (above && desktopFrames())
        native.setTransientParent(above);
    else if (w.exStyle & WS_EX_DLGMODALFRAME && !w.owner && desktopFrames() && !native.handle())
        native.setTransientParent(windowBehind(native));
    else if (!(w.exStyle & WS_EX_DLGMODALFRAME))
        native.setTransientParent(nullptr);
    titleChanged(w);
    shapeChanged(w);
}

}

bool desktopFrames()
{
    static const bool real = QGuiApplication::platformName() == "xcb" || isWayland();
    return real;
}

bool isWayland()
{
    static const bool it = QGuiApplication::platformName().startsWith("wayland");
    return it;
}

bool isPopUp(const Window& w)
{
    return w.has(WS_POPUP) && !w.has(WS_CAPTION)
        && (w.kind->description.style & CS_SAVEBITS || w.exStyle & WS_EX_TOOLWINDOW);
}

RECT frameInsets(const Window& w)
{
    if (!w.framed)
        return {};
    const int border = w.has(WS_THICKFRAME) ? 4 : 3;
    return {border, border + 18, border, border};
}

RECT shownPlace(const Window& w)
{
    const RECT inset = frameInsets(w);
    return {w.rect.left + inset.left + w.shift.x, w.rect.top + inset.top + w.shift.y,
            w.rect.right - inset.right + w.shift.x, w.rect.bottom - inset.bottom + w.shift.y};
}

namespace {

// One that shows already.
void presentAgain(Window& w)
{
    const std::optional<Limits> limits = limitsOf(w);
    if (!w.alive())
        return;
    Native& native = *w.native;
    const Qt::WindowFlags flags = flagsOf(w);
    const auto wantedPlace = [&native, rect = w.rect, inset = frameInsets(w), size = surfaceSize(w),
                              known = placeOnWayland(w)] {
        const QMargins frame = native.frameMargins();
        const QPoint corner = known ? *known
            : desktopFrames()       ? QPoint(rect.left + frame.left(), rect.top + frame.top())
                                    : QPoint(rect.left + inset.left, rect.top + inset.top);
        return QRect(corner, QSize(size.cx, size.cy));
    };
    const QRect before = native.geometry(), next = wantedPlace();
    const bool isMaximised = desktopFrames() && w.has(WS_MAXIMIZE);  // the desktop places it
    const bool stays = before != next && (isMaximised || native.isTiled.value_or(false));
    const auto tell = [&native, flags, limits, wantedPlace, isMaximised, stays] {
        Window* const w = ownWindow(native.top);
        if (!w)
            return;
        if (native.flags() != flags) {
            native.setFlags(flags);
            // Its title bar decides whether it fills the whole screen.
            if (isMaximised)
                stateChanged(*w);
        }
        // One call: two would be reported with places in between, like moves by
        // the user.
        setLimits(native, limits);
        const QRect place = wantedPlace();
        if (native.geometry() != place) {
            if (!stays && mayBeSized(native))
                native.setGeometry(place);
            const uint32_t quiet = stays && !isMaximised ? stableTime : quietTime;
            native.quietUntil = desktopTime() + quiet;
            if (desktopFrames()) {
                native.changed = native.placeWished = true;
                w->queue->lookAgainIn(quiet);
            }
        }
        noteShift(*w);
    };
    const bool hasNewFrame = native.flags() != flags || before.size() != next.size();
    if (hasNewFrame || before != next || isUntold(&native, News::Place))
        announce(native, News::Place, tell, hasNewFrame ? workForNewFrame : usualWork);
    else
        tell();
}

}

void presentTop(Window& w, bool activates)
{
    if (!w.queue->ui)
        return;
    destroyForNewFrame(w);
    if (w.has(WS_VISIBLE) && w.has(WS_MINIMIZE)) {
        w.shift = {};
        if (desktopFrames() && (!w.native || !w.native->isVisible())) {
            prepareNative(w);
            setLimits(w);
            takeDown(*w.native);  // some desktops take one that they know for what it was
            w.native->setWindowStates(Qt::WindowMinimized);
            w.native->setVisible(true);
            w.native->quietUntil = desktopTime() + quietTime;
        }
        return;
    }
    const SIZE size = surfaceSize(w);
    if (!w.has(WS_VISIBLE) || size.cx <= 0 || size.cy <= 0) {
        if (w.native) {
            waitForHeir(*w.native);
            w.native->setVisible(false);
        }
        return;
    }
    if (!ensureSurface(w, size))
        return;
    if (w.native && w.native->isVisible())
        return presentAgain(w);
    prepareNative(w);
    setLimits(w);
    if (!w.alive())
        return;
    Native& native = *w.native;
    const std::shared_ptr<Native> kept = w.native;
    native.resize(size.cx, size.cy);
    native.given = native.size();
    if (const std::optional<QPoint> known = placeOnWayland(w))
        native.setPosition(*known);
    else if (desktopFrames())
        native.setFramePosition(QPoint(w.rect.left, w.rect.top));
    else
        native.setPosition(shownPlace(w).left, shownPlace(w).top);
    if (desktopFrames() && w.has(WS_MAXIMIZE)) {
        takeDown(native);  // the desktop may not have forgotten yet what it was
        native.setWindowStates(wantedState(w));
    }
    show(native, activates);
    applyCursorTo(native);
    waitForDesktop([&] { return native.isExposed(); });
    native.quietUntil = desktopTime() + quietTime;
    noteShift(w);
}

void ownerChanged(Window& w)
{
    if (!w.native || !w.native->isVisible() || !desktopFrames())
        return;
    takeDown(*w.native);  // the desktop asks for the owner only when a window comes
    presentTop(w, queueHere->active == w.id);
}

RECT maximiseTop(Window& w)
{
    tellAll();
    destroyForNewFrame(w);
    if (!w.native || !w.native->isVisible())
        prepareNative(w);
    const std::shared_ptr<Native> native = w.native;
    setLimits(w);
    if (shownState(*native) == wantedState(w) && native->isVisible())
        return placeOnDesktop(w);
    waitForMinimised(*native);
    if (!desktopHasManager())
        native->setGeometry(native->screen()->geometry());
    // Of Wayland's it is known what it must come to. Sway first tells a size that the window had before.
    const bool isWhole = isWayland() && wantedState(w) == Qt::WindowFullScreen;
    const auto grows = [&] {
        const QSize before = native->size();
        const auto hasGrown = [&] {
            return isWhole ? native->size() == native->screen()->size() : native->size() != before;
        };
        native->setWindowStates(wantedState(w));
        show(*native, true);
        waitForDesktop([&] { return native->isExposed() && hasGrown(); });
        native->quietUntil = desktopTime() + quietTime;
        return hasGrown();
    };
    if (!grows() && (w.owner || isWhole)) {
        // Some desktops maximise a dialog only when it comes, and sway any window that was sized just before.
        takeDown(*native);
        grows();
    }
    return placeOnDesktop(w);
}

void stateChanged(Window& w)
{
    if (!w.native)
        return;
    if (!desktopFrames()) {
        w.native->setVisible(!w.has(WS_MINIMIZE));
        return;
    }
    if (shownState(*w.native) == wantedState(w))
        return;
    tellAll();
    destroyForNewFrame(w);
    waitForMinimised(*w.native);
    if (w.has(WS_MINIMIZE))
        noteOnly();  // what the user has clicked before it goes doesn't bring it back
    // Qt tells the desktop only what changes, and takes a window that was hidden meanwhile for a normal one.
    w.native->setWindowStates(w.native->windowStates());
    w.native->setWindowStates(wantedState(w));
    w.native->minimisedByUs = w.native->minimisedByUs || w.has(WS_MINIMIZE);
    w.native->quietUntil = desktopTime() + quietTime;
    w.native->placeAgain = true;
}

void settleState(HWND window)
{
    Window* w = ownWindow(window);
    if (w && w->native && w->native->commandPosted) {
        w->native->commandPosted = false;
        stateChanged(*w);
    }
}

void raiseTop(Window& w)
{
    if (!w.native || !desktopFrames() || !w.native->isVisible())
        return;
    announce(*w.native, News::Rise, [native = w.native.get()] {
        if (desktopIsBare())
            return;  // it would bring all windows back
        // His next click is for what he works with there.
        if (!mayHoldMouse() && IsUserElsewhere())
            return;
        if (native->top != GetActiveWindow())
            native->besideUntil = desktopTime() + quietTime;  // xfwm4 gives the keys to what rises
        native->raise();
    });
}

void shapeChanged(Window& w)
{
    if (w.native && desktopFrames())
        w.native->setMask(w.leftOut.isEmpty() ? Region() : Region(0, 0, w.width(), w.height()) - w.leftOut);
}

std::string titleEnding;

void titleChanged(Window& w)
{
    if (!w.native)
        return;
    announce(*w.native, News::Title, [native = w.native.get()] {
        const Window* const w = ownWindow(native->top);
        if (!w)
            return;
        native->setTitle(titleFor(*w));
        const HICON icon = w->icons[1] ? w->icons[1] : w->icons[0] ? w->icons[0] : w->kind->description.hIcon;
        native->setIcon(QIcon(QPixmap::fromImage(PictureOf(icon ? icon : iconOfProgram()))));
    });
}

namespace {

// A disabled window can't be closed while a dialog waits; that for files is Qt's. When all are disabled, nothing else
// could end the program.
bool mayBeClosed(const Window& w)
{
    const auto isEnabled = [&](const Window* other) {
        return other->queue == w.queue && other->has(WS_VISIBLE) && !other->has(WS_DISABLED);
    };
    return !w.has(WS_DISABLED) || (!openChooser() && std::ranges::none_of(topWindows(), isEnabled));
}

// What the user did to the frame that the desktop gave the window.
void settleFrame(Native& reported)
{
    Window* const w = ownWindow(reported.top);
    if (!w || !w->has(WS_VISIBLE))
        return;
    const std::shared_ptr<Native> native = w->native;
    if (native->closeAsked && native->closeAsked->isDue()) {
        native->closeAsked.reset();
        if (mayBeClosed(*w))
            PostMessage(w->id, WM_SYSCOMMAND, SC_CLOSE, 0);
    }
    // One too small to hold anything is not on the desktop: what that has to tell is older.
    if (!native->changed || !native->isVisible() || isUntold(native.get(), News::Place) || !desktopFrames())
        return;
    if (const auto rest = int32_t(native->quietUntil - desktopTime()); rest > 0) {
        w->queue->lookAgainIn(uint32_t(rest));
        return;
    }
    if (std::exchange(native->lostOwner, false))
        return ownerChanged(*w);
    if (std::exchange(native->placeWished, false)) {
        reportDesktopPlace(uint32_t(native->winId()));
        native->quietUntil = desktopTime() + stableTime;
        w->queue->lookAgainIn(stableTime);
        return;
    }
    native->changed = false;
    const Qt::WindowState ours = wantedState(*w);
    Qt::WindowState shown = shownState(*native);
    // The user may give any window the whole screen: to the program that is a size.
    if (shown == Qt::WindowFullScreen)
        shown = ours;
    // They come back by themselves. One that the program minimised would take those that it owns off the desktop.
    if (shown == Qt::WindowMinimized && ours != shown && desktopIsBare())
        return;
    const bool goesWithOwner = shown == Qt::WindowMinimized && ours != shown && native->transientParent();
    if (goesWithOwner && !std::exchange(native->minimisedAlone, true)) {
        // The owner's own report may come later.
        native->changed = true;
        native->quietUntil = desktopTime() + quietTime;
        w->queue->lookAgainIn(quietTime);
        return;
    }
    native->minimisedAlone = false;
    // The desktop brings it back with its owner. A minimised window of our own nobody would restore.
    if (goesWithOwner && native->transientParent()->windowStates() & Qt::WindowMinimized)
        return;
    if (shown != ours) {
        // Some desktops offer what the window doesn't. The owner of a minimised dialog would answer to nothing.
        const bool isOffered = shown == Qt::WindowMinimized
            ? !goesWithOwner || w->has(WS_MINIMIZEBOX)
            : w->has(WS_MAXIMIZEBOX) || (shown != Qt::WindowMaximized && ours != Qt::WindowMaximized);
        if (!isOffered) {
            stateChanged(*w);
        } else if (!native->commandPosted && !IsIconic(w->owner)) {
            native->commandPosted = true;
            PostMessage(w->id, WM_SYSCOMMAND,
                        shown == Qt::WindowMinimized       ? SC_MINIMIZE
                            : shown == Qt::WindowMaximized ? SC_MAXIMIZE
                                                           : SC_RESTORE,
                        0);
        }
        return;
    }
    if (w->has(WS_MINIMIZE))
        return;
    if (std::exchange(native->placeAgain, false) && !w->has(WS_MAXIMIZE)) {
        presentTop(*w, false);
        native->changed = true;
        native->quietUntil = desktopTime() + quietTime;
        w->queue->lookAgainIn(quietTime);
        return;
    }
    const SIZE size = surfaceSize(*w);
    const bool isSized = isWayland() && native->size() != QSize(size.cx, size.cy);
    // Some desktops tell it whenever the keys come or go, though the program has sized the window since.
    const bool isOldSize = isSized && native->size() == native->given;
    if (!native->isTiled)
        native->isTiled = isSized && !isOldSize;
    if (isOldSize && !*native->isTiled && mayBeSized(*native))
        return native->resize(size.cx, size.cy);
    if (isSized)
        native->given = native->size();
    const RECT now = placeOnDesktop(*w);
    if (now == w->rect)
        return noteShift(*w);
    // We don't see the press on the desktop's frame, which closes a list that has dropped from the window.
    if (const Window* active = ownWindow(w->queue->active); active && isPopUp(*active) && active->owner == w->id)
        activateWindow(w->id, WA_ACTIVE);
    const RECT before = shownPlace(*w);
    place(*w, 0, now, SWP_NOZORDER | SWP_NOACTIVATE);
    if (const Window* const moved = isWayland() ? ownWindow(native->top) : nullptr)
        pointerMovesWith(moved->id, shownPlace(*moved).left - before.left, shownPlace(*moved).top - before.top);
}

}

bool closingHasWaited(std::chrono::seconds patience)
{
    if (!isUiThread())
        return false;
    const auto waits = [&](const Native* n) {
        // In the dialog of what is at work he can only press Cancel.
        const bool isWanted = (n->closeAsked && n->closeAsked->hasWaited(patience))
            || (isDialog(n->top) && answerWaitsFor(n->top, patience));
        const Window* const w = isWanted ? ownWindow(n->top) : nullptr;
        return w && n->isVisible() && mayBeClosed(*w);
    };
    // He may see nothing of the window that keeps the others from closing.
    return isWayOutDue() || std::ranges::any_of(natives(), waits);
}

void SetTitleEnding(const std::string& ending) { titleEnding = ending; }

bool desktopIsAdopted()
{
    const auto isDue = [](const Native* n) { return n->isVisible() && (n->changed || n->closeAsked); };
    return !isAnyUntold() && isFocusAdopted() && std::ranges::none_of(natives(), isDue);
}

void settleNatives(Queue& queue)
{
    tellInTime();
    const std::vector<Native*> all = natives();
    for (Native* each : all)
        if (nativeOf(each) && (each->changed || each->closeAsked))
            settleFrame(*each);
    if (desktopFrames())
        settleFocus(queue);
}

QWindow* NativeOf(HWND window)
{
    const Window* const w = ownWindow(GetTopLevelWindow(window));
    return w && w->native && w->has(WS_VISIBLE) ? w->native.get() : nullptr;
}

}
