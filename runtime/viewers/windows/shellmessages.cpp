// Work that reaches a frame as a window message: from other programs and libraries, and from
// the runtime itself when it puts something off until the store or a script has finished.

#include "runtime/viewers/inner/windows.h"

#include "base/store/objectvalues.h"
#include "base/tables/objectclass.h"
#include "generated/scriptmessage.h"
#include "platform/input.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/monitor.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/mouse.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/inner/input.h"
#include "runtime/viewers/menus.h"
#include "runtime/viewers/messageloop.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/notices.h"
#include "runtime/viewers/statusbar.h"
#include "util/help.h"
#include "util/late.h"

namespace runtime {
namespace {

// Sorts the messages that reach a frame and carries them out. Three functions return an optional:
// an empty one means that the message is not theirs, while a value, zero included, is the finished
// answer. The fourth passes call-backs of the store on as notices. Where a message may interrupt a
// script, the current viewer is kept before another is set, so that the script finds its own
// again.
STATUS copyBookPath(char* buffer, size_t size)
{
    // Refused before the first byte is written. From here on a failure leaves the caller an empty
    // string.
    if (!buffer || !size)
        return STATUS(Status::BufferTooSmall);
    *buffer = 0;
    STATUS status;
    const std::string path = ZaCdbFilePath(&status, mainViewer().instance);
    // The terminator needs a byte too: a path of 10 characters fails in a buffer of 10 and fits in
    // one of 11. It is never cut short.
    if (!status && path.size() >= size)
        return STATUS(Status::BufferTooSmall);
    if (!status)
        buffer[path.copy(buffer, size - 1)] = 0;
    return status;
}

// A page hears the mnemonic that none of its objects has.
void clickObject(const Reference& object, WPARAM key)
{
    const HeapSection kept(environment.heap);
    if (classOfReference(*object) == ObjectClass::Page)
        tellScripts(*object, ScriptMessage::KeyMnemonic, {makeValue(KindInteger, uint32_t(key))});
    else
        tellScripts(*object, ScriptMessage::ButtonClick, keyClickArguments(*object));
}

void refreshBars(VIEWER& viewer, WPARAM pane)
{
    if (!viewer.barsStale || state.quitting)
        return;
    // A pane other than zero is refreshed alone. Zero means the whole bar, and then only if it has
    // a window. The menu bar follows in either case.
    if (pane)
        StatusBarRefresh(viewer, uint32_t(pane));
    else if (viewer.statusBar.window)
        StatusBarRefreshPage(viewer);
    if (viewer.menuRec)
        RefreshBookMenuBarRef(viewer);
}

void followHyperlink(const Reference& link)
{
    VALUE argument;
    // A link that cannot be turned into a script value is dropped without a message.
    if (!state.quitting && VALUEfromCDBvalue(&environment, &argument, *link))
        tellScripts(environment.currentPage, ScriptMessage::HyperLink, {argument});
}

}

std::optional<LRESULT> answerScriptRequest(const FrameMessage& message)
{
    const auto [window, number, wParam, lParam] = message;
    // This comes before the number is recognised, so it also happens for messages that are then
    // left unanswered.
    if (number == WM_COPYDATA || number >= WM_USER)
        wakeMainLoop();
    if (number == WM_COPYDATA) {
        const auto& data = *pointerIn<const COPYDATASTRUCT>(lParam);
        if (data.dwData == CopyDataExecute)
            return HandleExecuteCopyData(window, data);
        // By the rules of WM_COPYDATA wParam is the sending window. Of the three handlers only
        // this one is given it.
        if (data.dwData == CopyDataEvaluate)
            return HandleEvaluateCopyData(window, HWND(wParam), data);
        if (data.dwData == CopyDataShow)
            return HandleShowCopyData(data);
    }
    // WM_COPYDATA lies below WM_USER, so it had to be tested first, and one with an unknown dwData
    // ends here. Past this line a message number that is still zero cannot match WM_NULL.
    if (number < WM_USER)
        return {};
    if (number == state.messages.execute)
        return RunExecuteRequest(uint32_t(wParam), pointerIn<const char>(lParam));
    if (number == state.messages.evaluate)
        return RunEvaluateRequest(uint32_t(wParam), pointerIn<const EVALREQUEST>(lParam));
    // The system gives the same number to everyone who registers the same text, so asking once is
    // enough. A failed registration gives zero, which matches nothing here.
    if (static const uint32_t timer = RegisterWindowMessage(timerMessage); number == timer)
        return LRESULT(runTimerRequest(pointerIn<const char>(lParam)));
    // The script that has taken the key goes on in its own viewer.
    if (static const uint32_t key = RegisterWindowMessage(readerKeyMessage); number == key) {
        const CurrentViewerKept ofScript;
        SetCurrentViewer(lastActiveViewer());
        return takeReaderKey(*pointerIn<const MSG>(lParam));
    }
    if (number == state.messages.monitor)
        return MessageMonitorControl(uint32_t(wParam), uint32_t(lParam));
    return {};
}

std::optional<LRESULT> answerRegisteredMessage(const FrameMessage& message)
{
    if (message.number < WM_USER)
        return {};
    // wParam is the size of the buffer in lParam. The answer is the status itself, so zero means
    // that the path was written.
    if (message.number == state.messages.getBookPath)
        return copyBookPath(pointerIn<char>(message.lParam), message.wParam);
    if (static const uint32_t askForHelp = CxtHelpGetGlobalHelpMsg(); message.number == askForHelp) {
        CxtHelpShowHelp(message.window);
        return 0;
    }
    if (message.number == state.messages.reloadControls) {
        ACXStartup();
        return 1;
    }
    return {};
}

std::optional<LRESULT> answerShellMessage(const FrameMessage& message, VIEWER& viewer)
{
    const auto [window, number, wParam, lParam] = message;
    // A case that breaks has dealt with the message and answers zero. Only the default leaves it
    // to others.
    switch (number) {
    // A client broadcasts this to all top-level windows. Only the main frame takes it up, or one
    // runtime would answer once for each viewer.
    case WM_DDE_INITIATE:
        if (!state.quitting && isMainViewer(viewer))
            DdeOnInitiate(HWND(wParam), LOWORD(lParam), HIWORD(lParam));
        break;
    case ShellPendingWork:
    case ShellRestored:
    case ShellNothing:
        break;
    case ShellForgetPage:
        if (wParam)
            PageHistoryForgetPage(uint16_t(lParam));
        break;
    case ShellClickObject: {
        // Locals go in reverse order, so the former viewer becomes current again after the other
        // two have ended.
        const CurrentViewerKept ofScript;  // which may be running in another one
        SetCurrentViewer(&viewer);
        const AnsweringUser answering;
        const KeysKept keys(viewer);
        clickObject(Reference(valueIn(lParam)), wParam);
        break;
    }
    case ShellFocusRectangle:
        drawFocusRectangle(wParam != 0, *pointerIn<const FocusRectangleRequest>(lParam));
        break;
    case ShellRefreshBars:
        refreshBars(viewer, wParam);
        break;
    case ShellAskHeap:
        // The heap travels in a message of its own, sent before this one is answered. The asking
        // window must therefore be ready to receive while it waits.
        SendMessage(HWND(wParam), ShellHeap, 0, toArg(environment.heap));
        break;
    case ShellSendMessage: {
        const CurrentViewerKept ofScript;
        SetCurrentViewer(&viewer);
        // The request stays in the sender's memory and has to live until the scripts have run.
        const auto& request = *pointerIn<const SendRequest>(lParam);
        tellScripts(request.target == noValue ? environment.currentPage : request.target, ScriptMessage(wParam),
                    request.arguments);
        break;
    }
    case ShellLeaveWindow: {
        // The viewer that is left comes in lParam and need not be the one whose frame got the
        // message. Without one the answer is true.
        VIEWER* const left = viewerIn(lParam);
        return !left
            || tellObject(*left, left->viewerRef, ScriptMessage::LeaveWindow,
                          {emptyValue, makeValue(KindInteger, uint32_t(wParam))});
    }
    case ShellReloadCountry:
        VALUELoadIntlPkt(&environment);
        break;
    case ShellActivated:
        if (state.quitting)
            break;
        // Scripts hear of the activation before the hidden viewers are shown again.
        if (wParam)
            tellObject(mainViewer(), mainViewer().pageRef, ScriptMessage::ActivateInstance);
        HideViewersOnDeactivate(wParam != 0);
        break;
    case ShellHelpKey:
        // Posted, so that F1 passes through the message queue as a pressed key does.
        PostMessage(HWND(wParam), WM_KEYDOWN, VK_F1, 0);
        break;
    case ShellSelectionChanged:
        if (!state.quitting)
            tellObject(viewer, viewer.pageRef, ScriptMessage::SelectionChanged);
        break;
    case ShellHyperlink:
        followHyperlink(Reference(valueIn(lParam)));
        break;
    case ShellAskInstance:
        return viewer.instance;
    case ShellClearBookRefs:
        ZaCdbClearBookRefs();
        break;
    default:
        return {};
    }
    return 0;
}

LRESULT answerStoreCallBack(const CallBackRequest& request, const VIEWER& viewer)
{
    // The block may be missing, and its window may be none of ours. The notice then carries 0 or
    // the viewer's own client window instead. The new block lives only as long as the call.
    const auto* const given = pointerIn<const NoticeBlock>(request.first);
    const NoticeBlock block{given ? given->second : 0,
                            given && IsClientWindow(given->window) ? given->window : viewer.hwndClient};
    return ZarandNotifyProc(Notice{request.code}, request.second, &block);
}

}
