// Finding files and completing their names.

#include "util/paths.h"

#include "platform/file.h"
#include "platform/separators.h"
#include "platform/text.h"
#include "util/inner/files.h"
#include "util/inner/late.h"
#include "util/inner/paths.h"

#include <cstring>

using namespace util;

namespace {

// Whole or not at all.
bool fill(char* to, size_t size, std::string_view text)
{
    // The NUL needs a place too: a size of 5 holds "abcd". A size of 0 refuses even an empty text,
    // and after a refusal the buffer is unchanged.
    if (text.size() >= size)
        return false;
    std::memcpy(to, text.data(), text.size());
    to[text.size()] = 0;
    return true;
}

// One download done in advance: its URL and the path of its copy. BRIS_URLDownloadEx uses it up.
std::string urlAhead, copyAhead;
int outcomeAhead = FILE_DONE;

}

int BRIS_FileExists(const char* name, int create, int* created, int* exists)
{
    HANDLE file = CreateFile(name, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
    // A sharing violation means that the file is there but somebody else holds it open.
    const bool found = file != INVALID_HANDLE_VALUE || GetLastError() == ERROR_SHARING_VIOLATION;
    const bool made = !found && create;
    // CREATE_NEW fails if the file has appeared since the first try, so a file with content is
    // never emptied.
    if (made)
        file = CreateFile(name, GENERIC_WRITE, 0, CREATE_NEW);
    const bool opened = file != INVALID_HANDLE_VALUE;
    if (opened)
        CloseHandle(file);
    if (created)
        *created = made && opened;
    if (exists)
        *exists = found || (made && opened);
    // Only a failed creation is an error. A file that is missing without a wish to create it is
    // FILE_DONE with *exists 0, so callers must look at both.
    return made && !opened ? FILE_NO_TARGET : FILE_DONE;
}

char* BRIS__fullpath(char* to, const char* name, size_t size)
{
    const std::string full = isUrl(name) ? normalised(name).value_or("") : GetFullPathName(name);
    return !full.empty() && fill(to, size, full) ? to : nullptr;
}

std::optional<std::string_view> belowFolderOf(std::string_view book, std::string_view path)
{
    const std::string folder = WithoutFileName(book);
    // Without a folder every path would count as lying below it. A path shorter than the folder is
    // compared whole.
    if (folder.empty() || lstrcmpi(path.substr(0, folder.size()), folder) != 0)
        return std::nullopt;
    // A view into the caller's path, good only as long as that text lives.
    return path.substr(folder.size());
}

int BRIS_GetLongFileName(const char* name, int allParts, char* to, uint16_t size)
{
    if (!*name)
        return FILE_NOT_FOUND;
    if (!hasValidCharacters(name))
        return FILE_BAD_NAME;
    if (const FileCode code = fileExists(name); code != FILE_DONE)
        return code;
    std::string full;
    if (const FileCode code = longForm(name, allParts, &full); code != FILE_DONE)
        return code;
    return fill(to, size, full) ? FILE_DONE : FILE_SMALL_BUFFER;
}

uint32_t BRIS_SearchPath(const char* folders, const char* name, char* to, uint32_t size, int systemOrder)
{
    // The buffer holds an empty text whenever 0 is answered, also when the path found is too long
    // for it.
    if (size)
        *to = 0;
    const std::string found = name && *name ? findFile(folders, name, systemOrder) : "";
    return fill(to, size, found) ? uint32_t(found.size()) : 0;
}

int BRIS_URLDownloadEx(const char* url, const char* localName, char* to, uint32_t size, uint32_t flags, HWND notify)
{
    constexpr uint32_t known = 0x8F, mode = 7;
    if (!url || !*url)
        return FILE_NO_ADDRESS;
    // The exchange forgets the advance download at the first request for a cached copy, whether
    // the URL is the same or not, so it serves once at most. If it failed, its code is answered
    // and the buffer isn't touched.
    if (!localName && to && url == std::exchange(urlAhead, {}))
        return outcomeAhead != FILE_DONE || fill(to, size, copyAhead) ? outcomeAhead : FILE_SMALL_BUFFER;
    DownloadRequest request;
    if ((!localName && !to) || !fill(request.url, sizeof request.url, url))
        return FILE_SMALL_BUFFER;
    // The low three bits may be 0, 1, 2 or 4; 3 is refused. KeepCallback, 0x40, isn't among the
    // known flags and is refused too.
    if (flags & ~known || ((flags & mode) > 2 && (flags & mode) != 4))
        return FILE_BAD_PARAMETER;
    if (localName && !fill(request.file, sizeof request.file, localName))
        return FILE_NO_PATH;
    request.flags = flags | (notify ? DownloadRequest::Notify : 0);
    request.window = notify;
    // What the call returns is ignored. The outcome is in request.result, which stays FILE_GENERAL
    // unless it is set.
    callEntry<int>(
        Entry::Download_UrlDownloadEx, [] { return 0; }, &request);
    if (request.result == FILE_DONE && to && !fill(to, size, request.file))
        return FILE_SMALL_BUFFER;
    return request.result;
}

std::string downloadAhead(const std::string& url)
{
    // Asking again doesn't load again, and it doesn't use up the copy.
    if (url == urlAhead)
        return copyAhead;
    char copy[sizeof DownloadRequest::file] = "";
    outcomeAhead = BRIS_URLDownloadEx(url.c_str(), nullptr, copy, sizeof copy, 0, 0);
    // Must come after the call, which clears urlAhead itself. After a failure the copy is "", and
    // the outcome is kept for the next request.
    urlAhead = url;
    return copyAhead = copy;
}

void noteDownloadAhead(const std::string& url, const std::string& copy)
{
    urlAhead = url;
    copyAhead = copy;
}

int GetOF_SEARCHWinPathName(const char* name, OFSTRUCT* record)
{
    const std::string file(fileNameOf(name));
    // First the name as given, then its last part alone, which lets OpenFile search for it. The
    // record is that of the last attempt.
    return OpenFile(name, record, OF_EXIST) != INVALID_HANDLE_VALUE
        || OpenFile(file, record, OF_EXIST) != INVALID_HANDLE_VALUE;
}
