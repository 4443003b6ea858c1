// The selection of a viewer, for the commands and routines that work on it. Failures are
// script errors.
#pragma once

#include "base/model/selection.h"
#include "base/model/store.h"

#include <vector>

namespace runtime {

struct VIEWER;

enum class ClearFirst : bool { No, Yes };

#pragma GCC visibility push(default)

// One object or a list of them.
bool SelectObjects(VIEWER& viewer, VALUE objects, ClearFirst clear);
bool UnselectAll(VIEWER& viewer);
// The page when that itself is selected. Empty after a failure too.
std::vector<Reference> SelectionList(VIEWER& viewer);
bool isLayerSelected(const SelectionInfo& selection);

// To each object that is selected in the current viewer now, until a script fails. False then.
bool SendToSelection(ScriptMessage message);
// Before the selected objects go: sends them "Destroy". Scripts may do anything meanwhile; selected are then those of
// the same objects that are still there. False: a script has failed, or none is left.
bool announceEndOfSelection();

// For the current viewer. A failure that the user can do something about is shown at once.
bool RunSelectCommand(SelectCommand command, Argument first = {}, Argument second = {});

// A command that fails says so at once, and its script goes on. One that looks at its errors itself gets no box.
void reportFailedCommand();

// Whether commands like Cut and Bold mean the text that has the current viewer's focus.
bool IsScriptCommandContext();

#pragma GCC visibility pop

}
