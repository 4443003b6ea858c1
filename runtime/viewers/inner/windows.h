// What the files of windows/ use of each other.
#pragma once

#include "base/model/arguments.h"
#include "runtime/viewers/viewerwindows.h"
#include "runtime/viewers/windowprocs.h"

namespace base {
struct PAINTREC;
}

namespace runtime {

// A window message for a viewer's frame.
struct FrameMessage {
    HWND window;
    uint32_t number;
    WPARAM wParam;
    LPARAM lParam;

    LRESULT byDefault() const { return DefWindowProc(window, number, wParam, lParam); }
};

// The low bits tell where it came from.
constexpr uint32_t systemCommandIn(WPARAM wParam) { return wParam & 0xFFF0; }

constexpr bool isButtonPress(uint32_t message)
{
    return message == WM_LBUTTONDOWN || message == WM_RBUTTONDOWN || message == WM_MBUTTONDOWN;
}

// What the main frame and the frames of other viewers have in common.
LRESULT dispatchFrameMessage(const FrameMessage& message, VIEWER* viewer);
// The user has pressed a button there. A script that has heard of it may have moved the focus elsewhere.
void focusPageWindow(const VIEWER& viewer);

// Lives while what the user has chosen in that viewer is done, by its menu or by Alt and a letter. He may type in
// another one meanwhile, and goes on there unless that has led him to an object or page of this one.
class KeysKept {
public:
    explicit KeysKept(const VIEWER& chosenIn);
    ~KeysKept();
    KeysKept(const KeysKept&) = delete;
    KeysKept& operator=(const KeysKept&) = delete;

private:
    const VIEWER& chosenIn_;
    const uint32_t leadsBefore_;
    const HWND typesIn_;
};

// The user wants to close the frame. A film in a window of its own leaves the keys to its page, and Alt+F4 with them:
// where he points at one, that goes instead.
bool closesFilm(HWND frame);
// Each of these answers nothing for a message that isn't of its kind.
std::optional<LRESULT> answerScriptRequest(const FrameMessage& message);
std::optional<LRESULT> answerRegisteredMessage(const FrameMessage& message);
std::optional<LRESULT> answerShellMessage(const FrameMessage& message, VIEWER& viewer);
std::optional<LRESULT> answerFramePainting(const FrameMessage& message, VIEWER& viewer);

// Of a window that the user must find again: in pixels.
constexpr SIZE leastToSee{120, 80};

// A notice that comes by window message is for the viewer that receives it.
LRESULT answerStoreCallBack(const CallBackRequest& request, const VIEWER& viewer);

// The page window and the scroll bars of a new frame. False: the user has been told.
bool makeFrameChildren(VIEWER& viewer, SIZE frame, HMENU verticalId, HMENU horizontalId);

// The last argument of a viewer frame's creation.
struct ViewerCreation {
    VALUE viewerObject;
    uint16_t instance;
    uint32_t inheritWord;
    const ViewerSettings& settings;
};

void applySettings(VIEWER& viewer, const ViewerSettings& settings);
// One that a window message names; null unless it is in the list.
VIEWER* viewerIn(LPARAM parameter);
// Width and height.
inline SIZE sizeOf(const RECT& rect) { return {rect.right - rect.left, rect.bottom - rect.top}; }
SIZE clientSizeOf(HWND window);
// From the frame's corner on. Places on the screen don't tell while the desktop is moving the window.
RECT clientInFrame(HWND frame);
// In the parent's client area for a child, else on the screen.
RECT frameRectOf(const VIEWER& viewer);
// The parent's client area for a child, else the monitor of the main frame.
RECT roomOf(const VIEWER& viewer);

// In the list, with its windows gone. It is the list's to free.
void markClosed(VIEWER& viewer);
// Gives back the references that the record holds.
void releaseReferences(VIEWER& viewer);

// Its size and place, for the page that it will show first. False: the settings are damaged.
bool placeNewViewer(VIEWER& viewer, const ViewerSettings& settings, VALUE firstPage);

// A click or key that closes the viewers which hold the mouse does nothing else.
enum class ScriptCapture { None, Held, SwallowRelease };
extern ScriptCapture scriptCapture;

bool taskWindowsAreDisabled();

// The window that lost the focus to a frame, until the frame's page window has it.
extern HWND focusCameFrom;
// The store is making an object, whose window may take the focus for a moment.
extern int creationNesting;
// Not a window of the runtime, or none.
bool isForeignWindow(HWND window);
// Tells the page's controls that the focus has come from another program, or gone to one.
void tellPageOfFocus(bool gained);

// There is one focus rectangle for all buttons.
void changeFocusRectangle(VIEWER& viewer, const RECT* rectangle, uint32_t how);
void drawFocusRectangle(bool draw, const FocusRectangleRequest& request);
// In page pixels; nothing unless it is on the screen in this viewer.
std::optional<RECT> shownFocusRectangle(const VIEWER& viewer);

// Before all of the page window is painted anew at another magnification.
void forgetDrawnFocusRectangle(const VIEWER& viewer);

void drawRequest(VIEWER& viewer, const PAINTREC& request);

}
