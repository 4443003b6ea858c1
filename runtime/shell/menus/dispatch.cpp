// Turns the number of a command, as WM_COMMAND brings it, into a message for scripts.

#include "runtime/shell/menus.h"

#include "common/guards.h"
#include "runtime/interp/environment.h"
#include "runtime/shell/viewerwindows.h"
#include "util/names.h"

using interp::environment;

namespace {

constexpr size_t longestCommandName = 60;

}

int DispatchMenuCommand(VIEWER& viewer, uint16_t command, CommandSource source)
{
    // The system's own commands have the numbers of their messages.
    char name[longestCommandName + 1];
    if (!SymLookupName(SYM_MESSAGES, command, name, sizeof name))
        return 0;
    const Replaced fromOutside(environment.idleLevel, environment.frame);
    if (source == CommandSource::Direct)
        return tellObject(viewer, viewer.pageRef, ScriptMessage(command));
    const HeapSection kept(environment.heap);
    if (VALUE text; newString(&environment, &text, name))
        tellObject(viewer, viewer.viewerRef, ScriptMessage::MenuItemSelected, {emptyValue, text});
    return 1;
}
