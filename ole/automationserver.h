// "Vellumia.Application": the object through which the user's other programs drive a running reader.
// Its methods are RemoteCommand, RemoteGet, RemoteSet, and Quit or Exit.
#pragma once

#include "common/types.h"
#include "platform/com.h"

#include <string>

constexpr GUID applicationClass = GuidOfText("{6FB21BE8-29B9-415B-A9B5-187E5CC7C719}");

#pragma GCC visibility push(default)

// Enters the class in the registry, and the object as its running one. 1: it runs. The functions may be null.
int InitializeOleRemote(HMODULE runtime, void (*command)(const char* text), std::string (*get)(const char* expression),
                        void (*set)(const char* expression, const char* value));
// No other program finds it from now on. The reader goes on.
void WithdrawOleRemote();
// 0: there was no server. When the object's last count goes, the thread is told to quit.
int UninitializeOleRemote();

#pragma GCC visibility pop
