// The windows of viewers: opening, showing and closing them, what their frames wear,
// and sending a script message on a viewer's behalf.
#pragma once

#include "base/value/message.h"
#include "runtime/shared/viewer.h"

#include <span>

namespace base {
struct BookEnumeration;
}

namespace runtime {

enum class Capture {
    Take,
    GiveUp,
    CloseAll,  // that hold the mouse
    Granted,   // the request that Take posted has arrived
};

enum class ShowFrame { Hide, Show, ShowAndActivate };

#pragma GCC visibility push(default)

// The main viewer: before its frame exists, and whenever a book was opened in it.
void InitMainViewer(uint16_t instance, uint32_t inheritWord);
void SetUpMainViewer(bool keepMenu);

// The frame, still hidden; that of before when the viewer is open. 0: the user was told why not.
HWND OpenViewer(VALUE viewerObject, VIEWER& parent);
// Shows the viewers of the main viewer's book that have autoShow and aren't for authors alone.
void RegisterOpenBookEnum();
int EnumWinsForOpen(BookEnumeration*, uint32_t id);
void CloseBookViewers(VALUE book, VIEWER& keep);

void ViewerShowActivate(VIEWER& viewer, ShowFrame how);
void HideViewersOnDeactivate(bool activated);
// Shows them again when the last window has gone that had stayed: the user could come back to none.
void KeepWayBack();
// A note that a script has shown belongs to the page, and nobody may be there to click it away.
void closeNoteOf(const VIEWER& viewer);

// Whatever scripts do that he doesn't trust, the books are asked next whether he may go.
void leaveReader(const VIEWER& viewer);

void ViewerCapture(VIEWER& viewer, Capture operation);
// Only mode 2 waits until the viewer is hidden or closed.
void RunViewerModal(VIEWER& viewer, uint16_t mode);
// Levels nest: enabling undoes exactly what the last disabling did.
bool EnableTaskWindows(HWND except, bool enable);
bool EachTaskWindow(HWND window, LPARAM level);
HWND GetDialogOwnerWindow();
// He goes on there if it still shows, whatever script runs now.
void letUserTypeIn(HWND window);

// Only a frame that has its scroll bars already gets their styles.
WindowStyles ComputeViewerStyles(uint16_t style, ViewerType type, ViewerBorder border, CaptionBar caption,
                                 bool withScrollBars);
// For CdbSetImageMemoryModel.
uint16_t imageMemoryModelOf(uint32_t imageBuffers);

void ShowViewerMenuBar(VIEWER& viewer);
bool ReloadViewerMenuBar(VIEWER& viewer);
void ResetSystemMenu(VIEWER& viewer);
void RefreshViewerIcon(VIEWER& viewer);
void SetViewerIconResource(VIEWER& viewer);
// Icons, menu bar and palette.
void ResetViewerResources(VIEWER& viewer);

// tellMouse: tracking ends before and starts anew afterwards. False: see the script error.
bool ViewerSwitchLayer(bool toBackground, bool tellMouse, VIEWER& viewer);

// Sends with this viewer current. A script error stays pending.
VALUE ViewerSendToObject(ScriptMessage message, std::span<const VALUE> arguments, VALUE object, VIEWER& viewer,
                         MessageCategory category = MessageHandle);
// The same, but a script error is reset. False: there was one.
bool tellObject(VIEWER& viewer, VALUE object, ScriptMessage message, std::initializer_list<VALUE> arguments = {});
// As a script value; emptyValue for a window that is no viewer's.
VALUE ViewerObjectOfWindow(HWND window);

void ZaCdbSetFocus(STATUS* status, uint16_t instance, FocusMode mode, ARG object, FocusLevel level);

#pragma GCC visibility pop

}
