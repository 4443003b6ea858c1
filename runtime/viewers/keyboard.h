// Keys on a page. They reach scripts through PageMouseDispatch (runtime/shared/mouse.h); here is what
// happens to those that no script wants.
#pragma once

#include "common/types.h"

namespace runtime {

struct VIEWER;

#pragma GCC visibility push(default)

// What the system does for KeyDown and KeyChar: the object with the focus gets the key.
void FocusKeyDefault(ScriptMessage message, VALUE key, VALUE isShift, VALUE isCtrl, VIEWER& viewer);

// Alt and a letter that no menu has. Takes and answers what WM_MENUCHAR does.
uint32_t MnemonicRequest(HWND window, uint16_t letters);

// For WH_KEYBOARD: a key closes viewers that hold the mouse, and F1 works in dialogs.
LRESULT KeyboardHookProc(int code, WPARAM wParam, LPARAM lParam);

#pragma GCC visibility pop

}
