// Script text that other libraries and other programs of the user send to a viewer's
// windows, to be run or evaluated with the page on show as self and target.
#pragma once

#include "common/types.h"

namespace platform {
struct COPYDATASTRUCT;
}

// What native code wants a script's result to be.
enum class ResultKind : uint16_t { Char, Byte, Int, Word, Long, Dword, Float, Double, Point, String };

// lParam of "VLM_EVALUATE", inside one process.
struct EVALREQUEST {
    const char* text = nullptr;
    ResultKind kind = ResultKind::String;
    void* result = nullptr;  // Int and Word take four bytes here
    uint16_t size = 0;       // of the result, for String; 0: nothing is written
};

// dwData of WM_COPYDATA, and the bytes that go with it.
enum CopyDataKind : uintptr_t {
    CopyDataExecute = 3,   // u32 quiet, statements, NUL
    CopyDataEvaluate = 4,  // u32 quiet, u16 ResultKind, an expression, NUL
    CopyDataResult = 5,    // sent back to the window that asked
};

#pragma GCC visibility push(default)

// "VLM_EXECUTE" and "VLM_EVALUATE": 1 when the text ran without an error. No error is
// pending afterwards. quiet is their wParam: the user isn't asked about changes.
int RunExecuteRequest(uint32_t quiet, const char* text);
int RunEvaluateRequest(uint32_t quiet, const EVALREQUEST* request);

// The same from another process; the sender is wParam of WM_COPYDATA. Refused in
// secure mode.
int HandleExecuteCopyData(HWND receiver, const COPYDATASTRUCT& data);
int HandleEvaluateCopyData(HWND receiver, HWND sender, const COPYDATASTRUCT& data);

#pragma GCC visibility pop
