// Command lines, and programs as they are started.
#pragma once

#include "platform/types.h"

#include <memory>
#include <vector>

namespace platform {

class Ending;

// Parts of a command line, separated by blanks outside quotes. A program of the
// system gets quotes inside a part as they stand, since it sees the whole line
// again; for others they are taken off.
enum class For { OwnProgram, Others };
std::vector<std::string> splitCommandLine(std::string_view line, For reader);
// The line that a program of the system sees for its arguments (native).
std::string joinCommandLine(int argc, char** argv);
// Native, for a program from outside, which knows nothing of drive letters.
std::string argumentForOthers(const std::string& argument);

// Native path of a program that can be started; "" with the last error set.
std::string findProgram(std::string_view name, std::string_view folder);
struct StartedProgram {
    uint32_t number = 0;  // 0: it failed, and the last error is set
    std::shared_ptr<Ending> ending;
    explicit operator bool() const { return number != 0; }
};
// What no other user sees.
struct ForNextProgram {
    std::string variable = {};  // of its environment: "NAME=VALUE"
    int file = -1;              // open there under the same number
};
// Arguments without the program, native.
StartedProgram startProgram(const std::string& program, const std::vector<std::string>& arguments,
                            std::string_view folder, uint32_t show, const ForNextProgram& further = {});

// The argument vector of the application that the user has for a file or URL;
// empty when there is none. The first is the program.
std::vector<std::string> applicationFor(const std::string& nativeFileOrUrl);

}
