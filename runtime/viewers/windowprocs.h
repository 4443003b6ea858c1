// The procedures of the runtime's window classes, and the messages of its own that they answer.
#pragma once

#include "common/types.h"
#include "util/clientrequests.h"

#include <span>

namespace runtime {

// To frames, unless told otherwise. Other libraries send some of them by number.
enum ShellMessage : uint32_t {
    ShellPendingWork = 1125,
    ShellForgetPage = 1126,       // wParam not 0; lParam: its position, for the history
    ShellClickObject = 1128,      // lParam: a counted reference; wParam: the key of a mnemonic
    ShellResourceChanged = 1129,  // to the dialog that chooses one; wParam: type, lParam: id
    ShellFocusRectangle = 1134,   // wParam: draw or erase; lParam: FocusRectangleRequest
    ShellRestored = 1179,
    ShellTranslated = 1194,  // a window message that a script has asked for
    ShellCallBack = callBackMessage,
    ShellMenuHelp = 1198,     // as WM_MENUSELECT
    ShellRefreshBars = 1199,  // wParam: a pane of the status bar, or 0 for the page number
    ShellNothing = 1200,
    ShellAskHeap = 1201,  // wParam: the window that gets ShellHeap
    ShellHeap = 1202,
    ShellSendMessage = 1204,  // wParam: ScriptMessage; lParam: SendRequest
    ShellTranslated32 = 1205,
    ShellGiveFocusBack = 1216,   // to the main page window; wParam: who has it, lParam: the VIEWER before
    ShellColoursChanged = 1223,  // to status bars
    ShellLeaveWindow = 1228,     // wParam: where the focus goes; lParam: VIEWER
    ShellTakeCapture = 1229,     // to a page window
    ShellReloadCountry = 1230,
    ShellActivated = 1231,  // wParam as of WM_ACTIVATEAPP
    ShellHelpKey = 1232,    // wParam: the window that gets F1
    ShellSelectionChanged = 1233,
    ShellHyperlink = 1235,    // lParam: a counted reference
    ShellAskInstance = 1236,  // the answer: that of its viewer
    ShellClearBookRefs = 1238,
    ShellEnableTaskWindows = 1240,  // lParam: the window left alone; wParam: enable
    ShellResetError = 1241,
};

struct FocusRectangleRequest {
    HWND window;
    const RECT* rectangle;
};

struct SendRequest {
    VALUE target;  // noValue: the current page
    std::span<const VALUE> arguments;
};

// A point in a message's parameter: 16 bits each, with their signs.
constexpr POINT pointIn(LPARAM packed) { return {int16_t(LOWORD(packed)), int16_t(HIWORD(packed))}; }

constexpr LPARAM packed(POINT point) { return MAKELONG(point.x, point.y); }

#pragma GCC visibility push(default)

LRESULT MainWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);
LRESULT ZarandChildWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);
LRESULT ZarandClientWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);
LRESULT DownloadNotifyWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);

// Makes the hidden window to which downloads report, unless it is there. False: there is none.
bool CreateDownloadNotifyWindow();

#pragma GCC visibility pop

}
