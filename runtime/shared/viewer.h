// Viewers: the windows in which books are shown. A viewer is a frame window, a
// page window inside it, an instance of the store that draws there, and
// references to its Viewer object and to the book, page and background on show.
//
// Read next, in runtime/viewers/: viewerwindows.h (opening, showing, closing),
// viewerprops.h and geometry.h (what scripts change), notices.h (what the store
// tells a viewer), keyboard.h and here mouse.h (what the user does).
//
// A record outlives its windows: it is marked closed when the frame goes and is
// released only when the main loop is idle. So a reference to it stays good across
// any script, and whoever ran one asks `closed` afterwards.
#pragma once

#include "base/display/hit.h"
#include "base/model/attributes.h"
#include "base/model/focus.h"
#include "base/model/selection.h"
#include "base/model/viewer.h"
#include "base/value/errors.h"
#include "runtime/shared/cursors.h"
#include "runtime/shared/mouse.h"

#include <optional>
#include <string>
#include <vector>

namespace runtime {

struct MENUBAR;
struct VIEWER;

// Bits of a Viewer object's style.
enum ViewerStyle : uint16_t {
    ViewerMinimizeBox = 0x02,
    ViewerMaximizeBox = 0x04,
    ViewerSystemMenu = 0x08,
    ViewerScrolling = 0x10,
};

struct WindowStyles {
    uint32_t style = 0, extended = 0;
};

// What can't be done to a window now, because the screen is locked or the frame is
// minimised, maximised or not shown yet.
struct PendingChanges {
    struct Visibility {
        bool visible = false;
        uint32_t options = 0;
    };

    std::optional<ViewerState> state;
    std::optional<POINT> position;
    std::optional<SIZE> size;  // of the frame; excludes clientSize
    std::optional<SIZE> clientSize;
    std::optional<WindowStyles> styles;
    std::optional<HWND> parent;
    std::optional<Visibility> visibility;
    std::optional<RECT> invalid;  // of the page window
    bool mat = false;             // the frame around the page was not painted
    bool layout = false;          // of the frame's inside
    bool relayout = false;        // of the frame around a page window that keeps its size
    bool icon = false;            // the frame has a caption that shows none
};

// A child viewer may lie along a side of its parent, which then has less room for its page.
struct Tiling {
    ViewerTile side = ViewerTile::None;
    VIEWER* parent = nullptr;  // null: not tiled
    int32_t extent = -1;       // pixels across its side; -1: not measured
    bool beingPlaced = false;  // by the parent's layout

    std::vector<VIEWER*> tiles;  // of a parent, in order
    RECT margins;                // what they take on each side
    SIZE missing;                // by which the parent's frame couldn't grow for them
};

struct StatusBarState {
    HWND window = 0;
    int32_t width = 0, height = 0;
    bool showPageNumber = true, showPageButtons = true, showPosition = true;
    std::string paneText, paneTextOverride;
};

struct Caret {
    bool shown = false;
    POINT position;  // page units
    SIZE size;       // page units; empty: there is none

    bool hasExtent() const { return size.cx != 0 && size.cy != 0; }
};

// A book and the id of its page.
using PageOnShow = std::pair<VALUE, uint32_t>;

// Where the mouse is on the page, and the press that is being followed.
struct MouseTracking {
    enum class State : uint8_t { None, Start, Idle, TextTrack, ButtonTrack };

    State state = State::None;
    // Raised when tracking is reset, so that whoever was running a script learns of it.
    uint16_t generation = 0;
    HITINFO hit;               // its reference is counted
    bool pressedLook = false;  // the object hit is drawn pressed

    uint32_t press = 0;  // the window message that began the last press
    uint32_t pressTick = 0;
    bool quietAfterPress = false;
    PageOnShow pageOfPress;  // until the release, if that may click the page
    POINT pressPoint;
    uint32_t pressKeys = 0;
    uint32_t focusAbort = 0;  // what the text engine answered to the last move
    uint32_t scrollTick = 0;  // when a held press has last scrolled the text
};

struct VIEWER {
    HWND hwndFrame = 0, hwndClient = 0;
    HWND vScroll = 0, hScroll = 0;
    uint16_t instance = 0;     // 0 once closed
    uint32_t inheritWord = 0;  // handed down from the viewer that opened it

