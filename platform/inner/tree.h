// The windows' own records. Shared by the files of the window area.
//
// Between calls:
// - A record is changed by its own thread only. Other threads read it while they
//   hold treeLock; its links, text and end are changed under that lock.
// - The lock is never held while a procedure runs.
// - A destroyed record stays until no procedure of its thread runs; its id is 0.
#pragma once

#include "platform/inner/region.h"
#include "platform/inner/shared.h"
#include "platform/inner/surface.h"
#include "platform/inner/thread.h"
#include "platform/inner/window.h"

#include <chrono>
#include <set>

namespace platform {

struct Class {
    std::string name;  // as registered
    WNDCLASS description;
    ATOM atom = 0;
    std::set<HMODULE> modules;  // that registered it
};

struct ScrollState {
    int least = 0, most = 100, position = 0;
    int page = 0;  // how much of it shows; 0: not known
};

class Native;

struct Window {
    HWND id = 0;
    std::shared_ptr<Class> kind;
    WNDPROC procedure = nullptr;
    std::shared_ptr<Queue> queue;

    Window* parent = nullptr;  // null for a top-level window
    HWND owner = 0;
    std::vector<Window*> children;  // the first lies on top

    uint32_t style = 0, exStyle = 0;
    uint32_t number = 0;  // of a child; menu of a top-level window
    HMODULE module = 0;
    intptr_t userData = 0;
    std::vector<intptr_t> extra;
    std::string text;
    std::map<std::string, intptr_t> properties;
    HICON icons[2] = {};  // small, large

    // A top-level window that is shown. Its surface begins inside the desktop's
    // frame; without one it is the whole window.
    std::shared_ptr<Native> native;
    std::shared_ptr<Surface> surface;
    bool framed = false;  // by the desktop
    bool lit = false;     // its caption is that of the active window
    bool hasDesktopLook = false, lightsUp = false;
    bool leftToDefault = false;  // its procedure left the last WM_NCCALCSIZE to the layer
    POINT shift;                 // how far the desktop's frame is off the constants

    // Still to be painted, from the window's corner on.
    Region update;
    bool eraseDue = false, frameDue = false;
    Region seen;  // kept until any window changes
    uint64_t seenAt = 0;
    ScrollState bars[3];  // across, down, the window itself as a bar

    bool published = false;  // other processes can find it
    bool dying = false;
    bool sized = false;  // has been told its first size and place

    // In the parent's client area, or on the screen.
    RECT rect, client;
    RECT restored;               // place when neither minimised nor maximised
    bool wasMaximised = false;   // before it was minimised
    bool goneWithOwner = false;  // hidden because its owner is minimised
    HWND focusOnReturn = 0;      // where the keys were in it when it was last active
    Region leftOut;              // from the window's corner on; what lies below shows there

