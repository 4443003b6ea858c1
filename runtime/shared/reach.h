// How far scripts may go beyond books and what they show (pcode/reach.h), and whose script it is that wants to.
#pragma once

#include "pcode/reach.h"
#include "runtime/shared/environment.h"

#include <span>
#include <string>

namespace runtime {

#pragma GCC visibility push(default)

// In a guest's reader (home.h) whatever a script does may be against the user, and what he himself has chosen, by name
// or in a dialog, is not. So it is asked whether one runs, and whether one runs or has sent for what the system does
// now.
bool isScriptUntrusted();
bool isForUntrustedScript();
// Whether one runs that he trusts. It may be saving his work.
bool isScriptTrusted();

// Whoever it is, also the user. True: the script error says so.
bool refusedInSecureMode();
// The user has clicked or pressed a key on a page. By each such act a guest's scripts may print once, or lead him
// elsewhere.
void noteActOfUser();
bool takeActOfUser();
// False: the script error says so.
bool mayPrint();

// Asks for a command, as OnBehalf::ofCommand.
bool mayReachByMessage(pcode::Reach reach, std::span<const VALUE> arguments);

// What happens while this lives is not the doing of the script that runs now. Others that it leads to still are what
// they are.
class OnBehalf {
public:
    enum Whose { OfUser, OfBook };

    // With the file that the user himself has named, if it is one.
    explicit OnBehalf(Whose whose, std::string file = {});
    ~OnBehalf();
    OnBehalf(const OnBehalf&) = delete;
    OnBehalf& operator=(const OnBehalf&) = delete;

    // Whether the user himself has asked for what happens now, by name or in a dialog.
    static bool isUsersChoice();
    // The file that he has named for it. "": none.
    static std::string fileOfUser();
    // Of the message that the system has sent last.
    static Whose ofMessage();
    // Of what the system does when no script takes a message, by the arguments with which it has come there.
    static Whose ofCommand(std::span<const VALUE> arguments);

private:
    const OnBehalf* const outer_;
    const SCRIPTCALLREC* const call_;  // the innermost one when this began
    const Whose whose_;
    const std::string file_;
};

// Lives while the system does what a message with these arguments asks for. What the user wants is done once: a handler
// that forwards it again, some time later, wants it for itself.
class CarryingOut {
public:
    explicit CarryingOut(std::span<const VALUE> arguments);
    ~CarryingOut();
    CarryingOut(const CarryingOut&) = delete;
    CarryingOut& operator=(const CarryingOut&) = delete;

    const OnBehalf::Whose whose;  // as OnBehalf::ofCommand

private:
    SCRIPTCALLREC* const wish_;  // null: it was none of the user's
};

// Whether what the user does in that window is for a script: for a guest's not in dialogs and other programs.
bool isWindowFor(OnBehalf::Whose script, HWND window);
// Whether a dialog may come up now.
bool mayDialogOpen();

#pragma GCC visibility pop

}
