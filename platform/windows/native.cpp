// Top-level windows on the user's desktop: their frames, places and states there,
// raw input from them, and bringing pixels to the screen.

#include "platform/inner/native.h"

#include "platform/endrequest.h"
#include "platform/inner/attention.h"
#include "platform/inner/class.h"
#include "platform/inner/clock.h"
#include "platform/inner/dialog.h"
#include "platform/inner/draw.h"
#include "platform/inner/filenames.h"
#include "platform/inner/image.h"
#include "platform/inner/keyboard.h"
#include "platform/inner/scroll.h"
#include "platform/inner/startbyuser.h"
#include "platform/inner/wide.h"
#include "platform/inner/xserver.h"

#include "common/guards.h"

#include <QCursor>
#include <QGuiApplication>
#include <QIcon>
#include <QKeyEvent>
#include <QPainter>
#include <QPixmap>
#include <QScreen>

#include <cmath>

namespace platform {
namespace {

// Window managers report late: what comes this soon after a change of our own
// may still mean the state before it.
constexpr uint32_t quietTime = 300;
constexpr uint32_t longestShow = 200;

// Of a window manager, for each change.
constexpr std::chrono::milliseconds usualWork(5), workForNewFrame(20);

// The desktop reports its focus late and in between: only what has been stable
// for a while counts, and a press that brought it is taken first.
struct FocusReports {
    QWindow* seen = nullptr;
    QWindow* adopted = nullptr;
    QWindow* asked = nullptr;
    bool elsewhere = false;  // the user has gone on in another program
    bool hadKeys = false;    // since the program began
    HWND wished = 0;         // where the user goes on once a dialog lets him
    uint32_t since = 0, askedAt = 0;
} focusReports;

constexpr uint32_t stableTime = 30;

void show(Native& native, bool activates)
{
    tellAll();
    native.setProperty("_q_showWithoutActivating", !activates || !mayTakeKeys());
    native.besideUntil = desktopTime() + (!activates && ComesUpWithKeys() ? quietTime : 0);
    native.setVisible(true);
}

HWND locked = 0, mainWindow = 0;
std::optional<uint32_t> heldKey;  // the desktop repeats it without letting it go
Native* pointerIn = nullptr;

QString titleFor(const Window& w)
{
    // A title bar cuts off what is too long.
    constexpr qsizetype longest = 60;
    QString title = QString::fromStdU16String(Wide(w.text));
    if (!titleEnding.empty() && title.size() > longest)
        title = title.left(longest) + "...";
    title += QString::fromStdU16String(Wide(titleEnding));
    // In place of an empty title Qt would show the name of the program's file.
    return title.isEmpty() ? " " : title;
}

std::vector<Native*>& allNatives()
{
    static std::vector<Native*> all;
    return all;
}

Native* nativeOf(QWindow* window)
{
    for (Native* n : allNatives())
        if (n == window)
            return n;
    return nullptr;
}

POINT pointOf(QPoint p) { return {p.x(), p.y()}; }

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

// Steps of the image that are whole pixels of the screen at a scale of 1.25, 1.5 or 1.75 too.
constexpr int wholePixels = 4;

Region inWholePixels(const Region& region)
{
    Region whole;
    for (const QRect& r : region) {
        const int left = r.left() / wholePixels, top = r.top() / wholePixels;
        const int right = r.right() / wholePixels + 1, bottom = r.bottom() / wholePixels + 1;
        whole |=
            QRect(left * wholePixels, top * wholePixels, (right - left) * wholePixels, (bottom - top) * wholePixels);
    }
    return whole;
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
    made->dirty = QRect(0, 0, size.cx, size.cy);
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

uint32_t heldIn(const QSinglePointEvent& mouse)
{
    const Qt::MouseButtons held = mouse.buttons();
    const Qt::KeyboardModifiers with = mouse.modifiers();
    return (held & Qt::LeftButton ? MK_LBUTTON : 0) | (held & Qt::RightButton ? MK_RBUTTON : 0)
        | (held & Qt::MiddleButton ? MK_MBUTTON : 0) | (with & Qt::ShiftModifier ? MK_SHIFT : 0)
        | (with & Qt::ControlModifier ? MK_CONTROL : 0);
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
    for (Native* other : allNatives())
        if (other != &dialog && other->isVisible() && other->type() != Qt::ToolTip && (!found || other->isActive()))
            found = other;
    return found;
}

// Else a book that changes it all the time would have no keys in the end, by which the user could be rid of it.
bool mayComeAnew(const Window& w)
{
    return w.has(WS_MINIMIZE) || shownState(*w.native) == Qt::WindowMinimized || !isKeysGuardUp();
}

// What the desktop asks only when a window comes: whether it is a dialog, and on Wayland all of its frame. A title bar
// that comes later Qt would draw there itself, below that of the desktop.
void destroyForNewFrame(Window& w)
{
    if (!w.native || !w.native->isVisible())
        return;
    const Qt::WindowFlags before = w.native->flags(), now = flagsOf(w);
    if (isWayland() ? before != now : mayComeAnew(w) && (before ^ now) & Qt::WindowType_Mask)
        w.native->destroy();
}

// The desktop gives the keys to a minimised window that comes back, but not to every new one.
void destroyForNewState(Window& w)
{
    destroyForNewFrame(w);
    if (w.native && w.native->isVisible() && shownState(*w.native) == Qt::WindowMinimized && isKeysGuardUp()
        && !mayTakeKeys())
        w.native->destroy();
}

void prepareNative(Window& w)
{
    if (!w.native)
        w.native = std::make_shared<Native>(w.id);
    Native& native = *w.native;
    native.surface = w.surface;
    native.setFlags(flagsOf(w));
    if (const Window* owner = ownWindow(w.owner); owner && owner->native && desktopFrames())
        native.setTransientParent(owner->native.get());
    else if (w.exStyle & WS_EX_DLGMODALFRAME && !w.owner && desktopFrames() && !native.handle())
        native.setTransientParent(windowBehind(native));
    else if (!(w.exStyle & WS_EX_DLGMODALFRAME))
        native.setTransientParent(nullptr);
    titleChanged(w);
    shapeChanged(w);
}

// Tiling desktops minimise nothing, and say nothing of it.
void restoreUnderUser(const Native& native)
{
    const Window* const w = ownWindow(native.top);
    if (w && w->has(WS_MINIMIZE) && shownState(native) == Qt::WindowMinimized
        && int32_t(desktopTime() - native.quietUntil) > 0)
        PostMessage(w->id, WM_SYSCOMMAND, SC_RESTORE, 0);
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

const std::vector<Native*>& natives() { return allNatives(); }

Native::Native(HWND window) : top(window), store_(this)
{
    setSurfaceType(QSurface::RasterSurface);
    allNatives().push_back(this);
}

Native::~Native()
{
    std::erase(allNatives(), this);
    forgetNewsOf(*this);
    if (pointerIn == this)
        pointerIn = nullptr;
}

void Native::showDirty()
{
    // Qt may yet hand on that the desktop has shown one that is being made anew.
    if (!handle() || !surface || surface->dirty.isEmpty() || !isExposed() || locked == top)
        return;
    const QRect all(0, 0, surface->width, surface->height);
    Region region = std::exchange(surface->dirty, Region()) & all;
    if (region.isEmpty())
        return;
    if (devicePixelRatio() != std::floor(devicePixelRatio()))
        region = inWholePixels(region) & all;
    if (store_.size() != size())
        store_.resize(size());
    caret = caretOn(*this);
    store_.beginPaint(region);
    {
        QPainter painter(store_.paintDevice());
        painter.setCompositionMode(QPainter::CompositionMode_Source);
        // Another monitor may be a scaled one.
        Surface& shown = devicePixelRatio() > 1 ? surface->finest() : *surface;
        painter.scale(1.0 / shown.scale, 1.0 / shown.scale);
        // Between two of the image's pixels both count: the neighbours of what is drawn are needed too.
        const bool between = std::fmod(devicePixelRatio(), shown.scale) != 0;
        painter.setRenderHint(QPainter::SmoothPixmapTransform, between);
        for (const QRect& r : region) {
            const QRect near = between ? r.adjusted(-wholePixels, -wholePixels, wholePixels, wholePixels) & all : r;
            const QRect drawn = enlarged(near, shown.scale);
            painter.setClipRect(enlarged(r, shown.scale));
            painter.drawImage(drawn, shown.image, drawn);
        }
        painter.setClipping(false);
        const QRect seen = caret & region.boundingRect();
        if (!seen.isEmpty()) {
            // Only on the way to the screen: what is drawn below never has to hide it.
            const QRect place = enlarged(caret, shown.scale);
            QImage inverted = shown.image.copy(place);
            inverted.invertPixels();
            painter.drawImage(place, inverted);
        }
    }
    store_.endPaint();
    store_.flush(region);
}

bool Native::event(QEvent* event)
{
    if (event->isInputEvent())
        noteTimeOfInput(static_cast<QInputEvent*>(event)->timestamp());
    HWND meant = top;
    if (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonRelease)
        meant = noteUserClicks(*this, *static_cast<QMouseEvent*>(event));
    if (!meant)
        return true;
    if (event->type() == QEvent::KeyPress) {
        const auto& key = *static_cast<QKeyEvent*>(event);
        const bool isHeldDown = std::exchange(heldKey, key.nativeScanCode()) == key.nativeScanCode();
        if (!noteUserPresses(*this, key.key(), key.timestamp(), isHeldDown || key.isAutoRepeat()))
            return true;
    }
    if (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::KeyPress) {
        noteUserActs(static_cast<QInputEvent*>(event)->timestamp());
        restoreUnderUser(*this);
    }
    switch (event->type()) {
    case QEvent::Expose:
        if (isExposed() && surface) {
            surface->dirty = QRect(0, 0, surface->width, surface->height);
            showDirty();
        }
        return true;
    case QEvent::Move:
    case QEvent::Resize:
    case QEvent::WindowStateChange:
        changed = true;
        queueOfThread().arrived();
        break;
    case QEvent::Show:
        placedAt = std::chrono::steady_clock::now();
        isUnwanted = false;
        noteWindowShown(*this);
        noteChange(*this);
        break;
    case QEvent::Hide:
        noteGoing(*this);
        break;
    case QEvent::FocusIn:
        hasOthersKeys = int32_t(besideUntil - desktopTime()) > 0;
        noteUserComes(*this);
        break;
    case QEvent::Close:
        event->ignore();
        noteClosingAsked(*this);
        noteUserCloses(*this);
        if (!closeAsked) {
            closeAsked = std::chrono::steady_clock::now();
            inputBeforeClose = numberOfNewestInput();
        }
        queueOfThread().arrived();
        return true;
    case QEvent::Enter:
        pointerIn = this;
        return true;
    case QEvent::Leave:
        if (pointerIn == this)
            pointerIn = nullptr;
        queueOfThread().arrived();
        return true;
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseMove: {
        const auto* mouse = static_cast<QMouseEvent*>(event);
        uint32_t message = WM_MOUSEMOVE;
        if (event->type() != QEvent::MouseMove) {
            const Qt::MouseButton button = mouse->button();
            if (button != Qt::LeftButton && button != Qt::RightButton && button != Qt::MiddleButton)
                return true;
            message = (button == Qt::LeftButton        ? WM_LBUTTONDOWN
                           : button == Qt::RightButton ? WM_RBUTTONDOWN
                                                       : WM_MBUTTONDOWN)
                + (event->type() == QEvent::MouseButtonRelease);
        }
        PostInput({.top = meant,
                   .message = message,
                   .key = heldIn(*mouse),
                   .characters = {},
                   .screen = pointOf(mouse->globalPosition().toPoint()),
                   .pressedAt = IsTestClock() ? 0 : uint32_t(mouse->timestamp())});
        return true;
    }
    case QEvent::Wheel: {
        // A touch pad sends small pieces.
        const auto* wheel = static_cast<QWheelEvent*>(event);
        const int distance = std::exchange(wheelRest, 0) + wheel->angleDelta().y();
        wheelRest = distance % wheelLine;
        if (distance / wheelLine && !wheel->buttons())
            PostInput({.top = top,
                       .message = WM_MOUSEWHEEL,
                       .key = MAKELONG(heldIn(*wheel), uintptr_t(distance - wheelRest)),
                       .characters = {},
                       .screen = pointOf(wheel->globalPosition().toPoint())});
        return true;
    }
    case QEvent::MouseButtonDblClick:
        // Comes beside the second press; ours are made when the press is taken.
        return true;
    case QEvent::KeyRelease:
        if (heldKey == static_cast<QKeyEvent*>(event)->nativeScanCode())
            heldKey.reset();
        [[fallthrough]];
    case QEvent::KeyPress:
        postKey(top, *static_cast<QKeyEvent*>(event));
        return true;
    case QEvent::InputMethodQuery: {
        // Without an answer dead keys give nothing.
        auto* query = static_cast<QInputMethodQueryEvent*>(event);
        query->setValue(Qt::ImEnabled, true);
        query->setValue(Qt::ImHints, 0);
        query->accept();
        return true;
    }
    case QEvent::InputMethod: {
        const std::u16string text = static_cast<QInputMethodEvent*>(event)->commitString().toStdU16String();
        event->accept();
        if (text.empty() || !noteUserPresses(*this, Qt::Key_unknown))
            return true;
        for (const char c : typedText(text))
            PostInput({.top = top, .message = WM_CHAR, .characters = std::string(1, c), .screen = {}});
        return true;
    }
    default:
        break;
    }
    return QWindow::event(event);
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
    Qt::WindowFlags flags = flagsOf(w);
    if (flags & ~native.flags() & Qt::WindowStaysOnTopHint && !mayComeToFront(w))
        flags = native.flags();
    const auto wantedPlace = [&native, rect = w.rect, inset = frameInsets(w), size = surfaceSize(w)] {
        const QMargins frame = native.frameMargins();
        const QPoint corner = desktopFrames() ? QPoint(rect.left + frame.left(), rect.top + frame.top())
                                              : QPoint(rect.left + inset.left, rect.top + inset.top);
        return QRect(corner, QSize(size.cx, size.cy));
    };
    const QRect before = native.geometry(), next = wantedPlace();
    const bool isMaximised = desktopFrames() && w.has(WS_MAXIMIZE);  // the desktop places it
    const bool stays = before != next && (isMaximised || native.isTiled.value_or(false) || !mayMove(w));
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
            if (!stays)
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
        announce(native, News::Place, hasNewFrame ? workForNewFrame : usualWork, tell);
    else
        tell();
}

}

void presentTop(Window& w, bool activates)
{
    if (!w.queue->ui)
        return;
    destroyForNewFrame(w);
    if (w.native) {
        w.native->waitsForUser = false;
        w.native->isAhead &= !w.has(WS_VISIBLE);
    }
    if (w.has(WS_VISIBLE) && w.has(WS_MINIMIZE)) {
        w.shift = {};
        if (desktopFrames() && (!w.native || !w.native->isVisible())) {
            prepareNative(w);
            setLimits(w);
            w.native->destroy();  // some desktops take one that they know for what it was
            w.native->setWindowStates(Qt::WindowMinimized);
            w.native->setVisible(true);
            w.native->quietUntil = desktopTime() + quietTime;
        }
        return;
    }
    const SIZE size = surfaceSize(w);
    if (!w.has(WS_VISIBLE) || size.cx <= 0 || size.cy <= 0) {
        if (w.native && !w.native->isAhead)
            w.native->setVisible(false);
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
    native.waitsForUser = !mayComeToFront(w);
    if (native.waitsForUser)
        return w.queue->lookAgainIn(quietTime);
    const std::shared_ptr<Native> kept = w.native;
    native.resize(size.cx, size.cy);
    if (desktopFrames())
        native.setFramePosition(QPoint(w.rect.left, w.rect.top));
    else
        native.setPosition(shownPlace(w).left, shownPlace(w).top);
    if (desktopFrames() && w.has(WS_MAXIMIZE)) {
        native.destroy();  // the desktop may not have forgotten yet what it was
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
    if (!w.native || !w.native->isVisible() || !desktopFrames() || !mayComeAnew(w))
        return;
    w.native->destroy();  // the desktop asks for the owner only when a window comes
    presentTop(w, queueHere->active == w.id);
}

RECT maximiseTop(Window& w)
{
    tellAll();
    destroyForNewState(w);
    if (!w.native || !w.native->isVisible())
        prepareNative(w);
    const std::shared_ptr<Native> native = w.native;
    setLimits(w);
    if (shownState(*native) == wantedState(w) && native->isVisible())
        return placeOnDesktop(w);
    noteNewState(*native);
    const auto grows = [&] {
        const QSize before = native->size();
        native->setWindowStates(wantedState(w));
        show(*native, true);
        waitForDesktop([&] { return native->isExposed() && native->size() != before; });
        native->quietUntil = desktopTime() + quietTime;
        return native->size() != before;
    };
    if (!grows() && w.owner) {
        // Some desktops maximise a dialog only when it comes.
        native->destroy();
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
    destroyForNewState(w);
    noteNewState(*w.native);
    // A wish to come back is lost on a window that hasn't gone yet.
    if (shownState(*w.native) == Qt::WindowMinimized)
        waitForDesktop([&] { return !w.native->isExposed(); });
    else if (w.has(WS_MINIMIZE))
        noteOnly();  // what the user has clicked before it goes doesn't bring it back
    // Qt tells the desktop only what changes, and takes a window that was hidden meanwhile for a normal one.
    w.native->setWindowStates(w.native->windowStates());
    const bool shrinks = wantedState(w) == Qt::WindowNoState && shownState(*w.native) != Qt::WindowMinimized;
    const QSize before = w.native->size();
    w.native->setWindowStates(wantedState(w));
    // Until then Wayland ends a program whose window takes a size of its own.
    if (isWayland() && shrinks)
        waitForDesktop([&] { return w.native->size() != before; });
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
    if (!w.native || !desktopFrames() || !w.native->isVisible() || !mayComeToFront(w))
        return;
    noteChange(*w.native);
    announce(*w.native, News::Rise, usualWork, [native = w.native.get()] { native->raise(); });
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
    announce(*w.native, News::Title, usualWork, [native = w.native.get()] {
        const Window* const w = ownWindow(native->top);
        if (!w)
            return;
        native->setTitle(titleFor(*w));
        const HICON icon = w->icons[1] ? w->icons[1] : w->icons[0] ? w->icons[0] : w->kind->description.hIcon;
        native->setIcon(QIcon(QPixmap::fromImage(PictureOf(icon ? icon : iconOfProgram()))));
    });
}

namespace {

// A disabled window can't be closed while a dialog waits. When all are disabled, nothing else could end the program.
bool mayBeClosed(const Window& w)
{
    return !w.has(WS_DISABLED) || std::ranges::none_of(topWindows(), [&](const Window* other) {
        return other->queue == w.queue && other->has(WS_VISIBLE) && !other->has(WS_DISABLED);
    });
}

// What the user did to the frame that the desktop gave the window.
void settleFrame(Native& reported)
{
    Window* const w = ownWindow(reported.top);
    if (!w || !(w->has(WS_VISIBLE) || reported.isAhead))
        return;
    const std::shared_ptr<Native> native = w->native;
    // He types the last words, and closes it.
    if (!inputWaitsFor(w->id, native->inputBeforeClose) && std::exchange(native->closeAsked, {}) && mayBeClosed(*w))
        PostMessage(w->id, WM_SYSCOMMAND, SC_CLOSE, 0);
    // One too small to hold anything is not on the desktop: what that has to tell is older.
    if (!native->changed || !native->isVisible() || native->isAhead || isUntold(native.get(), News::Place)
        || !desktopFrames())
        return;
    if (const auto rest = int32_t(native->quietUntil - desktopTime()); rest > 0) {
        w->queue->lookAgainIn(uint32_t(rest));
        return;
    }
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
    const RECT now = placeOnDesktop(*w);
    if (!native->isTiled)
        native->isTiled = isWayland() && (now.right - now.left != w->width() || now.bottom - now.top != w->height());
    if (now == w->rect)
        return noteShift(*w);
    // We don't see the press on the desktop's frame, which closes a list that has dropped from the window.
    if (const Window* active = ownWindow(w->queue->active); active && isPopUp(*active))
        activateWindow(w->id, WA_ACTIVE);
    place(*w, 0, now, SWP_NOZORDER | SWP_NOACTIVATE);
}

Native* nativeOf(std::optional<uint32_t> ofDesktop)
{
    for (Native* n : allNatives())
        if (ofDesktop && n->isVisible() && n->winId() == *ofDesktop)
            return n;
    return nullptr;
}

// Whether the user finds it when he wants to come back. Panels name no window that has an owner.
bool isWayBack(const Native* native)
{
    return native->isVisible() && native->type() != Qt::ToolTip && !native->transientParent();
}

// No procedure hears of it: the program may be amid anything.
void showAhead(Window& w)
{
    const SIZE size = surfaceSize(w);
    if (!ensureSurface(w, size))
        return;
    prepareNative(w);
    w.native->isAhead = true;
    w.native->resize(size.cx, size.cy);
    w.native->setFramePosition(QPoint(w.rect.left, w.rect.top));
    show(*w.native, false);
}

// A window by which the user can end a program that he doesn't trust.
void ensureWayBack()
{
    using namespace std::chrono;
    constexpr seconds longest(4);
    static std::optional<steady_clock::time_point> missingSince;
    Window* const w = ownWindow(mainWindow);
    if (!w || w->parent || w->has(WS_VISIBLE) || !isKeysGuardUp() || !desktopFrames()
        || std::ranges::any_of(allNatives(), isWayBack))
        return missingSince.reset();
    const auto now = steady_clock::now();
    if (!missingSince)
        missingSince = now;
    if (now - *missingSince >= longest)
        showAhead(*w);
    else
        w->queue->lookAgainIn(quietTime);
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
    announce(native, News::Keys, usualWork, [&native, wasHeaded = isHeadedFor(native.top)] {
        focusReports.askedAt = desktopTime();
        // He may have gone to another meanwhile.
        if (focusReports.asked == &native && (isHeadedFor(native.top) || !wasHeaded))
            native.requestActivate();
    });
}

void settleFocus(Queue& queue)
{
    FocusReports& r = focusReports;
    const uint32_t now = desktopTime();
    QWindow* const focus = QGuiApplication::focusWindow();
    if (focus)
        r.elsewhere = false;
    r.hadKeys = r.hadKeys || focus;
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
    r.elsewhere = !focus && std::ranges::any_of(allNatives(), &QWindow::isVisible);
    if (!focus) {
        releaseAllKeys();
        activateWindow(0, WA_ACTIVE);
    } else if (native) {
        // A disabled window got it by a click: typing goes on in its dialog, or in the box that stops all windows.
        if (const Window* w = ownWindow(native->top); w && w->has(WS_DISABLED)) {
            activateWindow(w->id, WA_ACTIVE);
            if (Window* const instead = ownWindow(queue.active);
                instead && instead->native && instead->native->isVisible()) {
                // A stranger's page would get what he types when its dialog has gone. Nor does it get that when his own has gone.
                const bool isOwn = isKeysGuardUp() && !isStrangers(native->top);
                r.wished = isOwn && instead->owner != native->top ? native->top : 0;
                // Until he clicks into that dialog he means his own window, though nothing comes of it.
                if (mayTakePress(instead->id, native->top))
                    return giveKeysTo(*instead->native);
                instead->native->besideUntil = now + quietTime;  // xfwm4 gives the keys to what rises
                raiseTop(*instead);
            }
        } else if (w) {
            activateWindow(w->id, WA_ACTIVE);
        }
    }
}

}

void SetMainWindow(HWND window) { mainWindow = window; }

bool closingHasWaited(std::chrono::seconds patience)
{
    if (!isUiThread())
        return false;
    ensureWayBack();
    const auto latest = std::chrono::steady_clock::now() - patience;
    const auto waits = [&](const Native* n) {
        // In the dialog of what is at work he can only press Cancel.
        const bool isWanted =
            (n->closeAsked && *n->closeAsked <= latest) || (isDialog(n->top) && answerWaitsFor(n->top, patience));
        const Window* const w = isWanted ? ownWindow(n->top) : nullptr;
        return w && n->isVisible() && mayBeClosed(*w);
    };
    // He may see nothing of the window that keeps the others from closing.
    return isWayOutDue() || std::ranges::any_of(allNatives(), waits);
}

void SetTitleEnding(const std::string& ending) { titleEnding = ending; }

bool IsUserElsewhere()
{
    const FocusReports& r = focusReports;
    return r.hadKeys && isKeysGuardUp() ? desktopIsElsewhere().value_or(r.elsewhere) : r.elsewhere;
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

bool desktopIsAdopted()
{
    const auto isDue = [](const Native* n) { return n->isVisible() && (n->changed || n->closeAsked); };
    return !isAnyUntold() && !focusReports.asked && focusReports.adopted == QGuiApplication::focusWindow()
        && std::ranges::none_of(allNatives(), isDue);
}

void settleNatives(Queue& queue)
{
    noteChangesHeard();
    tellInTime();
    ensureWayBack();
    const std::vector<Native*> all = allNatives();
    for (Native* each : all) {
        Window* const w = nativeOf(each) && each->waitsForUser ? ownWindow(each->top) : nullptr;
        if (!w)
            continue;
        // He is back in one of them, and Qt doesn't know yet.
        const QWindow* const focus = QGuiApplication::focusWindow();
        if (const Native* const his = nativeOf(desktopFocus()); his && his != focus) {
            w->queue->lookAgainIn(quietTime);
            break;
        }
        {
            const GoesByItself coming;
            // A script may have made it the active one while he was elsewhere. He may be on his way to another.
            presentTop(*w, w->queue->active == w->id && focus && isHeadedFor(w->id));
        }
        if (nativeOf(each))
            each->known = {};  // by now he looks elsewhere
        if (nativeOf(each) && each->waitsForUser && std::ranges::none_of(allNatives(), isWayBack))
            ShowWindow(each->top, SW_SHOWMINNOACTIVE);
    }
    for (Native* each : all)
        if (nativeOf(each) && (each->changed || each->closeAsked))
            settleFrame(*each);
    if (desktopFrames())
        settleFocus(queue);
}

void captureChanged(Queue& queue)
{
    // There the window that was pressed holds the mouse by itself.
    if (!queue.ui || !desktopFrames() || isWayland())
        return;
    static HWND grabbing = 0;
    const Window* const holder = ownWindow(queue.capture);
    const Window* const w = holder ? &topOf(*holder) : nullptr;
    // Nor may a program hold it that the user doesn't trust: no click would lead him away.
    const HWND wanted = w && w->native && !isKeysGuardUp() ? w->id : 0;
    if (wanted == grabbing)
        return;
    if (const Window* before = ownWindow(grabbing); before && before->native)
        before->native->setMouseGrabEnabled(false);
    if (wanted)
        w->native->setMouseGrabEnabled(true);
    grabbing = wanted;
}

std::optional<HWND> desktopWindowAt(POINT screen)
{
    // Outside our windows it moves without an event.
    const bool isTold = screen == lastPointer();
    if (!desktopFrames() || (!isTold && screen != pointOf(QCursor::pos())))
        return {};
    // It keeps the places of windows to itself: they all seem to lie in one corner.
    if (isWayland())
        return pointerIn ? pointerIn->top : 0;
    if (pointerIn && isTold)
        return {};
    // While one window holds the mouse, no other hears that the pointer has come.
    const std::vector<uint32_t> below = desktopWindowsUnderPointer();
    const bool isOurs = std::ranges::any_of(allNatives(), [&](const Native* n) {
        return n->isVisible() && std::ranges::find(below, uint32_t(n->winId())) != below.end();
    });
    return isOurs ? std::nullopt : std::optional(HWND(0));
}

void ShowDrawn()
{
    if (!isUiThread())
        return;
    for (Native* native : allNatives()) {
        if (native->surface && caretOn(*native) != native->caret)
            native->surface->dirty |= Region(native->caret) | caretOn(*native);
        native->showDirty();
    }
}

bool LockWindowUpdate(HWND window)
{
    locked = 0;
    if (window) {
        const Window* w = ownWindow(window);
        if (!w)
            return false;
        locked = topOf(*w).id;
    }
    ShowDrawn();
    return true;
}

QWindow* NativeOf(HWND window)
{
    const Window* const w = ownWindow(GetTopLevelWindow(window));
    return w && w->native && w->has(WS_VISIBLE) ? w->native.get() : nullptr;
}

}
