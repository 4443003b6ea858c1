// Dialog procedures that the reader never runs itself: the author's library finds them by name.
#pragma once

#include "common/types.h"

namespace runtime {

// What the user has chosen in a dialog that saves a program.
enum class ProgramChoice : uint16_t { NotOffered, Neither, Bits16, Bits32 };

// Besides the messages of base/books/check.h: asks only whether the user has cancelled. SaveProgress*
constexpr uint32_t SAVE_ASKS_CANCELLED = 1029;

// The parameter of the dialog "Remove Extension".
struct RemovalResult {
    uint32_t confirmed = 0;
    uint32_t callersOwn = 0;
    HWND filesToRemove = 0;  // after OK: a list box, which the caller destroys
};

#pragma GCC visibility push(default)

extern ProgramChoice programChoice;

// The hook of the save dialogs that offer to optimize for CD-ROM.
intptr_t CDROMSaveAsHook(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
// For the current book.
intptr_t CacheFileOptionsDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
// Of the window that the store tells of its progress.
intptr_t OptimizedSaveStatusDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
intptr_t DeinstallDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);

#pragma GCC visibility pop

}
