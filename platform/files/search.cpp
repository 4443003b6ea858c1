// Searches in folders, and the attributes of what is found there.
//
// Attributes for which a file has no place of its own (hidden, system, "no
// archive") are kept in an extended attribute, where the file system has them.

#include "platform/file.h"
#include "platform/inner/drive.h"
#include "platform/inner/filenames.h"
#include "platform/inner/handle.h"
#include "platform/inner/path.h"
#include "platform/inner/time.h"
#include "platform/inner/wide.h"
#include "platform/separators.h"

#include <QString>

#include <dirent.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

namespace platform {
namespace {

bool fail(uint32_t error)
{
    SetLastError(error);
    return false;
}

constexpr const char* attributeName = "user.vellumia";
constexpr uint32_t keptAttributes =
    FILE_ATTRIBUTE_HIDDEN | FILE_ATTRIBUTE_SYSTEM | FILE_ATTRIBUTE_ARCHIVE | FILE_ATTRIBUTE_TEMPORARY;

uint32_t attributesOf(const std::string& path, const struct stat& state)
{
    const bool folder = S_ISDIR(state.st_mode);
    uint32_t attributes = folder ? 0 : FILE_ATTRIBUTE_ARCHIVE;
    char text[16];
    if (const ssize_t length = getxattr(path.c_str(), attributeName, text, sizeof text - 1); length > 0) {
        text[length] = 0;
        attributes = uint32_t(std::strtoul(text, nullptr, 16)) & keptAttributes;
    }
    if (folder)
        attributes |= FILE_ATTRIBUTE_DIRECTORY;
    // The superuser may write everywhere; what nobody may write is read-only for him too.
    if (!(state.st_mode & 0222) || access(path.c_str(), W_OK) != 0)
        attributes |= FILE_ATTRIBUTE_READONLY;
    return attributes ? attributes : FILE_ATTRIBUTE_NORMAL;
}

// Answers the error, 0 when it went well.
uint32_t keepAttributes(const std::string& path, uint32_t attributes, bool folder)
{
    // What an unmarked file has anyway needs no mark.
    if (attributes == (folder ? 0 : FILE_ATTRIBUTE_ARCHIVE))
        return removexattr(path.c_str(), attributeName) == 0 || errno == ENODATA || errno == ENOTSUP ? 0
                                                                                                     : ErrorOf(errno);
    char text[16];
    const int length = std::snprintf(text, sizeof text, "%x", attributes);
    if (setxattr(path.c_str(), attributeName, text, size_t(length), 0) == 0)
        return 0;
    return errno == ENOTSUP ? uint32_t(ERROR_NOT_SUPPORTED) : ErrorOf(errno);
}

std::u16string folded(const std::string& utf8) { return QString::fromStdString(utf8).toCaseFolded().toStdU16String(); }

// All but the name.
bool lookUp(const std::string& path, FindData* facts)
{
    struct stat state;
    if (stat(path.c_str(), &state) != 0 && lstat(path.c_str(), &state) != 0)
        return fail(ErrorOf(errno));
    facts->attributes = attributesOf(path, state);
    facts->size = S_ISDIR(state.st_mode) ? 0 : uint64_t(state.st_size);
    facts->lastWrite = fileTimeOf(state.st_mtim);
    return true;
}

// Names are listed when the search begins, the rest is looked up when each is met.
struct Search {
    std::string folder;
    std::vector<std::pair<std::string, std::string>> names;  // as shown, as on the disk
    size_t next = 0;

