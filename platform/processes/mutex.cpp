// Mutexes that have a name for all processes of the user.
//
// Each is a small file in the run-time folder, mapped into memory, with a lock
// that the kernel itself gives back when its owner dies. A read lock on a byte
// of the file shows that a process still has the mutex: who finds none makes it
// anew. A process maps each file once, since an owned lock must keep its place.

#include "platform/inner/handle.h"
#include "platform/inner/path.h"
#include "platform/inner/wait.h"
#include "platform/inner/wide.h"
#include "platform/process.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <map>

namespace platform {
namespace {

constexpr uint32_t ERROR_NOT_OWNER = 288;

struct NamedMutex;

struct KnownMutexes {
    std::mutex lock;
    std::map<std::string, std::weak_ptr<NamedMutex>> all;
};

KnownMutexes& known()
{
    static KnownMutexes mutexes;
    return mutexes;
}

constexpr int makingByte = 0, existsByte = 1;

bool setLock(int descriptor, int type, int byte, int command = F_OFD_SETLKW)
{
    struct flock lock = {};
    lock.l_type = short(type);
    lock.l_whence = SEEK_SET;
    lock.l_start = byte;
    lock.l_len = 1;
    return fcntl(descriptor, command, &lock) == 0;
}

struct NamedMutex {
    int descriptor = -1;
    pthread_mutex_t* lock = nullptr;
    bool existed = false;
    std::atomic<uint32_t> owner = 0;    // thread of this process, 0: none of them
    int taken = 0;                      // times; only the owner looks at it
    std::shared_ptr<NamedMutex> owned;  // itself: an owned mutex stays without handles

    bool open(const std::string& path, bool make)
    {
        descriptor = ::open(path.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW | (make ? O_CREAT : 0), 0600);
        if (descriptor < 0 || !setLock(descriptor, F_WRLCK, makingByte))
            return false;
        struct flock others = {};
        others.l_type = F_WRLCK;
        others.l_whence = SEEK_SET;
        others.l_start = existsByte;
        others.l_len = 1;
        existed = fcntl(descriptor, F_OFD_GETLK, &others) == 0 && others.l_type != F_UNLCK;
        // With its room on the disk: touching a mapped page that has none ends the program.
        if ((!existed && !make) || (errno = posix_fallocate(descriptor, 0, sizeof *lock)) != 0)
            return false;
        void* memory = mmap(nullptr, sizeof *lock, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor, 0);
        if (memory == MAP_FAILED)
            return false;
        lock = static_cast<pthread_mutex_t*>(memory);
        if (!existed) {
            pthread_mutexattr_t attributes;
            pthread_mutexattr_init(&attributes);
            pthread_mutexattr_setpshared(&attributes, PTHREAD_PROCESS_SHARED);
            pthread_mutexattr_setrobust(&attributes, PTHREAD_MUTEX_ROBUST);
            pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
            pthread_mutex_init(lock, &attributes);
            pthread_mutexattr_destroy(&attributes);
        }
        return setLock(descriptor, F_RDLCK, existsByte) && setLock(descriptor, F_UNLCK, makingByte);
    }

    ~NamedMutex()
    {
        if (lock)
            munmap(lock, sizeof *lock);
        if (descriptor >= 0)
            close(descriptor);
    }
};

Table<NamedMutex, Kind::Mutex>& mutexes()
{
    static Table<NamedMutex, Kind::Mutex> table;
    return table;
}

HANDLE openMutex(std::string_view name, bool make)
{
    // Names hold any letters; files don't.
    std::string file = FolderPath(Folder::RunTime) + "/mutex-";
    for (const char c : name) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02x", uint8_t(c));
        file += digits;
    }
    KnownMutexes& all = known();
    std::lock_guard hold(all.lock);
    std::shared_ptr<NamedMutex> mutex = all.all[file].lock();
    SetLastError(mutex ? ERROR_ALREADY_EXISTS : ERROR_SUCCESS);
    if (!mutex) {
        mutex = std::make_shared<NamedMutex>();
        errno = ENOENT;
        if (!mutex->open(file, make)) {
            SetLastError(ErrorOf(errno));
            return 0;
        }
        all.all[file] = mutex;
        SetLastError(mutex->existed ? ERROR_ALREADY_EXISTS : ERROR_SUCCESS);
    }
    return mutexes().add(mutex);
}

}

HANDLE CreateMutex(std::string_view name) { return openMutex(name, true); }

HANDLE OpenMutex(std::string_view name) { return openMutex(name, false); }

bool ReleaseMutex(HANDLE handle)
{
    const auto mutex = mutexes().get(handle);
    if (!mutex) {
        SetLastError(ERROR_INVALID_HANDLE);
        return false;
    }
    // Kept back while the lock is given up: afterwards another owner may set it.
    // Only the owner's own count matters, so a foreign thread changes nothing.
    std::shared_ptr<NamedMutex> last;
    if (mutex->owner == GetCurrentThreadId() && --mutex->taken == 0) {
        mutex->owner = 0;
        last = std::move(mutex->owned);
    }
    if (pthread_mutex_unlock(mutex->lock) == 0)
        return true;
    SetLastError(ERROR_NOT_OWNER);
    return false;
}

std::optional<uint32_t> waitForMutex(HANDLE handle, uint32_t milliseconds)
{
    const auto mutex = mutexes().get(handle);
    if (!mutex)
        return std::nullopt;
    int answer;
    if (milliseconds == INFINITE) {
        answer = pthread_mutex_lock(mutex->lock);
    } else {
        timespec until;
        clock_gettime(CLOCK_MONOTONIC, &until);
        const int64_t end = until.tv_nsec + milliseconds * int64_t{1'000'000};
        until.tv_sec += end / 1'000'000'000;
        until.tv_nsec = end % 1'000'000'000;
        answer = pthread_mutex_clocklock(mutex->lock, CLOCK_MONOTONIC, &until);
    }
    if (answer == ETIMEDOUT)
        return WAIT_TIMEOUT;
    if (answer != 0 && answer != EOWNERDEAD)
        return WAIT_FAILED;
    if (answer == EOWNERDEAD)
        pthread_mutex_consistent(mutex->lock);
    if (mutex->owner != GetCurrentThreadId())  // somebody else's count, if he died
        mutex->taken = 0;
    mutex->owner = GetCurrentThreadId();
    mutex->taken++;
    mutex->owned = mutex;
    return answer == EOWNERDEAD ? WAIT_ABANDONED : WAIT_OBJECT_0;
}

}
