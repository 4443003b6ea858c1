// Notices while a script keeps the program busy that it must stop: the user holds both Shift keys, or
// the program was asked to end.
#pragma once

#include "common/types.h"

#include <atomic>

struct BreakRequest {
    std::atomic<uint8_t>* flag = nullptr;  // not 0 while scripts must stop: platform/endrequest.h
    uint32_t interval = 0;                 // between two looks, in milliseconds
};

#pragma GCC visibility push(default)

// 0: there is no such thread, and the flag never changes.
int StartupVlkBreakThread(const BreakRequest* request);
// A script that the user doesn't trust waits until he has closed its window. The keys end that, too.
extern std::atomic<bool> isUntrustedWaiting;
// While the reader waits for the user and no script runs, it looks less often, and lets the processor rest.
void letBreakThreadRest(bool rests);
// What had to stop has done so, and what runs next may go on until the thread looks again.
void forgetBreak();
// For a program that is ending: from now on what keeps it busy for some seconds must stop, too.
void limitWork();
int ShutdownVlkBreakThread();

#pragma GCC visibility pop
