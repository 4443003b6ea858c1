// The user and a program that may be run by somebody whom he doesn't trust: what its windows may do before he acts in
// them. User-interface thread only.
#pragma once

#include "platform/attention.h"
#include "platform/inner/native.h"

namespace platform {

bool isKeysGuardUp();
bool isAtOwnWork();

// Whether the user has asked for what comes up now.
bool hasAsked();
// Whether what he types is for that window.
bool isHeadedFor(HWND window);
// He has closed a dialog of one of his own books: he expects what it asks next, and what he has typed there was no
// text.
void noteAnswer();

// ForgetInput, of what he has done in that window. 0: in all.
int forgetInputOf(HWND window);

// Before it goes or lies there. The user may be about to click where it has been.
void noteGivingWay(const Window& w, std::optional<RECT> next);
// The same for a part of a window, or for what lies within one, once it is placed: where on the surface it has shown
// until now, and where its client area has begun.
void notePartPlaced(Window& w, const Region& before, POINT insideBefore);
// Whether he has pressed nothing for long enough to see what has changed then, and when that has last ended: whoever
// plays a game may press on and on. Without a desktop that frames windows he has seen all.
bool hasPausedSince(std::chrono::steady_clock::time_point change);
bool hasSeen(std::chrono::steady_clock::time_point change, std::chrono::steady_clock::time_point endOfPause);
std::chrono::steady_clock::time_point endOfPause();
// The menu bar of a window shows as it is now. It may have come, or have menus of other names or elsewhere.
void noteMenuBar(Window& w);
// By a click that is carried out now, though he may have made it before the menu was there.
bool mayOpenMenuAt(Window& w, POINT screen);

// Of whatever the desktop tells about mouse and keys.
void noteTimeOfInput(uint64_t timestamp);
// Into which window, though an open menu has taken the click. 0: he meant what was there before.
HWND noteUserClicks(Native& taker, const QMouseEvent& click);
// False: he meant what was there before. The time is the desktop's; 0: just now.
bool noteUserPresses(const Native& window, int key, uint64_t timestamp = 0, bool isHeldDown = false);

// It comes or rises.
void noteChange(const Native& window);
// It goes, and he will know it when the program brings it back.
void noteGoing(Native& window);
// Before a script or the program minimises or maximises it, or brings it back.
void noteNewState(Native& window);
// Whatever the desktop has done until now.
void noteChangesHeard();
// The desktop has given it the keys.
void noteUserComes(Native& window);
// Then he goes back to where he has been before.
void noteUserCloses(const Native& window);
// Where he is once that window has gone. 0: anywhere.
HWND goalWithout(HWND going);
// The program gives the keys to the next window.
void noteHandingOn(HWND before, HWND window);

// Which the program has named so, whether it shows or not.
extern HWND mainWindow;
bool isMainWindowAwaited();
// That one, or what may come up before it.
bool isAwaited(const Window& w);
void noteAwaitedComes(const Window& w);
void noteUserStarts();
// He has started the program, or what came up before its main window has just gone: he is with it, whoever has the
// keys.
bool isStarting();
// To a window of the program.
void noteKeysCome();
// With that window, if it has them.
void noteKeysGo(const Native& window);
// Into which he has clicked though the program is elsewhere still: it is busy, or a dialog of others keeps him from
// that window.
HWND wishedWindow();
// That one, or the active one, or the one that its dialogs have come up for.
HWND windowOfUser();
bool mayTakeKeys();
// Or a part of it have the keys, by the program itself.
bool mayActivate(const Window& w);
// Though the press is on another window.
bool mayTakePress(HWND holder, HWND pressed);
// In place of the one where he types.
bool mayTakeKeysOf(HWND before, HWND window);
// Of somebody whom he doesn't trust.
bool isStrangers(HWND window);
// To the place that it wants, on the screen.
bool mayMove(Window& w);
// Before it comes in front of those that lie over it: what they cover of it he may still take for theirs.
void noteRising(const Window& w);
// There in front of others, with or without the keys.
bool mayComeToFront(Window& w);

}
