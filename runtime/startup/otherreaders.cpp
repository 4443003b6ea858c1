// A second double click on a book that another reader shows already, or is about to.

#include "runtime/startup/inner/start.h"

#include "base/model/arguments.h"
#include "platform/place.h"
#include "platform/process.h"
#include "platform/settings.h"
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

constexpr const char* listenerClass = "VLKStart";

std::string requestOfStart;

// What the user sees of this reader. Some books hide their main window, and go on in another or in none.
HWND windowOnShow()
{
    const HWND main = mainViewer().hwndFrame;
    if (IsWindowVisible(main))
        return main;
    if (state.starting) {
        HWND question = GetTopWindow(0);
        while (question && !IsWindowVisible(question))
            question = GetWindow(question, GW_HWNDNEXT);
        return question;
    }
    for (const VIEWER& viewer : Viewers(ViewersVisible))
        return GetTopLevelWindow(viewer.hwndFrame);
    ViewerShowActivate(mainViewer(), ShowFrame::Show);
    return main;
}

LRESULT listen(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    return message == WM_COPYDATA ? HandleShowCopyData(*pointerIn<const COPYDATASTRUCT>(lParam))
                                  : DefWindowProc(window, message, wParam, lParam);
}

// One that runs a script may not hear it in time.
bool hasAgreed(HWND window, const COPYDATASTRUCT& request)
{
    constexpr uint32_t longestWait = 2000;
    const std::string name = GetClassName(window);
    uint32_t process = 0;
    uintptr_t answer = 0;
    return (name == mainFrameClass || name == listenerClass) && GetWindowThreadProcessId(window, &process)
        && process != GetCurrentProcessId()
        && SendMessageTimeout(window, WM_COPYDATA, 0, toArg(&request), 0, longestWait, &answer) && answer;
}

}

std::string requestToShow(const std::string& book, bool secureMode)
{
    const std::string place = RealPlaceOf(book);
    // On another display of his, as over the network, the user would see nothing come.
    const std::string screen = GetEnvironmentVariable("DISPLAY");
    const std::string display = screen.substr(0, screen.find('.', screen.rfind(':')));
    return place.empty() ? place : (secureMode ? 'S' : 'N') + place + ' ' + display;
}

HWND listenDuringStart(const std::string& request)
{
    requestOfStart = request;
    const WNDCLASS description{.lpfnWndProc = listen, .hInstance = state.module, .lpszClassName = listenerClass};
    RegisterClass(&description);
    return CreateWindowEx(0, listenerClass, nullptr, WS_POPUP, 0, 0, 0, 0, 0, 0, state.module, nullptr);
}

int HandleShowCopyData(const COPYDATASTRUCT& data)
{
    const std::string_view text(static_cast<const char*>(data.lpData), data.cbData);
    const size_t startEnd = text.find('\n');
    const std::string own =
        state.starting ? requestOfStart : requestToShow(bookPathOf(mainViewer().bookRef), environment.secureMode);
    if (startEnd == text.npos || text.substr(startEnd + 1) != own)
        return 0;
    ComeForward(windowOnShow(), std::string(text.substr(0, startEnd)));
    return 1;
}

bool isShownByOtherReader(const std::string& request)
{
    std::string text = StartByUser() + '\n' + request;
    const COPYDATASTRUCT data{CopyDataShow, uint32_t(text.size()), text.data()};
    const bool isShown = !EnumWindows(
        [](HWND window, LPARAM parameter) { return !hasAgreed(window, *pointerIn<const COPYDATASTRUCT>(parameter)); },
        toArg(&data));
    if (isShown)
        LeaveStart();
    return isShown;
}

}
