// A copy of a process has its sockets, its files and what it would do at its end. So most of that is taken from it
// first.

#include "platform/inner/apart.h"

#include "platform/inner/thread.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

namespace platform {
namespace {

constexpr unsigned longest = 30;  // seconds, however busy the machine is

void leaveOnlyFilesToRead(int written)
{
    std::vector<int> descriptors;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd"))
        descriptors.push_back(std::stoi(entry.path().filename()));
    for (const int descriptor : descriptors) {
        struct stat state;
        if (descriptor <= STDERR_FILENO || descriptor == written)
            continue;
        // Opened anew, it also has none of the locks: they go with the first process.
        const std::string path = "/proc/self/fd/" + std::to_string(descriptor);
        const bool isFile = fstat(descriptor, &state) == 0 && S_ISREG(state.st_mode);
        const int again = isFile ? open(path.c_str(), O_RDONLY | O_CLOEXEC) : -1;
        if (again < 0 || dup3(again, descriptor, O_CLOEXEC) < 0)
            close(descriptor);
        close(again);
    }
}

}

pid_t startApart(const std::function<bool()>& work, int written)
{
    const pid_t child = fork();
    if (child != 0)
        return child;
    std::signal(SIGALRM, SIG_DFL);
    alarm(longest);
    std::signal(SIGTERM, SIG_IGN);
    const rlimit none{0, 0};
    setrlimit(RLIMIT_CORE, &none);
    std::atexit([] { _exit(1); });  // before all that would tidy up behind the first process
    leaveQt();
    try {
        leaveOnlyFilesToRead(written);
        _exit(work() ? 0 : 1);
    } catch (...) {
        _exit(1);
    }
}

}
