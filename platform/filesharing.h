// Files that others have open, too.
#pragma once

#include "platform/types.h"

#include <functional>

namespace platform {

#pragma GCC visibility push(default)

// Whether anybody has the file open. Unlike an attempt to open it, this keeps nobody from it.
bool IsInUse(std::string_view path);

// Lets a file be written that was opened to be read, and that others may write. False, with the last error set, while
// one of them does or lets nobody write, or when this user may not. Others may only read it from then on.
bool TakeForWriting(HANDLE file);

// From then on the file keeps nobody from anything, as if it were closed.
void EndSharing(HANDLE file);

// Whether it lies on a disk of this machine, so that nothing happens to it that this machine doesn't know. False where
// that isn't certain.
bool IsOnOwnDisk(HANDLE file);

// The next read of these bytes asks the server: others may have written them at another machine.
void ForgetRead(HANDLE file, int64_t position, int64_t bytes);

// Within a FileChange, and before anything is written: others who only read it keep it as it is, and `path` names a
// copy from then on, which this handle has. False, with the last error set, when there is no room for one, or when it
// would take the file from its owner or from another of its names: then it is they who miss what changes.
bool LeaveToReaders(HANDLE file, std::string_view path);

// Makes a file anew that somebody has removed while it was open. False, with the last error set, also where its disk
// has gone.
bool RestoreFile(HANDLE file, std::string_view path);

// Tries for a second what is refused while others have a file open: most of them have it for a moment only.
bool TryWhileInUse(const std::function<bool()>& work);

// For as long as it lives nobody copies a file that is open for writing: what changes in several steps is whole only at
// the end.
class FileChange {
public:
    explicit FileChange(HANDLE file);
    ~FileChange();
    FileChange(const FileChange&) = delete;
    FileChange& operator=(const FileChange&) = delete;

private:
    const HANDLE file_;
};
// Returns when the file is whole. Later changes leave it to whoever has it open by then.
void AwaitChange(HANDLE file);

#pragma GCC visibility pop

}
