// A second double click on a book that is open already.

#include "runtime/startup/inner/start.h"

#include "base/model/arguments.h"
#include "platform/file.h"
#include "platform/filesharing.h"
#include "platform/place.h"
#include "platform/process.h"
#include "platform/startbyuser.h"
#include "platform/window.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/viewerwindows.h"

namespace runtime {
namespace {

// What a reader is sent that is to come up with its book. One that trusts the book isn't what somebody wants who doesn't.
std::string requestFor(const std::string& book, bool secureMode)
{
    return (secureMode ? 'S' : 'N') + RealPlaceOf(book);
}

// Some books hide their main window, and go on in another or in none.
HWND windowOnShow()
{
    const HWND main = mainViewer().hwndFrame;
    if (IsWindowVisible(main) || state.starting)
        return main;
    for (const VIEWER& viewer : Viewers(ViewersVisible))
        return GetTopLevelWindow(viewer.hwndFrame);
    ViewerShowActivate(mainViewer(), ShowFrame::Show);
    return main;
}

// One that runs a script may not hear it in time.
bool hasAgreed(HWND frame, const COPYDATASTRUCT& request)
{
    constexpr uint32_t longestWait = 2000;
    uint32_t process = 0;
    uintptr_t answer = 0;
    return GetClassName(frame) == mainFrameClass && GetWindowThreadProcessId(frame, &process)
        && process != GetCurrentProcessId()
        && SendMessageTimeout(frame, WM_COPYDATA, 0, toArg(&request), 0, longestWait, &answer) && answer;
}

}

int HandleShowCopyData(const COPYDATASTRUCT& data)
{
    const VIEWER& viewer = mainViewer();
    const std::string_view text(static_cast<const char*>(data.lpData), data.cbData);
    const size_t startEnd = text.find('\n');
    if (startEnd == text.npos
        || text.substr(startEnd + 1) != requestFor(bookPathOf(viewer.bookRef), environment.secureMode))
        return 0;
    ComeForward(windowOnShow(), std::string(text.substr(0, startEnd)));
    return 1;
}

bool isShownByOtherReader(const std::string& book, bool secureMode)
{
    const std::string path = GetFullPathName(book);
    if (book.empty() || !IsInUse(path))
        return false;
    std::string text = StartByUser() + '\n' + requestFor(path, secureMode);
    const COPYDATASTRUCT request{CopyDataShow, uint32_t(text.size()), text.data()};
    const bool isShown = !EnumWindows(
        [](HWND frame, LPARAM parameter) { return !hasAgreed(frame, *pointerIn<const COPYDATASTRUCT>(parameter)); },
        toArg(&request));
    if (isShown)
        LeaveStart();
    return isShown;
}

}
