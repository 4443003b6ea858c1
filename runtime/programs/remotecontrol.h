// What the automation server and the conversations call for another program of the user. Each request goes to
// the page on show as a message, and is carried out when no script answers that. No error is pending afterwards.
// In a guest's reader nothing happens.
#pragma once

#include <string>

namespace runtime {

struct DdeCallbacks;

#pragma GCC visibility push(default)

// Statements.
void OleRemoteCommandCallback(const char* text);
// The text of an expression's value.
std::string OleRemoteGetCallback(const char* text);
// The name of one variable, property or part of a text.
void OleRemoteSetCallback(const char* name, const char* value);

// The same three as RemoteCommand, RemoteGet and RemoteSet.
DdeCallbacks remoteMessageCallbacks();

#pragma GCC visibility pop

}
