// A file that holds what memory held when it was asked for. A copy of this process writes it, so nobody waits for that,
// and it comes about even if this process is held up or ended meanwhile.
#pragma once

#include "platform/types.h"

#include <ctime>
#include <functional>
#include <memory>
#include <string>

namespace platform {

class NewFile;

#pragma GCC visibility push(default)

class Snapshot {
public:
    // Another file of that name stays.
    explicit Snapshot(std::string_view path);
    // Removes the file, unless somebody has it open, or has moved or changed it.
    ~Snapshot();

    // The newest takes the place of the one before when it is complete. The number tells them apart. Whoever may read
    // the other file may read this; if there is none, only the user may.
    void take(uint64_t number, HANDLE other, const std::function<bool(HANDLE file)>& write);
    bool isBeingTaken() { return !hasEnded(false); }
    // Waits until the newest is complete, and leaves it to the desktop's trash, or where it is if that can't be. False:
    // no file.
    bool throwAway();
    // Of the file that is there; 0: none, or not ours any more.
    uint64_t number() const;

private:
    struct Copy {
        std::unique_ptr<NewFile> file;  // open, so that we know it again
        uint64_t number = 0;
        time_t time = 0;

        bool isThere() const;
    };

    bool hasEnded(bool waits);

    const std::string path_;
    Copy newest_, next_;
    int writer_ = 0;  // the process
};

#pragma GCC visibility pop

}
