// The hidden window to which downloads report their progress, as script text to be run.

#include "runtime/viewers/windowprocs.h"

#include "runtime/shared/state.h"
#include "runtime/viewers/inner/windows.h"
#include "util/plugin.h"

namespace runtime {

LRESULT DownloadNotifyWndProc(HWND window, uint32_t number, WPARAM wParam, LPARAM lParam)
{
    FrameMessage message{window, number, wParam, lParam};
    if (number == state.messages.execute) {
        const char* const request = pointerIn<const char>(lParam);
        if (!request)
            return 0;
        // A handler may take its time, and the user close a changed book meanwhile: he is asked as ever.
        message.wParam = 0;
    }
    if (number == state.messages.execute || number == WM_COPYDATA)
        if (const std::optional<LRESULT> answer = answerScriptRequest(message))
            return *answer;
    return message.byDefault();
}

bool CreateDownloadNotifyWindow()
{
    constexpr const char* name = "VLKDownloadNotify";
    const WNDCLASS description{.lpfnWndProc = DownloadNotifyWndProc, .hInstance = state.module, .lpszClassName = name};
    if (!IsWindow(state.downloadNotifyWindow)) {
        RegisterClass(&description);
        state.downloadNotifyWindow =
            CreateWindowEx(0, name, nullptr, WS_POPUP, 0, 0, 0, 0, 0, 0, state.module, nullptr);
    }
    if (state.downloadNotifyWindow)
        SetTaskDownloadNotifyWnd(state.downloadNotifyWindow);
    return state.downloadNotifyWindow != 0;
}

}
