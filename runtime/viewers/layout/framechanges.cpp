// Changing a viewer's frame: place, size, styles, parent, state, title and visibility. Each is
// done at once, or noted in PendingChanges when the frame can't change now.

#include "runtime/viewers/viewerprops.h"

#include "base/store/keywords.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "platform/input.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/patience.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/servers.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/inner/layout.h"

namespace runtime {
namespace {

// The styles that follow from the Viewer object. The others tell how the window is just now.
constexpr uint32_t frameStyles =
    WS_POPUP | WS_CHILD | WS_CAPTION | WS_SYSMENU | WS_THICKFRAME | WS_MINIMIZEBOX | WS_MAXIMIZEBOX;

// Looks at the live window, so styles that still wait in pending.styles don't count yet.
bool isChildFrame(const VIEWER& viewer) { return GetWindowLong(viewer.hwndFrame, GWL_STYLE) & WS_CHILD; }

// For a window without WS_CHILD, GWL_HWNDPARENT changes the owner and leaves it a top-level
// window. A child has to go through SetParent.
void moveUnder(VIEWER& viewer, HWND parent)
{
    const HWND frame = viewer.hwndFrame;
    if (!isChildFrame(viewer)) {
        SetWindowLong(frame, GWL_HWNDPARENT, parent);
        return;
    }
    // ShowWindow tells whether the window was visible before, so an icon that was already hidden
    // stays hidden after the move.
    const bool hides = IsIconic(frame) && ShowWindow(frame, SW_HIDE);
    SetParent(frame, parent);
    if (hides)
        ShowWindow(frame, SW_SHOWNA);
}

// A window counts as lying under itself. GetParent gives the owner of a popup, so owned popups are
// found as well as children. A null window gives false.
bool liesUnder(HWND window, HWND frame)
{
    while (window && window != frame)
        window = GetParent(window);
    return window != 0;
}

VALUE stateValue(ViewerState state) { return makeKeyword(TypeCode::WindowState, uint16_t(state)); }

HWND ownerOf(const VIEWER& viewer)
{
    const HWND owner = GetWindow(viewer.hwndFrame, GW_OWNER);
    return owner ? owner : state.mainFrame;
}

void show(VIEWER& viewer, bool activate)
{
    if (!IsWindowVisible(viewer.hwndFrame)) {
        ViewerShowActivate(viewer, activate ? ShowFrame::ShowAndActivate : ShowFrame::Show);
    } else {
        if (activate)
            BringWindowToTop(viewer.hwndFrame);
        PageMouseDispatch(viewer, MouseActivate);
    }
    // Showing a modal viewer disables its owner each time; enableOwnerOfModal undoes this before
    // the viewer is hidden.
    if (viewer.shownModal)
        EnableWindow(ownerOf(viewer), false);
}

bool waitsToShow(const VIEWER& viewer) { return viewer.pending.visibility && viewer.pending.visibility->visible; }

// A child lies in a window that has the name.
bool hasTitle(const VIEWER& viewer) { return viewer.viewerType != ViewerType::Child || !GetParent(viewer.hwndFrame); }

// Without the main window the user could neither go on nor end a guest's reader, nor find it once he works elsewhere.
bool mustStay(const VIEWER& viewer) { return environment.isGuests && isMainViewer(viewer); }

// With it go the windows that it owns. The user would look in vain for what keeps him from the others.
bool mayMinimize(const VIEWER& viewer)
{
    // Since liesUnder takes a window to be under itself, a modal viewer also keeps itself from
    // being minimized here.
    for (const VIEWER& other : Viewers(ViewersVisible))
        if (other.shownModal && isForUntrustedScript() && liesUnder(other.hwndFrame, viewer.hwndFrame))
            return false;
    return true;
}

POINT keptInSight(POINT corner, const RECT& room)
{
    // The left and top limits are applied last and win if the room is smaller than leastToSee.
    // With a room from 0 to 1000 and a leastToSee.cx of 100, x = 950 becomes 900 and x = -20
    // becomes 0.
    return {std::max(room.left, std::min(corner.x, room.right - leastToSee.cx)),
            std::max(room.top, std::min(corner.y, room.bottom - leastToSee.cy))};
}

}

void SetViewerTitle(VIEWER& viewer, std::string_view text)
{
    constexpr size_t longestCaption = 78, longestName = 261;
    // A caption of more than 78 characters is dropped whole, not cut. The branches below test text
    // as well as title, so an overlong caption doesn't give the main viewer the name of its book,
    // but may leave the server alone in the title.
    std::string title(text.size() <= longestCaption ? text : "");
    if (text.empty() && isMainViewer(viewer)) {  // that of a book from a URL names it
        const std::string name = GetViewerTitleText(viewer, longestName);
        title = runtimeText(RuntimeText::TitlePrefix) + (name.empty() ? viewer.title : name);
    } else if (const std::string server = serverForTitle(); hasTitle(viewer) && !server.empty()) {
        title = title.empty() ? server : server + " - " + title;
    }
    SetWindowText(viewer.hwndFrame, title.c_str());
}

// A missing part stays as it is. A part that must wait is moved into pending by std::exchange,
// which empties the parameter, so the code further down applies just what is left.
void SetViewerGeometry(VIEWER& viewer, std::optional<POINT> position, std::optional<SIZE> size, bool updateAll)
{
    PendingChanges& pending = viewer.pending;
    if (position) {
        if (mustStay(viewer))
            position = keptInSight(*position, roomOf(viewer));
        viewer.centred = false;
        // A position that is applied now also clears an older noted one, which would otherwise
        // move the window back later.
        const bool waits =
            isScreenLocked(viewer) || !viewer.wasShown || IsZoomed(viewer.hwndFrame) || IsIconic(viewer.hwndFrame);
        pending.position = waits ? std::exchange(position, {}) : std::nullopt;
    }
    // Negative extents become 0. The new frame size replaces a noted client size and a noted
    // relayout, so both are dropped even if the size itself has to wait.
    if (size) {
        size = {std::max(size->cx, 0), std::max(size->cy, 0)};
        pending.clientSize.reset();
        pending.relayout = false;
        pending.size = canResize(viewer) ? std::nullopt : std::exchange(size, {});
    }
    // A size that can be applied now takes a noted position along, so that both go into one
    // SetWindowPos.
    if (size && !position)
        position = std::exchange(pending.position, {});

    if (position || size) {
        // The zeros that stand in for a missing part have no effect, because SWP_NOMOVE or
        // SWP_NOSIZE is set for it.
        const POINT at = position.value_or(POINT{});
        const SIZE extent = size ? ClampViewerSize(viewer, *size) : SIZE{};
        SetWindowPos(viewer.hwndFrame, 0, at.x, at.y, extent.cx, extent.cy,
                     SWP_NOZORDER | SWP_NOACTIVATE | (position ? 0 : SWP_NOMOVE) | (size ? 0 : SWP_NOSIZE));
    }
    if (!scriptRuns() && IsWindowVisible(viewer.hwndFrame))
        UpdateOtherViewers(updateAll ? nullptr : &viewer);
}

// An older noted parent is dropped first, even if the new one is then refused. A null parent
// passes the checks on the window. For a viewer that must stay, the answer is true although
// nothing moves.
bool SetViewerParent(VIEWER& viewer, HWND parent)
{
    viewer.pending.parent.reset();
    if (parent && !IsWindow(parent))
        return failScript(SeverityNumber, ScriptError::NotAWindowHandle, parent);
    if (parent && !ViewerFromWindow(parent) && !pcode::mayReach(pcode::Reach::Outside))
        return false;
    if (mustStay(viewer))
        return true;
    // This also catches a viewer that is to become its own parent.
    if (liesUnder(parent, viewer.hwndFrame)) {
        raiseError(SeverityNumber, ScriptError::CircularParentWindow);
        return false;
    }
    const VIEWER* const above = ViewerFromWindow(parent);
    // The tiling survives only if the new parent is the frame of the very viewer that this one is
    // tiled in. Otherwise it is undone before the move and, if a side is still set, done again
    // under the new parent.
    const bool staysTiled = above && above == viewer.tiling.parent && parent == above->hwndFrame;
    if (!staysTiled)
        UntileViewer(viewer);
    if (isScreenLocked(viewer))
        viewer.pending.parent = parent;
    else
        moveUnder(viewer, parent);
    if (!staysTiled && viewer.tiling.side != ViewerTile::None)
        SetViewerTileSide(viewer, viewer.tiling.side, 0);
    return true;
}

// With deferrable set, the call may note the state or quietly ignore it, and it has the window
// changed through ViewerShowActivate. Without it, the call records the state and does only what
// follows from it.
bool SetViewerState(VIEWER& viewer, ViewerState wanted, bool deferrable)
{
    if (wanted >= ViewerState::None)
        return true;
    if (wanted == ViewerState::LockMinimized && mustStay(viewer))
        wanted = ViewerState::Minimized;
    // Only the note changes here: viewer.state keeps its old value and no StateChanged goes out
    // yet.
    if (deferrable && (isScreenLocked(viewer) || !viewer.wasShown)) {
        viewer.pending.state = wanted;
        return true;
    }
    const bool minimizes = wanted == ViewerState::Minimized || wanted == ViewerState::LockMinimized;
    // A change that isn't allowed is dropped with true, so the caller can't tell it from one that
    // was done.
    if (deferrable && wanted != viewer.state && (!mayChangeState() || (minimizes && !mayMinimize(viewer))))
        return true;
    // The new state is stored before the window is touched. A nested call for the same state then
    // finds nothing to change and sends no second StateChanged.
    const ViewerState before = std::exchange(viewer.state, wanted);
    if (wanted == before)
        return true;
    if (deferrable) {
        viewer.pending.state = wanted;
        ViewerShowActivate(viewer, ShowFrame::ShowAndActivate);
    }
    if (wanted == ViewerState::Normal && !viewer.closed) {
        ApplyDeferredGeometry(viewer);
        if (!scriptRuns() && !isEndingScreenLock())
            UpdateWindow(viewer.hwndClient);
    }
    if (!viewer.noPageYet && !viewer.closed)
        tellObject(viewer, viewer.viewerRef, ScriptMessage::StateChanged, {stateValue(wanted), stateValue(before)});
    ResetSystemMenu(viewer);
    // False tells the caller that the viewer was closed on the way. Requests that were ignored or
    // put off have already returned true.
    return !viewer.closed;
}

// The order settles conflicts between limits: the minimum comes after the maximum and wins over
// it, and the cap at the end holds against both.
SIZE ClampViewerSize(const VIEWER& viewer, SIZE frame)
{
    ViewerLimits limits;
    if (!sendMessage(viewer.instance, viewer.viewerRef, StoreMessage::GetSizeLimits, &limits))
        limits = {};
    // A maximum counts only if its kind is 0 and both extents are set, so 800 by 0 limits nothing.
    // The minimum below follows the same rule.
    if (!limits.maximumKind && limits.maximumWidth && limits.maximumHeight)
        frame = {std::min(frame.cx, limits.maximumWidth), std::min(frame.cy, limits.maximumHeight)};
    if (!limits.minimumKind && limits.minimumWidth && limits.minimumHeight)
        frame = {std::max(frame.cx, limits.minimumWidth), std::max(frame.cy, limits.minimumHeight)};
    if (mustStay(viewer))
        frame = {std::max(frame.cx, leastToSee.cx), std::max(frame.cy, leastToSee.cy)};
    // Each pixel of a window takes memory, also beyond the screen; books and scripts may ask for a thousand million.
    constexpr int roomForAnyPage = 4096;
    // The larger of screen and 4096 is the cap, for each direction by itself. On a screen of 1920
    // by 1080, a frame of 1000000000 by 500 becomes 4096 by 500; a screen 5120 wide allows a width
    // of 5120.
    const SIZE screen = state.display.screen;
    return {std::min(frame.cx, std::max(screen.cx, roomForAnyPage)),
            std::min(frame.cy, std::max(screen.cy, roomForAnyPage))};
}

// Without a given style the one of the Viewer object is read, and 0 is used if that fails.
void restyle(VIEWER& viewer, std::optional<uint16_t> style)
{
    if (!style)
        style = uint16_t(quietlyGet(viewer.viewerRef, Property::Style).value_or(0));
    // The wish for scroll bars changes at once, even if the styles have to wait for the lock to
    // end. The old value decides below whether the viewer is laid out again.
    const bool scrolled = std::exchange(viewer.scrollBarsWanted, *style & ViewerScrolling);
    const WindowStyles styles =
        ComputeViewerStyles(*style, viewer.viewerType, viewer.borderStyle, viewer.captionBar, false);
    if (isScreenLocked(viewer))
        viewer.pending.styles = styles;
    else
        applyStyles(viewer, styles);
    if (scrolled != viewer.scrollBarsWanted)
        ViewerSizeChanged(viewer, false, false);
}

void applyStyles(VIEWER& viewer, WindowStyles styles)
{
    const HWND frame = viewer.hwndFrame;
    // Must be made while the old frame still stands, and restored only after the new one is in
    // force.
    PageFit fit(viewer);
    // The mask on both sides keeps bits such as WS_VISIBLE and WS_DISABLED as the window has them,
    // whatever styles.style says. Of the extended styles only WS_EX_DLGMODALFRAME can be taken
    // away; others are just added.
    SetWindowLong(frame, GWL_STYLE, (GetWindowLong(frame, GWL_STYLE) & ~frameStyles) | (styles.style & frameStyles));
    SetWindowLong(frame, GWL_EXSTYLE, (GetWindowLong(frame, GWL_EXSTYLE) & ~WS_EX_DLGMODALFRAME) | styles.extended);
    ResetSystemMenu(viewer);
    // Windows keeps using the old frame measurements after SetWindowLong until SWP_FRAMECHANGED
    // makes it work them out again.
    SetWindowPos(frame, 0, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE | SWP_FRAMECHANGED);
    fit.restore();
    if (viewer.pending.icon && viewer.captionBar != CaptionBar::Thin)
        SetViewerIconResource(viewer);
}

// Options of 0 show the viewer and activate it; any other value shows it without activating.
// Hiding a viewer that must stay is ignored and answered with true.
bool setVisible(VIEWER& viewer, bool visible, uint32_t options)
{
    if (!visible && mustStay(viewer))
        return true;
    if (visible && viewer.closing) {
        raiseError(SeverityNumber, ScriptError::ViewerIsClosing);
        return false;
    }
    if (isScreenLocked(viewer)) {
        viewer.pending.visibility = {visible, options};
        return true;
    }
    // A call that is carried out now overrides an older note, which could otherwise show or hide
    // the viewer again later.
    viewer.pending.visibility.reset();
    // Remembered before the window changes, since showing or hiding may make another viewer
    // current. A running script gets its viewer back, or none if that one was closed meanwhile.
    VIEWER& before = currentViewer();
    if (visible) {
        show(viewer, options == 0);
    } else {
        // The owner is enabled before the modal viewer disappears. Windows can't activate a
        // disabled window and would bring some other one to the front.
        enableOwnerOfModal(viewer);
        ViewerShowActivate(viewer, ShowFrame::Hide);
    }
    if (scriptRuns())
        SetCurrentViewer(before.closed ? nullptr : &before);
    return true;
}

// Modes other than 2 and 3 are ignored, and so is the mode that the viewer already has. The answer
// is true on every path, also after CannotShowModal.
bool showModal(VIEWER& viewer, uint16_t mode)
{
    if (mode == viewer.modalMode || (mode != 2 && mode != 3))
        return true;
    if (scriptRuns() && viewer.viewerType == ViewerType::Child) {
        failScript(SeverityValue, ScriptError::CannotShowModal, ViewerObjectOfWindow(viewer.hwndFrame));
        return true;
    }
    const CurrentViewerKept before;
    // The user is about to be asked something, so a lock can't keep these hidden any longer.
    if (waitsToShow(viewer)) {
        // The others are shown first, so that this viewer is the last to be activated.
        for (VIEWER& other : Viewers())
            if (&other != &viewer && waitsToShow(other))
                ViewerShowActivate(other, ShowFrame::ShowAndActivate);
        SetCurrentViewer(&viewer);
        ViewerShowActivate(viewer, ShowFrame::ShowAndActivate);
    }
    // Showing the windows may have closed this viewer, and then there is nothing left to run.
    if (viewer.closed)
        return true;
    SetCurrentViewer(&viewer);
    // The mode is in modalMode before RunViewerModal starts, so a nested call for the same mode
    // returns at the top instead of starting a second run.
    const Replaced modal(viewer.modalMode, mode);
    RunViewerModal(viewer, mode);
    return true;
}

void enableOwnerOfModal(const VIEWER& viewer)
{
    // If the frame is itself disabled, as show leaves the owner of a further modal viewer, its own
    // owner stays disabled too.
    if (viewer.shownModal && IsWindowEnabled(viewer.hwndFrame))
        EnableWindow(ownerOf(viewer), true);
}

}
