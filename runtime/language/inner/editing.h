// What the commands that edit share. All of them work in the current viewer.
#pragma once

#include "base/model/focus.h"
#include "runtime/machine/commands.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/selection.h"

namespace runtime {

// Answers 0.
inline uint32_t refuse(ErrorCode error)
{
    raiseError(SeverityNumber, error);
    return 0;
}

// Only a user is asked: a script knows what it does.
inline bool isConfirmed(RuntimeText question, uint32_t buttons)
{
    if (scriptRuns())
        return true;
    const int button = RuntimeMessageBox(question, buttons | MB_ICONEXCLAMATION);
    return button == IDYES || button == IDOK;
}

inline bool hasSelectedObjects()
{
    const SelectionInfo& selection = currentViewer().selection;
    return selection.count > 0 && !isLayerSelected(selection);
}

// The object that came with the message, if one did, takes the place of the selection.
inline bool selectArgument(const CommandCall& call)
{
    return call.argument(0) == emptyValue || SelectObjects(currentViewer(), call.argument(0), ClearFirst::Yes);
}

inline Result<ARG> getOfFocus(Property property, Argument first = {}, Argument second = {})
{
    return ask(CdbGetFocusProp, currentViewer().instance, property, first.word, second.word);
}

inline Result<ARG> setOfFocus(Property property, Argument first, Argument second = {})
{
    return ask(CdbSetFocusProp, currentViewer().instance, property, first.word, second.word);
}

// Failed means that the user has been told already.
inline bool succeededOr(Status status, ScriptError error)
{
    if (status != Status::Ok && status != Status::Failed)
        raiseError(SeverityNumber, error);
    return status == Status::Ok;
}

}
