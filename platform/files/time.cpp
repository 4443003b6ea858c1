// Dates and times. Local times follow the zone of the user at that very time, so
// a file keeps its hour when summer time ends.

#include "platform/time.h"

#include "platform/inner/clock.h"
#include "platform/inner/file.h"
#include "platform/inner/time.h"
#include "platform/inner/wide.h"

#include <sys/stat.h>

#include <cerrno>

namespace platform {
namespace {

// Answers false, so that a check can report its error and end the caller in one expression, as in
// "|| fail(...)".
bool fail(uint32_t error)
{
    SetLastError(error);
    return false;
}

SYSTEMTIME systemTimeOf(const tm& parts, long nanoseconds)
{
    // Months count from 0 in tm and from 1 here, years from 1900. A leap second, 60, becomes 59.
    // Nanoseconds are cut, not rounded, so 999,999,999 gives 999 and never 1000.
    return {uint16_t(parts.tm_year + 1900),
            uint16_t(parts.tm_mon + 1),
            uint16_t(parts.tm_wday),
            uint16_t(parts.tm_mday),
            uint16_t(parts.tm_hour),
            uint16_t(parts.tm_min),
            uint16_t(std::min(parts.tm_sec, 59)),
            uint16_t(nanoseconds / 1'000'000)};
}

// The weekday and the milliseconds are left out: callers add the latter themselves. Values out of
// range pass unchanged.
tm partsOf(const SYSTEMTIME& time)
{
    tm parts = {};
    parts.tm_year = time.wYear - 1900;
    parts.tm_mon = time.wMonth - 1;
    parts.tm_mday = time.wDay;
    parts.tm_hour = time.wHour;
    parts.tm_min = time.wMinute;
    parts.tm_sec = time.wSecond;
    // Lets mktime find out whether summer time applies. With 0 it would take an hour in July for
    // winter time.
    parts.tm_isdst = -1;
    return parts;
}

}

void GetLocalTime(SYSTEMTIME* time)
{
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    tm parts;
    tzset();  // the desktop may have moved on
    localtime_r(&now.tv_sec, &parts);
    *time = systemTimeOf(parts, now.tv_nsec);
}

void GetSystemTime(SYSTEMTIME* time)
{
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    tm parts;
    gmtime_r(&now.tv_sec, &parts);
    *time = systemTimeOf(parts, now.tv_nsec);
}

bool SetLocalTime(const SYSTEMTIME* time)
{
    // Wanted for the check alone: mktime would quietly turn a date that doesn't exist into
    // another.
    FILETIME checked;
    if (!SystemTimeToFileTime(time, &checked))
        return false;
    if (IsTestClock())  // a test must not change the machine that runs it
        return fail(ERROR_PRIVILEGE_NOT_HELD);
    tm parts = partsOf(*time);
    const timespec now = {mktime(&parts), time->wMilliseconds * 1'000'000L};
    return clock_settime(CLOCK_REALTIME, &now) == 0
        || fail(errno == EPERM ? uint32_t(ERROR_PRIVILEGE_NOT_HELD) : ErrorOf(errno));
}

bool GetFileTime(HANDLE file, FILETIME* created, FILETIME* lastAccess, FILETIME* lastWrite)
{
    const auto opened = findFile(file);
    struct stat state;
    if (!opened)
        return false;
    if (fstat(opened->descriptor, &state) != 0)
        return fail(ErrorOf(errno));
    // The state holds no time of creation, so the last change stands for it. Each of the three
    // pointers may be null.
    if (created)
        *created = fileTimeOf(state.st_mtim);
    if (lastAccess)
        *lastAccess = fileTimeOf(state.st_atim);
    if (lastWrite)
        *lastWrite = fileTimeOf(state.st_mtim);
    return true;
}

bool SetFileTime(HANDLE file, const FILETIME*, const FILETIME* lastAccess, const FILETIME* lastWrite)
{
    const auto opened = findFile(file);
    if (!opened)
        return false;
    // UTIME_OMIT leaves that time of the file as it is. The time of creation, the unnamed
    // parameter, is ignored.
    const timespec same = {0, UTIME_OMIT};
    const timespec times[2] = {lastAccess ? timespecOf(*lastAccess) : same, lastWrite ? timespecOf(*lastWrite) : same};
    return futimens(opened->descriptor, times) == 0 || fail(ErrorOf(errno));
}

int CompareFileTime(const FILETIME* a, const FILETIME* b)
{
    // The second comparison gives 1 or 0. A difference of 64-bit values might not fit the int.
    return a->steps() < b->steps() ? -1 : a->steps() > b->steps();
}

bool FileTimeToSystemTime(const FILETIME* from, SYSTEMTIME* to)
{
    const timespec time = timespecOf(*from);
    tm parts;
    if (from->steps() >> 63 || !gmtime_r(&time.tv_sec, &parts))
        return fail(ERROR_INVALID_PARAMETER);
    *to = systemTimeOf(parts, time.tv_nsec);
    return true;
}

bool SystemTimeToFileTime(const SYSTEMTIME* from, FILETIME* to)
{
    tm parts = partsOf(*from);
    // timegm writes the corrected date back into parts, so what was asked must be kept to compare.
    // The year needs no comparison, as a carry into it changes the month, too: month 13 comes back
    // as January.
    const tm asked = parts;
    const time_t seconds = timegm(&parts);
    // timegm turns 31 April into 1 May.
    if (from->wYear < 1601 || from->wMilliseconds > 999 || parts.tm_mday != asked.tm_mday
        || parts.tm_mon != asked.tm_mon || parts.tm_hour != asked.tm_hour || parts.tm_min != asked.tm_min
        || parts.tm_sec != asked.tm_sec)
        return fail(ERROR_INVALID_PARAMETER);
    *to = fileTimeOf({seconds, from->wMilliseconds * 1'000'000L});
    return true;
}

bool FileTimeToLocalFileTime(const FILETIME* from, FILETIME* to)
{
    timespec time = timespecOf(*from);
    tm parts;
    if (from->steps() >> 63 || !localtime_r(&time.tv_sec, &parts))
        return fail(ERROR_INVALID_PARAMETER);
    // The offset is the one in force at that time, not today's: with 7200 seconds, 10:00 becomes
    // 12:00. The result reads as local time when it is taken apart as if it were UTC.
    time.tv_sec += parts.tm_gmtoff;
    *to = fileTimeOf(time);
    return true;
}

bool LocalFileTimeToFileTime(const FILETIME* from, FILETIME* to)
{
    timespec time = timespecOf(*from);
    tm parts;
    if (from->steps() >> 63 || !gmtime_r(&time.tv_sec, &parts))
        return fail(ERROR_INVALID_PARAMETER);
    // gmtime_r has set this to 0, which would mean winter time.
    parts.tm_isdst = -1;
    // Reads the same hour and date as local time. The fraction of a second stays in tv_nsec. Of an
    // hour that occurs twice when summer time ends, mktime picks one.
    time.tv_sec = mktime(&parts);
    *to = fileTimeOf(time);
    return true;
}

bool FileTimeToDosDateTime(const FILETIME* from, uint16_t* date, uint16_t* time)
{
    FILETIME local;
    SYSTEMTIME parts;
    if (!FileTimeToLocalFileTime(from, &local) || !FileTimeToSystemTime(&local, &parts))
        return false;
    // Seven bits hold the year, 0 to 127 from 1980 on. 15 March 2024 gives 44 << 9 | 3 << 5 | 15 =
    // 22639; 13:45:31 gives 13 << 11 | 45 << 5 | 15 = 28079, and loses its odd second.
    if (parts.wYear < 1980 || parts.wYear > 2107)
        return fail(ERROR_INVALID_PARAMETER);
    *date = uint16_t((parts.wYear - 1980) << 9 | parts.wMonth << 5 | parts.wDay);
    *time = uint16_t(parts.wHour << 11 | parts.wMinute << 5 | parts.wSecond / 2);
    return true;
}

bool DosDateTimeToFileTime(uint16_t date, uint16_t time, FILETIME* to)
{
    // The bits can hold what no calendar has, such as month 0 or second 62. SystemTimeToFileTime
    // refuses these, so a date of 0 fails.
    const SYSTEMTIME parts = {
        uint16_t((date >> 9) + 1980), uint16_t(date >> 5 & 15),  0, uint16_t(date & 31), uint16_t(time >> 11),
        uint16_t(time >> 5 & 63),     uint16_t((time & 31) * 2), 0};
    FILETIME local;
    return SystemTimeToFileTime(&parts, &local) && LocalFileTimeToFileTime(&local, to);
}

}
