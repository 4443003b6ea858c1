// Dates and times: of the clock, of files, and as archives and books store them.
#pragma once

#include "platform/types.h"

namespace platform {

// Steps of 100 ns since 1601, UTC unless said otherwise.
struct FILETIME {
    uint32_t dwLowDateTime = 0, dwHighDateTime = 0;

    constexpr uint64_t steps() const { return uint64_t{dwHighDateTime} << 32 | dwLowDateTime; }
    static constexpr FILETIME of(uint64_t steps) { return {uint32_t(steps), uint32_t(steps >> 32)}; }
    friend constexpr bool operator==(const FILETIME&, const FILETIME&) = default;
};

struct SYSTEMTIME {
    uint16_t wYear = 0, wMonth = 0, wDayOfWeek = 0, wDay = 0;  // Sunday is 0
    uint16_t wHour = 0, wMinute = 0, wSecond = 0, wMilliseconds = 0;
    friend constexpr bool operator==(const SYSTEMTIME&, const SYSTEMTIME&) = default;
};

#pragma GCC visibility push(default)

void GetLocalTime(SYSTEMTIME* time);
void GetSystemTime(SYSTEMTIME* time);
// Error 1314 without the right to do it.
bool SetLocalTime(const SYSTEMTIME* time);

// Any of the results may be null; so may a time that is to stay. No file keeps
// the time of its creation in a place that can be set: it is the last write.
bool GetFileTime(HANDLE file, FILETIME* created, FILETIME* lastAccess, FILETIME* lastWrite);
bool SetFileTime(HANDLE file, const FILETIME* created, const FILETIME* lastAccess, const FILETIME* lastWrite);
// -1, 0, 1
int CompareFileTime(const FILETIME* a, const FILETIME* b);

// False for a date that doesn't exist or doesn't fit.
bool FileTimeToSystemTime(const FILETIME* from, SYSTEMTIME* to);
bool SystemTimeToFileTime(const SYSTEMTIME* from, FILETIME* to);
bool FileTimeToLocalFileTime(const FILETIME* from, FILETIME* to);
bool LocalFileTimeToFileTime(const FILETIME* from, FILETIME* to);
// Local dates from 1980 to 2107, in steps of 2 s.
bool FileTimeToDosDateTime(const FILETIME* from, uint16_t* date, uint16_t* time);
bool DosDateTimeToFileTime(uint16_t date, uint16_t time, FILETIME* to);

#pragma GCC visibility pop

}
