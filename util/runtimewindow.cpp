// The search for the runtime's main window, and requests to it.

#include "util/runtimewindow.h"

#include "platform/file.h"
#include "platform/process.h"
#include "platform/window.h"

namespace {

bool isOurs(HWND window)
{
    uint32_t process = 0;
    GetWindowThreadProcessId(window, &process);
    return process == GetCurrentProcessId();
}

bool lookAtWindow(HWND window, LPARAM search)
{
    const std::string name = AsciiLower(GetClassName(window));
    if ((name != "vellumia" && name != "vlkmain") || !isOurs(window))
        return true;
    reinterpret_cast<RuntimeWindows*>(search)->main = window;
    return false;
}

// Inside another program the main window is a child.
bool lookAtTopLevel(HWND window, LPARAM search)
{
    auto& found = *reinterpret_cast<RuntimeWindows*>(search);
    if (lookAtWindow(window, search))
        EnumChildWindows(window, lookAtWindow, search);
    if (!found.main && !found.firstUnowned && isOurs(window) && !GetWindow(window, GW_OWNER))
        found.firstUnowned = window;
    return !found.main;
}

}

RuntimeWindows findRuntimeWindows()
{
    RuntimeWindows found;
    EnumWindows(lookAtTopLevel, reinterpret_cast<LPARAM>(&found));
    return found;
}

std::optional<std::string> evaluateInRuntime(HWND window, const std::string& expression)
{
    constexpr WPARAM keepContext = 1;
    char result[MAX_PATH + 1] = "";
    const EVALREQUEST request{expression.c_str(), ResultKind::String, result, sizeof result, true};
    if (!window
        || !SendMessage(window, RegisterWindowMessage("VLM_EVALUATE"), keepContext, reinterpret_cast<LPARAM>(&request)))
        return std::nullopt;
    return result;
}
