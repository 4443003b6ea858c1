// What a start program does: it shows the splash window, loads the library that is
// the real program, hands over to it, and tells the user when that fails.
#pragma once

#include "common/types.h"

// All in which the start programs differ.
struct StartProgram {
    const char* iniName;
    const char* library;
    const char* splashClass;
    bool forAuthors;  // has the authors' language library, and lets a configured program take over
};

constexpr StartProgram readerProgram = {"VL90R.INI", "VLRUN.DLL", "VLKCopyright", false};
constexpr StartProgram authorProgram = {"VL90A.INI", "VLAUTH.DLL", "VellumiaCopyright", true};

#pragma GCC visibility push(default)

// The exit code: 0 after a normal end, -1 without a configuration, else 1 or 2.
int runStartProgram(const StartProgram& program, HMODULE instance, const char* commandLine, int show);

#pragma GCC visibility pop
