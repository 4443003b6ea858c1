// Processes of the machine, as the kernel tells them.

#include "platform/inner/process.h"

#include <fstream>
#include <sstream>
#include <string>

namespace platform {

int64_t startOfProcess(int64_t process)
{
    std::ifstream file("/proc/" + std::to_string(process) + "/stat");
    std::string line;
    std::getline(file, line);
    // The name comes second, in brackets, and may hold anything.
    const size_t name = line.rfind(')');
    if (name == line.npos)
        return 0;
    std::istringstream fields(line.substr(name + 1));
    std::string state, field;
    fields >> state;
    for (int i = 4; i <= 22; i++)
        fields >> field;
    return state == "Z" || state == "X" ? 0 : std::atoll(field.c_str());
}

}
