// What scripts and the store do to a viewer: operations, the properties that live in its
// window and not in the book, and the screen lock, during which changes are only noted
// (PendingChanges). Failures are script errors while a script runs.
#pragma once

#include "runtime/shared/viewer.h"

namespace runtime {

enum class ViewerOperation : uint16_t { NewObject, Open, Close, Restyle, Activate };

// ViewerSetProp of Property::Visible
constexpr uint32_t showWithoutActivating = 2, showFromMainViewer = 4;

// ViewerSetProp of Property::Magnification: added to the power; else the flags are the point to be in the middle
constexpr uint32_t keepsCentre = 0x10000;

enum class ScreenLock { ByScript, Temporary };

#pragma GCC visibility push(default)

// *out, which may be null: the frame, or the new object's word.
bool ViewerSend(ARG* out, VALUE viewer, ViewerOperation operation);
// A setting of the Viewer object has changed.
void viewerSettingChanged(VIEWER& viewer, ViewerChange change, ARG value);

// False: not a property of the window, or see the script error.
bool ViewerGetProp(ARG* result, VALUE viewer, Property property, uint32_t size = 0, void* buffer = nullptr);
bool ViewerSetProp(HWND* frame, VALUE viewer, Property property, ARG value, ARG flags = 0);

// sysOpenWindows; noValue: see the script error.
VALUE openViewerList();

void SetViewerTitle(VIEWER& viewer, std::string_view text);
// In its parent's page window, or on the screen.
void SetViewerGeometry(VIEWER& viewer, std::optional<POINT> position, std::optional<SIZE> size, bool updateAll = false);
bool SetViewerParent(VIEWER& viewer, HWND parent);
// A state that the user has brought about is only noted and told: not deferrable.
bool SetViewerState(VIEWER& viewer, ViewerState state, bool deferrable);

// Whether the store's drawing was locked before.
bool ViewerLockScreen(VIEWER& viewer, ScreenLock kind);
void ViewerUnlockScreen(VIEWER& viewer, bool noRedraw = false);
// Those of scripts, once none runs any more.
void endScriptLocks();
// ViewerUnlockScreen is carrying out what was noted.
bool isEndingScreenLock();
void ApplyDeferredGeometry(VIEWER& viewer);

#pragma GCC visibility pop

// Nothing is painted in the viewer while it lives, unless somebody ends the lock sooner.
class DisplayHold {
public:
    DisplayHold(VIEWER& viewer, bool wanted)
        : viewer_(viewer), held_(wanted && !ViewerLockScreen(viewer, ScreenLock::Temporary))
    {
    }
    ~DisplayHold()
    {
        if (held_ && !viewer_.closed && !isScreenLocked(viewer_))
            ViewerUnlockScreen(viewer_);
    }
    DisplayHold(const DisplayHold&) = delete;
    DisplayHold& operator=(const DisplayHold&) = delete;

private:
    VIEWER& viewer_;
    bool held_;
};

}
