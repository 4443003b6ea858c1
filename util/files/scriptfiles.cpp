// Files and folders as scripts ask for them: each function checks its arguments and the drive, then does one thing.

#include "util/scriptfiles.h"

#include "platform/file.h"
#include "util/inner/filelist.h"
#include "util/inner/files.h"
#include "util/inner/filetime.h"
#include "util/inner/paths.h"
#include "util/scriptresults.h"

#include <algorithm>
#include <chrono>
#include <ctime>

using namespace util;

namespace {

// Gives scripts their functions for files and folders, which answer with a number, a file code or
// a text; where a text is due, codeResult carries the failure. examine, lastWriteOf, nameInForm
// and listed hold the steps that several functions share. Tests come before the system call, and
// outcome reads the last error straight after it. checkDrive refuses an empty name, so the
// functions that start with it can hand the raw pointer on afterwards.
constexpr size_t longestPattern = 254, longestDosName = 128, longestDate = 128;

// One table serves both directions: isShown rules what GetFileAttributes32 reports and canBeSet
// what SetFileAttributes32 takes. D can be read but not set, T set but not read. The rows also fix
// the order of the letters reported.
constexpr struct AttributeLetter {
    char letter;
    uint32_t bit;
    bool isShown, canBeSet;
} attributeLetters[] = {
    // clang-format off
    {'R', FILE_ATTRIBUTE_READONLY, true, true}, {'H', FILE_ATTRIBUTE_HIDDEN, true, true},
    {'S', FILE_ATTRIBUTE_SYSTEM, true, true},   {'D', FILE_ATTRIBUTE_DIRECTORY, true, false},
    {'A', FILE_ATTRIBUTE_ARCHIVE, true, true},  {'T', FILE_ATTRIBUTE_TEMPORARY, false, true},
    // clang-format on
};

// The argument is evaluated first, so the error read here is that of the call passed in.
FileCode outcome(bool done) { return done ? FILE_DONE : lastFileCode(); }

FileCode examine(std::string_view name, FindData* facts)
{
    if (const FileCode code = checkDrive(name); code != FILE_DONE)
        return code;
    return GetFileFacts(name, facts) ? FILE_DONE : FILE_NOT_FOUND;
}

FileCode lastWriteOf(std::string_view name, SYSTEMTIME* time)
{
    FindData facts;
    if (const FileCode code = examine(name, &facts); code != FILE_DONE)
        return code;
    FILETIME local;
    // The disk keeps universal time and scripts see local time, hence the two conversions.
    return FileTimeToLocalFileTime(&facts.lastWrite, &local) && FileTimeToSystemTime(&local, time) ? FILE_DONE
                                                                                                   : FILE_GENERAL;
}

std::tm partsOf(const SYSTEMTIME& time)
{
    using namespace std::chrono;
    const year thisYear{time.wYear};
    std::tm parts{};
    // std::tm counts years from 1900 and months from 0.
    parts.tm_year = time.wYear - 1900;
    parts.tm_mon = time.wMonth - 1;
    parts.tm_mday = time.wDay;
    parts.tm_wday = time.wDayOfWeek;
    // Days since January 1st, which is day 0: March 1st of a leap year gives 31 + 29, or 60.
    parts.tm_yday = int((sys_days(thisYear / time.wMonth / time.wDay) - sys_days(thisYear / 1 / 1)).count());
    parts.tm_hour = time.wHour;
    parts.tm_min = time.wMinute;
    parts.tm_sec = time.wSecond;
    // A negative value leaves it open whether daylight saving time applies.
    parts.tm_isdst = -1;
    return parts;
}

// Shared by the long and the short form, which differ in the function passed as convert. A URL is
// handed back as it came, since it has no other form on the disk; that is why form starts out as
// the name.
OSSTRING32 nameInForm(std::string_view name, bool whole, FileCode (*convert)(std::string_view, bool, std::string*))
{
    std::string form(name);
    if (name.empty())
        return codeResult(FILE_NO_PATH);
    if (!isUrl(name)) {
        if (!hasValidCharacters(name))
            return codeResult(FILE_BAD_NAME);
        if (const FileCode code = convert(name, whole, &form); code != FILE_DONE)
            return codeResult(code);
    }
    return form.size() > MAX_PATH ? codeResult(FILE_SMALL_BUFFER) : textResult(form);
}

// The length of the pattern is tested first, then the drive, and the disk is searched if both
// pass. A failure gives its code and no partial list.
OSSTRING32 listed(FileListRequest request, const char* order)
{
    if (request.pattern.size() > longestPattern)
        return codeResult(FILE_LONG_NAME);
    readOrder(orEmpty(order), &request);
    std::string list;
    FileCode code = checkDrive(request.pattern);
    if (code == FILE_DONE)
        code = listFiles(request, &list);
    return code == FILE_DONE ? textResult(list) : codeResult(code);
}

}

