// Starting other programs, for "run" and the command of that name.
#pragma once

#include <cstdint>
#include <string_view>

namespace runtime {

#pragma GCC visibility push(default)

// The line begins with a program, a document or a book, in quotes when its name has blanks. The show state is
// that of ShowWindow. 0: it was empty, or see the script error.
int RunProgram(std::string_view commandLine, uint32_t showState);
// The same, and unless a script runs the error is shown.
int RunProgramReporting(std::string_view commandLine, uint32_t showState);

#pragma GCC visibility pop

}
