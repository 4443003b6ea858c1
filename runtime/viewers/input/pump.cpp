// One pass of the main loop: who gets a message, in which order, and what ends with it.

#include "runtime/viewers/messageloop.h"

#include "platform/control.h"
#include "platform/input.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/inner/input.h"
#include "runtime/viewers/inplaceframe.h"
#include "runtime/viewers/menus.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/statusbar.h"
#include "runtime/viewers/viewerprops.h"

#include <utility>

namespace runtime {
namespace {

// wParam of "PROXY_ACCELERATOR_RESPOND"
enum ProxyAnswer : WPARAM { NotTranslated, Translated, NoObjectWindow };

void deliver(const MSG& message)
{
    TranslateMessage(&message);
    DispatchMessage(&message);
}

// An object that is active in place sees its keys before the accelerators and the page do. True: the message has been
// dealt with.
bool offerToActiveObject(MSG& message, bool passedBack)
{
    if (!passedBack && message.message != WM_KEYDOWN)
        return false;
    const uint16_t instance = mainViewer().instance;
    const HWND window = IsInPlaceActive(instance) ? GetInPlaceObjectWindow(instance) : 0;
    if (passedBack) {
        message.message = WM_KEYDOWN;
        message.hwnd = window ? window : mainViewer().hwndClient;
    }
    if (passedBack && !window)
        PostMessage(0, state.messages.proxyAcceleratorRespond, NoObjectWindow, 0);
    if (!window || !IsInPlaceObjectWindow(message.hwnd, instance))
        return false;

    const bool translated = ForwardInPlaceAccelerator(instance, message);
    if (passedBack)
        PostMessage(window, state.messages.proxyAcceleratorRespond, translated ? Translated : NotTranslated, 0);
    else if (!translated)
        deliver(message);
    // One that is the book's has lost its window.
    if (message.hwnd)
        return true;
    message.hwnd = mainViewer().hwndClient;
    return false;
}

}

bool takeReaderKey(const MSG& message)
{
    if (message.message != WM_KEYDOWN && message.message != WM_SYSKEYDOWN)
        return false;
    const HWND frame = state.mainFrame, active = GetActiveWindow();
    const bool inViewer = ViewerFromWindow(active) != nullptr,
               inOtherWindow = active && !inViewer && !IsChild(active, frame);
    return !inOtherWindow && !IsGoToMode(frame) && IsWindowEnabled(inViewer ? active : frame) && !IsIconic(frame)
        && !GetCapture() && translateMainAccelerators(message);
}

int PumpMessage(const MSG* given)
{
    state.busy = false;
    MSG message = given ? *given : MSG();
    if (!given && !IdlePeekMessage(&message)) {
        state.exitRequested = true;
        return 1;
    }
    returnToUser();
    if (offerToActiveObject(message, given != nullptr))
        return 1;
    if (!takeReaderKey(message) && !(state.modelessDialog && IsDialogMessage(state.modelessDialog, &message)))
        deliver(message);
    endScriptLocks();
    state.focusWasSet = FocusSet::No;
    closeIdleConversations();
    return 1;
}

}