    bool alive() const { return id != 0; }
    bool has(uint32_t bits) const { return (style & bits) == bits; }
    int width() const { return rect.right - rect.left; }
    int height() const { return rect.bottom - rect.top; }
};

extern std::recursive_mutex treeLock;
std::vector<Window*>& topWindows();
// From the top down.
std::vector<HWND> ownedBy(HWND owner);

// The calling thread's own window; null for those of others. Needs no lock.
Window* ownWindow(HWND window);
// Of any thread; only while treeLock is held.
Window* anyWindow(HWND window);

// The window itself, or the top-level one in which it lies.
template<class AnyWindow> AnyWindow& topOf(AnyWindow& w)
{
    AnyWindow* top = &w;
    while (top->parent)
        top = top->parent;
    return *top;
}

inline std::vector<Window*>& siblingsOf(Window& w) { return w.parent ? w.parent->children : topWindows(); }

// Reads something of a window, whichever thread it belongs to.
template<class Read> auto look(HWND window, Read read) -> decltype(read(*ownWindow(window)))
{
    if (Window* w = ownWindow(window))
        return read(*w);
    std::lock_guard hold(treeLock);
    if (Window* w = anyWindow(window))
        return read(*w);
    SetLastError(ERROR_INVALID_WINDOW_HANDLE);
    return {};
}

// Changes a window on its own thread.
template<class Change> auto change(HWND window, Change act) -> decltype(act(*ownWindow(window)))
{
    if (Window* w = ownWindow(window))
        return act(*w);
    decltype(act(*ownWindow(window))) result{};
    if (const uint32_t thread = GetWindowThreadProcessId(window, nullptr))
        CallIn(thread, [&] {
            if (Window* w = ownWindow(window))
                result = act(*w);
        });
    else
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
    return result;
}

// window.cpp: windows of the user's other processes. A number from a block of
// ours is never looked for there.
std::optional<FarWindow> farWindow(HWND window);
void publish(const Window& w);

// place.cpp: gives a window another place, order or visibility, and tells it.
void place(Window& w, HWND after, RECT wanted, uint32_t flags);
void followOwner(Window& w, bool show);  // which is minimised or comes back
void linkWindow(Window& w, Window* parent, HWND after);
void unlinkWindow(Window& w);
void askClientArea(Window& w, bool creating);
bool framedByDesktop(const Window& w);
// What the procedure says to this size; a size outside its limits is cut.
MINMAXINFO askLimits(Window& w);
bool asksLimits(uint32_t style);
void hideWindow(Window& w);
void defaultPosChanged(Window& w, const WINDOWPOS& told);

// frame.cpp: borders, caption and bars of the styles.
void defaultClientArea(const Window& w, RECT& rect);
RECT barPlace(const Window& w);  // menu line, from the window's corner on
void paintDefaultFrame(Window& w);
int hitFrame(const Window& w, POINT screen);
// Runs the queue with the mouse captured and shows what comes for the window
// until the button is up. False when the user or somebody else broke it off.
bool followMouse(Window& w, const std::function<void(const MSG& message)>& seen);
void pressFrame(Window& w, int part, POINT screen);
void frameCommand(Window& w, uint32_t command, POINT screen);  // moving, sizing and scrolling by the mouse

// focus.cpp
bool activateWindow(HWND window, int how);  // WA_ACTIVE, WA_CLICKACTIVE
void leaveActive(Window& w);
void leaveFocus(Window& w, HWND heir = 0);

// desktopplaces.cpp and others: the desktop's side.
SIZE screenSize();
SIZE desktopSize();  // of all screens
// Of the screen with this point, or else of the first.
RECT workArea(std::optional<POINT> around = {});
RECT frameInsets(const Window& w);           // what the desktop's frame takes on each side
RECT shownPlace(const Window& top);          // of its surface, on the screen
void presentTop(Window& w, bool activates);  // after any change of place or visibility
bool desktopFrames();                        // if not, the layer does it all
RECT maximiseTop(Window& w);                 // the desktop tells the place
void stateChanged(Window& w);                // minimised or restored by the program
void ownerChanged(Window& w);
void raiseTop(Window& w);
void titleChanged(Window& w);
extern std::string titleEnding;  // of all windows
void shapeChanged(Window& w);
void settleState(HWND window);  // after a command that the desktop caused
void tellDesktop(Window& active);
void captureChanged(Queue& queue);

// paint.cpp
enum class Children { None, Unclipped, All };
POINT windowOnSurface(const Window& w);
POINT clientOnSurface(const Window& w);
Region wholeVisible(Window& w);           // where it shows, on the surface
Region drawable(Window& w, bool client);  // the same without clipped children
void layoutChanged();                     // visible regions are out of date
void addUpdate(Window& w, const Region& onSurface, bool erase, Children children);
void frameOutdated(Window& w);  // borders and bars must be painted
void forgetUpdate(Window& w);
void paintFrame(Window& w);
HDC makeContext(Window& w, bool client, const Region* within);
Measures screenMeasures();

// Sends to a window of this thread.
LRESULT send(Window& w, uint32_t message, WPARAM wParam, LPARAM lParam);

template<class T> LPARAM addressOf(T* thing) { return reinterpret_cast<LPARAM>(thing); }

}
