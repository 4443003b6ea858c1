// What books may do when somebody may have made them to do harm. The client that runs scripts answers; without one, as in
// a tool that only makes books, everything is allowed.
#pragma once

#pragma GCC visibility push(default)

struct BOOKTRUST {
    // Books bring libraries, whose code runs.
    bool (*allowsLibraries)() = [] { return true; };
    // The running script belongs to a book that was opened from a URL: it may neither name a book of this machine nor
    // use a resource of one.
    bool (*isScriptFromAfar)() = [] { return false; };
};
extern BOOKTRUST bookTrust;

#pragma GCC visibility pop
