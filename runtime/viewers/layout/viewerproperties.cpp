// The properties of a viewer that live in its window. What a screen lock has put off reads as
// if it had been done.

#include "runtime/viewers/viewerprops.h"

#include "base/store/objectvalues.h"
#include "base/tables/objectclass.h"
#include "base/value/stack.h"
#include "pcode/property.h"
#include "platform/attention.h"
#include "platform/input.h"
#include "platform/process.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/inner/layout.h"
#include "runtime/viewers/needs.h"
#include "util/units.h"

#include <bit>

namespace runtime {
namespace {

// Answers reads and writes of a viewer's properties. ViewerGetProp and ViewerSetProp find the open
// viewer of an object and hand over to the switches in get and set. An empty optional from these
// means that the property isn't supported, and becomes a script error, while 0 and false are
// answers like others. Size, position and parent are looked up in viewer.pending before the window
// is asked. The pointer functions share two memories across all viewers: the place last told to
// scripts, and the last move.
ARG packedSize(SIZE size) { return MAKELONG(size.cx, size.cy); }

SIZE frameSize(VIEWER& viewer)
{
    // A pending frame size wins over a pending client size, as no conversion is needed.
    if (viewer.pending.size)
        return *viewer.pending.size;
    // While the window is minimized or maximized, a client size that waits says nothing about the
    // present frame, so the real rectangle is read.
    if (viewer.pending.clientSize && !IsIconic(viewer.hwndFrame) && !IsZoomed(viewer.hwndFrame))
        return frameSizeFor(viewer, *viewer.pending.clientSize);
    return sizeOf(frameRectOf(viewer));
}

POINT framePosition(VIEWER& viewer)
{
    // A centred viewer's place follows from its size, so a pending size already changes the
    // position that is told here.
    if (viewer.centred)
        return CentredPosition(viewer, frameSize(viewer));
    const RECT frame = frameRectOf(viewer);
    return viewer.pending.position.value_or(POINT{frame.left, frame.top});
}

SIZE clientSizeOnPage(VIEWER& viewer)
{
    const PendingChanges& pending = viewer.pending;
    // The same choice for the inner area: the pending client size, else what a pending frame size
    // would leave, else the window itself. The pixels are turned into page units last.
    const SIZE pixels = pending.clientSize ? *pending.clientSize
        : pending.size                     ? clientSizeFor(viewer, *pending.size)
                                           : clientSizeOf(viewer.hwndClient);
    return {CXTtoPXT(pixels.cx), CYTtoPYT(pixels.cy)};
}

// From a page that he doesn't trust the user must get away, also into another program.
bool isPointerForScript(POINT screen)
{
    // To others it makes no difference, and the desktop takes its time to answer.
    return !environment.isGuests || (IsClientWindow(WindowFromPoint(screen)) && !IsUserElsewhere());
}

POINT pointerForScript(const VIEWER& viewer)
{
    // In screen coordinates and shared by all viewers. While the pointer is where scripts may not
    // follow it, they keep hearing this older place, converted afresh for the viewer that is
    // asked.
    static POINT lastTold;
    POINT now;
    GetCursorPos(&now);
    if (isPointerForScript(now))
        lastTold = now;
    POINT point = lastTold;
    ScreenToClient(viewer.hwndClient, &point);
    return pagePointOf(viewer, point);
}

// A pending parent of 0 is a change as well, to no parent, so the optional is asked and not
// whether the handle is zero.
HWND parentOf(const VIEWER& viewer) { return viewer.pending.parent.value_or(GetParent(viewer.hwndFrame)); }

std::optional<ARG> get(VIEWER& viewer, Property property, uint32_t size, void* buffer)
{
    const HWND frame = viewer.hwndFrame;
    switch (property) {
    case Property::Bounds: {
        // The rectangle goes into the caller's buffer, which must have room for a RECT. The size
        // isn't checked here, and the result itself is 0.
        const POINT at = framePosition(viewer);
        const SIZE extent = frameSize(viewer);
        *static_cast<RECT*>(buffer) = {at.x, at.y, at.x + extent.cx, at.y + extent.cy};
        return 0;
    }
    case Property::Caption:
        // Here size is the room in the buffer in characters with the closing zero, and the result
        // is the number copied without it.
        return SendMessage(frame, WM_GETTEXT, size, toArg(buffer));
    case Property::Position:
        return packed(framePosition(viewer));
    case Property::Size:
        return packedSize(frameSize(viewer));
    case Property::Visible:
        return IsWindowVisible(frame);
    case Property::Enabled:
        return IsWindowEnabled(frame);
    case Property::CurrentPage:
        return toArg(CdbRefVALUE(viewer.pageRef));
    case Property::WindowHandle:
    case Property::WindowHandle32:
        return frame;
    case Property::ParentHandle:
    case Property::ParentHandle32:
        return parentOf(viewer);
    case Property::ClientHandle:
    case Property::ClientHandle32:
        return viewer.hwndClient;
    case Property::State:
        return toArg(viewer.state);
    case Property::Type:
        return (GetWindowLong(frame, GWL_STYLE) & WS_CHILD) != 0;
    case Property::IsOpen:
        return true;
    case Property::ModalMode:
        return viewer.modalMode;
    case Property::ClientSize:
        return packedSize(clientSizeOnPage(viewer));
    case Property::OnBackground:
        return !viewer.onPage;
    case Property::Magnification:
        return viewer.magnification;
    case Property::MousePosition:
        return packed(pointerForScript(viewer));
    case Property::Rulers:
        return false;
    case Property::LockScreen:
        return viewer.lockScreen;
    case Property::TileOrder:
        return TileIndex(viewer);
    case Property::PageScroll:
        return packed(ViewerExtentToPage(viewer));
    case Property::ParentWindow:
        return toArg(ViewerObjectOfWindow(parentOf(viewer)));
    case Property::FailedAuthorPassword:
        return viewer.failedAuthorPassword;
    case Property::HiddenByHideOnReader:
        return viewer.hiddenByHideOnReader;
    default:
        // The properties that belong to the focus are tried last. When they don't know it either,
        // the empty answer below reports it as unsupported.
        if (const std::optional<VALUE> value = getFocusProperty(viewer, property))
            return toArg(*value);
        return {};
    }
}

bool isNatural(SIZE size)
{
    if (size.cx >= 0 && size.cy >= 0)
        return true;
    // The error names one number only, the width first: for -3 by -5 it is -3.
    raiseError(SeverityNumber, ScriptError::NumberNotANaturalInt, size.cx < 0 ? size.cx : size.cy);
    return false;
}

bool setBounds(VIEWER& viewer, RECT& bounds)
{
    // The caller's own rectangle is corrected along with the viewer. Left and top stay, so when a
    // width is clamped to 800 and left is 10, right becomes 810.
    const SIZE size = ClampViewerSize(viewer, sizeOf(bounds));
    bounds.right = bounds.left + size.cx;
    bounds.bottom = bounds.top + size.cy;
    SetViewerGeometry(viewer, POINT{bounds.left, bounds.top}, size);
    return true;
}

bool setClientSize(VIEWER& viewer, POINT onPage)
{
    if (!isNatural({onPage.x, onPage.y}))
        return false;
    // The size comes in page units and is kept in pixels. A centred viewer is to stay centred with
    // its new size.
    SetViewerClientSize(viewer, {PXTtoCXT(onPage.x), PYTtoCYT(onPage.y)}, viewer.centred);
    // A running script may keep paint messages waiting for long, so the window is painted at once,
    // except while a screen lock is being ended.
    if (scriptRuns() && !isEndingScreenLock())
        UpdateWindow(viewer.hwndClient);
    return true;
}

bool setCurrentPage(VIEWER& viewer, VALUE page)
{
    page = referenceToName(page);
    // After references have been turned into names, anything but a page is refused before the
    // current viewer is touched.
    if (kindOf(page) != KindCdbLayer || classOfReference(page) != ObjectClass::Page)
        return false;
    const CurrentViewerKept before;
    SetCurrentViewer(&viewer);
    return ViewerGoToObject(page, viewer);
}

bool setMagnification(VIEWER& viewer, uint32_t value, POINT centre)
{
    constexpr uint16_t most = 16;
    const uint16_t power = LOWORD(value);
    // Exactly one bit may be set, which leaves 1, 2, 4, 8 and 16. 0 has no bit, 12 has two, and 32
    // is beyond the most.
    if (!std::has_single_bit(power) || power > most)
        return failScript(SeverityNumber, ScriptError::BadMagnification);
    // With keepsCentre in the value, the centre that was passed is ignored and none is handed on.
    SetViewerMagnification(viewer, power, value & keepsCentre ? std::nullopt : std::optional(centre));
    return true;
}

// By a script or by him since, as far as scripts have met it.
struct {
    POINT at;
    uint32_t when = 0;
    // Empty until a move by him has been noticed. It isn't cleared when he rests: its age alone
    // decides.
    std::optional<uint32_t> byUser;
} lastMove;

// A page that sets the pointer again and again would hold him there. Who moves it himself wins, until he rests.
bool isMovedByUser(POINT now, uint32_t when)
{
    constexpr uint32_t rest = 500;
    // A pointer that isn't where it was last seen counts as his move only if scripts looked less
    // than 500 ms ago. Seen at (100,100) at tick 1000 and at (130,100) at tick 1200, it sets
    // byUser to 1200, and he keeps the pointer until tick 1700 unless he moves again. The unsigned
    // differences stay right when the tick count wraps.
    if (now != lastMove.at && when - lastMove.when < rest)
        lastMove.byUser = when;
    lastMove.at = now;
    lastMove.when = when;
    return lastMove.byUser && when - *lastMove.byUser < rest;
}

void movePointer(const VIEWER& viewer, POINT page)
{
    POINT now;
    GetCursorPos(&now);
    // The call also records the present place and time, so it must come before any of the other
    // reasons to give up.
    if (environment.isGuests && isMovedByUser(now, GetTickCount()))
        return;
    POINT point = clientPointOf(viewer, page);
    ClientToScreen(viewer.hwndClient, &point);
    // His next click is to land where he sees it coming.
    if (!isPointerForScript(now) || !isPointerForScript(point))
        return;
    SetCursorPos(point.x, point.y);
    // Only there the desktop tells whether another program's window lies in front.
    if (!isPointerForScript(point))
        SetCursorPos(now.x, now.y);
    // The system may keep the pointer within the screen, so the place is read back. With the
    // wanted place instead, the next call could take the difference for a move by the user.
    GetCursorPos(&lastMove.at);
}

void setLockScreen(VIEWER& viewer, bool lock)
{
    // Asking for the state that it already has does nothing, so repeated locks by a script need
    // only one unlock.
    if (lock == viewer.lockScreen)
        return;
    // While state.lockScreen is set, only the viewer's own flag changes, and nothing is locked or
    // unlocked here.
    if (state.lockScreen)
        viewer.lockScreen = lock;
    else if (lock)
        ViewerLockScreen(viewer, ScreenLock::ByScript);
    else
        ViewerUnlockScreen(viewer);
}

bool setParentWindow(VIEWER& viewer, VALUE object)
{
    if (object == emptyValue)
        return SetViewerParent(viewer, 0);
    const VIEWER* const parent = ViewerFromVALUE(object);
    if (!parent)
        return failScript(SeverityValue, ScriptError::NotAParentWindow, object);
    // An untiled child lies on the parent's page and so goes into its client window. Tiles and the
    // other types of viewers belong to the frame.
    const bool onPage = viewer.viewerType == ViewerType::Child && !viewer.tiling.parent;
    return SetViewerParent(viewer, onPage ? parent->hwndClient : parent->hwndFrame);
}

// True means done, false refused, and empty that no such property can be set. Some properties use
// flags as a second value: the y of a position, the height of a size, the centre of a
// magnification.
std::optional<bool> set(VIEWER& viewer, Property property, ARG value, ARG flags)
{
    switch (property) {
    case Property::Bounds:
        return setBounds(viewer, *pointerIn<RECT>(value));
    case Property::Position:
        // The empty size leaves the present one alone, as the empty position does when only the
        // size is set.
        SetViewerGeometry(viewer, POINT{LONG(value), LONG(flags)}, {});
        break;
    case Property::Size:
        if (!isNatural({LONG(value), LONG(flags)}))
            return false;
        SetViewerGeometry(viewer, {}, SIZE{LONG(value), LONG(flags)});
        break;
    case Property::Visible:
        // Other bits of flags are dropped, and only these two reach setVisible.
        return setVisible(viewer, value != 0, flags & (showWithoutActivating | showFromMainViewer));
    case Property::Enabled:
        EnableWindow(viewer.hwndFrame, value != 0);
        // A disabled child leaves the keys to the window that it lies in.
        if (!GetFocus())
            SetFocus(GetActiveWindow());
        break;
    case Property::CurrentPage:
        return setCurrentPage(viewer, valueIn(value));
    case Property::ParentHandle:
    case Property::ParentHandle32:
        return SetViewerParent(viewer, HWND(value));
    case Property::State:
        return SetViewerState(viewer, ViewerState(value), true);
    case Property::ModalMode:
        return showModal(viewer, uint16_t(value));
    case Property::ClientSize:
        return setClientSize(viewer, pointIn(value));
    case Property::OnBackground:
        return ViewerSwitchLayer(value != 0, true, viewer);
    case Property::Magnification:
        return setMagnification(viewer, uint32_t(value), pointIn(flags));
    case Property::MousePosition:
        movePointer(viewer, pointIn(value));
        break;
    case Property::Rulers:
        break;
    case Property::LockScreen:
        setLockScreen(viewer, value != 0);
        break;
    case Property::TileOrder:
        SetTileOrder(viewer, uint16_t(value));
        break;
    case Property::PageScroll:
        return ScrollViewerTo(viewer, pointIn(value));
    case Property::ParentWindow:
        return setParentWindow(viewer, valueIn(value));
    case Property::HiddenByHideOnReader:
        viewer.hiddenByHideOnReader = value != 0;
        break;
    default:
        return setFocusProperty(viewer, property, value);
    }
    return true;
}

}

bool ViewerGetProp(ARG* result, VALUE object, Property property, uint32_t size, void* buffer)
{
    *result = 0;
    VIEWER* const viewer = ViewerFromVALUE(object);
    if (!viewer) {
        // For a viewer that isn't open these succeed with the 0 stored above: not visible, not
        // open, no window. Any other property is an error.
        return property == Property::Visible || property == Property::IsOpen || property == Property::WindowHandle
            || property == Property::WindowHandle32 || failScript(SeverityValue, ScriptError::WindowNotOpen, object);
    }
    const std::optional<ARG> value = get(*viewer, property, size, buffer);
    if (!value)
        return failScript(SeverityValue, ScriptError::PropertyNotSupported, object);
    *result = *value;
    return true;
}

bool ViewerSetProp(HWND* frame, VALUE object, Property property, ARG value, ARG flags)
{
    VIEWER* viewer = ViewerFromVALUE(object);
    // Visible is the one property that can be set on a closed viewer. Hiding it is done already,
    // and showing it opens it first.
    if (!viewer && property != Property::Visible)
        return failScript(SeverityValue, ScriptError::WindowNotOpen, object);
    if (!viewer && !value)
        return true;
    if (!viewer) {
        const CurrentViewerKept before;
        // After opening, the viewer still goes through set below, so that its visibility and the
        // flags are applied as for one that was open.
        viewer = ViewerFromWindow(OpenViewer(object, flags & showFromMainViewer ? mainViewer() : currentViewer()));
        if (!viewer)
            return false;
    }
    // The frame is handed out before the property is set, so the caller has it even when that
    // fails.
    if (frame)
        *frame = viewer->hwndFrame;
    const std::optional<bool> done = set(*viewer, property, value, flags);
    return done ? *done : failScript(SeverityValue, ScriptError::PropertyNotSupported, object);
}

VALUE openViewerList()
{
    const HeapSection section(environment.heap);
    VALUE list;
    if (!VALUEnewSTACK(&environment, &list, 0))
        return noValue;
    // Viewers without an object are left out. If one can't be added, the whole list is given up
    // and noValue returned, not a shorter list.
    for (const VIEWER& viewer : Viewers())
        if (const VALUE object = ViewerObjectOfWindow(viewer.hwndFrame);
            object != emptyValue && !STACKpushOne(&environment, list, object))
            return noValue;
    return list;
}

}
