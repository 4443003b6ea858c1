// Files and folders as a whole: replaced, copied, moved, deleted, made.
//
// A file that takes another's place is written beside it and renamed when it is
// complete, so whatever fails leaves the old one as it was. A file that somebody
// has open is never pulled away from under him: what he wrote would be lost.

#include "platform/file.h"
#include "platform/filerights.h"
#include "platform/filesharing.h"
#include "platform/inner/drive.h"
#include "platform/inner/file.h"
#include "platform/inner/filenames.h"
#include "platform/inner/path.h"
#include "platform/inner/wide.h"
#include "platform/separators.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <random>
#include <utility>
#include <vector>

namespace platform {
namespace {

thread_local unsigned modeOfNew = 0666;

bool fail(uint32_t error)
{
    SetLastError(error);
    return false;
}

bool failSystem() { return fail(ErrorOf(errno)); }

std::string parentOf(const std::string& path) { return path.substr(0, std::max<size_t>(path.rfind('/'), 1)); }

std::string randomDigits()
{
    static thread_local std::mt19937 random{std::random_device{}()};
    char digits[6];
    std::snprintf(digits, sizeof digits, "%05X", unsigned(random() & 0xFFFFF));
    return digits;
}

// Makes a file with a name that nobody has. Answers its descriptor.
int makeUnique(std::string& path, const std::string& start, const char* extension, unsigned mode)
{
    for (int attempt = 0; attempt < 1000; attempt++) {
        path = start + randomDigits() + extension;
        const int descriptor = open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode);
        if (descriptor >= 0 || errno != EEXIST)
            return descriptor;
    }
    return -1;
}

// A file that may be replaced or go away.
bool isFree(const std::string& path)
{
    struct stat state;
    // Nothing else is a free name: the kernel may refuse to follow another user's link, which leads somewhere all the
    // same.
    if (stat(path.c_str(), &state) != 0)
        return errno == ENOENT || failSystem();
    if (S_ISDIR(state.st_mode) || !(state.st_mode & 0222))
        return fail(ERROR_ACCESS_DENIED);
    return !isInUse(path) || fail(ERROR_SHARING_VIOLATION);
}

// Without the contents, which are there already, and as far as the disk has such marks. What takes the place of another
// file stays with those who had that.
void copyMarks(const struct stat& from, const NewFile& to)
{
    struct stat own;
    if (to.replaces() && fstat(to.descriptor(), &own) == 0)
        fchmod(to.descriptor(), own.st_mode & (from.st_mode & 0222 ? 0777 : 0555));
    else
        fchmod(to.descriptor(), from.st_mode & 0777);
    const timespec times[2] = {from.st_atim, from.st_mtim};
    futimens(to.descriptor(), times);
}

bool copyContents(int from, int to)
{
    std::vector<char> buffer(1 << 20);
    for (int64_t position = 0;;) {
        const ssize_t count = pread(from, buffer.data(), buffer.size(), position);
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            return count == 0 || failSystem();
        size_t written;
        if (!writeAt(to, buffer.data(), size_t(count), position, &written))
            return false;
        position += count;
    }
}

struct Descriptor {
    explicit Descriptor(const std::string& path) : number(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC)) {}
    ~Descriptor()
    {
        if (number >= 0)
            close(number);
    }
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;
    const int number;
};

bool copyNative(int source, const std::string& to, bool failIfExists)
{
    struct stat state;
    if (source < 0 || fstat(source, &state) != 0)
        return failSystem();
    if (!S_ISREG(state.st_mode))  // a device may never end
        return fail(ERROR_ACCESS_DENIED);
    NewFile copy(to);
    if (copy.descriptor() < 0 || !copyContents(source, copy.descriptor()))
        return false;
    copyMarks(state, copy);
    return failIfExists ? copy.takeFreeName() : copy.replaceOld();
}

// "C:\Books" of "C:\Books\", for a folder that needn't be there yet.
std::string_view withoutLastSeparator(std::string_view path)
{
    return EndsInSeparator(path) && !path.ends_with(":\\") ? path.substr(0, path.size() - 1) : path;
}

// Where a name is shown with a mark, the new file gets the whole name of the old one.
std::string withNameOf(const std::string& source, std::string target)
{
    const std::string name = source.substr(source.rfind('/') + 1);
    const size_t start = target.rfind('/') + 1;
    const bool isMarked = isShownAs(name, target.substr(start));
    return isMarked && access(target.c_str(), F_OK) != 0 ? target.replace(start, target.npos, name) : target;
}

// Whether a copy can take a file's place with nobody missing that: its owner, where the disk has no access lists; those
// who have it under another name; and whoever needs as much room again for what he is about to write.
bool canTakePlace(int copy, int old)
{
    struct stat before;
    struct statvfs disk;
    const auto rights = FileRights::of(copy);
    if (!rights || fstat(old, &before) != 0 || !rights->letWrite(before.st_uid) || before.st_nlink != 1)
        return fail(ERROR_ACCESS_DENIED);
    const bool hasRoom = fstatvfs(copy, &disk) != 0 || disk.f_blocks == 0
        || uint64_t{disk.f_bavail} * disk.f_frsize >= 2 * uint64_t(before.st_size);
    return hasRoom || fail(ERROR_DISK_FULL);
}