    // What it shows. The references are counted.
    VALUE viewerRef = noValue, bookRef = noValue, pageRef = noValue, bkgndRef = noValue;
    uint16_t pageIndex = 0;                     // from 0
    uint32_t pageQuery = 0, bkgndQuery = 0;     // their ids
    int32_t pageWidthPx = 0, pageHeightPx = 0;  // at magnification 1
    bool onPage = true;                         // else the background shows alone; see ViewerSetBkgndMode
    std::string title;                          // the book's file name

    // As the store told them last.
    FocusInfo focus;
    bool focusCached = false;  // focusRef names the object of `focus`; see ViewerFocusVALUE
    VALUE focusRef = noValue;
    uint32_t leads = 0;  // so often a script or command has chosen an object or a page for the user
    SelectionInfo selection;
    OBJATTRS selectionDetail;

    // Settings of the Viewer object.
    ViewerType viewerType = ViewerType::Popup;
    ViewerState state = ViewerState::Normal;
    ViewerBorder borderStyle = ViewerBorder::ThickFrame;
    CaptionBar captionBar = CaptionBar::Normal;
    bool alwaysReader = false;
    bool noKeepFocus = false;    // hands the focus back as soon as its scripts have seen it
    bool capturesMouse = false;  // while shown, so that the next click or key closes it
    bool scrollBarsWanted = false;
    bool authorStatusBar = false, readerStatusBar = false;
    bool useWorkspaceColour = false;  // instead of frameColour
    COLORREF frameColour = 0;

    // Its life, in the order in which these change.
    bool noPageYet = true;      // ignores the mouse and draws nothing
    bool windowOpened = false;  // OpenWindow was sent; scripts hear of moves and sizes
    bool opening = false;       // its book hears of it, and no page has been entered yet
    bool bookEntered = false;
    bool wasShown = false;        // the frame's geometry can be applied at once
    bool changesGivenUp = false;  // the user has said "No" to them: they go with the window
    bool closing = false;
    bool closed = false;

    // The frame.
    bool shownState = false;                      // as WM_SHOWWINDOW told last
    bool moveUntold = false, sizeUntold = false;  // to scripts, which hear of it at the next show
    bool hiddenByDeactivate = false, hiddenByHideOnReader = false;
    bool failedAuthorPassword = false;
    bool captureFlag = false;  // holds the mouse for a script
    bool shownModal = false;
    uint16_t modalMode = 0;
    HICON hIcon = 0, hIconBig = 0, hIconSmall = 0;
    MENUBAR* menuRec = nullptr;  // owned
    HPALETTE palette = 0;
    bool paletteValid = false;
    StatusBarState statusBar;

    // The screen lock.
    bool lockScreen = false;  // a script's
    bool upToDate = false;    // since the last lock of any kind
    bool barsStale = false;   // status bar and menus
    PendingChanges pending;

    // Geometry.
    uint16_t magnification = 1;
    int32_t scrollX = 0, scrollY = 0;  // page pixels at magnification 1
    int32_t scrollMaxX = 0, scrollMaxY = 0;
    bool scrollBarSwitch = true;
    bool centred = false;  // in its parent or on the screen, when the pending size is applied
    SIZE extras;           // what bars and tiles took from the frame's inside at the last layout
    SIZE frameClientSize;  // that inside
    Tiling tiling;

