// The loader. It reads which version wrote a book, and hands its command line to the
// first installed program of that version or a later one; the settings name them in the
// section "Vellumia Load Information". Without a command line it updates the installation.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

// Always 0: what fails is told to the user, and after "/SYS:P " to the window that "/SYS:HP32=0x" names.
int runLoader(HMODULE instance, const char* commandLine, int show);

#pragma GCC visibility pop
