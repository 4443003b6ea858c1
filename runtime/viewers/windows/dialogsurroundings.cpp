// What goes on around the runtime's dialogs: other windows, undo, boxes and the page behind them.

#include "runtime/viewers/modaldialogs.h"

#include "base/display/paint.h"
#include "platform/attention.h"
#include "platform/input.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/viewerwindows.h"
#include "util/language.h"

namespace runtime {

// Brackets a dialog or a group of changes, with destructors that undo what the constructors did.
// ModalScope notes busy state and focus, picks an owner that can be seen and used, and disables
// the task's other windows if a dialog may open; otherwise it tests false and restores nothing.
// RuntimeDialogBox makes this scope, so runDialog and runPrompt need none of their own.
ModalScope::ModalScope(HWND wanted)
    : busy_(state.busy),
      focus_(FocusOnReturn()),
      owner_(IsWindowVisible(wanted) && IsWindowEnabled(wanted) ? wanted : GetActiveWindow()),
      entered_(mayDialogOpen() && EnableTaskWindows(owner_, false))
{
}

ModalScope::~ModalScope()
{
    if (!entered_)
        return;
    viewer_.restore();
    // Before the focus is set: a disabled window can't take it.
    EnableTaskWindows(0, true);
    letUserTypeIn(IsWindowVisible(focus_) ? focus_ : mainViewer().hwndFrame);
    viewer_.restore();
    RefreshViewerCursor(currentViewer());
    state.busy = busy_;
}

OneUndoStep::OneUndoStep(CDBID instance)
{
    if (instance != currentViewer().instance)
        return;
    const Status status = ask(ZaCdbSendUndo, instance, UndoCommand::BeginGroup).status();
    // Only Failed counts as a refusal. After any other error the work goes on ungrouped, with
    // instance_ at 0 so that no EndGroup is sent.
    refused_ = status == Status::Failed;
    instance_ = status == Status::Ok ? instance : 0;
}

OneUndoStep::~OneUndoStep()
{
    STATUS own;
    if (instance_)
        CdbSendUndo(&own, instance_, UndoCommand::EndGroup);
}

uint16_t runDialog(HWND owner, DLGPROC procedure, uint16_t templateId, void* data)
{
    return RuntimeDialogBox(owner, procedure, 0, templateId, GetRuntimeLocalizedDLL(), toArg(data));
}

Status runPrompt(DLGPROC procedure, uint16_t templateId, void* data)
{
    const HWND owner = GetDialogOwnerWindow();
    const uint16_t result = runDialog(owner, procedure, templateId, data);
    UpdateWindow(owner);  // the script goes on without reading messages
    // The failure is a nonzero result too, so it must be tested first.
    return result == dialogFailed ? Status::NoMemory : result ? Status::Ok : Status::Cancelled;
}

void complain(TextNumber text, uint32_t icon)
{
    ScriptMessageBox(text, icon, InScript::Show);
    ResetScriptError();
}

void showChanges()
{
    STATUS ignored;
    CdbSyncScreens(&ignored, currentViewer().instance);
}

}
