#include "tests/base/objfile/disk.h"

#include "platform/file.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

int writesLeft = -1;        // negative: the disk is well
Disk::Kind kindOfFailure;
bool hasFailed;

enum class Fate { Works, Tears, Fails };

Fate nextWrite()
{
    if (writesLeft < 0)
        return Fate::Works;
    if (writesLeft > 0 && --writesLeft > 0)
        return Fate::Works;
    const bool isFirst = !hasFailed;
    hasFailed = true;
    if (kindOfFailure == Disk::FailsOnce)
        return isFirst ? Fate::Fails : Fate::Works;
    return isFirst && kindOfFailure == Disk::Tears ? Fate::Tears : Fate::Fails;
}

template<class... A> long unlessBroken(long call, A... arguments)
{
    if (nextWrite() == Fate::Works)
        return syscall(call, arguments...);
    errno = EIO;
    return -1;
}

}

bool Disk::isCdrom;
std::atomic<uint64_t> Disk::read, Disk::written;

void Disk::failAt(int n, Kind kind)
{
    writesLeft = n;
    kindOfFailure = kind;
    hasFailed = false;
}

bool Disk::repair()
{
    writesLeft = -1;
    return hasFailed;
}

// The libraries find these before the system's own.

uint32_t platform::GetDriveType(std::string_view)
{
    return Disk::isCdrom ? DRIVE_CDROM : DRIVE_FIXED;
}

extern "C" {

ssize_t pread(int file, void* bytes, size_t count, off_t position)
{
    Disk::read += count;
    return syscall(SYS_pread64, file, bytes, count, position);
}

ssize_t pwrite(int file, const void* bytes, size_t count, off_t position)
{
    Disk::written += count;
    const Fate fate = nextWrite();
    if (fate == Fate::Works)
        return syscall(SYS_pwrite64, file, bytes, count, position);
    if (fate == Fate::Tears)
        syscall(SYS_pwrite64, file, bytes, count / 2, position);
    errno = EIO;
    return -1;
}

// Nobody pulls the plug on a test, so nothing has to wait for the disk.
int fsync(int)
{
    return nextWrite() == Fate::Works ? 0 : (errno = EIO, -1);
}

int fdatasync(int)
{
    return fsync(0);
}

int ftruncate(int file, off_t length) noexcept
{
    return int(unlessBroken(SYS_ftruncate, file, length));
}

int unlink(const char* path) noexcept
{
    return int(unlessBroken(SYS_unlink, path));
}

int rename(const char* from, const char* to) noexcept
{
    return int(unlessBroken(SYS_rename, from, to));
}

}
