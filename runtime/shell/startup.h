// Start, main loop and end of the reader.
#pragma once

#include "common/types.h"

namespace platform {
struct MSG;
}

// Why the runtime is asked to end.
enum class ExitReason : uint16_t {
    Close = 16,         // the user or a script wants it; a book may refuse
    EndOfSession = 22,  // the desktop goes, and has asked before
};

enum class SettingsToRead {
    AtStart,            // all but the system books' list, which start-up applies itself
    AfterReset,         // all, with the system books
    AfterSystemChange,  // only what the desktop can have changed
};

#pragma GCC visibility push(default)

// The reader from its start to its end, for the start program, whose splash window it
// takes away. Always 0: the user or the launching window has heard of a failure.
int WinMainProxy(HMODULE module, HMODULE previous, char* commandLine, int show, HWND* splash, HMODULE program,
                 const char* iniName);

// Takes the next message, waiting for it, and delivers it. A message that is given
// instead is a key that an object active in place has passed back.
int PumpMessage(const MSG* given = nullptr);
// Carries out what the menus have put on a key. False: it means something else.
bool TakeReaderKey(const MSG& key);

// Closes the books. False: the user or a book has refused, and the reader goes on.
bool QueryExitRuntime(bool ask, ExitReason reason);

// False: the system books could not be set.
bool ReadStartupSettings(SettingsToRead which);

#pragma GCC visibility pop
