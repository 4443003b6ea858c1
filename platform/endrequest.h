// Whether the program, or what it does, is to end: for a thread that must know while the user-interface thread is too
// busy to notice, and for work that waits long without looking at the keys.
#pragma once

#include <atomic>
#include <cstdint>

#pragma GCC visibility push(default)

namespace platform {

// Somebody has asked it to, or its display has gone.
bool IsEndAsked();

// Not 0 while all that keeps the program busy must stop. Null: nobody looks.
void SetBreakFlag(std::atomic<uint8_t>* flag);
bool IsBreakAsked();
// Of who has found the flag so.
bool IsBreakAsked(uint8_t flag);

// In the flag: the busy thread must look at the keys itself. Without an X server nobody else can.
constexpr uint8_t BreakMayBeAsked = 2;
bool OnlyUiThreadKnowsKeys();

// How many windows the user has closed in a row, each soon after the one before: dialogs without an answer, and others that
// somebody counts.
int WindowsClosedInARow();
void CountClosedWindow();
// He has done something else.
void ForgetClosedWindows();

}

#pragma GCC visibility pop
