#include "platform/companionfile.h"

#include "platform/file.h"
#include "platform/inner/file.h"
#include "platform/inner/path.h"
#include "platform/inner/wide.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>

namespace platform {

namespace {

HANDLE refuse(uint32_t error)
{
    SetLastError(error);
    return INVALID_HANDLE_VALUE;
}

bool stateOf(HANDLE file, struct stat* state)
{
    const auto opened = findFile(file);
    return opened && fstat(opened->descriptor, state) == 0;
}

}

std::string PathBehindLinks(std::string_view path)
{
    char* const real = realpath(NativePath(path).c_str(), nullptr);
    const std::string drivePath = real ? DrivePath(real) : "";
    std::free(real);
    return drivePath.empty() ? std::string(path) : drivePath;
}

HANDLE OpenCompanionFile(std::string_view path, HANDLE other)
{
    // Without waiting: it may be a pipe.
    const int descriptor = open(NativePath(path).c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY);
    if (descriptor < 0)
        return refuse(ErrorOf(errno));
    auto opened = std::make_shared<OpenedFile>(descriptor, GENERIC_READ);
    struct stat state, others;
    if (fstat(descriptor, &state) != 0 || !S_ISREG(state.st_mode)
        || (state.st_uid != geteuid() && !(stateOf(other, &others) && state.st_uid == others.st_uid)))
        return refuse(ERROR_ACCESS_DENIED);
    return keepFile(std::move(opened));
}

HANDLE CreateCompanionFile(std::string_view path, HANDLE other)
{
    const HANDLE file = CreateFile(path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, CREATE_NEW);
    const auto opened = file == INVALID_HANDLE_VALUE ? nullptr : findFile(file);
    struct stat others;
    if (opened && fchmod(opened->descriptor, stateOf(other, &others) ? others.st_mode & 0777 : 0600) != 0) {
        const uint32_t error = ErrorOf(errno);
        CloseHandle(file);
        DeleteFile(path);
        return refuse(error);
    }
    return file;
}

}
