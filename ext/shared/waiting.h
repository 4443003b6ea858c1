// Lets the messages of the thread run while a script waits for something, or loops.
#pragma once

#include <functional>

#pragma GCC visibility push(default)

// Does nothing.
int YieldApp();
// Serves one message, if one waits.
int mmYieldApp();

namespace ext {

// False: the program is to end instead. That message stays for the main loop.
bool serveMessagesWhile(const std::function<bool()>& condition);

}

#pragma GCC visibility pop
