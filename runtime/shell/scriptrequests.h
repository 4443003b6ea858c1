// Script text that other libraries and other programs of the user send to a viewer's
// windows, to be run or evaluated with the page on show as self and target.
#pragma once

#include "base/value/value.h"
#include "util/runtimewindow.h"

namespace platform {
struct COPYDATASTRUCT;
}

// dwData of WM_COPYDATA, and the bytes that go with it.
enum CopyDataKind : uintptr_t {
    CopyDataExecute = 3,   // u32 quiet, statements, NUL
    CopyDataEvaluate = 4,  // u32 unused, u16 ResultKind, an expression, NUL
    CopyDataResult = 5,    // sent back to the window that asked
};

#pragma GCC visibility push(default)

// "VLM_EXECUTE" and "VLM_EVALUATE": 1 when the text ran without an error. No error is
// pending afterwards. quiet is wParam: the user isn't asked about changes.
int RunExecuteRequest(uint32_t quiet, const char* text);
int RunEvaluateRequest(uint32_t, const EVALREQUEST* request);
// The same for the text of a timer, which has to know more.
TimerTurn RunTimerRequest(const char* text);

// A script's result as native code wants it; the kind is no text. A point is one number, x in its upper half.
// Nothing: a script error.
std::optional<CDATUM> numberResultOf(VALUE value, ResultKind kind);

// The same requests as copied bytes, the only form for another process; the sender is wParam of
// WM_COPYDATA. In secure mode other processes are refused.
int HandleExecuteCopyData(HWND receiver, const COPYDATASTRUCT& data);
int HandleEvaluateCopyData(HWND receiver, HWND sender, const COPYDATASTRUCT& data);

#pragma GCC visibility pop
