// The states in which a viewer follows the mouse: Idle, until a button goes down; then
// TextTrack for the text of a field and ButtonTrack for everything else, until it comes up.
//
// A state answers true while the button is held. Every MouseEnter is followed by one
// MouseLeave, and the messages of a press all go to the object on which it began.

#include "runtime/viewers/inner/input.h"

#include "base/store/inplace.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "base/value/value.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "platform/input.h"
#include "platform/process.h"
#include "runtime/shared/errorbox.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/inplaceframe.h"
#include "runtime/viewers/keyboard.h"
#include "runtime/viewers/statusbar.h"

namespace runtime {

// Turns the mouse, key and timer events of a viewer into messages for scripts and store, by a
// state that runState looks up for each event. In Idle, move keeps viewer.mouse.hit up to date and
// pairs MouseEnter with MouseLeave; press calls it first and then begins TextTrack or ButtonTrack.
// A script may reset the tracking or close the viewer at such a step, so the steps answer false to
// stop what follows. The hit owns its reference, and pointerOwner, shared by all viewers, is the
// window whose object has been entered.
HWND pointerOwner = 0;

namespace {

using State = MouseTracking::State;

PageOnShow pageOnShow(const VIEWER& viewer) { return {viewer.bookRef, viewer.pageQuery}; }

// So long after a press it is still a click, and nothing repeats.
bool isQuiet(MouseTracking& mouse)
{
    constexpr uint32_t quietMilliseconds = 275;
    // Unsigned subtraction holds when the tick count wraps. A press at 1000 is quiet up to 1274;
    // at 1275 the flag is cleared and stays so until the next press.
    if (mouse.quietAfterPress && GetTickCount() - mouse.pressTick >= quietMilliseconds)
        mouse.quietAfterPress = false;
    return mouse.quietAfterPress;
}

void beginQuiet(MouseTracking& mouse)
{
    mouse.pressTick = GetTickCount();
    mouse.quietAfterPress = true;
}

bool isHeld(const MouseTracking& mouse) { return mouse.state == State::TextTrack || mouse.state == State::ButtonTrack; }

// Unless a script has reset the tracking, which then stays as the script left it.
bool endPress(MouseTracking& mouse)
{
    if (isHeld(mouse))
        mouse.state = State::Idle;
    // The false is for callers to pass on as the answer of the state: the button is no longer
    // held.
    return false;
}

Reference takeHit(VIEWER& viewer) { return Reference(std::exchange(viewer.mouse.hit.objectRef, noValue)); }

bool hitHasFocus(VIEWER& viewer) { return viewer.mouse.hit.objectRef == ViewerFocusVALUE(viewer); }

// A field has the focus only for as long as its scroll bar is held.
bool borrowsFocus(const HITINFO& hit) { return hit.part == HitPart::ScrollBar && !hit.hasFocus; }

// Empty means that the hit test failed, which is not the same as being elsewhere. Two values of
// noValue are equal, so a press on the bare page is still over its hit when released on the bare
// page.
std::optional<bool> isOverHit(POINT point, VIEWER& viewer)
{
    HITINFO hit;
    if (!HitTestPoint(point, hit, viewer))
        return {};
    return *Reference(hit.objectRef) == viewer.mouse.hit.objectRef;
}

void setActivation(VIEWER& viewer, Activation activation)
{
    if (hasFocusObject(viewer))
        SetFocusState({.activation = activation}, viewer);
}

void reset(VIEWER& viewer, State state)
{
    // Makes a tracked call that is still running further out answer false, so its caller stops
    // instead of going on with the old press.
    viewer.mouse.generation++;
    viewer.mouse.state = state;
    viewer.ticksWanted = false;
    ClearPressedLook(viewer);
}

bool leaveAll(VIEWER& viewer)
{
    cancelDrag(viewer);
    // Comes before the hit is emptied, since taking back the pressed look needs its object.
    reset(viewer, State::Start);
    CdbDerefVALUE(std::exchange(viewer.mouse.hit, {}).objectRef);
    SetFocusState(dropFocus, viewer);
    return false;
}

bool stop(VIEWER& viewer)
{
    // Asked before reset, which overwrites the state.
    const bool borrowed = viewer.mouse.state == State::TextTrack && borrowsFocus(viewer.mouse.hit);
    reset(viewer, State::Idle);
    if (borrowed)
        SetFocusState(dropFocus, viewer);
    else
        setActivation(viewer, Activation::Resting);
    return false;
}

// Moving.

bool leaveObject(POINT point)
{
    // Cleared before the script runs, so a second leaving that it causes finds no owner and sends
    // no second MouseLeave.
    VIEWER* const owner = ViewerFromWindow(std::exchange(pointerOwner, 0));
    const Reference left = owner ? takeHit(*owner) : Reference();
    // While its handler waits for another viewer, the press goes on.
    if (owner && isHeld(owner->mouse))
        owner->mouse.hit.objectRef = CdbRefVALUE(*left);
    return !left || SendMouseMessage(*left, ScriptMessage::MouseLeave, point, *owner);
}

void pointerLeft(POINT point, VIEWER& viewer)
{
    HITINFO& hit = viewer.mouse.hit;
    if (viewer.focus.objectClass != ObjectClass::ComboBox || !viewer.focus.openList) {
        leaveObject(point);
    } else if (hit.objectRef == noValue) {
        // The list that has dropped down counts as the combo box.
        hit.objectRef = CdbRefVALUE(ViewerFocusVALUE(viewer));
        pointerOwner = viewer.hwndClient;
        SendMouseMessage(hit.objectRef, ScriptMessage::MouseEnter, point, viewer);
    }
}

// True lets press go on, also over the bare page. The new hit is stored even if leaving failed;
// pointerOwner is then not set, so the next move drops that hit and enters the object afresh.
bool move(const InputEvent& event, VIEWER& viewer)
{
    // Left during a press.
    if (pointerOwner != viewer.hwndClient)
        takeHit(viewer);
    HITINFO found;
    if (!HitTestPoint(event.point(), found, viewer))
        return false;
    Reference object(std::exchange(found.objectRef, noValue));
    const bool enters = object && *object != viewer.mouse.hit.objectRef;
    SetViewerCursorCode(viewer, cursorOver(found));

    // On the same object nothing is left, but the hit is still replaced below, because its part
    // and state may have changed.
    const bool left = (object && !enters) || leaveObject(event.point());
    if (viewer.closed)
        return false;
    found.objectRef = object.release();
    CdbDerefVALUE(std::exchange(viewer.mouse.hit, found).objectRef);
    if (found.objectRef == noValue || !left)
        return left;

    pointerOwner = viewer.hwndClient;
    // An object that handles the mouse itself gets the move before MouseEnter. If that fails, it
    // stops a press just when the object was being entered.
    if (hitHandlesMouse(viewer) && !SendNativeMouse({WM_MOUSEMOVE, event.wParam, event.lParam}, false, viewer))
        return !enters;
    return !enters || SendMouseMessage(viewer.mouse.hit.objectRef, ScriptMessage::MouseEnter, event.point(), viewer);
}

// Pressing.

ScriptMessage messageFor(uint32_t code)
{
    switch (code) {
    case WM_LBUTTONDOWN:
        return ScriptMessage::ButtonDown;
    case WM_LBUTTONDBLCLK:
        return ScriptMessage::ButtonDoubleClick;
    case WM_LBUTTONUP:
        return ScriptMessage::ButtonUp;
    case WM_RBUTTONDOWN:
        return ScriptMessage::RightButtonDown;
    case WM_RBUTTONDBLCLK:
        return ScriptMessage::RightButtonDoubleClick;
    case WM_RBUTTONUP:
        return ScriptMessage::RightButtonUp;
    default:
        // A move while a button is held has no case of its own here and becomes ButtonStillDown.
        return ScriptMessage::ButtonStillDown;
    }
}

bool tellHit(const InputEvent& event, VIEWER& viewer, bool releasedOver = false)
{
    if (hitHandlesMouse(viewer))
        return SendNativeMouse(event, releasedOver, viewer);
    return SendMouseMessage(viewer.mouse.hit.objectRef, messageFor(event.code), event.point(), viewer);
}

// The store decides whether that was a click, and tells by Notice::ObjectEvent. A page that has come since the press
// isn't clicked.
void tellClick(VALUE object, PageOnShow pageOfPress, const InputEvent& release, VIEWER& viewer)
{
    // The page is compared for a click on the bare page alone; an object is told even if its own
    // ButtonUp has turned the page.
    if (object != noValue || pageOfPress == pageOnShow(viewer))
        trackedSend(object, StoreMessage::MouseUp, release.lParam, ARG(release.wParam), viewer);
}

// The text engine's answer holds the lines that it has scrolled.
bool tellScrolled(uint32_t answer, VIEWER& viewer)
{
    constexpr uint16_t notScrolled = 0xFFFF;
    if (HIWORD(answer) == notScrolled)
        return true;
    return SendTrackedMessage(viewer.mouse.hit.objectRef, ScriptMessage::TextScrolled,
                              {makeValue(KindInteger, HIWORD(answer))}, viewer)
        && hitHasFocus(viewer);
}

// What the part that was pressed does before the button is held.
bool beginTextPart(const InputEvent& event, uint32_t answer, VIEWER& viewer)
{
    constexpr uint16_t dropsDown = 1;
    const HITINFO& hit = viewer.mouse.hit;
    if (hit.part == HitPart::ScrollBar)
        return tellScrolled(answer, viewer);
    if (hit.part == HitPart::List)
        return SendMouseMessage(hit.objectRef, messageFor(event.code), event.point(), viewer) && hitHasFocus(viewer);
    if (hit.objectClass != ObjectClass::ComboBox || HIWORD(answer) != dropsDown)
        return true;
    // The list has the mouse from now on.
    trackedSend(hit.objectRef, StoreMessage::OpenDropDown, viewer.instance, 0, viewer);
    // Not a failure: false ends the press here, so TextTrack doesn't compete with the list.
    return false;
}

bool pressText(const InputEvent& event, VIEWER& viewer)
{
    MouseTracking& mouse = viewer.mouse;
    // Emptied so that the release of a press that is refused here doesn't match the page and count
    // as a click on it.
    mouse.pageOfPress = {};
    const bool hadFocus = mouse.hit.hasFocus;
    if (!hadFocus) {
        if (!SetFocusState({}, viewer))
            return false;
        if (!SetFocusState({.leave = true, .move = FocusMove::ToHit}, viewer)) {
            SetFocusState({.activation = Activation::ByActiveWindow}, viewer);
            return false;
        }
    }

    // A magnified combo box can't drop its list.
    std::optional<uint32_t> answer;
    if (mouse.hit.objectClass != ObjectClass::ComboBox || viewer.magnification == 1) {
        mouse.pressKeys = uint32_t(event.wParam);
        mouse.pressPoint = event.point();
        answer = SendFocusInput(event.code == WM_LBUTTONDOWN ? FocusCommand::MouseDown : FocusCommand::DoubleClick,
                                event.lParam, ARG(event.wParam), viewer);
        if (!answer || !LOWORD(*answer))
            return false;
    }

    // Set before the scripts of entering run, so that they can reset it; endPress then leaves an
    // unheld state alone.
    mouse.state = State::TextTrack;
    if (!hadFocus && mouse.hit.part != HitPart::ScrollBar && !SetFocusState(enterFocusAgain, viewer))
        return endPress(mouse);
    if (!hitHasFocus(viewer) || (answer && !beginTextPart(event, *answer, viewer)))
        return endPress(mouse);
    mouse.press = event.code;
    mouse.focusAbort = 0;
    // Begins after the scripts, so a slow handler doesn't use up the quiet time.
    beginQuiet(mouse);
    return true;
}

bool pressObject(const InputEvent& event, VIEWER& viewer)
{
    MouseTracking& mouse = viewer.mouse;
    // The look begins with a plain left press. After a double click it comes with a later move
    // over the object, by moveHeld.
    if (event.code == WM_LBUTTONDOWN && !ShowPressedLook(viewer))
        return false;
    mouse.state = State::ButtonTrack;
    mouse.press = event.code;
    // The handler may answer well and still have ended the press, so the state is looked at too.
    if (!tellHit(event, viewer) || mouse.state != State::ButtonTrack) {
        ClearPressedLook(viewer);
        return endPress(mouse);
    }
    beginQuiet(mouse);
    return true;
}

void unselectLayer(VIEWER& viewer)
{
    if (viewer.selection.kind != int32_t(ObjectClass::Page))
        return;
    STATUS status;
    CdbSendSelect(&status, viewer.instance, SelectCommand::SelectNone, 0, 0);
    if (viewer.statusBar.window)
        StatusBarRefresh(viewer, wholeStatusBar);
}

// Nothing is painted while the button is held, so what the object uncovers is painted now.
void endEditingInPlace(const VIEWER& viewer)
{
    // Asked first, because after the deactivation the answer would be no.
    const bool wasActive = IsInPlaceActive(viewer.instance);
    STATUS status;
    CdbDeactivateOLEServer(&status, viewer.instance);
    if (wasActive)
        UpdateWindow(viewer.hwndClient);
}

bool press(const InputEvent& event, VIEWER& viewer)
{
    // Taken before move, whose scripts may turn the page: the release then finds another page and
    // is no click on it.
    viewer.mouse.pageOfPress = pageOnShow(viewer);
    endEditingInPlace(viewer);
    // The button may go down without a move before it. This brings the hit up to date and sends
    // MouseEnter ahead of ButtonDown.
    if (!move(event, viewer))
        return false;
    if (releaseOf(event.code) == WM_RBUTTONUP)
        return pressObject(event, viewer);

    const HITINFO& hit = viewer.mouse.hit;
    // Stays empty where the press is to leave the focus alone: on a button that has it or takes
    // none, on locked text, and on objects of other classes.
    std::optional<FocusRequest> focus;
    if (hit.objectRef == noValue) {
        unselectLayer(viewer);
        focus = leaveAndDropFocus;
    } else if (hit.objectClass == ObjectClass::Button && !hit.hasFocus) {
        if (!hit.enabled)
            return false;
        if (!hit.takesNoFocus)
            focus = {.leave = true, .move = FocusMove::ToHit, .activation = Activation::ByActiveWindow, .enter = true};
    } else if (isTextClass(hit.objectClass)) {
        if (!hit.enabled)
            return false;
        if (hit.part != HitPart::LockedText)
            return pressText(event, viewer);
    }
    return (!focus || SetFocusState(*focus, viewer)) && pressObject(event, viewer);
}

// The button went down somewhere else, or on something that didn't want it.
void releaseUntracked(const InputEvent& event, VIEWER& viewer)
{
    const PageOnShow pageOfPress = std::exchange(viewer.mouse.pageOfPress, {});
    releaseTrackingCapture();
    const bool told = hitHandlesMouse(viewer)
        ? SendNativeMouse(event, false, viewer)
        : SendMouseMessage(noValue, messageFor(event.code), event.point(), viewer);
    // The release after a tracked double click is no further click on the page.
    if (told && event.code == WM_LBUTTONUP && viewer.mouse.hit.objectRef == noValue
        && viewer.mouse.press != WM_LBUTTONDBLCLK)
        tellClick(noValue, pageOfPress, event, viewer);
}

// A page whose handler shows an error box isn't asked again before it is entered anew: there would be no end of boxes.
void tick(VIEWER& viewer)
{
    if (viewer.noPageYet)
        return;
    // Marked before the script runs, so a tick that comes amid FirstIdle isn't the first again.
    const bool first = !std::exchange(viewer.firstIdleSent, true);
    if (!first && viewer.idleFailed)
        return;
    const uint32_t boxes = errorBoxesShown;
    SendTrackedMessage(noValue, first ? ScriptMessage::FirstIdle : ScriptMessage::Idle, {}, viewer);
    viewer.idleFailed = errorBoxesShown != boxes;
}

bool idle(const InputEvent& event, VIEWER& viewer)
{
    switch (event.code) {
    case WM_ACTIVATEAPP:
        setActivation(viewer, event.wParam ? Activation::Resting : Activation::Inactive);
        break;
    case WM_NCMOUSEMOVE:
        pointerLeft(event.point(), viewer);
        break;
    case WM_KEYDOWN:
    case WM_KEYUP:
    case WM_CHAR:
        RouteKeyMessage(event, viewer);
        break;
    case WM_TIMER:
        tick(viewer);
        break;
    case WM_MENUCHAR: {
        // The request lives with whoever sent the event; the answer is written back into it, since
        // the states answer just whether a button is held.
        auto& request = *pointerIn<MenuCharRequest>(ARG(event.wParam));
        request.answer = MnemonicRequest(request.window, request.letters);
        break;
    }
    case WM_MOUSEMOVE:
        move(event, viewer);
        break;
    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK:
    case WM_RBUTTONDOWN:
    case WM_RBUTTONDBLCLK:
        return press(event, viewer);
    case WM_LBUTTONUP:
    case WM_RBUTTONUP:
        releaseUntracked(event, viewer);
        break;
    case MouseLeaveAll:
        return leaveAll(viewer);
    case MouseStop:
        return stop(viewer);
    case MouseActivate:
        viewer.ticksWanted = true;
        setActivation(viewer, Activation::Active);
        RequestMouseSync();
        break;
    case MouseRefreshFocus:
        RequestMouseSync();
        RefreshFocusState(viewer);
        break;
    case MouseDropFocus:
        SetFocusState(leaveAndDropFocus, viewer);
        break;
    }
    return false;
}

// A button is held on an object.

bool moveHeld(const InputEvent& event, VIEWER& viewer)
{
    MouseTracking& mouse = viewer.mouse;
    const std::optional<bool> over = isOverHit(event.point(), viewer);
    // The look follows the left button: dragged off a highlighted button it goes, dragged back it
    // returns. An object without highlight keeps pressedLook at false, and ShowPressedLook changes
    // nothing on it.
    if (over && releaseOf(mouse.press) == WM_LBUTTONUP && *over != mouse.pressedLook)
        *over ? ShowPressedLook(viewer) : ClearPressedLook(viewer);
    // The object hears of the move even when the pointer is beyond it. An empty answer ends the
    // press.
    if (over && tellHit(event, viewer))
        return mouse.state == State::ButtonTrack;
    ClearPressedLook(viewer);
    return endPress(mouse);
}

void release(const InputEvent& event, VIEWER& viewer)
{
    MouseTracking& mouse = viewer.mouse;
    // A right button counts as released over the object without a test.
    const bool over = event.code == WM_RBUTTONUP || isOverHit(event.point(), viewer).value_or(false);
    const bool clicks = over && mouse.press == WM_LBUTTONDOWN;
    const PageOnShow pageOfPress = std::exchange(mouse.pageOfPress, {});
    releaseTrackingCapture();
    if (viewer.closed)
        return;
    RequestMouseSync();
    endPress(mouse);
    // Held apart from the hit, which the script of ButtonUp may replace before tellClick needs the
    // object.
    const Reference pressed(CdbRefVALUE(mouse.hit.objectRef));
    // Comes before ButtonUp is sent, so the handler finds the toggling done.
    if (clicks && pressed && mouse.hit.objectClass == ObjectClass::Button)
        trackedSet(*pressed, Property::ClickToggle, 0, viewer);
    if (ClearPressedLook(viewer) && tellHit(event, viewer, over) && clicks)
        tellClick(*pressed, pageOfPress, event, viewer);
}

bool buttonTrack(const InputEvent& event, VIEWER& viewer)
{
    switch (event.code) {
    case WM_MOUSEMOVE:
        return isQuiet(viewer.mouse) || moveHeld(event, viewer);
    case WM_LBUTTONUP:
    case WM_RBUTTONUP:
        if (event.code != releaseOf(viewer.mouse.press))
            break;
        release(event, viewer);
        return false;
    case MouseLeaveAll:
        return leaveAll(viewer);
    case MouseStop:
        return stop(viewer);
    case MouseRefreshFocus:
        RefreshFocusState(viewer);
        break;
    // The press goes on here, while textTrack has to end it: its input goes to the focus.
    case MouseDropFocus:
        SetFocusState(leaveAndDropFocus, viewer);
        break;
    }
    return true;
}

// A button is held in a text.

// The press is broken off. With the button still down that is no click.
void releaseTextHere(VIEWER& viewer)
{
    SendFocusInput(FocusCommand::MouseUp, packed(viewer.mouse.pressPoint), viewer.mouse.pressKeys | MK_LBUTTON, viewer);
}

// Lists get the messages of an object too. False: the press has ended, and the text engine
// is not to hear of it.
bool tellList(FocusCommand request, VIEWER& viewer)
{
    MouseTracking& mouse = viewer.mouse;
    const bool released = request == FocusCommand::MouseUp;
    // Worked out before the script, which could move things, but tested last, so ButtonUp is told
    // even after a double click or beyond the list, and just the text engine is spared.
    const bool goesOn =
        !released || (isOverHit(mouse.pressPoint, viewer).value_or(false) && mouse.press == WM_LBUTTONDOWN);
    return SendMouseMessage(mouse.hit.objectRef, released ? ScriptMessage::ButtonUp : ScriptMessage::ButtonStillDown,
                            mouse.pressPoint, viewer)
        && hitHasFocus(viewer) && goesOn;
}

// A selection that is dragged beyond its text, and a held scroll arrow, go on by lines that one can follow.
bool isScrollDue(MouseTracking& mouse)
{
    constexpr uint32_t lineMilliseconds = 50;
    const uint32_t now = GetTickCount();
    // At most 20 lines a second: after a scroll at 1000, ticks up to 1049 are passed over.
    if (now - mouse.scrollTick < lineMilliseconds)
        return false;
    mouse.scrollTick = now;
    return true;
}

bool followText(FocusCommand request, VIEWER& viewer)
{
    MouseTracking& mouse = viewer.mouse;
    const bool released = request == FocusCommand::MouseUp;
    if (mouse.hit.part == HitPart::List && !tellList(request, viewer))
        return endPress(mouse);
    // Ended before the text engine is told, so a script that this sets off finds no button held.
    if (released)
        endPress(mouse);
    if (request == FocusCommand::MouseTick && !isScrollDue(mouse))
        return true;

    // A tick repeats the low word that the last move was answered with; a move and a release send
    // the point.
    const ARG where = request == FocusCommand::MouseTick ? ARG(mouse.focusAbort) : packed(mouse.pressPoint);
    const std::optional<uint32_t> answer = SendFocusInput(request, where, mouse.pressKeys, viewer);
    if (!answer) {
        if (!viewer.closed)
            SetFocusState(dropFocus, viewer);
        return endPress(mouse);
    }
    if (request == FocusCommand::MouseMove)
        mouse.focusAbort = LOWORD(*answer);
    if (mouse.hit.part == HitPart::ScrollBar && !tellScrolled(*answer, viewer))
        return endPress(mouse);
    // Comes after TextScrolled, for which the field still has to have the focus.
    if (released && borrowsFocus(mouse.hit))
        SetFocusState(dropFocus, viewer);
    return !released;
}

bool textTrack(const InputEvent& event, VIEWER& viewer)
{
    MouseTracking& mouse = viewer.mouse;
    switch (event.code) {
    case WM_TIMER:
        return isQuiet(mouse) || followText(FocusCommand::MouseTick, viewer);
    case WM_MOUSEMOVE:
    case WM_LBUTTONUP:
        mouse.pressPoint = event.point();
        mouse.pressKeys = uint32_t(event.wParam);
        return followText(event.code == WM_MOUSEMOVE ? FocusCommand::MouseMove : FocusCommand::MouseUp, viewer);
    case MouseLeaveAll:
        // Must come before leaveAll, which drops the focus that the text engine's input goes to.
        releaseTextHere(viewer);
        return leaveAll(viewer);
    case MouseStop:
        releaseTextHere(viewer);
        return stop(viewer);
    case MouseDropFocus:
        endPress(mouse);
        releaseTextHere(viewer);
        SetFocusState(leaveAndDropFocus, viewer);
        return false;
    }
    return true;
}

void start(VIEWER& viewer)
{
    viewer.ticksWanted = true;
    viewer.mouse.state = State::Idle;
    RequestMouseSync();
    RefreshFocusState(viewer);
}

}

bool runState(const InputEvent& event, VIEWER& viewer)
{
    switch (viewer.mouse.state) {
    case State::Idle:
        return idle(event, viewer);
    case State::TextTrack:
        return textTrack(event, viewer);
    case State::ButtonTrack:
        return buttonTrack(event, viewer);
    default:
        // In Start nothing but MouseStart has an effect, so late events after leaveAll are
        // ignored.
        if (event.code == MouseStart)
            start(viewer);
        return false;
    }
}

bool ShowPressedLook(VIEWER& viewer)
{
    const HITINFO& hit = viewer.mouse.hit;
    // The old look goes first, so the object is set back to hit.inverted before it is turned.
    if (!ClearPressedLook(viewer))
        return false;
    if (hit.objectRef == noValue || !hit.highlights)
        return true;
    // Set before the store is called: if that fails, the look can still be taken back.
    viewer.mouse.pressedLook = true;
    return trackedSet(hit.objectRef, Property::Pressed, !hit.inverted, viewer);
}

bool ClearPressedLook(VIEWER& viewer)
{
    const HITINFO& hit = viewer.mouse.hit;
    // Cleared first, so a call from within the store's work doesn't take it back twice. The answer
    // is true also when there was no look.
    if (!std::exchange(viewer.mouse.pressedLook, false))
        return true;
    return hit.objectRef != noValue && !viewer.closed
        && trackedSet(hit.objectRef, Property::Pressed, hit.inverted, viewer);
}

}
