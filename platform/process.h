// Programs, threads and what processes of one user share.
#pragma once

#include "platform/types.h"

#include <functional>

namespace platform {

constexpr uint32_t INFINITE = 0xFFFFFFFF;
constexpr uint32_t STILL_ACTIVE = 259;

// WaitForSingleObject
constexpr uint32_t WAIT_OBJECT_0 = 0, WAIT_ABANDONED = 0x80, WAIT_TIMEOUT = 0x102, WAIT_FAILED = 0xFFFFFFFF;

#pragma GCC visibility push(default)

// main() of every program: starts the layer on this thread, which becomes the
// user-interface thread, attaches the modules and runs the entry.
int PlatformRun(int argc, char** argv, int (*entry)(HMODULE instance, const char* commandLine, int show));

// Runs a function on a thread of its own and answers its handle. The stack has
// at least the size asked for; 0: the usual one.
HANDLE CreateThread(uint32_t stackBytes, uint32_t (*function)(void* argument), void* argument,
                    uint32_t* threadId = nullptr);
uint32_t GetCurrentThreadId();
// For threads, processes and mutexes. No message is dispatched meanwhile.
uint32_t WaitForSingleObject(HANDLE handle, uint32_t milliseconds);
void Sleep(uint32_t milliseconds);
// Runs the call on the user-interface thread, at once when this is it, and waits.
void CallOnUiThread(const std::function<void()>& call);

uint32_t GetCurrentProcessId();

// Milliseconds; wraps after 49 days, so compare differences.
uint32_t GetTickCount();
// Nanoseconds.
int64_t QueryPerformanceCounter();
int64_t QueryPerformanceFrequency();

#pragma GCC visibility pop

}
