// What books may do when somebody may have made them to do harm. The client that runs scripts answers; without one, as in
// a tool that only makes books, everything is allowed.
#pragma once

#include <string>

#pragma GCC visibility push(default)

struct BOOKTRUST {
    // Books bring libraries, whose code runs.
    bool (*allowsLibraries)() = [] { return true; };
    // The running script belongs to a book that was opened from a URL: it may use no resource of a book of this machine.
    bool (*isScriptFromAfar)() = [] { return false; };
    // Whoever names this book of this machine now may have it opened: a script, what a book holds, or the user.
    bool (*mayBeNamed)(const std::string& path) = [](const std::string&) { return true; };
};
extern BOOKTRUST bookTrust;

#pragma GCC visibility pop
