// What the automation server calls for another program of the user. Each request goes to the page
// on show as a message, and is carried out when no script answers that. No error is pending afterwards.
#pragma once

#include <span>

#pragma GCC visibility push(default)

// Statements.
void OleRemoteCommandCallback(const char* text);
// An expression. The text of its value is cut to the buffer.
void OleRemoteGetCallback(const char* text, std::span<char> result);
// The name of one variable, property or part of a text.
void OleRemoteSetCallback(const char* name, const char* value);

#pragma GCC visibility pop
