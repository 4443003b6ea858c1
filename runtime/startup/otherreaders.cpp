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

// What the user sees of this reader. A book may ask something before its main window shows, or hide that and go on in
// another or in none.
HWND windowOnShow()
{
    const HWND main = mainViewer().hwndFrame;
    if (IsWindowVisible(main))
        return main;
    HWND inFront = GetTopWindow(0);
    while (inFront && !IsWindowVisible(inFront))
        inFront = GetWindow(inFront, GW_HWNDNEXT);
    if (inFront || state.starting)
        return inFront;
    ViewerShowActivate(mainViewer(), ShowFrame::Show);
    return main;
}

// The one that shows the book, as a gift may go on to another in the main window. None: he can't see it here.
std::optional<HWND> windowWith(std::string_view request)
{
    if (state.starting)
        return request == requestOfStart ? std::optional(windowOnShow()) : std::nullopt;
    for (const VIEWER& viewer : Viewers()) {
        if (request != requestToShow(bookPathOf(viewer.bookRef), environment.secureMode))
            continue;
        if (IsWindowVisible(viewer.hwndFrame))
            return GetTopLevelWindow(viewer.hwndFrame);
        if (isMainViewer(viewer) || viewer.hiddenByDeactivate || IsGoneWithOwner(viewer.hwndFrame))
            return windowOnShow();
    }
    return {};
}

LRESULT listen(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    return message == WM_COPYDATA ? HandleShowCopyData(*pointerIn<const COPYDATASTRUCT>(lParam))
                                  : DefWindowProc(window, message, wParam, lParam);
}

struct Question {
    COPYDATASTRUCT request;
    bool isUnheard = false;  // by one that runs a script
};

bool hasAgreed(HWND window, Question& question)
{
    constexpr uint32_t longestWait = 2000;  // there may be others to ask
    const std::string name = GetClassName(window);
    uint32_t process = 0;
    uintptr_t answer = 0;
    if ((name != mainFrameClass && name != listenerClass) || !GetWindowThreadProcessId(window, &process)
        || process == GetCurrentProcessId())
        return false;
    // One that has been stopped is there, and will not hear it later either. One that has gone may have made way for
    // another.
    if (!SendMessageTimeout(window, WM_COPYDATA, 0, toArg(&question.request), 0, longestWait, &answer)
        && (GetLastError() != ERROR_INVALID_WINDOW_HANDLE || !IsWindow(window)))
        question.isUnheard = true;
    return answer != 0;
}

}

std::string requestToShow(const std::string& book, bool secureMode)
{
    const std::string place = HasDisplay() ? RealPlaceOf(book) : "";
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
    const std::optional<HWND> window = startEnd == text.npos ? std::nullopt : windowWith(text.substr(startEnd + 1));
    if (!window)
        return 0;
    ComeForward(*window, std::string(text.substr(0, startEnd)));
    return 1;
}

bool isShownByOtherReader(const std::string& request)
{
    std::string text = StartByUser() + '\n' + request;
    Question question{{CopyDataShow, uint32_t(text.size()), text.data()}};
    constexpr uint32_t longestScript = 20'000;
    const uint32_t since = GetTickCount();
    bool isShown = false;
    do {
        question.isUnheard = false;
        isShown = !EnumWindows(
            [](HWND window, LPARAM parameter) { return !hasAgreed(window, *pointerIn<Question>(parameter)); },
            toArg(&question));
    } while (!isShown && question.isUnheard && GetTickCount() - since < longestScript);
    if (isShown)
        LeaveStart();
    return isShown;
}

}
