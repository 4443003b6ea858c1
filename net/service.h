// The network window: a hidden window on a thread of its own that opens, reads
// and writes the files of the object store. Requests are described in
// base/objfile/streams.h.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

// 1 once the window takes requests; 0 when it can't be had.
int StartVlkNet3Thread();
// 0 when the thread has ended or there was none. Files stay open; their records
// can still be closed.
int StopVlkNet3Thread();

// The body of the thread. Serves only callers that it knows by name; answers 0
// when it didn't start.
uint32_t StartVlkNet3(HMODULE, uint32_t zero, const char* caller, uint32_t show);
LRESULT VlkNet3WndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);

#pragma GCC visibility pop
