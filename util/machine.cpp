// The machine's environment and clock as scripts reach them.

#include "util/scriptfiles.h"

#include "platform/settings.h"
#include "platform/time.h"
#include "util/inner/files.h"
#include "util/scriptresults.h"

#include <cstring>

namespace {

std::string environmentLines()
{
    const std::string all = GetEnvironmentStrings();
    std::string lines;
    for (const char* entry = all.c_str(); entry < all.c_str() + all.size() && *entry; entry += std::strlen(entry) + 1)
        lines.append(lines.empty() ? "" : "\r\n").append(entry);
    return lines;
}

int changeClock(auto change)
{
    SYSTEMTIME time;
    GetLocalTime(&time);
    change(time);
    return SetLocalTime(&time) ? FILE_DONE : util::lastFileCode();
}

}

OSSTRING32 GetDOSEnvironmentString32(const char* name)
{
    if (orEmpty(name).empty())
        return textResult(environmentLines());
    // A variable may be set and empty.
    SetLastError(ERROR_SUCCESS);
    const std::string value = GetEnvironmentVariable(name);
    return value.empty() && GetLastError() != ERROR_SUCCESS ? codeResult(FILE_NO_VARIABLE) : textResult(value);
}

int SetSystemDate32(uint16_t month, uint16_t day, uint16_t year)
{
    return changeClock([&](SYSTEMTIME& time) {
        time.wYear = year;
        time.wMonth = month;
        time.wDay = day;
    });
}

int SetSystemTime32(uint16_t hours, uint16_t minutes, uint16_t seconds)
{
    return changeClock([&](SYSTEMTIME& time) {
        time.wHour = hours;
        time.wMinute = minutes;
        time.wSecond = seconds;
        time.wMilliseconds = 0;
    });
}

int SetSystemCursor32(uint16_t) { return FILE_FAILED; }
