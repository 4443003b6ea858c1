// Command lines, and programs as they are started.
#pragma once

#include "platform/types.h"

#include <vector>

namespace platform {

// Parts of a command line, separated by blanks outside quotes. A program of the
// system gets quotes inside a part as they stand, since it sees the whole line
// again; for others they are taken off.
enum class For { OwnProgram, Others };
std::vector<std::string> splitCommandLine(std::string_view line, For reader);
// The line that a program of the system sees for its arguments (native).
std::string joinCommandLine(int argc, char** argv);

// Native path of a program that can be started; "" with the last error set.
std::string findProgram(std::string_view name, std::string_view folder);
// Arguments without the program, native. Answers its number, 0 with the last
// error set.
int startProgram(const std::string& program, const std::vector<std::string>& arguments, std::string_view folder, uint32_t show);

// The argument vector of the application that the user has for a file or URL;
// empty when there is none. The first is the program.
std::vector<std::string> applicationFor(const std::string& nativeFileOrUrl);

}
