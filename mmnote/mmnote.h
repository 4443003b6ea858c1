// Timers for scripts, and the texts of multimedia errors. Callers come through util/late.h.
#pragma once

#include "util/resultblocks.h"

enum MultimediaError : uint16_t { badMediaRequest = 10301 };

#pragma GCC visibility push(default)

// 0: the text was copied.
uint32_t vlkMMErrorString(uint32_t error, char* buffer, uint32_t size);

// There are no devices that take command texts: these answer libraryMissing.
OSSTRING32 vlkMCINew(const char* command, const char* text);
OSSTRING32 vlkGraphicNew(const char* command, const char* text);
OSSTRING32 vlkMMMixer(const char* command, const char* text);

// The shortest and the longest time, in milliseconds.
OSSTRING32 vlkTimerCapability();
// When the time is over the main window runs the script, which finds the object in It; with `repeat` 1 again
// and again. Answers the timer's number.
OSSTRING32 vlkTimerStartNew(const char* script, uint32_t milliseconds, uint32_t repeat, const char* object);
OSSTRING32 vlkTimerStop(uint32_t timer);

#pragma GCC visibility pop
