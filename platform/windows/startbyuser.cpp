// Desktops let no window come forward without a click or a key by which the user has asked for it: he would type on
// into one that he hasn't seen. An X server knows that by its time, which travels from program to program in
// DESKTOP_STARTUP_ID; a Wayland desktop by a token of its own.

#include "platform/startbyuser.h"

#include "platform/inner/native.h"
#include "platform/inner/startbyuser.h"
#include "platform/inner/xserver.h"
#include "platform/settings.h"
#include "platform/text.h"

#include <unistd.h>

#include <atomic>
#include <cstdlib>

namespace platform {
namespace {

constexpr char idName[] = "DESKTOP_STARTUP_ID", tokenName[] = "XDG_ACTIVATION_TOKEN", timeMark[] = "_TIME";

std::atomic<uint32_t> lastAct = 0;  // 0: none that we know of

}

void noteStart()
{
    const char* const id = std::getenv(idName);
    const std::string text = id ? id : "";
    if (const size_t mark = text.rfind(timeMark); mark != text.npos)
        lastAct = uint32_t(std::strtoul(text.c_str() + mark + std::size(timeMark) - 1, nullptr, 10));
}

void noteUserActs(uint64_t time) { lastAct = uint32_t(time); }

std::string startForProgram()
{
    if (!lastAct || !desktopFrames() || isWayland())
        return "";
    return Format("%s=vellumia-%d%s%u", idName, getpid(), timeMark, lastAct.load());
}

std::string StartByUser()
{
    if (isWayland())
        return GetEnvironmentVariable(tokenName);
    return std::to_string(lastAct ? lastAct.load() : desktopNow());
}

void LeaveStart()
{
    // Qt tells the desktop with the first window that comes.
    QWindow unseen;
    unseen.setFlags(Qt::ToolTip);
    unseen.setGeometry(-1, -1, 1, 1);
    unseen.show();
}

void ComeForward(HWND window, const std::string& start)
{
    const Window* const w = ownWindow(window);
    if (!w || !w->native || !desktopFrames())
        return;
    if (!isWayland())
        return askForKeys(uint32_t(w->native->winId()), uint32_t(std::strtoul(start.c_str(), nullptr, 10)));
    if (w->has(WS_MINIMIZE))
        ShowWindow(window, SW_RESTORE);                // such desktops don't tell that they bring it back
    SetEnvironmentVariable(tokenName, start.c_str());  // where Qt looks for it
    w->native->requestActivate();
}

}
