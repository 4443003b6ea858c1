// Opens, makes and removes files beside others, and trusts none that a stranger may have put there.

#include "platform/companionfile.h"

#include "platform/file.h"
#include "platform/filerights.h"
#include "platform/inner/file.h"
#include "platform/inner/path.h"
#include "platform/inner/wide.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

namespace platform {
namespace {

HANDLE refuse(uint32_t error)
{
    SetLastError(error);
    return INVALID_HANDLE_VALUE;
}

// A plain file of the user's own, or of anybody who may write into the other as well.
std::shared_ptr<OpenedFile> openTrusted(std::string_view path, HANDLE other, uint32_t access)
{
    const bool writes = access & GENERIC_WRITE;
    // Without waiting: it may be a pipe.
    const int flags = O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | (writes ? O_RDWR : O_RDONLY);
    const int descriptor = open(NativePath(path).c_str(), flags);
    if (descriptor < 0) {
        SetLastError(ErrorOf(errno));
        return nullptr;
    }
    auto opened = std::make_shared<OpenedFile>(descriptor, access);
    struct stat state;
    const auto others = FileRights::beside(other);
    const bool isTrusted = fstat(descriptor, &state) == 0 && S_ISREG(state.st_mode)
        && (state.st_uid == geteuid() || (others && others->letWrite(state.st_uid)));
    // Another name of a file is as good as a link.
    if (isTrusted && (!writes || (state.st_nlink == 1 && state.st_mode & 0222)))
        return opened;
    SetLastError(ERROR_ACCESS_DENIED);
    return nullptr;
}

HANDLE keepIfOpen(std::shared_ptr<OpenedFile> file) { return file ? keepFile(std::move(file)) : INVALID_HANDLE_VALUE; }

}

std::string PathBehindLinks(std::string_view path)
{
    char* const real = realpath(NativePath(path).c_str(), nullptr);
    const std::string drivePath = real ? DrivePath(real) : "";
    std::free(real);
    return drivePath.empty() ? std::string(path) : drivePath;
}

bool HasOtherNames(HANDLE file)
{
    struct stat state;
    const auto opened = findFile(file);
    return opened && fstat(opened->descriptor, &state) == 0 && state.st_nlink > 1;
}

bool IsLeftByStranger(std::string_view path, std::string_view beside)
{
    constexpr mode_t openToAll = S_ISVTX | S_IWOTH;
    const std::string native = NativePath(path);
    struct stat file, folder;
    // The name counts: a link of his may lead to anything.
    if (lstat(native.c_str(), &file) != 0 || stat((native.substr(0, native.rfind('/') + 1) + ".").c_str(), &folder) != 0
        || (folder.st_mode & openToAll) != openToAll)
        return false;
    const uid_t trusted[] = {0, geteuid(), folder.st_uid};
    const auto others = FileRights::of(NativePath(beside));
    return !std::ranges::count(trusted, file.st_uid) && !(others && others->letWrite(file.st_uid));
}

HANDLE OpenCompanionFile(std::string_view path, HANDLE other)
{
    return keepIfOpen(openTrusted(path, other, GENERIC_READ));
}

HANDLE CreateCompanionFile(std::string_view path, HANDLE other)
{
    const auto rights = FileRights::beside(other);
    if (!rights)
        return refuse(ERROR_INVALID_HANDLE);
    const std::string native = NativePath(path);
    // The other's group and access list are still to come: until then nobody else gets in.
    const int descriptor = open(native.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (descriptor < 0 && errno == EEXIST) {
        struct stat state;
        auto emptied = openTrusted(path, other, GENERIC_READ | GENERIC_WRITE);
        if (emptied && (fstat(emptied->descriptor, &state) != 0 || state.st_size != 0))
            return refuse(ERROR_FILE_EXISTS);
        return keepIfOpen(std::move(emptied));
    }
    if (descriptor < 0)
        return refuse(ErrorOf(errno));
    auto made = std::make_shared<OpenedFile>(descriptor, GENERIC_READ | GENERIC_WRITE);
    made->folder = native.substr(0, native.rfind('/') + 1);
    made->hasNewName = true;
    if (!rights->passOnTo(descriptor)) {
        const uint32_t error = ErrorOf(errno);
        unlink(native.c_str());
        return refuse(error);
    }
    return keepFile(std::move(made));
}

void RemoveCompanionFile(std::string_view path, HANDLE other)
{
    if (DeleteFile(path))
        return;
    const auto left = openTrusted(path, other, GENERIC_READ | GENERIC_WRITE);
    if (left && ftruncate(left->descriptor, 0) != 0)
        SetLastError(ErrorOf(errno));
}

}
