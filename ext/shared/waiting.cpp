// Message loops inside a script. None of them swallows the message that ends the program.

#include "ext/shared/waiting.h"

#include "common/types.h"
#include "platform/window.h"
#include "util/runtimewindow.h"

namespace {

enum class Served { One, None, Quit };

bool isReadersOwn(const MSG& message)
{
    static const uint32_t ask = RegisterWindowMessage(readerKeyMessage);
    return (message.message == WM_KEYDOWN || message.message == WM_SYSKEYDOWN)
        && SendMessage(findRuntimeWindows().main, ask, 0, reinterpret_cast<LPARAM>(&message));
}

Served serveOne()
{
    MSG message;
    if (!PeekMessage(&message, 0, 0, 0, PM_REMOVE))
        return Served::None;
    if (message.message == WM_QUIT) {
        PostQuitMessage(int(message.wParam));
        return Served::Quit;
    }
    if (!isReadersOwn(message)) {
        TranslateMessage(&message);
        DispatchMessage(&message);
    }
    return Served::One;
}

}

int YieldApp() { return 0; }

int mmYieldApp()
{
    serveOne();
    return 0;
}

bool ext::serveMessagesWhile(const std::function<bool()>& condition)
{
    while (condition()) {
        const Served served = serveOne();
        if (served == Served::Quit)
            return false;
        if (served == Served::None && condition())
            WaitMessage();
    }
    return true;
}
