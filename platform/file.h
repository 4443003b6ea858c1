// Files, folders and drives, named by drive paths ("C:\Books\a.vlk").
//
// Letter case never matters, "/" separates as "\" does, and in the program
// folder "X.DLL" and "X.EXE" are the system's own library and program. A path
// of 260 characters or more is refused with error 206, never cut.
//
// Each text result comes as a string (empty: failed, see GetLastError) and in a
// form that fills a buffer, cut to its size, and answers the length.
#pragma once

#include "platform/text.h"
#include "platform/time.h"

#include <functional>
#include <memory>
#include <span>

namespace platform {

constexpr uint32_t MAX_PATH = 260;

// CreateFile: what the opener does, what it lets others do meanwhile, and what
// is done about a file that exists or is missing.
constexpr uint32_t GENERIC_READ = 0x80000000, GENERIC_WRITE = 0x40000000;
constexpr uint32_t FILE_SHARE_READ = 1, FILE_SHARE_WRITE = 2;
constexpr uint32_t CREATE_NEW = 1, CREATE_ALWAYS = 2, OPEN_EXISTING = 3;

constexpr uint32_t FILE_BEGIN = 0, FILE_CURRENT = 1, FILE_END = 2;

constexpr uint32_t FILE_ATTRIBUTE_READONLY = 1, FILE_ATTRIBUTE_HIDDEN = 2, FILE_ATTRIBUTE_SYSTEM = 4,
                   FILE_ATTRIBUTE_DIRECTORY = 0x10, FILE_ATTRIBUTE_ARCHIVE = 0x20, FILE_ATTRIBUTE_NORMAL = 0x80,
                   FILE_ATTRIBUTE_TEMPORARY = 0x100;
constexpr uint32_t INVALID_FILE_ATTRIBUTES = 0xFFFFFFFF;

// GetDriveType
constexpr uint32_t DRIVE_UNKNOWN = 0, DRIVE_NO_ROOT_DIR = 1, DRIVE_REMOVABLE = 2, DRIVE_FIXED = 3, DRIVE_REMOTE = 4,
                   DRIVE_CDROM = 5, DRIVE_RAMDISK = 6;

// OpenFile
constexpr uint32_t OF_READ = 0, OF_WRITE = 1, OF_READWRITE = 2, OF_SHARE_EXCLUSIVE = 0x10, OF_SHARE_DENY_WRITE = 0x20,
                   OF_SHARE_DENY_READ = 0x30, OF_SHARE_DENY_NONE = 0x40, OF_PARSE = 0x100, OF_DELETE = 0x200,
                   OF_VERIFY = 0x400, OF_CREATE = 0x1000, OF_EXIST = 0x4000, OF_REOPEN = 0x8000;

struct OFSTRUCT {
    uint8_t cBytes = 0;
    uint8_t fFixedDisk = 0;
    uint16_t nErrCode = 0;
    uint16_t Reserved1 = 0, Reserved2 = 0;
    char szPathName[128] = {};
};
static_assert(sizeof(OFSTRUCT) == 136);

// What a search found. "." and ".." are left out.
struct FindData {
    uint32_t attributes = 0;
    uint64_t size = 0;
    FILETIME lastWrite;
    std::string name;
};

// SHGetFolderPath
constexpr int CSIDL_APPDATA = 26, CSIDL_LOCAL_APPDATA = 28, CSIDL_COMMON_APPDATA = 35;

#pragma GCC visibility push(default)

// INVALID_HANDLE_VALUE when it fails; error 32: it exists, but somebody who has
// it open doesn't share what is asked for. Shares hold between all processes.
HANDLE CreateFile(std::string_view path, uint32_t access, uint32_t share, uint32_t how);
// Fewer bytes than asked for are read at the end of the file only.
bool ReadFile(HANDLE file, void* buffer, uint32_t bytes, uint32_t* done);
// A write that begins behind the end reserves the disk space up to there first,
// and changes nothing when there isn't enough (error 112).
bool WriteFile(HANDLE file, const void* bytes, uint32_t count, uint32_t* done);
// The new position, -1 when it fails. It may lie behind the end.
int64_t SetFilePointer(HANDLE file, int64_t distance, uint32_t from);
bool SetEndOfFile(HANDLE file);
int64_t GetFileSize(HANDLE file);
// The file's data is on the disk when this answers, and so is the name of a new one.
bool FlushFileBuffers(HANDLE file);
// Any handle of the layer that can be closed.
bool CloseHandle(HANDLE handle);

// With the error number in the record; a file that is only parsed, deleted or
// looked for answers 1 and stays closed.
HANDLE OpenFile(std::string_view path, OFSTRUCT* record, uint32_t style);

bool TakesNewFiles(std::string_view folder);
// Replaces the file, or makes it, with what the call-back writes. When that
// answers false or the disk is full, the old file is as it was. The new one is on
// the disk, name and all, when this answers true.
bool ReplaceFile(std::string_view path, const std::function<bool(HANDLE file)>& write);
bool CopyFile(std::string_view from, std::string_view to, bool failIfExists);
bool MoveFile(std::string_view from, std::string_view to);
bool DeleteFile(std::string_view path);
bool CreateDirectory(std::string_view path);
bool RemoveDirectory(std::string_view path);

uint32_t GetFileAttributes(std::string_view path);
bool SetFileAttributes(std::string_view path, uint32_t attributes);

// The last part may hold "*" and "?"; entries come ordered by name.
HANDLE FindFirstFile(std::string_view pattern, FindData* found);
bool FindNextFile(HANDLE search, FindData* found);
bool FindClose(HANDLE search);
// One file or folder by its path; a pattern finds none.
bool GetFileFacts(std::string_view path, FindData* facts);

// Absolute, without "." and ".."; the file need not exist.
std::string GetFullPathName(std::string_view path);
// With the letter case that the disk has.
std::string GetLongPathName(std::string_view path);
// Of a path as Linux has it.
std::string DrivePath(std::string_view nativePath);
// The same path; "" when it holds a blank, since there are no short names.
std::string GetShortPathName(std::string_view path);
bool SameFile(std::string_view one, std::string_view other);
// Whether the path still names a file that was opened by it: other programs may move or
// replace it meanwhile.
bool SameFile(HANDLE file, std::string_view path);
// Where an open file really lies, or lay until it was removed or replaced, whatever links have led there. "" once it is
// closed.
std::string RealPathOf(HANDLE file);
// Folders separated by ";". Without them: program folder, current, system and
// Windows folder, PATH. The extension (".dll") is for names without one.
std::string SearchPath(const char* folders, std::string_view name, std::string_view extension = {});
// The same without the current folder, where anybody may have put something: the only
// places where programs and libraries are looked for by a bare name.
std::string ProgramFolders();

// With a separator at its end.
std::string GetTempPath();
// Makes a new, empty file that only the user may read. The prefix has up to
// three letters.
std::string GetTempFileName(std::string_view folder, std::string_view prefix);
std::string GetCurrentDirectory();
bool SetCurrentDirectory(std::string_view path);
std::string GetSystemDirectory();
std::string GetWindowsDirectory();
// The user's own fonts.
std::string GetFontsDirectory();
// Makes a new folder among the temporary files that only the user may enter; "" when that fails.
std::string CreateTempDirectory(std::string_view prefix);
// "" when it doesn't exist.
std::string SHGetFolderPath(int folder);

// Bit 0 for A:. Drives are named by their root ("D:\") or any path on them.
uint32_t GetLogicalDrives();
uint32_t GetDriveType(std::string_view root);
bool GetVolumeInformation(std::string_view root, std::string* label, uint32_t* longestPart, std::string* fileSystem);
bool GetDiskFreeSpace(std::string_view root, uint32_t* sectorsPerCluster, uint32_t* bytesPerSector,
                      uint32_t* freeClusters, uint32_t* clusters);
bool GetDiskFreeSpaceEx(std::string_view folder, uint64_t* freeForUser, uint64_t* total, uint64_t* free);

// The number asked for: there is no such limit.
uint32_t SetHandleCount(uint32_t count);
// Unpacks a zlib stream that arrives in pieces.
class Inflater {
public:
    enum Result { More = 0, End = 1, Damaged = -3 };

