// Whether the user is with this program, and what it may do meanwhile.
#pragma once

#include "platform/types.h"

#include <string>

#pragma GCC visibility push(default)

namespace platform {

// He has gone on in another one. GetFocus tells it later, and not while a script waits.
bool IsUserElsewhere();
// Milliseconds since he has last pressed a key or a button in this one, or closed a window.
uint32_t GetTimeSinceInput();
// It comes up as soon as he is done elsewhere.
bool IsKeptForLater(HWND window);
// Whether the desktop gives the keys to each window that comes up, also to one that is to leave them where they are.
bool ComesUpWithKeys();

// All windows of the program show what he doesn't trust.
void TrustNobody();

// While this says yes, somebody whom he doesn't trust may be at work here. A program that he has left, also because its
// last window has gone, then has the keys back only by his own click, and none of its windows comes under his pointer
// there.
void SetKeysGuard(bool (*isUp)());

// While the guard is up this window comes up within some seconds, whatever keeps the program from showing any: without
// one there is nothing that the user could close.
void SetMainWindow(HWND window);

// Asked before the program itself, not the user, gives the keys to another of its windows.
void SetActivationGuard(bool (*mayActivate)(HWND before, HWND window));
// Where the user types, or will once he comes back from another program. 0: unknown.
HWND FocusOnReturn();
// Where the keys were in this window when it was last active.
HWND FocusOnReturnTo(HWND window);

// Asked before a window that holds the mouse gets a press on another one. Where it may not, it has held the mouse: the
// press does what it would do without it.
void SetPressGuard(bool (*mayTake)(HWND holder, HWND pressed));

// Whether what comes up now answers a click or a key of his. For some moments the first click into anything else only
// says that he has seen it, where it covers what isn't its own.
void SetExpectation(bool (*isAnswer)());

// Whether somebody whom he trusts is at work now, and may show him as many windows as it takes.
void SetOwnWork(bool (*isNow)());

// Asked before something that keeps him from his windows, such as taking the keys or minimising one. While the guard is
// up the program may do so a few times, until he clicks, presses a key or closes a window.
bool MayIntrude();

// Something else has come up in the window, or a box in front of all (0), where he clicks and types. What he did before
// wasn't meant for it. Where it answers nothing of his, or somebody whom he doesn't trust may have it come up to have
// him do so, he is heard again there after a short rest.
void LetUserLook(HWND window);

// Lives while a window may come or go though neither a script nor the user has asked for that just then, as a film does
// that is over.
class GoesByItself {
public:
    GoesByItself();
    ~GoesByItself();
    GoesByItself(const GoesByItself&) = delete;
    GoesByItself& operator=(const GoesByItself&) = delete;
};

// Whoever has a dialog or a box come up now, for its title: it might pass for the program's own. "": nobody need be
// named.
void SetDialogsOrigin(std::string (*origin)());
// The title of any window that comes up now, with that in front.
std::string TitleWithOrigin(const std::string& title);

// Asked before a dialog or a box comes up. One that may not is answered as if the user had closed it, and so is one
// with an origin above that of another.
void SetDialogsGuard(bool (*mayOpen)());

// What the desktop shows behind the title of each window, whatever text that has.
void SetTitleEnding(const std::string& ending);

}

#pragma GCC visibility pop
