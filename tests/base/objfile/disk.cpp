/*
 * Takes the place of the system's file calls and lets a test decide when they fail. Writes,
 * flushes, renames and deletions pass a countdown that failAt starts, or reads do if the failure
 * is a misread; what works goes on to the kernel through syscall, past these replacements. While a
 * loss of power is played, writes first note the bytes they cover and renames what they replace.
 * Flushes strike such notes off, and repair undoes the rest and ends the failure.
 */
#include "tests/base/objfile/disk.h"

#include "base/objfile/format.h"
#include "platform/file.h"
#include "platform/process.h"

#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <map>
#include <mutex>
#include <random>
#include <string>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <vector>

namespace {

int writesLeft = -1;  // negative: the disk is well
Disk::Kind kindOfFailure;
// Outlives the end of the failure, so that repair can still answer; failAt clears it.
bool hasFailed;

enum class Fate { Works, Tears, Fails };

// With failAt(2) the first call brings the count to 1 and works, and the second brings it to 0 and
// fails. The count then stays at 0, so later calls end up below as well, and the kind decides
// about them. A count of 0 fails the next call just as 1 does.
Fate nextCall()
{
    if (writesLeft < 0)
        return Fate::Works;
    if (writesLeft > 0 && --writesLeft > 0)
        return Fate::Works;
    const bool isFirst = !hasFailed;
    hasFailed = true;
    if (kindOfFailure == Disk::FailsOnce || kindOfFailure == Disk::Misreads)
        return isFirst ? Fate::Fails : Fate::Works;
    return isFirst && kindOfFailure == Disk::Tears ? Fate::Tears : Fate::Fails;
}

// Writes must not use up a countdown that is meant for reads.
Fate nextWrite() { return kindOfFailure == Disk::Misreads ? Fate::Works : nextCall(); }

// Half a rename or half a deletion doesn't exist, so a torn call fails here as a whole.
template<class... A> long unlessBroken(long call, A... arguments)
{
    if (nextWrite() == Fate::Works)
        return syscall(call, arguments...);
    errno = EIO;
    return -1;
}

std::string pathOf(int file)
{
    char path[4096];
    const ssize_t length = readlink(("/proc/self/fd/" + std::to_string(file)).c_str(), path, sizeof path);
    // A failed readlink answers -1, which becomes an empty path.
    return {path, size_t(std::max<ssize_t>(length, 0))};
}

constexpr off_t pageBytes = 4096;

// What a loss of power may undo: pages as they were before a write, and new names. Files may have no name yet, or get
// another.
struct Page {
    ino_t file;
    off_t position;
    std::string before;
};
std::mutex guard;
std::vector<Page> unflushed;
// Pages are put back after the program may have closed its file, so a descriptor of our own is
// kept for each inode.
std::map<ino_t, int> ownDescriptors;
std::map<std::string, std::string> newNames;  // and where the file is kept that had the name before

bool isAboutPower()
{
    return writesLeft >= 0 && (kindOfFailure == Disk::LosesPower || kindOfFailure == Disk::KeepsLastPage);
}

ino_t numberOf(int file)
{
    struct stat state = {};
    fstat(file, &state);
    return state.st_ino;
}

void forgetPages()
{
    unflushed.clear();
    for (const auto& [number, file] : ownDescriptors)
        close(file);
    ownDescriptors.clear();
}

// Has to run before the write, while the old bytes can still be read.
void rememberPages(int file, size_t count, off_t position)
{
    const std::lock_guard hold(guard);
    const ino_t number = numberOf(file);
    if (!ownDescriptors.contains(number)) {
        // Going through the descriptor also reaches a file that has no name or has been renamed.
        const std::string path = "/proc/self/fd/" + std::to_string(file);
        ownDescriptors[number] = int(syscall(SYS_openat, AT_FDCWD, path.c_str(), O_WRONLY | O_CLOEXEC));
    }
    for (const off_t end = position + off_t(count); position < end;) {
        // Cuts the write at page borders: 200 bytes at 4000 become 96 at 4000 and 104 at 4096, and
        // each piece may be lost without the other.
        const off_t next = std::min(end, (position / pageBytes + 1) * pageBytes);
        // Starts as zeros, so what lay behind the end of the file is undone to zeros. The file
        // keeps its new length.
        std::string before(size_t(next - position), 0);
        syscall(SYS_pread64, file, before.data(), before.size(), position);
        unflushed.push_back({number, position, before});
        position = next;
    }
}

void losePower()
{
    const std::lock_guard hold(guard);
    static std::mt19937 random(1);
    const Page last = unflushed.empty() ? Page() : unflushed.back();
    // Goes from the newest write to the oldest, so a place that was written twice and is undone
    // twice ends with its first bytes.
    for (; !unflushed.empty(); unflushed.pop_back()) {
        const auto& [file, position, before] = unflushed.back();
        const bool isLast = file == last.file && position / pageBytes == last.position / pageBytes;
        // One kind keeps all writes to the last page and undoes the others; the other tosses a
        // coin for each piece.
        if (kindOfFailure == Disk::KeepsLastPage ? !isLast : random() % 2)
            syscall(SYS_pwrite64, ownDescriptors[file], before.data(), before.size(), position);
    }
    // A name that replaced nothing is removed, and otherwise the file kept aside gets its name
    // back. Chance has no part in this.
    for (const auto& [name, before] : newNames)
        before.empty() ? syscall(SYS_unlink, name.c_str()) : syscall(SYS_rename, before.c_str(), name.c_str());
    newNames.clear();
}

int flush(int file)
{
    if (file == Disk::forgotten || nextWrite() != Fate::Works) {
        errno = EIO;
        return -1;
    }
    // Nobody pulls the plug on a test, so nothing has to wait for the disk.
    const std::lock_guard hold(guard);
    const std::string path = pathOf(file);
    // Flushing a file makes its bytes last but not its name. For that the folder has to be
    // flushed, which the next step recognizes by its path.
    std::erase_if(unflushed, [number = numberOf(file)](const Page& page) { return page.file == number; });
    std::erase_if(newNames, [&](const auto& name) {
        const bool isFlushed = std::filesystem::path(name.first).parent_path() == path;
        if (isFlushed && !name.second.empty())
            syscall(SYS_unlink, name.second.c_str());
        return isFlushed;
    });
    return 0;
}

void addName(const char* path, const std::string& before = {})
{
    const std::lock_guard hold(guard);
    // If the name is listed already, emplace leaves the older entry, which tells what was there at
    // the last flush.
    newNames.emplace(path, before);
}

}

