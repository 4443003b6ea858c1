// The windows that the desktop knows: raw input from them, and bringing pixels to the screen.

#include "platform/inner/native.h"
#include "platform/codepage.h"

#include "platform/inner/attention.h"
#include "platform/inner/clock.h"
#include "platform/inner/draw.h"
#include "platform/inner/keyboard.h"
#include "platform/inner/look.h"
#include "platform/inner/scroll.h"
#include "platform/inner/startbyuser.h"
#include "platform/inner/xserver.h"

#include <QCursor>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QPainter>

#include <cmath>

namespace platform {
namespace {

HWND locked = 0;
Native* pointerIn = nullptr;

std::vector<Native*>& allNatives()
{
    static std::vector<Native*> all;
    return all;
}

POINT pointOf(QPoint p) { return {p.x(), p.y()}; }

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

uint32_t heldIn(const QSinglePointEvent& mouse)
{
    const Qt::MouseButtons held = mouse.buttons();
    const Qt::KeyboardModifiers with = mouse.modifiers();
    return (held & Qt::LeftButton ? MK_LBUTTON : 0) | (held & Qt::RightButton ? MK_RBUTTON : 0)
        | (held & Qt::MiddleButton ? MK_MBUTTON : 0) | (with & Qt::ShiftModifier ? MK_SHIFT : 0)
        | (with & Qt::ControlModifier ? MK_CONTROL : 0);
}

// Its own button comes by the event itself.
void otherButtonsAre(const QSinglePointEvent& mouse)
{
    for (const auto& [button, key] :
         {std::pair{Qt::LeftButton, VK_LBUTTON}, {Qt::RightButton, VK_RBUTTON}, {Qt::MiddleButton, VK_MBUTTON}})
        if (button != mouse.button())
            keyIs(uint32_t(key), mouse.buttons() & button);
}

bool isHeard(const QKeyEvent& pressed)
{
    const int key = pressed.key();
    const bool isCommand = pressed.modifiers() & (Qt::ControlModifier | Qt::AltModifier);
    const bool isLetter = !isCommand && (key <= Qt::Key_ydiaeresis || key == Qt::Key_unknown);
    // The first half of Alt+F4 is no answer to what the program does.
    if (key >= Qt::Key_Shift && key <= Qt::Key_ScrollLock)
        return true;
    static uint32_t refused = 0;
    const uint32_t which = virtualKeyOf(pressed);
    const bool insists = !isLetter && which == refused && !keyIsDown(which);
    const bool hears = hearsKey(isLetter, pressed.timestamp(), insists);
    refused = hears ? 0 : which;
    return hears;
}

// On Wayland Qt counts from the monitor where the window was before, until the pointer comes anew.
POINT onScreen(const Native& native, const QSinglePointEvent& mouse)
{
    const Window* const w = ownWindow(native.top);
    if (!isWayland() || !w)
        return pointOf(mouse.globalPosition().toPoint());
    const QPoint within = mouse.position().toPoint();
    return {shownPlace(*w).left + within.x(), shownPlace(*w).top + within.y()};
}

// Tiling desktops minimise nothing, and say nothing of it.
void restoreUnderUser(const Native& native)
{
    const Window* const w = ownWindow(native.top);
    if (w && w->has(WS_MINIMIZE) && native.windowStates() & Qt::WindowMinimized
        && int32_t(desktopTime() - native.quietUntil) > 0)
        PostMessage(w->id, WM_SYSCOMMAND, SC_RESTORE, 0);
}

}

const std::vector<Native*>& natives() { return allNatives(); }

Native* nativeOf(QWindow* window)
{
    for (Native* n : allNatives())
        if (n == window)
            return n;
    return nullptr;
}

Native* nativeOf(std::optional<uint32_t> ofDesktop)
{
    for (Native* n : allNatives())
        if (ofDesktop && n->isVisible() && n->winId() == *ofDesktop)
            return n;
    return nullptr;
}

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

void Native::setFlags(Qt::WindowFlags flags)
{
    QWindow::setFlags(flags);
    hearHeldKeys(*this);  // Qt has forgotten it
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
    // On another monitor Qt begins with an empty picture.
    if (const double before = std::exchange(shownAt_, devicePixelRatio()); before != shownAt_)
        region = all;
    if (devicePixelRatio() != std::floor(devicePixelRatio()))
        region = inWholePixels(region) & all;
    if (store_.size() != size())
        store_.resize(size());
    caret = caretOn(*this);
    store_.beginPaint(region);
    {
        QPainter painter(store_.paintDevice());
        painter.setCompositionMode(QPainter::CompositionMode_Source);
        Surface& shown = surface->finest();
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
    const bool isClick = event->type() == QEvent::MouseButtonPress, isKey = event->type() == QEvent::KeyPress;
    const bool unheard = (isClick && !hearsClick(static_cast<QMouseEvent*>(event)->timestamp()))
        || (isKey && !isHeard(*static_cast<QKeyEvent*>(event)));
    // While another program has it, the mouse tells of its keys, too, but not of their end.
    const bool hasKeyboard = desktopFrames() && QGuiApplication::focusWindow();
    if (event->isInputEvent() && event->type() != QEvent::Enter && hasKeyboard)
        modifiersAre(*static_cast<QInputEvent*>(event));
    if (!unheard && (isClick || isKey)) {
        noteUserActs(static_cast<QInputEvent*>(event)->timestamp());
        restoreUnderUser(*this);
    }
    switch (event->type()) {
    case QEvent::Expose:
        // A new one is seen with what the program draws first, and not white before.
        if (isExposed() && surface && (shownAt_ || !surface->dirty.isEmpty())) {
            surface->dirty = QRect(0, 0, surface->width, surface->height);
            showDirty();
        }
        return true;
    case QEvent::WindowStateChange:
        fillsScreen = windowStates() & filling;
        [[fallthrough]];
    case QEvent::Move:
    case QEvent::Resize:
        changed = true;
        queueOfThread().arrived();
        break;
    case QEvent::PlatformSurface:
        hearHeldKeys(*this);
        break;
    case QEvent::FocusIn:
        hasOthersKeys = int32_t(besideUntil - desktopTime()) > 0;
        break;
    case QEvent::Close:
        event->ignore();
        noteAct();
        noteClosingAsked(*this);
        noteAnswer();  // what is asked now is for him
        if (!closeAsked)
            closeAsked.emplace();
        queueOfThread().arrived();
        return true;
    case QEvent::Enter:
        pointerIn = this;
        return true;
    case QEvent::Leave:
        if (pointerIn == this)
            pointerIn = nullptr;
        noteUnderPointer(0, HTNOWHERE, {});
        queueOfThread().arrived();
        return true;
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseMove: {
        const auto* mouse = static_cast<QMouseEvent*>(event);
        uint32_t message = WM_MOUSEMOVE;
        otherButtonsAre(*mouse);
        if (event->type() != QEvent::MouseMove) {
            const Qt::MouseButton button = mouse->button();
            if (button != Qt::LeftButton && button != Qt::RightButton && button != Qt::MiddleButton)
                return true;
            message = (button == Qt::LeftButton        ? WM_LBUTTONDOWN
                           : button == Qt::RightButton ? WM_RBUTTONDOWN
                                                       : WM_MBUTTONDOWN)
                + (event->type() == QEvent::MouseButtonRelease);
        }
        PostInput({.top = top,
                   .message = message,
                   .key = heldIn(*mouse),
                   .unheard = unheard,
                   .characters = {},
                   .screen = onScreen(*this, *mouse),
                   .pressedAt = IsTestClock() ? 0 : uint32_t(mouse->timestamp())});
        return true;
    }
    case QEvent::Wheel: {
        // A touch pad sends small pieces.
        const auto* wheel = static_cast<QWheelEvent*>(event);
        queueOfThread().menuKey = 0;  // Alt was for it
        const QPoint turned = wheel->angleDelta();
        // By a touch pad, a wheel that tilts, or with Shift.
        const bool tilts = std::abs(turned.x()) > std::abs(turned.y());
        const bool isSideways = tilts || wheel->modifiers() & Qt::ShiftModifier;
        const int distance = std::exchange(wheelRest, 0) + (tilts ? turned.x() : turned.y());
        wheelRest = distance % wheelLine;
        if (distance / wheelLine && !wheel->buttons())
            PostInput(
                {.top = top,
                 .message = WM_MOUSEWHEEL,
                 .key = MAKELONG(heldIn(*wheel) | (isSideways ? wheelSideways : 0), uintptr_t(distance - wheelRest)),
                 .characters = {},
                 .screen = onScreen(*this, *wheel)});
        return true;
    }
    case QEvent::MouseButtonDblClick:
        // Comes beside the second press; ours are made when the press is taken.
        return true;
    case QEvent::KeyRelease:
    case QEvent::KeyPress:
        postKey(top, *static_cast<QKeyEvent*>(event), unheard);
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
        const QString text = static_cast<QInputMethodEvent*>(event)->commitString();
        event->accept();
        if (!text.isEmpty() && hearsKey(true))
            postComposed(top, text);
        return true;
    }
    default:
        break;
    }
    return QWindow::event(event);
}

void captureChanged(Queue& queue)
{
    // There the window that was pressed holds the mouse by itself.
    if (!queue.ui || !desktopFrames() || isWayland())
        return;
    static HWND grabbing = 0;
    const Window* const holder = ownWindow(queue.capture);
    const Window* const w = holder ? &topOf(*holder) : nullptr;
    const HWND wanted = w && w->native && mayHoldMouse() ? w->id : 0;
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

}