// copyFile checks both paths through findTarget, so no test is needed here.
int CopyFile32(const char* from, const char* to) { return copyFile(orEmpty(from), orEmpty(to)); }

int MoveFile32(const char* from, const char* to) { return moveFile(orEmpty(from), orEmpty(to)); }

int CreateDirectory32(const char* name)
{
    FileCode code = checkDrive(orEmpty(name));
    if (code == FILE_DONE)
        code = checkNameForVolume(name);
    return code == FILE_DONE ? outcome(CreateDirectory(name)) : code;
}

int RemoveDirectory32(const char* name)
{
    if (const FileCode code = checkDrive(orEmpty(name)); code != FILE_DONE)
        return code;
    // The current folder is caught by comparison, which gives scripts a code of its own before the
    // system is asked.
    return SameFile(name, GetCurrentDirectory()) ? FILE_CURRENT_FOLDER : outcome(RemoveDirectory(name));
}

int RemoveFile32(const char* name)
{
    if (const FileCode code = checkDrive(orEmpty(name)); code != FILE_DONE)
        return code;
    const FileCode code = outcome(DeleteFile(name));
    // Scripts get just three codes of their own from a deletion; for instance, a file in use gives
    // FILE_GENERAL and not FILE_LOCKED.
    return code == FILE_DONE || code == FILE_DENIED || code == FILE_NOT_FOUND ? code : FILE_GENERAL;
}

int FileExists32(const char* name) { return fileExists(orEmpty(name)); }

// Size and code share one return value, so sizes stop at INT32_MAX: a file of 3 GB is reported as
// 2147483647 bytes.
int32_t GetFileSize32(const char* name)
{
    FindData facts;
    const FileCode code = examine(orEmpty(name), &facts);
    // A larger size would read as a code.
    return code == FILE_DONE ? int32_t(std::min<uint64_t>(facts.size, INT32_MAX)) : int32_t{code};
}

OSSTRING32 GetFileAttributes32(const char* name)
{
    if (const FileCode code = checkDrive(orEmpty(name)); code != FILE_DONE)
        return codeResult(code);
    const uint32_t attributes = GetFileAttributes(name);
    if (attributes == INVALID_FILE_ATTRIBUTES)
        return codeResult(lastFileCode());
    // Stays empty for a file without any of the shown attributes, and that empty text is a
    // success.
    std::string letters;
    for (const AttributeLetter& row : attributeLetters)
        if (row.isShown && attributes & row.bit)
            letters += row.letter;
    return textResult(letters);
}

int SetFileAttributes32(const char* name, const char* letters)
{
    if (const FileCode code = checkDrive(orEmpty(name)); code != FILE_DONE)
        return code;
    uint32_t attributes = 0;
    for (const char letter : CharUpper(orEmpty(letters))) {
        const auto row = std::ranges::find(attributeLetters, letter, &AttributeLetter::letter);
        // A letter that is unknown or can't be set ends the call before the file is touched, so no
        // part of the request is carried out. Commas are refused here, though readAttributes skips
        // them.
        if (row == std::end(attributeLetters) || !row->canBeSet)
            return FILE_LOCKED;
        attributes |= row->bit;
    }
    // The letters replace the old set and aren't added to it: "RH" also clears the archive bit. No
    // letters at all means a plain file, which the system expresses by a bit of its own.
    return outcome(SetFileAttributes(name, attributes ? attributes : FILE_ATTRIBUTE_NORMAL));
}

