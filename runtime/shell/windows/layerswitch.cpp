// Between a viewer's page and its background alone.

#include "runtime/shell/viewerwindows.h"

#include "runtime/interp/needs.h"
#include "runtime/shell/storecalls.h"

bool ViewerSwitchLayer(bool toBackground, bool tellMouse, VIEWER& viewer)
{
    if (viewer.onPage != toBackground)
        return true;
    const ViewerMode mode = viewer.editMode;
    if (tellMouse)
        SetViewerMode(viewer, ViewerMode::None);

    STATUS status;
    if (toBackground)
        ZaCdbViewBkgnd(&status, viewer.instance);
    else
        ZaCdbViewPage(&status, viewer.instance, PageBy::Id, viewer.pageQuery);
    const bool failed = status == Status::NoSuchPage || status == Status::Failed;
    if (!failed)
        ViewerSetBkgndMode(viewer, !toBackground);

    // Before the error: tracking starts with messages to scripts, which would reset it.
    if (tellMouse)
        SetViewerMode(viewer, mode);
    if (failed)
        interp::raiseError(SeverityNumber, Status{status});
    return !failed;
}
