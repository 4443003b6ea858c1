// What the files of input/ use of each other.
//
// Whatever here runs a script or calls the store answers false when its caller must give
// up: the script failed, closed the viewer or reset its tracking.
#pragma once

#include "runtime/machine/plainvalues.h"
#include "runtime/viewers/viewerwindows.h"
#include "runtime/viewers/windowprocs.h"

#include <array>
#include <span>

namespace runtime {

// A window message or MouseEvent, on its way through the states of tracking.
struct InputEvent {
    uint32_t code = 0;
    WPARAM wParam = 0;
    LPARAM lParam = 0;

    POINT point() const { return pointIn(lParam); }
};

// The message that ends a press; 0 for what is no press.
constexpr uint32_t releaseOf(uint32_t code)
{
    if (code == WM_LBUTTONDOWN || code == WM_LBUTTONDBLCLK)
        return WM_LBUTTONUP;
    return code == WM_RBUTTONDOWN || code == WM_RBUTTONDBLCLK ? WM_RBUTTONUP : 0;
}

// wParam of WM_MENUCHAR as an event.
struct MenuCharRequest {
    HWND window;
    uint16_t letters;
    uint32_t answer = 0;
};

// Dispatching.

// True: a button is held, and the caller goes on reading this viewer's events.
bool runState(const InputEvent& event, VIEWER& viewer);
// Ends the innermost dispatch with status 255. Answers false.
bool failTracking();
void releaseTrackingCapture();
// Events are held back while a press is handled. A handler that waits for the user can't have that.
void forgetPendingPresses();

// The page window whose object got the last MouseEnter.
extern HWND pointerOwner;

// Sources of messages.

void forgetPointer();
// Between two messages the viewer that the user is in is current, whichever scripts and those who ran them have left.
void returnToUser();
// For what runs scripts in answer to a sent message, which by itself ends no wait.
void wakeMainLoop();
// The next message of the viewer's page window, or a tick. False: there is neither.
bool TrackPeekMessage(MSG* message, VIEWER& viewer);

// Objects and their scripts. noValue stands for the page.

// The hit's reference is the caller's.
bool HitTestPoint(POINT point, HITINFO& hit, VIEWER& viewer, bool viaChild = false);
CursorCode cursorOver(const HITINFO& hit);
// Does what the arrows of a text's scroll bar would. False: there is no such text at this point.
bool scrollTextAt(POINT point, int linesDown, VIEWER& viewer);
// Arguments of their messages.
VALUE keyIsDown(int key);
// Of a click by the keyboard, which hits the middle of the object.
std::array<VALUE, 3> keyClickArguments(VALUE object);

bool SendTrackedMessage(VALUE object, ScriptMessage message, std::initializer_list<VALUE> arguments, VIEWER& viewer);
// With the point and the keys.
bool SendMouseMessage(VALUE object, ScriptMessage message, POINT point, VIEWER& viewer);
// Whether the class of the object hit handles window messages itself, as controls do.
bool hitHandlesMouse(const VIEWER& viewer);
bool SendNativeMouse(const InputEvent& event, bool releasedOver, VIEWER& viewer);
bool trackedSend(VALUE object, StoreMessage message, ARG first, ARG second, VIEWER& viewer);
bool trackedSet(VALUE object, Property property, ARG value, VIEWER& viewer);
std::optional<ARG> trackedGet(VALUE object, Property property, ARG argument, VIEWER& viewer);

// The focus.

enum class FocusMove { Drop, Next, Previous, Keep, ToHit };
enum class Activation { Inactive, ByActiveWindow, Resting, Active };

struct FocusRequest {
    bool leave = false;  // tells the object that has the focus before
    FocusMove move = FocusMove::Keep;
    Activation activation = Activation::Inactive;
    bool enter = false;  // tells the one that has it afterwards
};

constexpr FocusRequest dropFocus{.move = FocusMove::Drop};
constexpr FocusRequest leaveAndDropFocus{.leave = true, .move = FocusMove::Drop};
constexpr FocusRequest enterFocusAgain{.activation = Activation::ByActiveWindow, .enter = true};

struct FocusMessages {
    ObjectClass objectClass;
    ScriptMessage enter, leave;
};

// Null for a class that gets none.
const FocusMessages* focusMessagesOf(ObjectClass objectClass);

bool SetFocusState(FocusRequest request, VIEWER& viewer);
bool RefreshFocusState(VIEWER& viewer);
bool SendEnterFocus(VIEWER& viewer);
bool SendLeaveFocus(VIEWER& viewer);
bool hasFocusObject(const VIEWER& viewer);
// A field that the reader can't type into.
bool focusTextIsLocked(const VIEWER& viewer);
// The answer of the object that has the focus.
std::optional<uint32_t> SendFocusInput(FocusCommand request, ARG first, ARG second, VIEWER& viewer);

// A list that drops down from a combo box takes the activation: its box is not entered again.
extern bool enterSuppressed;

void RouteKeyMessage(const InputEvent& event, VIEWER& viewer);

bool ShowPressedLook(VIEWER& viewer);
bool ClearPressedLook(VIEWER& viewer);

// Dragging.

// Takes the events of a drag, and hands all others to runState.
bool DragFilter(const InputEvent& event, VIEWER& viewer);
// Unless it is followed in another one.
void cancelDrag(const VIEWER& viewer);

// The runtime's own shapes.
constexpr uint32_t firstOwnCursor = 101, noDropCursor = 134, dragCursor = 135, handCursor = 136;
HCURSOR loadCursorShape(uint32_t id);
void initViewerCursor(VIEWER& viewer);
void releaseViewerCursor(VIEWER& viewer);

}
