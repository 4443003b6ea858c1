// The other process in tests: does what it is told line by line on its standard
// input, and answers each with a line. With "/report:<file>" it writes there how
// it was started.

#include "platform/file.h"
#include "platform/inner/path.h"
#include "platform/process.h"

#include <fstream>
#include <iostream>
#include <sstream>

using namespace platform;

namespace {

int serve(HMODULE, const char* commandLine, int show)
{
    if (std::string_view line = commandLine; line.starts_with("/report:")) {
        line.remove_prefix(line.find(':') + 1);
        const size_t end = line.find(' ');
        std::ofstream(NativePath(line.substr(0, end))) << show << ' ' << GetCurrentDirectory() << line.substr(end);
        return 42;
    }

    HANDLE file = INVALID_HANDLE_VALUE, mutex = 0;
    for (std::string line; std::getline(std::cin, line);) {
        std::istringstream words(line);
        std::string command, text;
        words >> command >> text;
        if (command == "open") {
            uint32_t access = 0, share = 0;
            words >> access >> share;
            file = CreateFile(text, access, share, OPEN_EXISTING);
            std::cout << (file == INVALID_HANDLE_VALUE ? GetLastError() : 0) << std::endl;
        } else if (command == "close") {
            std::cout << CloseHandle(file) << std::endl;
        } else if (command == "add-atom") {
            std::cout << GlobalAddAtom(text) << std::endl;
        } else if (command == "take") {
            mutex = CreateMutex(text);
            std::cout << WaitForSingleObject(mutex, 0) << std::endl;
        }
    }
    return 0;
}

}

int main(int argc, char** argv)
{
    return PlatformRun(argc, argv, serve);
}
