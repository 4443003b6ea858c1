// Whether the program, or what it does, is to end: for a thread that must know while the user-interface thread is too
// busy to notice, and for work that waits long without looking at the keys.
#pragma once

#include "platform/types.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <optional>

#pragma GCC visibility push(default)

namespace platform {

// Somebody has asked it to, or its display has gone.
bool IsEndAsked();
// The desktop's session may ask, and windows answer now: in the message loop, or between two statements of a script
// that may end.
void HearSession();
// The desktop's session has, for at least so long, until what the user has done before a logout is heard. He may not be
// there any more: nobody whom he doesn't trust holds it up.
bool HasLogoutWaited(std::chrono::seconds patience);

// Not 0 while all that keeps the program busy must stop. Null: nobody looks.
void SetBreakFlag(std::atomic<uint8_t>* flag);
// In the flag: the busy thread must look itself. Nobody else hears that a window is to close, nor without an X server
// of keys.
constexpr uint8_t BreakMayBeAsked = 2;
// That look: he holds both Shift keys, or has wanted for so long to close a window. Without a patience only the keys
// count. From what is at work because he leaves it, any key or click that waits for so long calls him away.
constexpr std::chrono::seconds patienceWithClosing{2};
bool UserWantsBreak(std::optional<std::chrono::seconds> patience = patienceWithClosing, bool isLeaving = false);

// Asked by long work, which must stop then. A wish to close a window counts only where the guard has a patience for
// what runs now. What has been ended already, and waits, is told so until it returns.
bool IsBreakAsked();
void SetClosingGuard(std::optional<std::chrono::seconds> (*patience)(), bool (*hasEnded)());

// Scripts that the user doesn't trust may keep that window for two seconds after he has wanted to close it. By his next
// wish the program ends, if that answers true, wherever it stands.
void SetWayOut(HWND (*window)(), bool (*end)());
// The same wish, by a menu.
void NoteWishToEnd();
// He has chosen to stay, or has gone on working there.
void ForgetClosing();

// How many windows of somebody whom he doesn't trust the user has closed in a row, each soon after the one before:
// dialogs without an answer, and others that are counted here.
int WindowsClosedInARow();
void CountClosedWindow();
// Of whoever has brought it up now.
void CountClosedPopUp();
// He has done something else.
void ForgetClosedWindows();

}

#pragma GCC visibility pop
