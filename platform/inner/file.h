// Open files, and new ones that take their place only when they are complete.
#pragma once

#include "platform/filerights.h"
#include "platform/types.h"

#include <sys/stat.h>

#include <atomic>
#include <memory>
#include <string>

namespace platform {

struct OpenedFile {
    OpenedFile(int descriptor, uint32_t access) : descriptor(descriptor), access(access) {}
    ~OpenedFile();
    OpenedFile(const OpenedFile&) = delete;
    OpenedFile& operator=(const OpenedFile&) = delete;

    const int descriptor;
    std::atomic<uint32_t> access;
    std::atomic<int64_t> position = 0;
    std::string folder;                    // native, of a file that may be new
    std::atomic<bool> hasNewName = false;  // the disk may not know it yet
};

// Null, with the last error set, for a handle that is no open file.
std::shared_ptr<OpenedFile> findFile(HANDLE file);
HANDLE keepFile(std::shared_ptr<OpenedFile> file);
// Where it lies, or lay until it was removed or replaced.
std::string nativePathOf(const OpenedFile& opened);

// Nobody changes the file in several steps until it is closed. False, with the last error set, when somebody does.
bool holdStill(HANDLE file);

// False, with the last error set, when not everything was written. Nothing is
// changed when a gap before the position doesn't fit on the disk.
bool writeAt(int descriptor, const void* bytes, size_t count, int64_t position, size_t* done);

// Names in a folder are on the disk when this answers; false, with the last error set,
// when the disk fails.
bool flushFolder(const std::string& nativePath);

// Whether somebody has the file open, in any process.
bool isInUse(const std::string& nativePath);
bool isReadByOthers(const OpenedFile& file);
// Tells others what the opener does and lets them do. False: they don't let him.
bool takeShares(int descriptor, uint32_t access, uint32_t share);

// Changes in several steps (F_WRLCK) and copies (F_RDLCK) wait for each other. Whoever takes longer has been stopped.
bool lockChanges(int descriptor, int type);

// A file that is written beside another and takes its place, or goes again.
class NewFile {
public:
    // With the rights of the old one, unless others are given.
    explicit NewFile(std::string nativePath, std::optional<FileRights> rights = {});
    ~NewFile();
    NewFile(const NewFile&) = delete;
    NewFile& operator=(const NewFile&) = delete;

    // -1, with the last error set, when it couldn't be made.
    int descriptor() const { return descriptor_; }
    // Each answers false with the last error set.
    bool replaceOld();
    bool replaceOpenOld();  // also when somebody has it open, who keeps it
    bool takeFreeName();    // fails when there is an old one
    const std::string& path() const { return path_; }
    bool replaces() const { return replaces_; }

private:
    bool linkAs(const std::string& name) const;
    bool ensureName();

    std::string path_, written_;
    int descriptor_ = -1;
    bool replaces_ = false;
};

}
