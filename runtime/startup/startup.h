// Start, main loop and end of the reader.
#pragma once

#include "common/types.h"

#include <string>

namespace runtime {

#pragma GCC visibility push(default)

// The reader from its start to its end, for the start program, whose splash window it
// takes away. 0: the user or the launching window has heard of any failure. Else the next reader could not be started:
// an error of ShellExecute plus 3.
int WinMainProxy(HMODULE module, HMODULE previous, char* commandLine, int show, HWND* splash, HMODULE program,
                 const char* iniName);

#pragma GCC visibility pop

}
