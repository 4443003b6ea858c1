// The one way in which the runtime shows a modal dialog. Meanwhile the program's other
// windows are disabled; afterwards viewer, focus and cursor are as they were.
#pragma once

#include "common/types.h"
#include "platform/control.h"

// The dialog could not be made, and the user has given up.
constexpr uint16_t dialogFailed = 0xFFFF;

#pragma GCC visibility push(default)

// What the procedure gave to EndDialog; 0 when the dialog did not run. A module of 0 is
// the runtime's own; most templates lie in GetRuntimeLocalizedDLL().
uint16_t RuntimeDialogBox(HWND owner, DLGPROC procedure, HMODULE instance, uint16_t templateId, HMODULE templateModule,
                          LPARAM parameter);

// The hourglass shows from the first call until as many have ended it.
void BeginWaitCursor();
void EndWaitCursor();

#pragma GCC visibility pop

class [[nodiscard]] WaitCursor {
public:
    WaitCursor() { BeginWaitCursor(); }
    ~WaitCursor() { EndWaitCursor(); }
    WaitCursor(const WaitCursor&) = delete;
    WaitCursor& operator=(const WaitCursor&) = delete;
};
