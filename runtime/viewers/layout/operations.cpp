// What scripts do with a viewer as a whole, and how its window follows the settings of its
// Viewer object.

#include "runtime/viewers/viewerprops.h"

#include "base/display/paint.h"
#include "base/display/view.h"
#include "base/store/objectvalues.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"
#include "platform/input.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/inner/layout.h"
#include "runtime/viewers/leaving.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/statusbar.h"

namespace runtime {
namespace {

// It shows the main viewer's page until it is told otherwise.
std::optional<VALUE> newViewerObject()
{
    const VIEWER& main = mainViewer();
    const std::optional<ARG> id = storeSend(main.bookRef, StoreMessage::NewViewer, ObjectClass::Viewer);
    const HeapSection section(environment.heap);
    VALUE object, page;
    // Each step needs the one before it, and the first failure ends the chain with an empty
    // result.
    if (!id || !VALUEnewGRAPHIC(&environment, &object, main.bookRef, ObjectClass::Viewer, ObjectBy::Id, *id)
        || !LAYERnameID(&environment, &page, main.pageRef, main.bookRef)
        || !storeSet(object, Property::DefaultPage, VALUEstringPOINTER(&environment, page)))
        return {};
    return object;
}

bool close(VIEWER& viewer)
{
    if (isMainViewer(viewer)) {
        raiseError(SeverityNumber, ScriptError::NotOnMainWindow);
        return false;
    }
    // The flag is set last, after mayCloseViewer has agreed. If the viewer began to close during
    // that question, exchange finds the flag set and the window isn't destroyed twice. A refusal
    // counts as done: the script goes on without an error.
    if (viewer.closing || !mayCloseViewer(viewer) || std::exchange(viewer.closing, true))
        return true;
    // Stands before the owner is enabled and the window destroyed, both of which can change which
    // viewer is current.
    const CurrentViewerKept before;
    enableOwnerOfModal(viewer);
    // An error ends the script that has asked for it, too, but only now.
    return destroyViewer(viewer) || failScript(SeverityAbort, ScriptError::None);
}

void frameChanged(VIEWER& viewer, Property property, uint16_t value)
{
    if (property == Property::BorderStyle)
        viewer.borderStyle = ViewerBorder{value};
    else if (property == Property::CaptionBar)
        viewer.captionBar = CaptionBar(value);
    // Border and caption are read from the viewer, where they have just been stored. A new style
    // has no such field here and is handed over.
    restyle(viewer, property == Property::Style ? std::optional(value) : std::nullopt);
}

void alwaysReaderChanged(VIEWER& viewer, bool always)
{
    // After a failed author password the setting can't be switched off again. The main viewer
    // ignores it altogether.
    if (always == viewer.alwaysReader || isMainViewer(viewer) || (!always && viewer.failedAuthorPassword))
        return;
    viewer.alwaysReader = always;
    // Author mode ends in both directions: switching the setting off allows authoring again but
    // doesn't return to it.
    ZaCdbDisplayState(viewer.instance, DISPLAY_CLEAR | DISPLAY_AUTHOR_MODE);
    SetViewerMode(viewer, ViewerMode::Reader);
    if (viewer.capturesMouse && viewer.shownState)
        ViewerCapture(viewer, Capture::Take);
}

void autoCloseChanged(VIEWER& viewer, bool closes)
{
    // Kept even while the viewer is hidden or is the main one, where no capture is taken now.
    // Giving up depends on captureFlag, so a viewer that holds no capture doesn't release one.
    viewer.capturesMouse = closes;
    if (closes && viewer.shownState && !isMainViewer(viewer))
        ViewerCapture(viewer, Capture::Take);
    else if (!closes && viewer.captureFlag)
        ViewerCapture(viewer, Capture::GiveUp);
}

void limitsChanged(VIEWER& viewer)
{
    const SIZE now = sizeOf(frameRectOf(viewer));
    // A frame that already lies within the limits isn't touched. If the largest width is set to
    // 400 while the frame has 500, it shrinks at once.
    if (const SIZE allowed = ClampViewerSize(viewer, now); allowed != now && viewer.wasShown)
        SetViewerGeometry(viewer, {}, allowed);
}

void repaint(HWND window)
{
    InvalidateRect(window, nullptr, true);
    // Paints before returning, so the new look shows even while a script keeps the message loop
    // waiting.
    UpdateWindow(window);
}

}

bool ViewerSend(ARG* out, VALUE object, ViewerOperation operation)
{
    ARG unwanted;
    // Callers that don't need the answer pass null, and the code below can write it all the same.
    ARG& answer = out ? *out : unwanted;
    // These two come before the lookup, since neither needs a window that is already open.
    if (operation == ViewerOperation::NewObject) {
        const std::optional<VALUE> made = newViewerObject();
        answer = made.value_or(noValue).word;
        return made.has_value();
    }
    if (operation == ViewerOperation::Open) {
        const CurrentViewerKept before;
        answer = OpenViewer(object, currentViewer());
        return answer != 0;
    }

    VIEWER* const viewer = ViewerFromVALUE(object);
    if (!viewer)
        return failScript(SeverityValue, ScriptError::WindowNotOpen, object);
    // The answer for all the operations that follow, set before they run. After Close it names a
    // window that may be gone.
    answer = viewer->hwndFrame;
    switch (operation) {
    case ViewerOperation::Close:
        return close(*viewer);
    case ViewerOperation::Restyle:
        restyle(*viewer);
        return true;
    case ViewerOperation::Activate:
        SetActiveWindow(viewer->hwndFrame);
        // A child is never the active window, but can have the keys, and keeps them when its window was active already.
        if (lastActiveViewer() != viewer)
            SetFocus(viewer->hwndFrame);
        return true;
    default:
        return false;
    }
}

void viewerSettingChanged(VIEWER& viewer, ViewerChange change, ARG value)
{
    STATUS status;
    switch (change) {
    case ViewerChange::Frame:
        // One argument carries two values: the property in the low word and its new value in the
        // high word.
        frameChanged(viewer, Property{LOWORD(value)}, HIWORD(value));
        break;
    case ViewerChange::Caption:
        // A null argument clears the title.
        SetViewerTitle(viewer, value ? pointerIn<const char>(value) : "");
        break;
    case ViewerChange::AlwaysReader:
        alwaysReaderChanged(viewer, value != 0);
        break;
    case ViewerChange::AlwaysOnTop:
        // In a guest environment the viewer is never put on top, and asking for it takes it down
        // like switching it off.
        SetWindowPos(viewer.hwndFrame, value && !environment.isGuests ? HWND_TOPMOST : HWND_NOTOPMOST, 0, 0, 0, 0,
                     SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
        break;
    case ViewerChange::Tile:
        SetViewerTileSide(viewer, ViewerTile(value), 0);
        break;
    case ViewerChange::MatColor:
        viewer.frameColour = COLORREF(value);
        repaint(viewer.hwndFrame);
        break;
    case ViewerChange::RevertFocus:
        viewer.noKeepFocus = value != 0;
        break;
    case ViewerChange::CenterClient:
        // The value isn't used: ViewerSyncLayout reads the property itself, now or when the lock
        // ends.
        ViewerSizeChanged(viewer, false, false);
        break;
    case ViewerChange::AuthorStatusBar:
        // Only recorded; nothing is shown or hidden here.
        viewer.authorStatusBar = value != 0;
        break;
    case ViewerChange::ReaderStatusBar:
        ShowStatusBar(viewer, value != 0, false);
        break;
    case ViewerChange::ImageBuffers:
        CdbSetImageMemoryModel(&status, viewer.instance, imageMemoryModelOf(uint32_t(value)));
        repaint(viewer.hwndClient);
        break;
    case ViewerChange::UseWindowsColors:
        viewer.useWorkspaceColour = value != 0;
        repaint(viewer.hwndFrame);
        break;
    case ViewerChange::AutoClose:
        autoCloseChanged(viewer, value != 0);
        break;
    case ViewerChange::MinimumSize:
    case ViewerChange::MaximumSize:
        // The new limit isn't taken from the argument. ClampViewerSize is asked about the present
        // size.
        limitsChanged(viewer);
        break;
    }
}

bool failScript(uint16_t severity, ScriptError error, ErrorArgument argument)
{
    // Outside a script nobody would receive the error, but the result is false all the same, so
    // callers can return it directly.
    if (scriptRuns())
        raiseError(severity, error, argument);
    return false;
}

}
