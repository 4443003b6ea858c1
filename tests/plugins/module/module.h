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
// A viewer of help files. It works while somebody watches its commands.
void WatchHelp(std::string* commands);
platform::HWND ViewHelp(platform::HWND owner, const char* file, uint32_t command, intptr_t data);

#pragma GCC visibility pop
