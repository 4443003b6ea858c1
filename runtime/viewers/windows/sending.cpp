// Script messages that are sent on a viewer's behalf: "this page" is that viewer's meanwhile.

#include "runtime/viewers/viewerwindows.h"

#include "runtime/machine/errors.h"
#include "runtime/machine/protected.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/servers.h"
#include "runtime/viewers/inner/input.h"
#include "runtime/viewers/leaving.h"

namespace runtime {
namespace {

// Whether a page from a URL comes or goes as a script of the user's own wants it, or one of another server. What it may
// not do then, or does wrong, ends neither that script nor what it wants.
bool isGuest(VALUE object)
{
    return scriptRuns() && isOfBookFromAfar(object) && !(isScriptFromAfar() && isOfItsServer(object));
}

}

VALUE ViewerSendToObject(ScriptMessage message, std::span<const VALUE> arguments, VALUE object, VIEWER& viewer,
                         MessageCategory category)
{
    wakeMainLoop();
    const CurrentViewerKept before;
    SetCurrentViewer(&viewer);
    const bool isFarewell = Farewell::isUnderWay(), mayFail = isGuest(object);
    SCRIPTCALLREC record;
    const VALUE result = (isFarewell || mayFail ? ScriptSendNested : ScriptSendProtected)(
        object, arguments.data(), uint16_t(arguments.size()), category, message, ScriptCallRecInit(&record));
    if (isFarewell && !mayFail && environment.severity)
        Farewell::cutShort();
    return result;
}

bool tellObject(VIEWER& viewer, VALUE object, ScriptMessage message, std::initializer_list<VALUE> arguments)
{
    if (object == noValue)
        return true;
    const bool mayFail = isGuest(object);
    ViewerSendToObject(message, arguments, object, viewer);
    if (!environment.severity)
        return true;
    settleError();
    return mayFail;
}

VALUE ViewerObjectOfWindow(HWND window)
{
    // For a script from afar there are only the viewers of its server's books, and those that show one.
    const VIEWER* const viewer = ViewerFromWindow(window);
    const bool isThere = viewer && (mayScriptAsk(viewer->pageRef) || mayScriptAsk(viewer->viewerRef));
    return isThere ? scriptValue(viewer->viewerRef) : emptyValue;
}

}
