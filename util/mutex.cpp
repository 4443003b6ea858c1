// Named locks between the scripts of all processes.
//
// A lock exists while its maker keeps the handle in the table, or while somebody
// owns it. Scripts only know names, so every call opens the lock anew.

#include "util/mutex.h"

#include "platform/file.h"
#include "platform/process.h"

#include <map>
#include <string>

namespace {

std::map<std::string, HANDLE> made;

class OpenLock {
public:
    explicit OpenLock(const char* name) : handle_(OpenMutex(name)) {}
    ~OpenLock()
    {
        if (handle_)
            CloseHandle(handle_);
    }
    OpenLock(const OpenLock&) = delete;
    OpenLock& operator=(const OpenLock&) = delete;

    HANDLE handle() const { return handle_; }

private:
    HANDLE handle_;
};

}

int CreateMutex32(const char* name)
{
    const HANDLE handle = CreateMutex(name);
    if (!handle)
        return 0;
    if (GetLastError() == ERROR_ALREADY_EXISTS)
        CloseHandle(handle);
    else
        made[name] = handle;
    return 1;
}

int ReleaseMutex32(const char* name)
{
    const OpenLock lock(name);
    if (!lock.handle() || !ReleaseMutex(lock.handle()))
        return 0;
    if (const auto own = made.extract(name))
        CloseHandle(own.mapped());
    return 1;
}

int WaitForSingleObject32(const char* name, uint32_t milliseconds)
{
    const OpenLock lock(name);
    if (!lock.handle())
        return 0;
    const uint32_t answer = WaitForSingleObject(lock.handle(), milliseconds);
    // The script is told that it didn't get the lock, so it must not keep it.
    if (answer == WAIT_ABANDONED)
        ReleaseMutex(lock.handle());
    return answer == WAIT_OBJECT_0;
}
