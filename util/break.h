// Notices while a script keeps the program busy that the user wants to stop it:
// both Shift keys are held.
#pragma once

#include "common/types.h"

#include <atomic>

struct BREAKREQUEST {
    std::atomic<uint8_t>* flag = nullptr;  // 3 while both keys are held, else 0
    uint32_t interval = 0;                 // between two looks, in milliseconds
};

#pragma GCC visibility push(default)

// 0: there is no such thread, and the flag never changes.
int StartupVlkBreakThread(const BREAKREQUEST* request);
int ShutdownVlkBreakThread();

#pragma GCC visibility pop