bool Disk::isAway, Disk::isCdrom, Disk::hasFixedRights;
std::string Disk::remembered, Disk::fullFor, Disk::foreignLink, Disk::unreadable;
int Disk::forgotten = -1, Disk::remembering = -1;
std::function<void()> Disk::meanwhile;
std::atomic<uint64_t> Disk::read, Disk::written;

void Disk::failAt(int n, Kind kind)
{
    writesLeft = n;
    kindOfFailure = kind;
    hasFailed = false;
    // Names made before this call count as lasting.
    newNames.clear();
}

bool Disk::repair()
{
    // Comes first, as it needs the countdown to be on and the descriptors that forgetPages closes.
    if (isAboutPower())
        losePower();
    forgetPages();
    writesLeft = -1;
    return hasFailed;
}

// The libraries find these before the system's own.

// It may always be a server's.
int fstatfs(int, struct statfs* system) noexcept
{
    *system = {};
    return 0;
}

uint32_t platform::GetDriveType(std::string_view) { return Disk::isCdrom ? DRIVE_CDROM : DRIVE_FIXED; }

void platform::Sleep(uint32_t)
{
    // Comes back at once, whatever time was asked for, so tests don't wait.
    if (Disk::meanwhile)
        Disk::meanwhile();
}

extern "C" {

int open(const char* path, int flags, ...)
{
    va_list more;
    va_start(more, flags);
    // The mode is passed along only with these flags, and reading an argument that isn't there is
    // undefined. O_TMPFILE consists of several bits, so all of them are compared.
    const int mode = flags & O_CREAT || (flags & O_TMPFILE) == O_TMPFILE ? va_arg(more, int) : 0;
    va_end(more);
    if (Disk::isAway) {
        errno = EIO;
        return -1;
    }
    // Must be asked before opening, which creates the file.
    const bool isNew = flags & O_CREAT && faccessat(AT_FDCWD, path, F_OK, 0) != 0;
    const int file = int(syscall(SYS_openat, AT_FDCWD, path, flags, Disk::hasFixedRights ? 0666 : mode));
    if (isNew && file >= 0)
        addName(path);
    return file;
}

int stat(const char* path, struct stat* state) noexcept
{
    if (!Disk::foreignLink.empty() && std::string_view(path).ends_with(Disk::foreignLink)) {
        errno = EACCES;
        return -1;
    }
    return fstatat(AT_FDCWD, path, state, 0);
}

int fchmod(int file, mode_t mode) noexcept
{
    errno = EPERM;
    return Disk::hasFixedRights ? -1 : int(syscall(SYS_fchmod, file, mode));
}

int fchown(int file, uid_t owner, gid_t group) noexcept
{
    errno = EPERM;
    return Disk::hasFixedRights ? -1 : int(syscall(SYS_fchown, file, owner, group));
}

ssize_t pread(int file, void* bytes, size_t count, off_t position)
{
    Disk::read += count;
    const bool isMisread = kindOfFailure == Disk::Misreads && nextCall() != Fate::Works;
    const bool isLost = !Disk::unreadable.empty() && pathOf(file).find(Disk::unreadable) != std::string::npos;
    const bool isForgotten = file == Disk::forgotten && position >= base::headerBytes;
    if (isMisread || isLost || isForgotten || (writesLeft >= 0 && hasFailed && kindOfFailure == Disk::Vanishes)) {
        errno = EIO;
        return -1;
    }
    // Answers from memory only if the whole range is remembered; a read that goes past it is
    // served by the disk.
    if (file == Disk::remembering && size_t(position) + count <= Disk::remembered.size())
        return ssize_t(Disk::remembered.copy(static_cast<char*>(bytes), count, size_t(position)));
    return syscall(SYS_pread64, file, bytes, count, position);
}

ssize_t pwrite(int file, const void* bytes, size_t count, off_t position)
{
    Disk::written += count;
    // A full disk is no broken one, so this doesn't use up the countdown.
    if (!Disk::fullFor.empty() && pathOf(file).find(Disk::fullFor) != std::string::npos) {
        errno = ENOSPC;
        return -1;
    }
    const Fate fate = file == Disk::forgotten ? Fate::Fails : nextWrite();
    if (fate == Fate::Works) {
        if (isAboutPower())
            rememberPages(file, count, position);
        return syscall(SYS_pwrite64, file, bytes, count, position);
    }
    if (fate == Fate::Tears)
        syscall(SYS_pwrite64, file, bytes, count / 2, position);
    errno = EIO;
    return -1;
}

int close(int file)
{
    // The system may give the same number to the next file, which must not inherit the trouble.
    if (file == Disk::forgotten)
        Disk::forgotten = -1;
    return int(syscall(SYS_close, file));
}

int posix_fadvise(int file, off_t position, off_t bytes, int advice) noexcept
{
    if (file == Disk::remembering && advice == POSIX_FADV_DONTNEED)
        Disk::remembering = -1;
    return int(syscall(SYS_fadvise64, file, position, bytes, advice));
}

int fsync(int file) { return flush(file); }

int fdatasync(int file) { return flush(file); }

int ftruncate(int file, off_t length) noexcept { return int(unlessBroken(SYS_ftruncate, file, length)); }

int unlink(const char* path) noexcept
{
    const auto done = int(unlessBroken(SYS_unlink, path));
    const std::lock_guard hold(guard);
    if (done == 0)
        newNames.erase(path);
    return done;
}

int rename(const char* from, const char* to) noexcept
{
    const std::string before = std::string(to) + ".before";
    // A second link keeps the replaced file alive under another name. If there is no file to
    // replace, linking fails, and a loss of power will just remove the new name.
    const bool isKept = isAboutPower() && syscall(SYS_link, to, before.c_str()) == 0;
    const auto done = int(unlessBroken(SYS_rename, from, to));
    if (done == 0)
        addName(to, isKept ? before : "");
    else if (isKept)
        syscall(SYS_unlink, before.c_str());
    return done;
}
}
