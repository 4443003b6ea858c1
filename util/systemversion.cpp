// The number by which libraries and scripts tell the systems apart that they run on.

#include "util/systemversion.h"

#include "platform/settings.h"

int GetPlatformRef()
{
    enum Family : uint32_t { Oldest, Second, Present };
    platform::OSVERSIONINFO version;
    if (!platform::GetVersionEx(&version))
        return 0;
    const uint32_t major = version.dwMajorVersion, minor = version.dwMinorVersion;
    switch (version.dwPlatformId) {
    case Oldest:
        return 1;
    case Second:
        return minor < 10 ? 100 : minor < 90 ? 101 : 102;
    case Present:
        return major <= 3 ? 201 : major == 4 ? 202 : major == 5 && minor <= 2 ? int(203 + minor) : 299;
    default:
        return 0;
    }
}
