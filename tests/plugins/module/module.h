// A library that tests of modules load and free.
#pragma once

#include "platform/types.h"

#pragma GCC visibility push(default)

// Counts how often the entry function detached the library.
void WatchDetach(int* count);
int AttachCount();
double Halve(double number);
// Has the reader run them.
int Execute(platform::HWND viewer, const char* statements);

#pragma GCC visibility pop
