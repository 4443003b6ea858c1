// Between a viewer's page and its background alone.

#include "runtime/viewers/viewerwindows.h"

#include "runtime/shared/environment.h"
#include "runtime/shared/storecalls.h"

namespace runtime {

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
        raiseError(SeverityNumber, Status{status});
    return !failed;
}

}
