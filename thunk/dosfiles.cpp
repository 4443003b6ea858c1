// Paths and files as the C library and DOS show them to a 16-bit program.

#include "thunk/inner/jobs.h"

#include "common/guards.h"
#include "platform/separators.h"
#include "util/scriptfiles.h"

namespace thunk {
namespace {

// Joins, splits and shortens paths and gathers file facts in the shape old C library and DOS calls
// return them: octal modes, seconds since 1970, packed DOS dates. The jobs that take a record read
// their input from it, put the answers back into it and return a file code. Where that code comes
// from the last error, nothing may run in between that could change it. A search outlives its
// call: its handle stays in the record, which the caller brings back to go on or to close.
constexpr const char* separators = "\\/";

// The file need not exist, only its folder.
std::string shortFormOf(const std::string& name)
{
    if (GetFileAttributes(name) != INVALID_FILE_ATTRIBUTES)
        return GetShortPathName(name);
    // A name without a folder gives 0 here and comes back as it is. Otherwise only the folder is
    // shortened, because a short form exists only for what is on the disk.
    const size_t nameAt = FindLastSeparator(name) + 1;
    const std::string folder = nameAt ? GetShortPathName(name.substr(0, nameAt)) : "";
    if (nameAt && folder.empty())
        return "";
    return folder + (folder.empty() || EndsInSeparator(folder) ? "" : "\\") + name.substr(nameAt);
}

uint32_t secondsSince1970(FILETIME time)
{
    constexpr int64_t stepsPerSecond = 10'000'000, secondsSince1601 = 11'644'473'600;
    // File times count 100-nanosecond steps from 1601: 116,444,736,000,000,000 steps are
    // 11,644,473,600 seconds and give 0. Earlier times are held at 0, later ones at INT32_MAX, so
    // a signed 32-bit time can take the result.
    return uint32_t(std::clamp<int64_t>(int64_t(time.steps() / stepsPerSecond) - secondsSince1601, 0, INT32_MAX));
}

bool isProgram(const std::string& name)
{
    const std::string folded = AsciiLower(name);
    return std::ranges::any_of(std::array{".exe", ".com", ".bat", ".cmd"},
                               [&](const char* ending) { return folded.ends_with(ending); });
}

void endSearch(F32Find& record) { FindClose(std::exchange(record.search, INVALID_HANDLE_VALUE)); }

}

int makePath(F32PathParts& record)
{
    std::string path = record.drive.empty() ? "" : std::string{record.drive[0], ':'};
    path += record.directory;
    // "C:" and "\Books" get the missing separator here. Without a directory none is added: "C:"
    // and "a" give "C:a", which is relative to the current folder of that drive.
    if (!record.directory.empty() && path.find_last_of(separators) != path.size() - 1)
        path += '\\';
    path += record.name + (record.extension.empty() || record.extension[0] == '.' ? "" : ".") + record.extension;
    if (path.size() > MAX_PATH)
        return FILE_SMALL_BUFFER;
    record.path = path;
    return FILE_DONE;
}

int splitPath(F32PathParts& record)
{
    const std::string& path = record.path;
    record.drive = path.substr(0, path.size() > 1 && path[1] == ':' ? 2 : 0);
    // Without a separator, npos + 1 wraps to 0 and the drive's length wins, so "C:a" has an empty
    // directory. "C:\Books\a.vlk" gives 9, and with it "\Books\", "a" and ".vlk".
    const size_t nameAt = std::max(path.find_last_of(separators) + 1, record.drive.size());
    record.directory = path.substr(record.drive.size(), nameAt - record.drive.size());
    record.name = path.substr(nameAt, path.substr(nameAt).rfind('.'));
    record.extension = path.substr(nameAt + record.name.size());
    return FILE_DONE;
}

int openFile(F32Open& record)
{
    constexpr uint32_t cancelButton = 0x800, prompt = 0x2000;
    const uint32_t flags = record.flags & ~(cancelButton | prompt);
    if (flags & OF_VERIFY && !(flags & OF_REOPEN))
        if (const std::string found = searchFile("", record.name, false); !found.empty())
            record.name = found;

    int created = 0;
    if (record.createsFirst && flags & OF_CREATE)
        if (const int code = BRIS_FileExists(record.name.c_str(), true, &created, nullptr); code != FILE_DONE)
            return code;
    // Until the cancel below, each return deletes the file created above. The returned code is
    // worked out before this runs, so DeleteFile can't spoil the last error.
    AtExit undo([&] {
        if (created)
            DeleteFile(record.name);
    });

    record.shortPath = shortFormOf(record.name);
    const HANDLE file =
        record.shortPath.empty() ? INVALID_HANDLE_VALUE : OpenFile(record.shortPath, &record.file, flags);
    if (file == INVALID_HANDLE_VALUE)
        return fileCodeOfLastError();
    record.deleted = flags & OF_DELETE;
    record.opened = !record.deleted;
    // Our handle is of no use to the caller, who opens the short path himself.
    record.closedAgain = !(flags & (OF_DELETE | OF_EXIST | OF_PARSE)) && CloseHandle(file);
    if (record.opened && (record.shortPath = shortFormOf(record.file.szPathName)).empty())
        return fileCodeOfLastError();
    undo.cancel();
    return FILE_DONE;
}

int fileStatus(F32Status& record)
{
    const uint32_t attributes = GetFileAttributes(record.name);
    if (attributes == INVALID_FILE_ATTRIBUTES)
        return fileCodeOfLastError();
    const bool isFolder = attributes & FILE_ATTRIBUTE_DIRECTORY;
    // A read-only program gives 0100555, a writable folder 0040777.
    record.mode = (isFolder ? record.folder : record.regular) | record.readable
        | (attributes & FILE_ATTRIBUTE_READONLY ? 0 : record.writable)
        | (isFolder || isProgram(record.name) ? record.runnable : 0);
    record.drive = record.device = uint32_t(CharUpper(GetFullPathName(record.name)[0]) - 'A');

    // A root is not found, and has neither size nor times.
    FindData facts;
    GetFileFacts(record.name, &facts);
    record.size = uint32_t(std::min<uint64_t>(facts.size, INT32_MAX));
    record.accessed = record.modified = record.changed = secondsSince1970(facts.lastWrite);
    return FILE_DONE;
}

int findFiles(F32Find& record)
{
    if (record.mode == F32Find::Mode::Close)
        return endSearch(record), FILE_DONE;
    // isFirstCall is not cleared here: the caller has to do it before the next Iterate call, or
    // the search starts again from the beginning.
    const bool begins = record.isFirstCall || record.mode == F32Find::Mode::FirstOnly;
    if (begins)
        record.search = FindFirstFile(record.name, &record.found);
    record.noMore = begins ? record.search == INVALID_HANDLE_VALUE : !FindNextFile(record.search, &record.found);
    // Running out of files is a success with noMore set. The search stays open even then, until a
    // call with Mode::Close.
    if (record.noMore)
        return GetLastError() == ERROR_NO_MORE_FILES ? FILE_DONE : fileCodeOfLastError();

    if (!FileTimeToDosDateTime(&record.found.lastWrite, &record.dosDate, &record.dosTime))
        record.dosDate = record.dosTime = 0;
    if (record.mode == F32Find::Mode::FirstOnly)
        endSearch(record);
    return FILE_DONE;
}

std::string searchFile(const std::string& folders, const std::string& name, bool systemOrder)
{
    char path[MAX_PATH + 1];
    BRIS_SearchPath(folders.empty() ? nullptr : folders.c_str(), name.c_str(), path, sizeof path, systemOrder);
    return path;
}

}
