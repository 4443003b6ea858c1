// Whoever finds this process held up may open the file and go on working there. So each has a time that we know, and is
// ours only for as long as it keeps that.

#include "platform/snapshot.h"

#include "platform/file.h"
#include "platform/inner/apart.h"
#include "platform/inner/file.h"
#include "platform/inner/path.h"

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <ctime>

namespace platform {

bool Snapshot::Copy::isThere() const
{
    struct stat own, found;
    return file && fstat(file->descriptor(), &own) == 0 && lstat(file->path().c_str(), &found) == 0
        && own.st_dev == found.st_dev && own.st_ino == found.st_ino && own.st_mtim.tv_sec == time
        && own.st_mtim.tv_nsec == 0 && !isInUse(file->path());
}

Snapshot::Snapshot(std::string_view path) : path_(NativePath(path)) {}

Snapshot::~Snapshot()
{
    if (writer_ > 0)
        kill(writer_, SIGKILL);
    hasEnded(true);
    if (number() != 0)
        unlink(newest_.file->path().c_str());
}

void Snapshot::take(uint64_t number, HANDLE other, const std::function<bool(HANDLE file)>& write)
{
    const auto rights = FileRights::beside(other);
    next_ = {std::make_unique<NewFile>(path_, rights), number,
             std::time(nullptr) & ~1};  // some disks know no odd seconds
    const int descriptor = next_.file->descriptor();
    if (!rights)
        fchmod(descriptor, 0600);  // who may read it he says when he first saves it
    const auto work = [&] {
        const auto file = std::make_shared<OpenedFile>(descriptor, uint32_t(GENERIC_READ | GENERIC_WRITE));
        const timespec times[] = {{next_.time, 0}, {next_.time, 0}};
        return write(keepFile(file)) && futimens(descriptor, times) == 0
            && (this->number() != 0 ? next_.file->replaceOld() : next_.file->takeFreeName());
    };
    if (descriptor >= 0)
        writer_ = startApart(work, descriptor);
}

bool Snapshot::throwAway()
{
    hasEnded(true);
    if (number() == 0)
        return false;
    moveToTrash(newest_.file->path());
    newest_ = {};
    return true;
}

uint64_t Snapshot::number() const { return newest_.isThere() ? newest_.number : 0; }

bool Snapshot::hasEnded(bool waits)
{
    if (writer_ > 0 && waitpid(writer_, nullptr, waits ? 0 : WNOHANG) == 0)
        return false;
    writer_ = 0;
    if (next_.isThere())
        newest_ = std::move(next_);
    next_ = {};
    return true;
}

}
