// The main viewer's frame. It lives as long as the reader, and is the address at which
// other libraries and programs reach the runtime.

#include "runtime/viewers/windowprocs.h"

#include "base/display/embeddedfonts.h"
#include "base/display/resourcerequests.h"
#include "base/graphics/clipdata.h"
#include "base/model/handlercache.h"
#include "base/store/files.h"
#include "generated/scriptmessage.h"
#include "platform/input.h"
#include "platform/text.h"
#include "runtime/machine/protected.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/mouse.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/inner/input.h"
#include "runtime/viewers/inner/windows.h"
#include "runtime/viewers/menus.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/preview.h"

namespace runtime {
namespace {

constexpr HMENU verticalBarId = 52, horizontalBarId = 54;

bool isHelpCommand(const FrameMessage& message)
{
    using enum ScriptMessage;
    constexpr ScriptMessage help[] = {DoHelp,   Contents,        Run,      KeyboardShortcuts,
                                      Commands, SearchForHelpOn, Tutorial, UsingHelp};
    return message.number == WM_COMMAND && std::ranges::count(help, ScriptMessage{LOWORD(message.wParam)});
}

LRESULT callBack(CallBackKind kind, const CallBackRequest& request)
{
    const Notice notice{request.code};
    const auto* const block = pointerIn<const NoticeBlock>(request.first);
    switch (kind) {
    case CallBackKind::Store:
        return answerStoreCallBack(request, mainViewer());
    case CallBackKind::Preview:
        return PreviewNotifyProc(notice, request.second, block);
    case CallBackKind::HeaderEditor:
        return HeaderNotifyProc(notice, request.second, block);
    case CallBackKind::Heap:
        return PLcallback(request.code, request.second, request.first);
    }
    return 0;
}

LRESULT create(HWND window, const CREATESTRUCT& creation)
{
    VIEWER& viewer = mainViewer();
    state.mainFrame = viewer.hwndFrame = window;
    if (!makeFrameChildren(viewer, {creation.cx, creation.cy}, verticalBarId, horizontalBarId)) {
        state.mainFrame = viewer.hwndFrame = viewer.hwndClient = 0;
        return -1;
    }
    AddViewer(viewer);
    InitDragDrop(window, 1, viewer.instance);
    return 0;
}

void destroy()
{
    ReleaseMainMenuBars();
    RemoveViewer(mainViewer());
    setLastActiveViewer(nullptr);
    UnhookWindowsHookEx(std::exchange(state.keyboardHook, 0));
}

bool mayEndSession()
{
    // In secure mode he is asked nothing.
    if (!isMessageBoxOpen() || environment.secureMode)
        return settleForSession();
    MessageBox(0, runtimeText(RuntimeText::CannotQuitInBox).c_str(), productSection,
               MB_ICONEXCLAMATION | MB_SYSTEMMODAL);
    return false;
}

LRESULT answerSession(bool isAsked, bool ends)
{
    if (!isAsked && !ends) {
        sessionGoesOn();
        return 0;
    }
    // He may be typing, which answers no question, or may not be there to answer.
    const KeepsUnsaved untilAnswered;
    const AnsweringUser byItself(Cause::Time);
    if (isAsked)
        return mayEndSession();
    QueryExitRuntime(ExitReason::EndOfSession);
    return 0;
}

// A font that a book has brought was left out because the system had it, and may be gone now.
void installMissingFonts()
{
    const RESREF any{.type = ResourceType::Font};
    STATUS status;
    ResMgrInstall(&status, &any, FontRequest::InstallReferenced);
}

void settingsChanged(const char* section)
{
    if (section && lstrcmpi(section, "color") == 0)
        InvalidateRect(mainViewer().hwndClient, nullptr, true);
    ReadStartupSettings(SettingsToRead::AfterSystemChange);
    PostMessage(state.mainFrame, ShellReloadCountry, 0, 0);
}

}

LRESULT MainWndProc(HWND window, uint32_t number, WPARAM wParam, LPARAM lParam)
{
    const FrameMessage message{window, number, wParam, lParam};
    switch (number) {
    case WM_COMPACTING:
        HCacheOutOfGlobal();
        return 0;
    case ShellTranslated:
    case ShellTranslated32:
        return lParam ? runTranslatedMessage(number, *pointerIn<const MSG>(lParam)) : 0;
    case ShellCallBack:
        return lParam ? callBack(CallBackKind{wParam}, *pointerIn<const CallBackRequest>(lParam)) : 0;
    case ShellEnableTaskWindows:
        return EnableTaskWindows(HWND(lParam), wParam != 0);
    case ShellResetError:
        ResetScriptError();
        break;
    }
    if (state.previewed && !isHelpCommand(message))
        if (const std::optional<LRESULT> answer = PreviewFrameMessage(window, number, wParam, lParam))
            return *answer;

    switch (number) {
    case WM_CREATE:
        return create(window, *pointerIn<const CREATESTRUCT>(lParam));
    case WM_DESTROY:
        destroy();
        return 0;
    case WM_QUERYENDSESSION:
    case WM_ENDSESSION:
        return answerSession(number == WM_QUERYENDSESSION, wParam != 0);
    case WM_WININICHANGE:
        settingsChanged(pointerIn<const char>(lParam));
        return 0;
    case WM_FONTCHANGE:
        installMissingFonts();
        break;
    case WM_NCACTIVATE:
        // The list of a combo box takes the activation, and the frame acts as if it had kept it.
        enterSuppressed = !wParam && GetProp(GetActiveWindow(), "BRISACTOVERRIDE");
        if (enterSuppressed)
            return 1;
        break;
    }
    return dispatchFrameMessage(message, ViewerFromWindow(window));
}

}