OSSTRING32 GetFileDate32(const char* name)
{
    SYSTEMTIME time;
    if (const FileCode code = lastWriteOf(orEmpty(name), &time); code != FILE_DONE)
        return codeResult(code);
    // Years before 2000 are shortened, so 1999 reads 99 and 2005 stays 2005. dosDateOf understands
    // both.
    const int year = time.wYear < 2000 ? time.wYear - 1900 : time.wYear;
    return textResult(
        Format("%02d/%02d/%d %02d:%02d:%02d", time.wMonth, time.wDay, year, time.wHour, time.wMinute, time.wSecond));
}

OSSTRING32 GetFileDateEx32(const char* name, const char* format)
{
    SYSTEMTIME time;
    if (const FileCode code = lastWriteOf(orEmpty(name), &time); code != FILE_DONE)
        return codeResult(code);
    const std::tm parts = partsOf(time);
    char text[longestDate + 1] = "";
    // strftime returns 0 when the text doesn't fit, but also for an empty format, so that case is
    // kept away from it and gives an empty text.
    if (!orEmpty(format).empty() && std::strftime(text, sizeof text, format, &parts) == 0)
        return codeResult(FILE_GENERAL);
    return textResult(text);
}

int SetFileDate32(const char* name, const char* time, const char* date)
{
    if (const FileCode code = checkDrive(orEmpty(name)); code != FILE_DONE)
        return code;
    const std::optional<uint16_t> dosTime = dosTimeOf(orEmpty(time)), dosDate = dosDateOf(orEmpty(date));
    FILETIME universal;
    // Both texts must be valid before the file is opened; a time without a date is refused.
    if (!dosTime || !dosDate || !DosDateTimeToFileTime(*dosDate, *dosTime, &universal))
        return FILE_BAD_PARAMETER;

    const HANDLE file = CreateFile(name, GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
    if (file == INVALID_HANDLE_VALUE)
        return lastFileCode();
    // The null leaves the time of creation alone; last access and last write get the same value.
    // The code is taken before CloseHandle, which could replace the last error.
    const FileCode code = outcome(SetFileTime(file, nullptr, &universal, &universal));
    CloseHandle(file);
    return code;
}

OSSTRING32 GetLongFileName32(const char* name, int allParts) { return nameInForm(orEmpty(name), allParts, longForm); }

OSSTRING32 GetShortFileName32(const char* name, int fullPath) { return nameInForm(orEmpty(name), fullPath, shortForm); }

// Answers yes or no, where CheckDosName gives the reason. The limit of 128 applies to the whole
// path and not to a part.
int ValidateForDOS32(const char* name)
{
    const std::string_view text = orEmpty(name);
    return !text.empty() && text.size() <= longestDosName && checkDosName(text) == FILE_DONE;
}

FileCode CheckDosName(const char* name) { return FileCode(checkDosName(orEmpty(name))); }

OSSTRING32 GetFileList32(const char* pattern) { return listed({.pattern = orEmpty(pattern)}, nullptr); }

OSSTRING32 GetFileOnlyList32(const char* pattern, const char* attributes, const char* order)
{
    FileListRequest request{.pattern = orEmpty(pattern), .kind = FileListRequest::FilesOnly};
    if (!readAttributes(orEmpty(attributes), &request.attributes))
        request.attributes = UINT32_MAX;
    return listed(request, order);
}

OSSTRING32 GetDirectoryOnlyList32(const char* pattern, const char* order)
{
    return listed({.pattern = orEmpty(pattern), .kind = FileListRequest::FoldersOnly}, order);
}

// Like lastFileCode, it must be called before another system call can change the error.
FileCode fileCodeOfLastError() { return lastFileCode(); }