bool areOnOneDisk(int one, int other)
{
    struct stat first, second;
    if (fstat(one, &first) != 0 || fstat(other, &second) != 0)
        return failSystem();
    return first.st_dev == second.st_dev || fail(ERROR_NOT_SAME_DEVICE);
}

// A name that nobody may have yet.
bool renameToFree(const std::string& from, const std::string& to)
{
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
        return true;
    if (errno != EINVAL && errno != ENOSYS)
        return false;
    struct stat state;
    if (lstat(to.c_str(), &state) == 0) {
        errno = EEXIST;
        return false;
    }
    return rename(from.c_str(), to.c_str()) == 0;
}

}

NewFile::NewFile(std::string nativePath, std::optional<FileRights> rights) : path_(std::move(nativePath))
{
    // A link stays, and what it leads to is replaced.
    if (char* real = realpath(path_.c_str(), nullptr)) {
        path_ = real;
        std::free(real);
    }
    const std::optional<FileRights> old = FileRights::of(path_);
    replaces_ = old.has_value();
    if (!rights)
        rights = old;
    const unsigned mode = rights ? 0600 : modeOfNew;
    // Without a name until it is complete, where the disk can do that: a program that is killed leaves nothing.
    if (access("/proc/self/fd", X_OK) == 0)
        descriptor_ = open(parentOf(path_).c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, mode);
    if (descriptor_ < 0)
        descriptor_ = makeUnique(written_, parentOf(path_) + "/.new", "", mode);
    if (descriptor_ < 0) {
        written_.clear();
        failSystem();
        return;
    }
    if (rights)
        rights->passOnTo(descriptor_);
}

NewFile::~NewFile()
{
    if (descriptor_ >= 0)
        close(descriptor_);
    if (!written_.empty())
        unlink(written_.c_str());
}

bool NewFile::linkAs(const std::string& name) const
{
    const std::string nameless = "/proc/self/fd/" + std::to_string(descriptor_);
    return linkat(AT_FDCWD, nameless.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) == 0;
}

bool NewFile::ensureName()
{
    while (written_.empty()) {
        const std::string name = parentOf(path_) + "/.new" + randomDigits();
        if (linkAs(name))
            written_ = name;
        else if (errno != EEXIST)
            return failSystem();
    }
    return true;
}

bool NewFile::replaceOld() { return isFree(path_) && replaceOpenOld(); }

bool NewFile::replaceOpenOld()
{
    if (!ensureName())
        return false;
    if (rename(written_.c_str(), path_.c_str()) != 0)
        return failSystem();
    written_.clear();
    return true;
}

bool NewFile::takeFreeName()
{
    if (!(written_.empty() ? linkAs(path_) : renameToFree(written_, path_)))
        return fail(errno == EEXIST ? uint32_t(ERROR_FILE_EXISTS) : ErrorOf(errno));
    written_.clear();
    return true;
}

// Not by the umask, which doesn't count in a folder that says who may read what is made there.
OnlyForUser::OnlyForUser() : Replaced(modeOfNew, 0600) {}

// Rights don't tell all of it: the disk may be a read-only one, or none at all.
bool TakesNewFiles(std::string_view folder)
{
    const std::string native = NativePath(folder);
    return !native.empty() && NewFile(native + "/.new").descriptor() >= 0;
}

bool ReplaceFile(std::string_view path, const std::function<bool(HANDLE file)>& write)
{
    const std::string native = NativePath(path);
    if (native.empty() || !isFree(native))
        return false;
    NewFile replacement(native);
    if (replacement.descriptor() < 0)
        return false;

    // The call-back has a descriptor of its own, which it may close.
    const int written = fcntl(replacement.descriptor(), F_DUPFD_CLOEXEC, 0);
    if (written < 0)
        return failSystem();
    const HANDLE file = keepFile(std::make_shared<OpenedFile>(written, GENERIC_READ | GENERIC_WRITE));
    if (file == INVALID_HANDLE_VALUE)
        return false;
    struct Closing {
        HANDLE file;
        ~Closing()
        {
            const uint32_t reason = GetLastError();
            CloseHandle(file);
            SetLastError(reason);
        }
    } closing{file};

    if (!write(file))
        return false;
    if (fdatasync(replacement.descriptor()) != 0)
        return failSystem();
    return replacement.replaceOld() && flushFolder(parentOf(replacement.path()));
}

bool RestoreFile(HANDLE file, std::string_view path)
{
    const auto opened = findFile(file);
    const std::string native = NativePath(path);
    if (!opened || native.empty())
        return false;
    NewFile copy(withNameOf(nativePathOf(*opened), native), FileRights::of(opened->descriptor));
    return copy.descriptor() >= 0 && areOnOneDisk(copy.descriptor(), opened->descriptor)
        && copyContents(opened->descriptor, copy.descriptor()) && (fdatasync(copy.descriptor()) == 0 || failSystem())
        && copy.replaceOld() && flushFolder(parentOf(copy.path()));
}