    Inflater();
    ~Inflater();
    Inflater(const Inflater&) = delete;
    Inflater& operator=(const Inflater&) = delete;

    // Adds what the piece yields. Nothing behind the stream's end is looked at.
    Result add(std::span<const uint8_t> piece, std::string& output);

private:
    struct State;
    std::unique_ptr<State> state_;
};

#pragma GCC visibility pop

inline uint32_t GetFullPathName(std::string_view path, uint32_t size, char* buffer)
{
    return CopyText(buffer, size, GetFullPathName(path));
}
inline uint32_t GetLongPathName(std::string_view path, char* buffer, uint32_t size)
{
    return CopyText(buffer, size, GetLongPathName(path));
}
inline uint32_t GetShortPathName(std::string_view path, char* buffer, uint32_t size)
{
    return CopyText(buffer, size, GetShortPathName(path));
}
inline uint32_t GetTempPath(uint32_t size, char* buffer) { return CopyText(buffer, size, GetTempPath()); }
inline uint32_t GetCurrentDirectory(uint32_t size, char* buffer)
{
    return CopyText(buffer, size, GetCurrentDirectory());
}
inline uint32_t GetSystemDirectory(char* buffer, uint32_t size) { return CopyText(buffer, size, GetSystemDirectory()); }
inline uint32_t GetWindowsDirectory(char* buffer, uint32_t size)
{
    return CopyText(buffer, size, GetWindowsDirectory());
}

}
