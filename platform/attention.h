// Whether the user is with this program, and whose windows come up in it.
#pragma once

#include "platform/types.h"

#include <string>

#pragma GCC visibility push(default)

namespace platform {

// He has gone on in another one.
bool IsUserElsewhere();
// Where he types, or will once he comes back from another program. 0: unknown.
HWND FocusOnReturn();
// Where the keys were in this window when it was last active.
HWND FocusOnReturnTo(HWND window);
// Milliseconds since he has last pressed a key or a button in this one, or closed a window.
uint32_t GetTimeSinceInput();
// Whether the desktop gives the keys to each window that comes up, also to one that is to leave them where they are.
bool ComesUpWithKeys();

// From now on no window holds the mouse on the whole desktop, as no click would lead him away from it, nor takes the keys
// from where he has put them.
void LeaveInputToUser();

// Whether what comes up now answers a click or a key of his.
void SetExpectation(bool (*isAnswer)());
// His last act was a letter, and a caret shows where it goes.
bool IsTypingText();

// Whoever has a dialog or a box come up now, for its title: it might pass for the program's own. "": nobody need be
// named.
void SetDialogsOrigin(std::string (*origin)());
// The title of any window that comes up now, with that in front.
std::string TitleWithOrigin(const std::string& title);

// Asked before a dialog or a box comes up. One that may not is answered as if the user had closed it.
void SetDialogsGuard(bool (*mayOpen)());

// What the desktop shows behind the title of each window, whatever text that has.
void SetTitleEnding(const std::string& ending);

}

#pragma GCC visibility pop