bool LeaveToReaders(HANDLE file, std::string_view path)
{
    const auto opened = findFile(file);
    if (!opened || !isReadByOthers(*opened) || !SameFile(file, path))
        return opened != nullptr;
    NewFile copy(NativePath(path));
    if (copy.descriptor() < 0 || !canTakePlace(copy.descriptor(), opened->descriptor)
        || !copyContents(opened->descriptor, copy.descriptor())
        || !takeShares(copy.descriptor(), opened->access, FILE_SHARE_READ) || !lockChanges(copy.descriptor(), F_WRLCK)
        || (fdatasync(copy.descriptor()) != 0 && !failSystem()) || !copy.replaceOpenOld())
        return false;
    // The name reaches the disk with the next flush.
    opened->folder = parentOf(copy.path());
    opened->hasNewName = true;
    return dup3(copy.descriptor(), opened->descriptor, O_CLOEXEC) >= 0 || failSystem();
}

bool CopyFile(std::string_view from, std::string_view to, bool failIfExists)
{
    const std::string source = NativePath(from);
    std::string target = source.empty() ? "" : NativePath(to);
    if (target.empty())
        return false;
    target = withNameOf(source, target);
    struct stat state;
    if (failIfExists && lstat(target.c_str(), &state) == 0)
        return fail(ERROR_FILE_EXISTS);
    // A reader is refused like every other where somebody doesn't share reading.
    const HANDLE reader = CreateFile(from, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING);
    if (reader == INVALID_HANDLE_VALUE)
        return false;
    const bool free = !SameFile(from, to) || fail(ERROR_SHARING_VIOLATION);
    const bool copied =
        free && isFree(target) && holdStill(reader) && copyNative(findFile(reader)->descriptor, target, failIfExists);
    const uint32_t reason = GetLastError();
    CloseHandle(reader);
    SetLastError(reason);
    return copied;
}

bool MoveFile(std::string_view from, std::string_view to)
{
    const std::string source = NativePath(from);
    struct stat old, taken;
    if (source.empty())
        return false;
    if (lstat(source.c_str(), &old) != 0)
        return failSystem();
    std::string target = NativePath(S_ISDIR(old.st_mode) ? withoutLastSeparator(to) : to);
    if (target.empty())
        return false;
    if (!S_ISDIR(old.st_mode) && isInUse(source))
        return fail(ERROR_SHARING_VIOLATION);
    if (lstat(target.c_str(), &taken) == 0) {
        if (taken.st_dev != old.st_dev || taken.st_ino != old.st_ino)
            return fail(ERROR_ALREADY_EXISTS);
        // The same file under a name that differs in letter case only.
        const std::string full = GetFullPathName(to);
        target = withNameOf(source, parentOf(target) + "/" + Utf8(full.substr(FindLastSeparator(full) + 1)));
        return rename(source.c_str(), target.c_str()) == 0 || failSystem();
    }
    target = withNameOf(source, target);
    if (renameToFree(source, target))
        return true;
    if (errno == EEXIST)
        return fail(ERROR_ALREADY_EXISTS);
    if (errno != EXDEV || S_ISDIR(old.st_mode))
        return failSystem();
    if (!copyNative(Descriptor(source).number, target, true))
        return false;
    if (unlink(source.c_str()) == 0 || errno == ENOENT)
        return true;
    failSystem();  // it may not go, so there is no second one either
    unlink(target.c_str());
    return false;
}

bool DeleteFile(std::string_view path)
{
    const std::string native = NativePath(path);
    return !native.empty() && isFree(native) && (unlink(native.c_str()) == 0 || failSystem());
}

bool CreateDirectory(std::string_view path)
{
    const std::string native = NativePath(withoutLastSeparator(path));
    if (native.empty())
        return false;
    return mkdir(native.c_str(), 0777) == 0 || fail(errno == EEXIST ? uint32_t(ERROR_ALREADY_EXISTS) : ErrorOf(errno));
}

bool RemoveDirectory(std::string_view path)
{
    const std::string native = NativePath(path);
    if (native.empty())
        return false;
    if (driveOf(native).folder == native)
        return fail(ERROR_ACCESS_DENIED);
    if (rmdir(native.c_str()) == 0)
        return true;
    return fail(errno == ENOTDIR      ? uint32_t(ERROR_DIRECTORY)
                    : errno == EEXIST ? uint32_t(ERROR_DIR_NOT_EMPTY)
                                      : ErrorOf(errno));
}

std::string GetTempFileName(std::string_view folder, std::string_view prefix)
{
    const std::string native = NativePath(folder);
    if (native.empty())
        return {};
    std::string path;
    const int descriptor =
        makeUnique(path, (native == "/" ? "" : native) + "/" + Utf8(prefix.substr(0, 3)), ".tmp", 0600);
    if (descriptor < 0) {
        failSystem();
        return {};
    }
    close(descriptor);
    const std::string full = GetFullPathName(folder);
    return full + (EndsInSeparator(full) ? "" : "\\") + FileNameFromUtf8(path.substr(path.rfind('/') + 1));
}

}
