// The environment of the process, and the version that scripts and callers see.

#include "platform/inner/filenames.h"
#include "platform/inner/profile.h"
#include "platform/inner/wide.h"
#include "platform/settings.h"
#include "platform/text.h"

#include <cstdlib>
#include <mutex>

// Looks up, changes and lists the variables in environ, and fills in a fixed version. Names are
// compared without regard to letter case; text is UTF-8 in the list and converted on the way in
// and out. One mutex guards the walks and changes here, but not code that calls getenv or setenv
// directly.
extern char** environ;

namespace platform {
namespace {

constexpr uint32_t noSuchVariable = 203;

// The C library moves the list when it grows.
std::mutex& environmentLock()
{
    static std::mutex lock;
    return lock;
}

// "name=value" of a variable, the exact name first.
const char* findVariable(std::string_view name)
{
    // The caller must hold environmentLock, as the result points into the list. With Path and PATH
    // both set, asking for PATH finds PATH, and path finds whichever comes first.
    const char* similar = nullptr;
    for (char** entry = environ; entry && *entry; entry++) {
        const std::string_view text = *entry;
        const size_t equals = text.find('=');
        if (equals == text.npos || !sameLetters(text.substr(0, equals), name))
            continue;
        if (text.substr(0, equals) == name)
            return *entry;
        if (!similar)
            similar = *entry;
    }
    return similar;
}

}

std::string GetEnvironmentVariable(const char* name)
{
    std::lock_guard hold(environmentLock());
    const char* const entry = name ? findVariable(Utf8(name)) : nullptr;
    // An empty value and a missing variable both answer an empty text; only the last error tells
    // them apart.
    SetLastError(entry ? 0 : noSuchVariable);
    if (!entry)
        return {};
    const std::string_view value = std::string_view(entry).substr(std::string_view(entry).find('=') + 1);
    // A path leads there whatever letters it has. A list of them is only to be read.
    return value.starts_with('/') && value.find(':') == value.npos ? FileNameFromUtf8(value) : FromUtf8(value);
}

uint32_t GetEnvironmentVariable(const char* name, char* buffer, uint32_t size)
{
    const std::string value = GetEnvironmentVariable(name);
    // The NUL needs room as well: 5 characters for a buffer of 5 copy nothing and answer 6.
    if (value.size() >= size)
        return uint32_t(value.size() + 1);
    return uint32_t(CopyText(buffer, size, value));
}

bool SetEnvironmentVariable(const char* name, const char* value)
{
    if (!name || !*name || std::string_view(name).find('=') != std::string_view::npos) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return false;
    }
    std::lock_guard hold(environmentLock());
    const char* const entry = findVariable(Utf8(name));
    // Keeps the spelling that is there: where only PATH exists, setting Path changes PATH instead
    // of adding a second variable.
    const std::string known = entry ? std::string(entry, std::string_view(entry).find('=')) : Utf8(name);
    return (value ? setenv(known.c_str(), Utf8(value).c_str(), 1) : unsetenv(known.c_str())) == 0;
}

std::string GetEnvironmentStrings()
{
    std::lock_guard hold(environmentLock());
    std::string all;
    for (char** entry = environ; entry && *entry; entry++)
        all += FromUtf8(*entry) + '\0';
    // The string's own terminator is the NUL that ends the list.
    return all;
}

bool GetVersionEx(OSVERSIONINFO* version)
{
    if (!version || version->dwOSVersionInfoSize != sizeof(OSVERSIONINFO)) {
        SetLastError(ERROR_INSUFFICIENT_BUFFER);
        return false;
    }
    version->dwMajorVersion = 5;
    version->dwMinorVersion = 1;
    version->dwBuildNumber = 2600;
    version->dwPlatformId = 2;
    version->szCSDVersion[0] = 0;
    return true;
}

}