    // Input.
    ViewerMode editMode = ViewerMode::None;
    bool ticksWanted = false;    // for Idle, and for ButtonStillDown while a button is held
    bool firstIdleSent = false;  // to the page on show
    bool idleFailed = false;     // the last one showed an error
    MouseTracking mouse;
    ViewerCursor cursor;
    Caret caret;
};

// Which viewers NextViewer answers. Without any: all that aren't closed.
enum ViewerFilter : uint16_t {
    ViewersVisible = 0x0001,
    ViewersHidden = 0x0002,
    ViewersButMain = 0x0004,
    ViewersNotAlwaysReader = 0x0008,
    ViewersHiddenByDeactivate = 0x0020,
    ViewersWithStatusBar = 0x0040,
    ViewersWithTiles = 0x0080,
    ViewersNotLocked = 0x0100,
    ViewersToUnlock = 0x0200,  // locked, or not up to date
    ViewersClosed = 0x0400,
    ViewersCapturing = 0x0800,
    ViewersNotFailedPassword = 0x1000,
};

#pragma GCC visibility push(default)

// Both exist from the start to the end of the process.
VIEWER& mainViewer();
VIEWER& currentViewer();
// Whose page window last took the focus from another window; may be null.
VIEWER* lastActiveViewer();
void setLastActiveViewer(VIEWER* viewer);

// Null stands for the main viewer. Rewrites what the scripts' environment holds of the
// current viewer: call it again after changing that viewer's references or instance.
int SetCurrentViewer(VIEWER* viewer);
void ViewerSetBkgndMode(VIEWER& viewer, bool onPage);

void AddViewer(VIEWER& viewer);
bool RemoveViewer(VIEWER& viewer);
// From 1; 0: not in the list. The pointer is only compared.
uint16_t FindViewerSlot(const VIEWER* viewer);
// The cursor starts at 0. Viewers may come and go between calls.
VIEWER* NextViewer(uint16_t* cursor, uint16_t filter);

// By its frame or page window.
VIEWER* ViewerFromWindow(HWND window);
// Where a listener hears later what he has asked for in this window. When it has gone: another one that shows his book,
// or null.
VIEWER* ViewerForLater(HWND window, VALUE listener);
// By its Viewer object; raises no error.
VIEWER* ViewerFromVALUE(VALUE viewer);
bool IsClientWindow(HWND window);

// Only while no script runs and no window procedure of theirs is under way.
void ReleaseClosedViewers();

bool OtherViewerShowsBook(const VIEWER& viewer);
// Paints what waits in the page windows of the visible viewers, unless a lock is being ended.
void UpdateOtherViewers(const VIEWER* except);
void UnlockAllViewers();
void UnlockPendingViewers();
void UnlockMainAndViewers();

// Above the nearest loop that waits for the user.
bool scriptRuns();
// By a script, its own or the system-wide lock.
bool isScreenLocked(const VIEWER& viewer);

// Between its page window's pixels and page units.
POINT pagePointOf(const VIEWER& viewer, POINT client);
POINT clientPointOf(const VIEWER& viewer, POINT page);
POINT pointerOnPage(const VIEWER& viewer);

#pragma GCC visibility pop

inline bool isMainViewer(const VIEWER& viewer) { return &viewer == &mainViewer(); }

// for (VIEWER& viewer : Viewers(ViewersVisible | ViewersButMain)) ...
class Viewers {
public:
    explicit Viewers(uint16_t filter = 0) : filter_(filter) {}

    Viewers begin() const { return ++Viewers(filter_); }
    std::nullptr_t end() const { return nullptr; }
    Viewers& operator++()
    {
        viewer_ = NextViewer(&cursor_, filter_);
        return *this;
    }
    VIEWER& operator*() const { return *viewer_; }
    bool operator==(std::nullptr_t) const { return !viewer_; }

private:
    uint16_t filter_;
    uint16_t cursor_ = 0;
    VIEWER* viewer_ = nullptr;
};

// Makes the viewer that is current now current again at the end of a scope, or the main one if it has been closed.
class [[nodiscard]] CurrentViewerKept {
public:
    CurrentViewerKept() = default;
    ~CurrentViewerKept() { restore(); }
    CurrentViewerKept(const CurrentViewerKept&) = delete;
    CurrentViewerKept& operator=(const CurrentViewerKept&) = delete;

    void restore() const
    {
        if (&currentViewer() != before_)
            SetCurrentViewer(FindViewerSlot(before_) && !before_->closed ? before_ : nullptr);
    }

private:
    VIEWER* const before_ = &currentViewer();
};

}
