// What the window system tells a frame, the main one or any other: it was moved, sized,
// shown or activated, or the user has chosen something from its menus.
//
// Scripts hear of moves and sizes only after OpenWindow. What happens before is told at the
// next WM_SHOWWINDOW.

#include "runtime/viewers/inner/windows.h"

#include "base/display/paint.h"
#include "base/display/view.h"
#include "base/store/keywords.h"
#include "base/tables/storemessage.h"
#include "generated/scriptmessage.h"
#include "media/media.h"
#include "platform/attention.h"
#include "platform/input.h"
#include "platform/menu.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/framestyles.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/inner/input.h"
#include "runtime/viewers/inner/layout.h"
#include "runtime/viewers/inplaceframe.h"
#include "runtime/viewers/menus.h"
#include "runtime/viewers/statusbar.h"
#include "runtime/viewers/viewerprops.h"

namespace runtime {

// Answers the messages of viewer frames and turns them into layout, focus and script messages.
// dispatchFrameMessage offers each message to a chain of answerers; an empty optional passes it
// on, and Windows' default handling comes last. Moves and sizes that scripts can't hear yet are
// kept as flags on the viewer, and shown tells them later. Script handlers run inside these calls
// and may close the viewer, so its closed flag is tested again after telling.
HWND focusCameFrom = 0;

namespace {

bool scriptsListen() { return !state.starting && !state.quitting; }

enum class Change { Moved, Sized };

void tellChange(VIEWER& viewer, Change change, bool pageToo)
{
    const bool sized = change == Change::Sized;
    // The page hears it first. Its handler may close the viewer, which then isn't told any more.
    if (pageToo)
        tellObject(viewer, viewer.pageRef, sized ? ScriptMessage::WindowSized : ScriptMessage::WindowMoved);
    if (!viewer.closed)
        tellObject(viewer, viewer.viewerRef, sized ? ScriptMessage::Sized : ScriptMessage::Moved);
}

// Tells scripts at once or leaves a flag for shown. Several early moves share one flag, so they
// are told as one.
LRESULT tellOrNote(VIEWER& viewer, Change change)
{
    if (scriptsListen() && viewer.windowOpened)
        tellChange(viewer, change, viewer.shownState);
    else
        (change == Change::Sized ? viewer.sizeUntold : viewer.moveUntold) = true;
    return 1;
}

LRESULT sized(VIEWER& viewer, WPARAM how, SIZE inside)
{
    if (state.quitting)
        return 1;
    // Minimizing leaves the page's layout and the stored client size alone.
    if (how != SIZE_RESTORED && how != SIZE_MAXIMIZED)
        return 0;
    // The frame may keep its size while the inside changes; scripts hear of that only if the
    // relayout reports something.
    if (inside == viewer.frameClientSize)
        return ViewerRelayout(viewer) ? tellOrNote(viewer, Change::Sized) : 1;
    viewer.frameClientSize = inside;
    viewer.tiling.missing = {};
    // A tiled viewer sized by the user or a script makes its parent arrange the tiles again. While
    // the parent itself is placing it, that would start the arranging anew from within.
    if (viewer.tiling.parent && !viewer.tiling.beingPlaced) {
        TiledExtent(viewer);
        RelayoutTiled(*viewer.tiling.parent);
    }
    ViewerSyncLayout(viewer);
    ResizeInPlaceBorder(viewer);
    return tellOrNote(viewer, Change::Sized);
}

ViewerState stateOfFrame(const VIEWER& viewer)
{
    // Windows knows only one kind of minimized window, so a locked one is recognized by the state
    // the viewer already has.
    if (IsIconic(viewer.hwndFrame))
        return viewer.state == ViewerState::LockMinimized ? ViewerState::LockMinimized : ViewerState::Minimized;
    return IsZoomed(viewer.hwndFrame) ? ViewerState::Maximized : ViewerState::Normal;
}

LRESULT moved(VIEWER& viewer)
{
    if (scriptsListen()) {
        // If the state can't be set, the move is neither told nor noted.
        if (!SetViewerState(viewer, stateOfFrame(viewer), false))
            return 0;
        // A new size is told next, and must not be taken back before.
        if (viewer.tiling.parent && !viewer.tiling.beingPlaced
            && clientSizeOf(viewer.hwndFrame) == viewer.frameClientSize)
            RelayoutTiled(*viewer.tiling.parent);
    }
    return tellOrNote(viewer, Change::Moved);
}

LRESULT shown(const FrameMessage& message, VIEWER& viewer)
{
    const bool show = message.wParam != 0;
    if (show && viewer.hiddenByHideOnReader)
        return 0;
    viewer.shownState = show;
    // Something else lies under the pointer now.
    RequestMouseSync();
    // Only the first showing applies the layout this way, before any script hears of the window.
    if (!std::exchange(viewer.wasShown, true)) {
        viewer.pending.layout = true;
        ApplyDeferredGeometry(viewer);
    }
    if (scriptsListen() && !viewer.noPageYet) {
        // Cleared before telling, so that a message arriving while the handler runs doesn't tell
        // the same change twice.
        if (std::exchange(viewer.sizeUntold, false))
            tellChange(viewer, Change::Sized, show);
        if (std::exchange(viewer.moveUntold, false) && !viewer.closed)
            tellChange(viewer, Change::Moved, IsWindowVisible(message.window));
        for (const ScriptMessage told :
             {ScriptMessage::WindowShown, show ? ScriptMessage::Shown : ScriptMessage::Hidden})
            if (!viewer.closed)
                tellObject(viewer, viewer.viewerRef, told, {logicalValue(show)});
        // A handler has closed the viewer; capture, tiling and default handling no longer concern
        // it.
        if (viewer.closed)
            return 0;
    }

    if (show && viewer.capturesMouse && !viewer.captureFlag)
        ViewerCapture(viewer, Capture::Take);
    else if (!show && viewer.captureFlag && scriptCapture == ScriptCapture::Held)
        ViewerCapture(viewer, Capture::GiveUp);
    if (viewer.tiling.parent) {
        // A negative extent stands for one not measured yet, and the parent needs it to arrange
        // the tiles.
        if (viewer.tiling.extent < 0)
            TiledExtent(viewer);
        RelayoutTiled(*viewer.tiling.parent);
    }

    // The parent is opening again: the minimized frame shows without becoming active.
    if (IsIconic(message.window) && message.lParam == SW_PARENTOPENING)
        ShowWindow(message.window, SW_SHOWNA);
    else if (show && viewer.pending.state)
        ViewerShowActivate(viewer, ShowFrame::ShowAndActivate);
    else
        return message.byDefault();
    return 0;
}

LRESULT activated(const FrameMessage& message)
{
    if (LOWORD(message.wParam) == WA_INACTIVE)
        return 0;
    const HWND focus = FocusOnReturnTo(message.window);
    VIEWER* const focused = ViewerFromWindow(focus);
    // A minimized frame, or a target that is hidden or disabled, can't take the focus, so Windows
    // decides.
    if (IsIconic(message.window) || !IsWindowVisible(focus) || !IsWindowEnabled(focus))
        return message.byDefault();
    SetFocus(focus);
    if (focused)
        restoreCaret(*focused);
    return 0;
}

void gotFocus(VIEWER& viewer, HWND from)
{
    if (isForeignWindow(from))
        tellPageOfFocus(true);
    focusCameFrom = from;
    if (state.quitting || state.busy)
        return;
    const HWND frame = viewer.hwndFrame;
    // SetFocus fails for a child of a disabled window. The frame is therefore enabled for a
    // moment, and EnableWindow returns true if it was disabled before.
    const bool wasDisabled = EnableWindow(frame, true);
    if (!ForwardInPlaceSetFocus(viewer.instance))
        SetFocus(viewer.hwndClient);
    if (wasDisabled)
        EnableWindow(frame, false);
}

// Every frame is told; scripts hear of it once, later.
void applicationActivated(const FrameMessage& message)
{
    const bool active = message.wParam != 0;
    // Keeps at most one such message waiting. With three frames, the first posts it and the other
    // two find it and return; one for the opposite change is outdated and is taken out.
    if (MSG waiting; PeekMessage(&waiting, state.mainFrame, ShellActivated, ShellActivated, PM_NOREMOVE)) {
        if (waiting.wParam == message.wParam)
            return;
        PeekMessage(&waiting, state.mainFrame, ShellActivated, ShellActivated, PM_REMOVE);
    }
    if (!active || !state.starting)
        PostMessage(state.mainFrame, ShellActivated, message.wParam, 0);
    if (IsIconic(state.mainFrame) || (active && !scriptsListen()))
        return;

    UpdateWindow(message.window);
    if (VIEWER* const focused = ViewerFromWindow(GetFocus()); focused && !active)
        PageMouseDispatch(*focused, MouseStop);
    for (VIEWER& viewer : Viewers())
        PageMouseDispatch(viewer, WM_ACTIVATEAPP, message.wParam, message.lParam);
    for (const VIEWER& viewer : Viewers())
        ForwardInPlaceActivateApp(viewer.instance, active);
}

void requestExit(HWND frame)
{
    if (state.launched) {
        // A frame inside another window is hidden and made independent, so that it no longer
        // depends on that parent.
        ShowWindow(frame, SW_HIDE);
        SetWindowLong(frame, GWL_STYLE, GetWindowLong(frame, GWL_STYLE) & ~WS_CHILD);
        SetParent(frame, 0);
    }
    // Sent by hand for a frame that is still visible: scripts hear that it is hidden. The exit
    // itself is only requested here.
    if (IsWindowVisible(frame))
        SendMessage(frame, WM_SHOWWINDOW, false, 0);
    state.exitRequested = true;
}

void tellLimits(const VIEWER& viewer, MINMAXINFO& limits)
{
    if (!(GetWindowLong(viewer.hwndFrame, GWL_STYLE) & WS_CHILD)) {
        // The borders lie outside the screen.
        const RECT border = FrameBorderSize(viewer);
        const SIZE screen = state.display.screen;
        // With borders of 4 and a screen 1024 wide, the maximized frame is 1032 wide and starts at
        // -4, so that its inside fills the screen.
        limits.ptMaxSize = {screen.cx + border.left + border.right, screen.cy + border.top + border.bottom};
        limits.ptMaxPosition = {-border.left, -border.top};
    } else if (const HWND parent = GetParent(viewer.hwndFrame)) {
        const SIZE room = clientSizeOf(parent);
        limits.ptMaxSize = {room.cx + 1, room.cy + 1};
        limits.ptMaxPosition = {};
    }

    ViewerLimits stored;
    // Without stored limits, the user can size the frame within Windows' own bounds.
    if (!sendMessage(viewer.instance, viewer.viewerRef, StoreMessage::GetSizeLimits, &stored))
        return;
    // A maximum counts only with both measures set; a zero in either leaves Windows' own.
    if (!stored.maximumKind && stored.maximumWidth && stored.maximumHeight) {
        const SIZE most = ClampViewerSize(viewer, {stored.maximumWidth, stored.maximumHeight});
        limits.ptMaxTrackSize = {most.cx, most.cy};
    }
    if (stored.minimumKind)
        limits.ptMinTrackSize = {1, 1};
    else if (const SIZE least = ClampViewerSize(viewer, {}); least != SIZE{})
        limits.ptMinTrackSize = {least.cx, least.cy};
}

void placeChanged(const VIEWER& viewer, const WINDOWPOS& place)
{
    shapeFrame(viewer);
    if (!IsWindowVisible(viewer.hwndFrame) || IsIconic(viewer.hwndFrame))
        closeNoteOf(viewer);
    if (isEndingScreenLock())
        return;
    if (place.flags & SWP_SHOWWINDOW)
        UpdateWindow(viewer.hwndFrame);
    // Hiding this frame or changing its order may uncover others, which are then painted at once.
    if (place.flags & SWP_HIDEWINDOW || !(place.flags & SWP_NOZORDER))
        UpdateOtherViewers(&viewer);
}

LRESULT systemCommand(const FrameMessage& message, VIEWER& viewer)
{
    const uint32_t command = systemCommandIn(message.wParam);
    if (command == SC_CLOSE && closesFilm(message.window))
        return 0;
    const bool minimised = IsIconic(message.window);
    const bool comesBack = minimised && (command == SC_MAXIMIZE || command == SC_RESTORE);
    if (scriptsListen() && (comesBack || (command == SC_MINIMIZE && !minimised)))
        tellObject(currentViewer(), environment.currentPage, ScriptMessage::WindowShown, {logicalValue(comesBack)});

    if (command == SC_CLOSE) {
        // Closing goes the way of the Exit command. The default handling would send WM_CLOSE
        // instead, which ends in requestExit.
        DispatchMenuCommand(viewer, uint16_t(ScriptMessage::Exit), CommandSource::Direct);
        return 0;
    }
    if (comesBack || (minimised && command == SC_MINIMIZE)) {
        PageMouseDispatch(mainViewer(), WM_ACTIVATEAPP, true);
        PostMessage(message.window, ShellRestored, 0, 0);
    }
    // A minimized frame is judged by its window style, any other by its caption.
    const bool hasSystemMenu =
        minimised ? GetWindowLong(message.window, GWL_STYLE) & WS_SYSMENU : viewer.captionBar != CaptionBar::Thin;
    // Alt with a letter may mean a button of the page.
    const char letter = char(message.lParam);
    // Alt alone brings no letter and Alt with the space bar brings a space; both ask for the
    // system menu. In a frame without one they are swallowed.
    const bool asksForIt = command == SC_MOUSEMENU || (command == SC_KEYMENU && (!letter || letter == ' '));
    return asksForIt && !hasSystemMenu ? 0 : message.byDefault();
}

bool canMaximise(HWND frame) { return GetWindowLong(frame, GWL_STYLE) & WS_MAXIMIZEBOX; }

LRESULT pressedOnFrame(const FrameMessage& message, VIEWER& viewer)
{
    const int part = int(message.wParam);
    // A maximized frame without a maximize box stays put: the press on its caption is used up, so
    // Windows starts no drag.
    const bool usedUp = FrameStyleOf(viewer) == FrameStyle::PaletteCaption
        ? hasPaletteCaption(viewer) && !PaletteCaptionButtonDown(message.window, part)
        : part == HTCAPTION && viewer.state == ViewerState::Maximized && !canMaximise(message.window);
    // In a viewer within this one he types on.
    const VIEWER* const typesIn = ViewerFromWindow(GetFocus());
    if (!typesIn || !IsChild(message.window, typesIn->hwndFrame))
        focusPageWindow(viewer);
    return usedUp ? 0 : message.byDefault();
}

void systemColoursChanged()
{
    // Before the repaint, so that cached bitmaps in the old colours aren't drawn again.
    IMDeleteCachedSBBitmap();
    ZaCdbDisplayState(currentViewer().instance, DISPLAY_SET | DISPLAY_DAMAGE_ALL, 1);
    for (const VIEWER& viewer : Viewers(ViewersWithStatusBar))
        SendMessage(viewer.statusBar.window, ShellColoursChanged, 0, 0);
}

std::optional<LRESULT> answerUser(const FrameMessage& message, VIEWER& viewer)
{
    const auto [window, number, wParam, lParam] = message;
    switch (number) {
    case WM_SYSCOMMAND:
        return systemCommand(message, viewer);
    case WM_COMMAND:
        // While the runtime is busy, the help command is dropped; other commands still go through.
        if (!state.busy || ScriptMessage{LOWORD(wParam)} != ScriptMessage::DoHelp)
            DispatchMenuCommand(viewer, LOWORD(wParam), CommandSource::MenuItem);
        return 0;
    case WM_INITMENUPOPUP:
        if (HIWORD(lParam))  // the system menu
            return {};
        InitMenuPopupState(window, HMENU(wParam));
        return 0;
    case WM_MENUSELECT:
    case ShellMenuHelp:
        MenuHelpText(viewer, wParam, HMENU(lParam));
        return 0;
    case WM_MENUCHAR: {
        if (HIWORD(wParam) & MF_POPUP)  // a wrong letter in an open menu isn't meant for a button of the page
            return 0;
        MenuCharRequest request{window, LOWORD(wParam)};
        PageMouseDispatch(viewer, WM_MENUCHAR, WPARAM(&request));
        return request.answer;
    }
    case WM_HSCROLL:
    case WM_VSCROLL:
        ViewerScrollMessage(number, wParam, viewer);
        return 0;
    case WM_NCLBUTTONDOWN:
        return pressedOnFrame(message, viewer);
    case WM_NCLBUTTONDBLCLK:
        // By default a double click on the caption would maximize even a frame without the box for
        // it.
        return wParam == HTCAPTION && !canMaximise(window) ? 0 : message.byDefault();
    case WM_LBUTTONDOWN:
        if (GetFocus() != window)
            focusPageWindow(viewer);
        return 0;
    case WM_LBUTTONUP:
    case WM_MOUSEMOVE:
    case WM_CANCELMODE:
        if (FrameStyleOf(viewer) == FrameStyle::PaletteCaption && !PaletteCaptionTrack(window, number, pointIn(lParam)))
            return 0;
    }
    return {};
}

std::optional<LRESULT> answerWindowSystem(const FrameMessage& message, VIEWER& viewer)
{
    const auto [window, number, wParam, lParam] = message;
    switch (number) {
    case WM_MOVE:
        return moved(viewer);
    case WM_SIZE:
        return sized(viewer, wParam, {LOWORD(lParam), HIWORD(lParam)});
    case WM_SHOWWINDOW:
        return shown(message, viewer);
    case WM_ACTIVATE:
        return activated(message);
    case WM_SETFOCUS:
        gotFocus(viewer, HWND(wParam));
        return 0;
    case WM_CLOSE:
        requestExit(window);
        return 0;
    case WM_QUERYOPEN:
        // A zero forbids Windows to open the icon, which keeps a locked viewer minimized.
        return viewer.state != ViewerState::LockMinimized;
    case WM_QUERYDRAGICON:
        return viewer.hIcon ? viewer.hIcon : state.defaultIcon;
    case WM_SYSCOLORCHANGE:
        systemColoursChanged();
        return 0;
    case WM_WINDOWPOSCHANGED:
        placeChanged(viewer, *pointerIn<const WINDOWPOS>(lParam));
        // Must reach the default handling, which sends WM_SIZE and WM_MOVE from this message;
        // sized and moved depend on them.
        break;
    case WM_ACTIVATEAPP:
        if (!state.printing)
            applicationActivated(message);
        break;
    case WM_GETMINMAXINFO:
        // Windows sends this while it is still creating the frame, before the viewer has an object
        // to ask for limits.
        if (viewer.viewerRef == noValue)
            break;
        tellLimits(viewer, *pointerIn<MINMAXINFO>(lParam));
        return 0;
    }
    return {};
}

}

LRESULT dispatchFrameMessage(const FrameMessage& message, VIEWER* viewer)
{
    for (const auto answerer : {answerScriptRequest, answerRegisteredMessage})
        if (const std::optional<LRESULT> answer = answerer(message))
            return *answer;
    // A window may get messages while no viewer belongs to it; then only the two answerers above
    // and the default handling apply.
    if (viewer)
        for (const auto answerer : {answerWindowSystem, answerUser, answerFramePainting, answerShellMessage})
            if (const std::optional<LRESULT> answer = answerer(message, *viewer))
                return *answer;
    return message.byDefault();
}

void focusPageWindow(const VIEWER& viewer)
{
    // What a script has done before it read this message says nothing about that.
    const bool isSetMeanwhile = state.focusWasSet != FocusSet::No && !scriptRuns();
    if (GetFocus() == viewer.hwndClient || !IsWindowEnabled(viewer.hwndClient) || isSetMeanwhile)
        return;
    letUserTypeIn(viewer.hwndClient);
}

void letUserTypeIn(HWND window)
{
    if (IsWindowVisible(window))
        SetFocus(window);
}

// Remembers who leads and where the user types. If the leadership has changed by the end of the
// scope and the focus hasn't, typing moves to the viewer's page; a focus moved in between stays
// where it is. The viewer is held by reference and must outlive the scope.
KeysKept::KeysKept(const VIEWER& chosenIn) : chosenIn_(chosenIn), leadsBefore_(chosenIn.leads), typesIn_(GetFocus()) {}

KeysKept::~KeysKept()
{
    const HWND page = chosenIn_.hwndClient;
    if (chosenIn_.leads != leadsBefore_ && GetFocus() == typesIn_ && IsWindowEnabled(page))
        letUserTypeIn(page);
}

void leaveReader(const VIEWER& viewer)
{
    endUntrustedScripts();
    closeNoteOf(viewer);  // the script may be waiting for that
    state.exitRequested = true;
    // Does nothing itself, but wakes a message loop that waits, so that it can notice the request.
    PostMessage(state.mainFrame, WM_NULL, 0, 0);
}

bool closesFilm(HWND frame)
{
    POINT pointer;
    GetCursorPos(&pointer);
    const HWND film = WindowFromPoint(pointer), owner = GetWindow(film, GW_OWNER);
    return GetClassName(film) == mediaWindowClass && (!owner || owner == frame) && PostMessage(film, WM_CLOSE, 0, 0);
}

// WM_SETFOCUS brings no window when the focus comes from another program, so 0 counts as foreign.
bool isForeignWindow(HWND window) { return !window || HMODULE(GetWindowLong(window, GWL_HINSTANCE)) != state.module; }

void tellPageOfFocus(bool gained)
{
    const VIEWER& viewer = currentViewer();
    // Whether the controls have heard it changes nothing for the focus.
    if (viewer.pageRef != noValue && !viewer.closing && !viewer.noPageYet)
        (void)sendMessage(viewer.instance, viewer.pageRef, StoreMessage::ProgramFocusChanged, gained);
}

}
