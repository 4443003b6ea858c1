// Programs, threads and what processes of one user share.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// main() of every program: starts the layer on this thread, which becomes the
// user-interface thread, attaches the modules and runs the entry.
int PlatformRun(int argc, char** argv, int (*entry)(HMODULE instance, const char* commandLine, int show));

#pragma GCC visibility pop

}
