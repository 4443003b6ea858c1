// Open files: reading, writing, and who may open a file beside others.
//
// A file's place is kept here and not by the kernel, so reading is one call and
// holds no lock. What openers let each other do stands in read locks on four
// bytes far behind the end of the file: they belong to the open file, so they
// also hold within a process and go when it dies.

#include "platform/file.h"

#include "platform/filesharing.h"
#include "platform/inner/file.h"
#include "platform/inner/handle.h"
#include "platform/inner/path.h"
#include "platform/inner/wide.h"
#include "platform/test.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <thread>
#include <vector>

namespace platform {
namespace {

Table<OpenedFile, Kind::File>& files()
{
    static Table<OpenedFile, Kind::File> table;
    return table;
}

bool fail(uint32_t error)
{
    SetLastError(error);
    return false;
}

// One byte for each thing that an opener does or doesn't let others do.
constexpr int64_t sharesStart = INT64_MAX - 4096;
enum ShareByte { Reads, Writes, DeniesReading, DeniesWriting, ShareBytes, Changes = ShareBytes };

struct flock shareLock(int type, int first, int count)
{
    struct flock lock = {};
    lock.l_type = short(type);
    lock.l_whence = SEEK_SET;
    lock.l_start = sharesStart + first;
    lock.l_len = count;
    return lock;
}

bool isHeldByOthers(int descriptor, int first, int count)
{
    struct flock lock = shareLock(F_WRLCK, first, count);
    return fcntl(descriptor, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

void endShares(int descriptor)
{
    struct flock none = shareLock(F_UNLCK, 0, ShareBytes);
    fcntl(descriptor, F_OFD_SETLK, &none);
}

bool tryShares(int descriptor, uint32_t access, uint32_t share)
{
    const bool does[ShareBytes] = {(access & GENERIC_READ) != 0, (access & GENERIC_WRITE) != 0,
                                   !(share & FILE_SHARE_READ), !(share & FILE_SHARE_WRITE)};
    constexpr ShareByte clashes[ShareBytes] = {DeniesReading, DeniesWriting, Reads, Writes};
    // Told first, asked then: of two who come at the same time none overlooks the other.
    for (int i = 0; i < ShareBytes; i++)
        if (struct flock lock = shareLock(F_RDLCK, i, 1); does[i] && fcntl(descriptor, F_OFD_SETLK, &lock) != 0)
            return true;  // a file system without locks
    for (int i = 0; i < ShareBytes; i++) {
        if (does[i] && isHeldByOthers(descriptor, clashes[i], 1)) {
            endShares(descriptor);
            return false;
        }
    }
    return true;
}

// Bytes that files may still grow by in a test; negative: as many as fit.
std::atomic<int64_t> testRoom = -1;

bool takeRoom(int64_t bytes)
{
    int64_t room = testRoom;
    while (room >= 0) {
        if (bytes > room)
            return false;
        if (testRoom.compare_exchange_weak(room, room - bytes))
            break;
    }
    return true;
}

// Zeros where the file system can't reserve space.
bool fillGap(int descriptor, int64_t from, int64_t to)
{
    const std::vector<char> zeros(65536);
    while (from < to) {
        const ssize_t written =
            pwrite(descriptor, zeros.data(), std::min<size_t>(zeros.size(), size_t(to - from)), from);
        if (written < 0 && errno != EINTR)
            return false;
        from += std::max<ssize_t>(written, 0);
    }
    return true;
}

// The disk space from the file's end to a place behind it.
bool reserve(int descriptor, int64_t size, int64_t end)
{
    // Asked first, so that a huge gap doesn't fill the disk up for a moment.
    struct statvfs space;
    if (fstatvfs(descriptor, &space) == 0 && space.f_blocks > 0
        && uint64_t(end - size) > uint64_t{space.f_bfree} * space.f_frsize)
        return fail(ERROR_DISK_FULL);
    if (fallocate(descriptor, FALLOC_FL_KEEP_SIZE, size, end - size) == 0)
        return true;
    if ((errno == EOPNOTSUPP || errno == ENOSYS) && fillGap(descriptor, size, end))
        return true;
    const int reason = errno;
    if (ftruncate(descriptor, size) != 0) {
        // The file keeps its length; only space behind its end may stay reserved.
    }
    return fail(ErrorOf(reason));
}

}

void TestFullDisk(int64_t bytes) { testRoom = bytes; }

OpenedFile::~OpenedFile() { close(descriptor); }

std::shared_ptr<OpenedFile> findFile(HANDLE file)
{
    std::shared_ptr<OpenedFile> opened = files().get(file);
    if (!opened)
        SetLastError(ERROR_INVALID_HANDLE);
    return opened;
}

HANDLE keepFile(std::shared_ptr<OpenedFile> file)
{
    if (const HANDLE handle = files().add(std::move(file)))
        return handle;
    SetLastError(ERROR_TOO_MANY_OPEN_FILES);
    return INVALID_HANDLE_VALUE;
}

bool flushFolder(const std::string& nativePath)
{
    const int descriptor = open(nativePath.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0)
        return true;                                                // one that may be written but not read
    const bool failed = fsync(descriptor) != 0 && errno != EINVAL;  // where folders need none
    const int reason = errno;
    close(descriptor);
    return !failed || fail(ErrorOf(reason));
}

// Two who come at the same time may refuse each other, so each asks again after
// a while of its own.
bool takeShares(int descriptor, uint32_t access, uint32_t share)
{
    for (int attempt = 0; attempt < 3; attempt++) {
        if (tryShares(descriptor, access, share))
            return true;
        if (attempt < 2)
            std::this_thread::sleep_for(std::chrono::microseconds(200 + (getpid() * 7 + descriptor) % 8 * 150));
    }
    return false;
}

bool lockChanges(int descriptor, int type)
{
    for (int attempt = 0; attempt < 1000; attempt++) {
        struct flock lock = shareLock(type, Changes, 1);
        if (fcntl(descriptor, F_OFD_SETLK, &lock) == 0 || (errno != EAGAIN && errno != EACCES))
            return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return fail(ERROR_SHARING_VIOLATION);
}

bool isInUse(const std::string& nativePath)
{
    const int descriptor = open(nativePath.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    if (descriptor < 0)
        return false;
    const bool used = isHeldByOthers(descriptor, 0, ShareBytes);
    close(descriptor);
    return used;
}

bool isReadByOthers(const OpenedFile& file) { return isHeldByOthers(file.descriptor, Reads, 1); }

HANDLE CreateFile(std::string_view path, uint32_t access, uint32_t share, uint32_t how)
{
    const auto refuse = [](uint32_t error) {
        SetLastError(error);
        return INVALID_HANDLE_VALUE;
    };
    if (how < CREATE_NEW || how > OPEN_EXISTING)
        return refuse(ERROR_INVALID_PARAMETER);
    const std::string native = NativePath(path);
    if (native.empty())
        return INVALID_HANDLE_VALUE;

    const bool changes = (access & GENERIC_WRITE) || how != OPEN_EXISTING;
    // Opening a pipe would wait for whoever writes into it.
    const int flags = O_CLOEXEC | O_NOCTTY | O_NONBLOCK | (changes ? O_RDWR : O_RDONLY)
        | (how == OPEN_EXISTING ? 0 : O_CREAT) | (how == CREATE_NEW ? O_EXCL : 0);
    const int descriptor = open(native.c_str(), flags, 0666);
    if (descriptor < 0 && errno == EEXIST)
        return refuse(ERROR_FILE_EXISTS);
    if (descriptor < 0)
        return refuse(errno == EISDIR ? uint32_t(ERROR_ACCESS_DENIED) : ErrorOf(errno));

    const auto opened = std::make_shared<OpenedFile>(descriptor, access);
    struct stat state;
    if (fstat(descriptor, &state) != 0)
        return refuse(ErrorOf(errno));
    // The superuser is kept from read-only files as everybody is.
    if (S_ISDIR(state.st_mode) || S_ISFIFO(state.st_mode) || (changes && !(state.st_mode & 0222)))
        return refuse(ERROR_ACCESS_DENIED);
    if (!takeShares(descriptor, access, share))
        return refuse(ERROR_SHARING_VIOLATION);
    if (how == CREATE_ALWAYS && state.st_size > 0 && ftruncate(descriptor, 0) != 0)
        return refuse(ErrorOf(errno));
    if (how != OPEN_EXISTING) {
        opened->folder = native.substr(0, std::max<size_t>(native.rfind('/'), 1));
        opened->hasNewName = true;
    }
    return keepFile(opened);
}

bool IsInUse(std::string_view path) { return isInUse(NativePath(path)); }

bool TakeForWriting(HANDLE file)
{
    const auto opened = findFile(file);
    if (!opened || opened->access & GENERIC_WRITE)
        return opened != nullptr;
    const std::string path = "/proc/self/fd/" + std::to_string(opened->descriptor);
    const int descriptor = open(path.c_str(), O_RDWR | O_CLOEXEC | O_NOCTTY | O_NONBLOCK);
    if (descriptor < 0)
        return fail(ErrorOf(errno));
    const OpenedFile again(descriptor, GENERIC_READ | GENERIC_WRITE);
    struct stat state;
    if (fstat(descriptor, &state) != 0 || !(state.st_mode & 0222))
        return fail(ERROR_ACCESS_DENIED);
    if (!takeShares(descriptor, again.access, FILE_SHARE_READ))
        return fail(ERROR_SHARING_VIOLATION);
    // Only now the old locks go.
    if (dup3(descriptor, opened->descriptor, O_CLOEXEC) < 0)
        return fail(ErrorOf(errno));
    opened->access = again.access.load();
    return true;
}

void EndSharing(HANDLE file)
{
    if (const auto opened = findFile(file))
        endShares(opened->descriptor);
}

bool IsOnOwnDisk(HANDLE file)
{
    // None of those that people carry about: such a disk may be changed elsewhere while this machine sleeps, and it goes
    // on with what it has read of it.
    constexpr uint32_t f2fs = 0xF2F52010, zfs = 0x2FC12FC1;
    constexpr uint32_t own[] = {
        EXT4_SUPER_MAGIC, XFS_SUPER_MAGIC, BTRFS_SUPER_MAGIC, TMPFS_MAGIC, OVERLAYFS_SUPER_MAGIC, f2fs, zfs};
    const auto opened = findFile(file);
    struct statfs system;
    return opened && fstatfs(opened->descriptor, &system) == 0
        && std::ranges::find(own, uint32_t(system.f_type)) != std::end(own);
}

void ForgetRead(HANDLE file, int64_t position, int64_t bytes)
{
    // A disk would be read once more, and has nothing new.
    if (IsOnOwnDisk(file))
        return;
    constexpr int64_t page = 1 << 16;  // the largest of any machine: only whole ones are forgotten
    const int64_t start = position / page * page;
    if (const auto opened = findFile(file))
        posix_fadvise(opened->descriptor, start, (position + bytes - start + page - 1) / page * page,
                      POSIX_FADV_DONTNEED);
}

bool TryWhileInUse(const std::function<bool()>& work)
{
    for (int attempt = 0; !work(); attempt++) {
        if (attempt == 100 || GetLastError() != ERROR_SHARING_VIOLATION)
            return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return true;
}

FileChange::FileChange(HANDLE file) : file_(file)
{
    if (const auto opened = findFile(file))
        lockChanges(opened->descriptor, F_WRLCK);
}

FileChange::~FileChange()
{
    if (const auto opened = findFile(file_))
        lockChanges(opened->descriptor, F_UNLCK);
}

void AwaitChange(HANDLE file)
{
    if (holdStill(file))
        lockChanges(findFile(file)->descriptor, F_UNLCK);
}

bool holdStill(HANDLE file)
{
    const auto opened = findFile(file);
    return opened && lockChanges(opened->descriptor, F_RDLCK);
}

bool ReadFile(HANDLE file, void* buffer, uint32_t bytes, uint32_t* done)
{
    if (done)
        *done = 0;
    const auto opened = findFile(file);
    if (!opened)
        return false;
    if (!(opened->access & GENERIC_READ))
        return fail(ERROR_ACCESS_DENIED);
    const int64_t start = opened->position;
    uint32_t count = 0;
    while (count < bytes) {
        const ssize_t part =
            pread(opened->descriptor, static_cast<char*>(buffer) + count, bytes - count, start + count);
        if (part < 0 && errno == EINTR)
            continue;
        if (part < 0)
            return fail(ErrorOf(errno));
        if (part == 0)
            break;
        count += uint32_t(part);
    }
    opened->position = start + count;
    if (done)
        *done = count;
    return true;
}

bool writeAt(int descriptor, const void* bytes, size_t count, int64_t position, size_t* done)
{
    *done = 0;
    struct stat state;
    if (fstat(descriptor, &state) != 0)
        return fail(ErrorOf(errno));
    const int64_t end = position + int64_t(count);
    if (count > 0 && end > state.st_size) {
        if (!takeRoom(end - state.st_size)) {
            // As a real disk, which takes what still fits.
            if (position == state.st_size)
                *done = size_t(std::max<ssize_t>(pwrite(descriptor, bytes, count / 2, position), 0));
            return fail(ERROR_DISK_FULL);
        }
        if (position > state.st_size && !reserve(descriptor, state.st_size, end))
            return false;
    }
    while (*done < count) {
        const ssize_t part =
            pwrite(descriptor, static_cast<const char*>(bytes) + *done, count - *done, position + int64_t(*done));
        if (part < 0 && errno != EINTR)
            return fail(ErrorOf(errno));
        *done += size_t(std::max<ssize_t>(part, 0));
    }
    return true;
}

bool WriteFile(HANDLE file, const void* bytes, uint32_t count, uint32_t* done)
{
    if (done)
        *done = 0;
    const auto opened = findFile(file);
    if (!opened)
        return false;
    if (!(opened->access & GENERIC_WRITE))
        return fail(ERROR_ACCESS_DENIED);
    const int64_t start = opened->position;
    size_t written = 0;
    const bool whole = writeAt(opened->descriptor, bytes, count, start, &written);
    opened->position = start + int64_t(written);
    if (done)
        *done = uint32_t(written);
    return whole;
}

int64_t SetFilePointer(HANDLE file, int64_t distance, uint32_t from)
{
    const auto opened = findFile(file);
    if (!opened)
        return -1;
    int64_t base = 0;
    if (from == FILE_CURRENT)
        base = opened->position;
    else if (from == FILE_END)
        base = GetFileSize(file);
    int64_t position;
    if (from > FILE_END || base < 0 || __builtin_add_overflow(base, distance, &position) || position < 0) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return -1;
    }
    opened->position = position;
    return position;
}

bool SetEndOfFile(HANDLE file)
{
    const auto opened = findFile(file);
    if (!opened)
        return false;
    if (!(opened->access & GENERIC_WRITE))
        return fail(ERROR_ACCESS_DENIED);
    const int64_t end = opened->position;
    const int64_t size = GetFileSize(file);
    if (size < 0)
        return false;
    if (end > size && !takeRoom(end - size))
        return fail(ERROR_DISK_FULL);
    if (end > size && !reserve(opened->descriptor, size, end))
        return false;
    return ftruncate(opened->descriptor, end) == 0 || fail(ErrorOf(errno));
}

int64_t GetFileSize(HANDLE file)
{
    const auto opened = findFile(file);
    struct stat state;
    if (!opened)
        return -1;
    if (fstat(opened->descriptor, &state) != 0) {
        SetLastError(ErrorOf(errno));
        return -1;
    }
    return state.st_size;
}

bool FlushFileBuffers(HANDLE file)
{
    const auto opened = findFile(file);
    if (!opened)
        return false;
    if (fdatasync(opened->descriptor) != 0)
        return fail(ErrorOf(errno));
    if (opened->hasNewName && !flushFolder(opened->folder))
        return false;
    opened->hasNewName = false;
    return true;
}

bool SameFile(HANDLE file, std::string_view path)
{
    const auto opened = findFile(file);
    struct stat own, named;
    return opened && fstat(opened->descriptor, &own) == 0 && stat(NativePath(path).c_str(), &named) == 0
        && own.st_dev == named.st_dev && own.st_ino == named.st_ino;
}

std::string nativePathOf(const OpenedFile& opened)
{
    std::error_code failed;
    std::string path =
        std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(opened.descriptor), failed).native();
    // So the system marks a file that was removed or replaced since.
    constexpr std::string_view mark = " (deleted)";
    if (path.ends_with(mark) && access(path.c_str(), F_OK) != 0)
        path.resize(path.size() - mark.size());
    return path;
}

std::string RealPathOf(HANDLE file)
{
    const auto opened = findFile(file);
    return opened ? DrivePath(nativePathOf(*opened)) : "";
}

bool CloseHandle(HANDLE handle) { return CloseAny(handle); }

}
