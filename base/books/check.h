// The check of a whole book, and how it and a compacting save tell of their progress.
// Both walk through the book (base/model/walk.h), which needs its class table.
#pragma once

#include "base/objfile/objfile.h"
#include "common/result.h"

#include <string>

namespace base {

// To the progress window, with their argument in lParam.
enum SaveProgressMessage : uint32_t {
    SAVE_TELLS_PATH = 1025,
    SAVE_TELLS_CACHE_KIND = 1026,
    SAVE_TELLS_CACHE_TYPE = 1027,
    SAVE_TELLS_PROGRESS = 1028,  // SaveProgress*
};

struct SaveProgress {
    enum Phase : uint16_t { Scan = 1, References, Copy, Finish };

    HWND window = 0;
    uint16_t cancelled = 0;  // the window sets it to 1
    Phase phase = Scan;
    uint16_t phases = Finish;
    uint16_t percent = 0;  // a check goes on from 100 to 200
};

enum CheckLevel : int {
    CHECK_NOTHING = 0,
    CHECK_ALL = 1,         // goes on after a problem
    CHECK_AND_REPAIR = 2,  // ends at the first that can't be mended
};

#pragma GCC visibility push(default)

// Writes what it finds into a log beside the book. Damaged unless the book has passed.
Result<void> ObjCheckBook(ObjFile file, HWND progress, int level);
// The same as CHECK_ALL, but the lines of the log are added to a text.
Result<void> findProblems(ObjFile file, std::string* lines);

#pragma GCC visibility pop

}
