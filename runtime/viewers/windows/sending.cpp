// Script messages that are sent on a viewer's behalf: "this page" is that viewer's meanwhile.

#include "runtime/viewers/viewerwindows.h"

#include "runtime/machine/errors.h"
#include "runtime/machine/protected.h"
#include "runtime/shared/needs.h"
#include "runtime/viewers/inner/input.h"
#include "runtime/viewers/leaving.h"

namespace runtime {

// Sends script messages with a given viewer as the current one, and puts the former one back on
// return. tellObject is the form for notices: it goes through ViewerSendToObject, settles an error
// on the spot and reports it only as false. During a farewell the send is nested instead of
// protected, and an error cuts the farewell short.
VALUE ViewerSendToObject(ScriptMessage message, std::span<const VALUE> arguments, VALUE object, VIEWER& viewer,
                         MessageCategory category)
{
    wakeMainLoop();
    const CurrentViewerKept before;
    SetCurrentViewer(&viewer);
    const bool isFarewell = Farewell::isUnderWay();
    SCRIPTCALLREC record;
    const VALUE result = (isFarewell ? ScriptSendNested : ScriptSendProtected)(
        object, arguments.data(), uint16_t(arguments.size()), category, message, ScriptCallRecInit(&record));
    if (isFarewell && environment.severity)
        Farewell::cutShort();
    return result;
}

bool tellObject(VIEWER& viewer, VALUE object, ScriptMessage message, std::initializer_list<VALUE> arguments)
{
    // Having nobody to tell counts as success.
    if (object == noValue)
        return true;
    ViewerSendToObject(message, arguments, object, viewer);
    if (!environment.severity)
        return true;
    settleError();
    return false;
}

VALUE ViewerObjectOfWindow(HWND window)
{
    const VIEWER* const viewer = ViewerFromWindow(window);
    return viewer ? scriptValue(viewer->viewerRef) : emptyValue;
}

}
