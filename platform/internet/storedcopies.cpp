// Copies of what was fetched, the newest of each URL. A URL keeps the folder that it gets when it is first met, and no
// other URL can be made to share it: pages know each other by the paths of their copies.

#include "platform/internet/inner/spool.h"

#include "platform/download.h"
#include "platform/inner/filenames.h"
#include "platform/inner/path.h"
#include "platform/inner/time.h"
#include "platform/inner/urls.h"
#include "platform/internet/inner/handles.h"

#include <fcntl.h>
#include <map>
#include <mutex>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

using namespace internet;

namespace {

constexpr size_t longestName = 64;

// The user sees it when he saves a copy of his own, and callers tell a file's kind by its ending. Whatever could name
// another place is left out.
std::string nameOfCopy(std::string_view url)
{
    url = url.substr(0, url.find_first_of("?#"));
    std::string name = nameForServer(decoded(url.substr(url.rfind('/') + 1)));
    std::erase_if(name, [](char c) { return !isInNames(c); });
    name.erase(0, name.size() - std::min(name.size(), longestName));
    while (!isUtf8(name))
        name.erase(0, 1);
    name = trimmed(name);
    return name.empty() || name.starts_with('.') || name.ends_with('.') ? "copy" + name + "_" : name;
}

// Native, whether there is a copy or not. "": no folder can be made.
std::string storedCopyPath(std::string_view url)
{
    static std::mutex lock;
    static std::map<std::string, std::string, std::less<>> folders;
    const std::lock_guard hold(lock);
    auto known = folders.find(url);
    if (known == folders.end()) {
        // Different in any letter case, and nothing that a page could guess.
        std::string folder = Format("%s/%d-XXXXXX", FolderForCopies(), folders.size());
        if (!mkdtemp(folder.data()))
            return "";
        known = folders.emplace(url, folder).first;
    }
    return known->second + '/' + nameOfCopy(InternetCanonicalizeUrl(url, 0).value_or(""));
}

}

Spool::Spool() { descriptor_ = open(FolderForCopies().c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, S_IRUSR | S_IWUSR); }

Spool::~Spool()
{
    if (descriptor_ >= 0)
        close(descriptor_);
}

bool Spool::append(std::string_view bytes)
{
    return LeavesRoomForOthers(DrivePath(FolderForCopies()), bytes.size())
        && write(descriptor_, bytes.data(), bytes.size()) == ssize_t(bytes.size());
}

size_t Spool::read(uint64_t position, std::span<char> to) const
{
    return size_t(std::max<ssize_t>(pread(descriptor_, to.data(), to.size(), off_t(position)), 0));
}

bool Spool::storeAs(std::string_view url, const std::string& redirectedTo) const
{
    const std::string path = storedCopyPath(url), beside = Format("%s~%d", path, gettid());
    const std::string self = Format("/proc/self/fd/%d", descriptor_);
    unlink(beside.c_str());
    if (path.empty() || linkat(AT_FDCWD, self.c_str(), AT_FDCWD, beside.c_str(), AT_SYMLINK_FOLLOW) != 0
        || rename(beside.c_str(), path.c_str()) != 0)
        return false;
    NotePlaceOfDownload(path, redirectedTo);
    return true;
}

std::optional<UrlCacheEntry> GetUrlCacheEntryInfo(std::string_view url)
{
    const std::string path = storedCopyPath(url);
    struct stat about;
    if (stat(path.c_str(), &about) != 0)
        return failure(ERROR_FILE_NOT_FOUND);
    return UrlCacheEntry{DrivePath(path), uint64_t(about.st_size), fileTimeOf(about.st_mtim)};
}

}
