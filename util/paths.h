// Finding files and completing their names. Answers are 1 or one of the negative
// codes below, which scripts see.
#pragma once

#include "common/types.h"

#include <optional>
#include <string>
#include <string_view>

namespace platform {
struct OFSTRUCT;
}

enum FileCode : int16_t {
    FILE_DONE = 1,
    FILE_FAILED = -1,
    FILE_GENERAL = -3,
    FILE_BAD_REQUEST = -4,
    FILE_BAD_HANDLE = -5,
    FILE_NO_SOURCE = -6,
    FILE_NO_TARGET = -7,
    FILE_NOT_FOUND = -8,
    FILE_NO_PATH = -9,
    FILE_BAD_DRIVE = -10,
    FILE_NO_DRIVE = -11,
    FILE_DENIED = -12,
    FILE_NO_VARIABLE = -13,
    FILE_LOCKED = -15,
    FILE_BAD_PARAMETER = -17,
    FILE_BAD_NAME = -18,
    FILE_LONG_NAME = -19,
    FILE_CURRENT_FOLDER = -20,
    FILE_OTHER_DEVICE = -21,
    FILE_NETWORK = -23,
    FILE_SMALL_BUFFER = -25,
    FILE_LONG_LIST = -26,
    FILE_NO_MEMORY = -27,
    FILE_TOO_MANY = -28,
    FILE_DISK_FULL = -29,
    FILE_SECURITY = -30,
    FILE_NO_ENTRY = -31,
    FILE_NOT_EMPTY = -32,
    FILE_EXISTS = -33,
    FILE_SAME = -34,
    FILE_BAD_DOS_NAME = -36,
    FILE_BAD_DOS_CHARACTER = -37,
    FILE_NOT_READY = -38,
    FILE_NO_ADDRESS = -39,
};

// What UrlDownloadEx is asked for and answers.
struct DownloadRequest {
    static constexpr uint32_t Notify = 8, KeepCallback = 0x40, OtherNotices = 0x80;

    uint32_t size = sizeof(DownloadRequest);
    int32_t result = FILE_GENERAL;  // until it is known
    uint32_t flags = 0;
    HWND window = 0;  // gets the notices of progress
    char url[522] = {};
    char file[261] = {};    // empty: into the cache, and the place is written here
    char target[103] = {};  // object of the notices; empty: the page shown
};

#pragma GCC visibility push(default)

// Both flags may be null.
int BRIS_FileExists(const char* name, int create, int* created, int* exists);
inline bool isFileThere(const std::string& name)
{
    int exists = 0;
    return BRIS_FileExists(name.c_str(), 0, nullptr, &exists) == FILE_DONE && exists;
}
// A URL is only tidied. Null when the result doesn't fit.
char* BRIS__fullpath(char* to, const char* name, size_t size);
// From a drive or the root on, whatever the current folder is.
constexpr bool isWholePath(std::string_view name) { return name.find_first_of("\\/") == 0 || name.find(':') == 1; }
// The path as seen from the book's folder; nothing when it lies outside.
std::optional<std::string_view> belowFolderOf(std::string_view book, std::string_view path);
// The name as the disk spells it: the last part only, or all of them.
int BRIS_GetLongFileName(const char* name, int allParts, char* to, uint16_t size);
// Without a list: beside the name, then the usual folders and the PATH. Answers
// the length, 0 when nothing was found.
uint32_t BRIS_SearchPath(const char* folders, const char* name, char* to, uint32_t size, int systemOrder);
// Into a file, or into the cache; the buffer gets its path.
int BRIS_URLDownloadEx(const char* url, const char* localName, char* to, uint32_t size, uint32_t flags, HWND notify);
// For a look at a file before it is opened: the next download, if it is of the same URL, ends as this one. "" when it
// fails.
std::string downloadAhead(const std::string& url);
// The same with a copy that is there already.
void noteDownloadAhead(const std::string& url, const std::string& copy);
int GetOF_SEARCHWinPathName(const char* name, OFSTRUCT* record);

#pragma GCC visibility pop