    bool find(FindData* found)
    {
        while (next < names.size()) {
            const auto& [shown, name] = names[next++];
            if (!lookUp(folder + "/" + name, found))
                continue;  // deleted meanwhile
            found->name = FromUtf8(shown);
            return true;
        }
        return fail(ERROR_NO_MORE_FILES);
    }
};

Table<Search, Kind::Search>& searches()
{
    static Table<Search, Kind::Search> table;
    return table;
}

}

bool MatchesPattern(std::u16string_view name, std::u16string_view pattern)
{
    size_t p = 0, n = 0, star = pattern.npos, resume = 0;
    while (n < name.size()) {
        if (p < pattern.size() && pattern[p] == '*') {
            star = p++;
            resume = n;
        } else if (p < pattern.size() && (pattern[p] == '?' || pattern[p] == name[n])) {
            p++;
            n++;
        } else if (star != pattern.npos) {
            p = star + 1;
            n = ++resume;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of(u'*', p) == pattern.npos;
}

HANDLE FindFirstFile(std::string_view pattern, FindData* found)
{
    const size_t separator = FindLastSeparator(pattern);
    const std::string_view last = pattern.substr(separator == pattern.npos ? 0 : separator + 1);
    std::string folder(pattern.substr(0, pattern.size() - last.size()));
    const auto search = std::make_shared<Search>();
    search->folder = NativePath(folder.empty() ? "." : folder);
    if (search->folder.empty())
        return INVALID_HANDLE_VALUE;

    const std::u16string wanted = last == "*.*" ? u"*" : folded(Utf8(last));
    DIR* entries = opendir(search->folder.c_str());
    if (!entries) {
        SetLastError(errno == ENOTDIR || errno == ENOENT ? uint32_t(ERROR_PATH_NOT_FOUND) : ErrorOf(errno));
        return INVALID_HANDLE_VALUE;
    }
    while (const dirent* entry = readdir(entries)) {
        const std::string name = entry->d_name;
        if (name == "." || name == "..")
            continue;
        std::string shown = Utf8(FileNameFromUtf8(shownName(search->folder, name)));
        if (MatchesPattern(folded(shown), wanted))
            search->names.emplace_back(std::move(shown), name);
    }
    closedir(entries);
    std::sort(search->names.begin(), search->names.end(), [](const auto& a, const auto& b) {
        const std::u16string one = folded(a.first), other = folded(b.first);
        return one != other ? one < other : a.first < b.first;
    });

    if (!search->find(found)) {
        SetLastError(ERROR_FILE_NOT_FOUND);
        return INVALID_HANDLE_VALUE;
    }
    const HANDLE handle = searches().add(search);
    return handle ? handle : INVALID_HANDLE_VALUE;
}

bool FindNextFile(HANDLE search, FindData* found)
{
    const auto open = searches().get(search);
    return open ? open->find(found) : fail(ERROR_INVALID_HANDLE);
}

bool FindClose(HANDLE search) { return searches().remove(search) != nullptr || fail(ERROR_INVALID_HANDLE); }

bool GetFileFacts(std::string_view path, FindData* facts)
{
    if (path.find_first_of("*?") != path.npos || EndsInSeparator(path))
        return fail(ERROR_FILE_NOT_FOUND);
    // Not by a search: the folder may hold another whose name differs by letter case.
    const std::string native = NativePath(path);
    facts->name = path.substr(FindLastSeparator(path) + 1);
    return !native.empty() && lookUp(native, facts);
}

uint32_t GetFileAttributes(std::string_view path)
{
    const std::string native = NativePath(path);
    struct stat state;
    if (native.empty())
        return INVALID_FILE_ATTRIBUTES;
    if (stat(native.c_str(), &state) != 0) {
        SetLastError(ErrorOf(errno));
        return INVALID_FILE_ATTRIBUTES;
    }
    return attributesOf(native, state);
}

bool SetFileAttributes(std::string_view path, uint32_t attributes)
{
    const std::string native = NativePath(path);
    struct stat state;
    if (native.empty())
        return false;
    if (stat(native.c_str(), &state) != 0)
        return fail(ErrorOf(errno));

    // Permission first: callers clear "read-only" with the other attributes, and
    // need that where the others can't be kept, too. Only a file that may be
    // written takes extended attributes.
    const mode_t mode = state.st_mode & 07777;
    if (!(mode & 0200) && chmod(native.c_str(), mode | 0200) != 0)
        return fail(ErrorOf(errno));
    const uint32_t error = keepAttributes(native, attributes & keptAttributes, S_ISDIR(state.st_mode));
    if ((attributes & FILE_ATTRIBUTE_READONLY) && chmod(native.c_str(), mode & ~0222u) != 0)
        return fail(ErrorOf(errno));
    return error == 0 || fail(error);
}

}
