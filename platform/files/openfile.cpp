// Files opened, looked for, made or deleted by one call that keeps a record of
// the path.

#include "platform/file.h"
#include "platform/separators.h"

namespace platform {
namespace {

constexpr uint32_t done = 1;  // the file isn't open afterwards

// The sharing bits say what others may not do, and the result what they may: denying writing
// leaves reading. Any other value shares both.
uint32_t shareOf(uint32_t style)
{
    switch (style & 0x70) {
    case OF_SHARE_EXCLUSIVE:
        return 0;
    case OF_SHARE_DENY_WRITE:
        return FILE_SHARE_READ;
    case OF_SHARE_DENY_READ:
        return FILE_SHARE_WRITE;
    }
    return FILE_SHARE_READ | FILE_SHARE_WRITE;
}

// The record keeps when the file was written last, so that a later call can tell
// whether it is still the same.
bool stamp(HANDLE file, OFSTRUCT& record, bool verify)
{
    FILETIME written;
    uint16_t date = 0, time = 0;
    if (GetFileTime(file, nullptr, nullptr, &written))
        FileTimeToDosDateTime(&written, &date, &time);
    // With verify, a different time leaves the record as it was and fails. A time that can't be
    // read counts as 0 for both halves.
    if (verify && (record.Reserved1 != date || record.Reserved2 != time))
        return false;
    record.Reserved1 = date;
    record.Reserved2 = time;
    return true;
}

}

HANDLE OpenFile(std::string_view path, OFSTRUCT* record, uint32_t style)
{
    // Each failure goes both into the record and into the last error.
    const auto refuse = [&](uint32_t error) {
        record->nErrCode = uint16_t(error);
        SetLastError(error);
        return INVALID_HANDLE_VALUE;
    };
    // When reopening, the path comes from the record and the one given isn't used to find the
    // file.
    const bool again = (style & OF_REOPEN) != 0;
    std::string full = again ? std::string(record->szPathName) : GetFullPathName(path);
    const bool bare = FindLastSeparator(path) == path.npos;
    // A bare name is searched for only if the file should exist already. If the search finds
    // nothing, the path in the current folder stays, and opening it gives the error.
    if (!again && bare && !(style & (OF_CREATE | OF_PARSE)))
        if (const std::string found = SearchPath(nullptr, path); !found.empty())
            full = found;
    if (full.empty())
        return refuse(GetLastError());
    // Checked before the record is changed, so the copy below is never cut short.
    if (full.size() >= sizeof record->szPathName)
        return refuse(ERROR_FILENAME_EXCED_RANGE);
    // When reopening, the old time has to survive until stamp compares it.
    if (!again)
        record->Reserved1 = record->Reserved2 = 0;
    record->cBytes = sizeof *record;
    record->nErrCode = 0;
    record->fFixedDisk = GetDriveType(full) == DRIVE_FIXED;
    CopyText(record->szPathName, sizeof record->szPathName, full);

    if (style & OF_PARSE)
        return done;
    if (style & OF_DELETE)
        return DeleteFile(full) ? done : refuse(GetLastError());
    // The two lowest bits choose the access; 3, which is no mode of its own, reads. Creating adds
    // both reading and writing.
    constexpr uint32_t access[] = {GENERIC_READ, GENERIC_WRITE, GENERIC_READ | GENERIC_WRITE, GENERIC_READ};
    const HANDLE file = CreateFile(full, access[style & 3] | (style & OF_CREATE ? GENERIC_READ | GENERIC_WRITE : 0),
                                   shareOf(style), style & OF_CREATE ? CREATE_ALWAYS : OPEN_EXISTING);
    if (file == INVALID_HANDLE_VALUE)
        return refuse(GetLastError());
    if (!stamp(file, *record, again && (style & OF_VERIFY))) {
        CloseHandle(file);
        return refuse(ERROR_FILE_NOT_FOUND);
    }
    // The file was opened only to see that it can be, and its time is in the record by now.
    if (style & OF_EXIST) {
        CloseHandle(file);
        return done;
    }
    return file;
}

}
