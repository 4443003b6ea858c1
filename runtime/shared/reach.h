// How far scripts may go beyond books and what they show (pcode/reach.h), and whose script it is that wants to.
#pragma once

#include "base/model/handlercache.h"
#include "pcode/reach.h"
#include "runtime/shared/environment.h"

#include <optional>
#include <span>
#include <string>

namespace runtime {

struct Call;

#pragma GCC visibility push(default)

// Which scripts the user doesn't trust:
//
//                                      one runs             one runs, or has sent for what the system does now
//     those of books from URLs         isScriptFromAfar     isForScriptFromAfar
//     in secure mode all others, too   isScriptUntrusted    isForUntrustedScript
//
// Started with "-SYS:NS" the reader lets books from URLs do what others do: then none is from afar, nor is any book.
bool isScriptFromAfar();
bool isForScriptFromAfar();
bool isScriptUntrusted();
bool isForUntrustedScript();
// Whether one runs that he trusts. It may be saving his work.
bool isScriptTrusted();
// isScriptFromAfar of a text that is run now. Unless a script of the user's own has left it, the page on show has it.
bool isTextFromAfar();

// The same of what belongs to a book.
bool isOfBookFromAfar(VALUE object);
bool isOfUntrustedBook(VALUE object);

void trustBooksFromAfar();
bool trustsBooksFromAfar();

// A line for texts that a script from afar hands over to be run later, when a page of another book may be on show. Its
// server follows.
constexpr char markOfTextFromAfar[] = "-- from a URL at ";

// Whoever it is, also the user. True: the script error says so.
bool refusedInSecureMode();
// A book that the user doesn't trust costs him no paper before he clicks or presses a key there. False: the script
// error says so.
bool mayPrint();

// Asks for a command, as OnBehalf::ofCommand.
bool mayReachByMessage(pcode::Reach reach, std::span<const VALUE> arguments);
bool mayCallLinkedFunction();

// What happens while this lives is not the doing of the script that runs now. Others that it leads to still are what
// they are.
class OnBehalf {
public:
    enum Whose { OfUser, OfBook, OfBookFromAfar };

    // With the file that the user himself has named, if it is one, or where the script from afar is from that has put
    // it off.
    explicit OnBehalf(Whose whose, std::string file = {}, Origin origin = {});
    ~OnBehalf();
    OnBehalf(const OnBehalf&) = delete;
    OnBehalf& operator=(const OnBehalf&) = delete;

    // Whose doing it is what happens now. Nothing: that of the script that runs.
    static std::optional<Whose> ofNow();
    // For messages that a script leaves to the system, to be sent later.
    static Whose ofRunningScript() { return isScriptFromAfar() ? OfBookFromAfar : OfBook; }
    // Whether the user himself has asked for what happens now, by name or in a dialog.
    static bool isUsersChoice();
    // The file that he has named for it. "": none.
    static std::string fileOfUser();
    // Whose script has put off what happens now. Its server is "": none from afar.
    static Origin origin();
    // Of the message that the system has sent last.
    static Whose ofMessage();
    // Of what the system does when no script takes a message, by the arguments with which it has come there.
    static Whose ofCommand(std::span<const VALUE> arguments);

private:
    const OnBehalf* const outer_;
    const SCRIPTCALLREC* const call_;  // the innermost one when this began
    const Whose whose_;
    const std::string file_;
    const Origin origin_;
};

// Lives while the system follows what is stored in a book. One from a URL gets no further by that than its scripts do,
// whoever has led to it.
class OnBehalfOfBook {
public:
    explicit OnBehalfOfBook(VALUE object);

private:
    std::optional<OnBehalf> book_;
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
    Call& sender_;
    SCRIPTCALLREC* const wish_;  // null: it was none of the user's
};

// Whether what the user does in that window is for a script: not in dialogs and other programs, if he doesn't trust it,
// nor in his own books and those of another server, if it came from a URL.
bool isWindowFor(OnBehalf::Whose script, HWND window);
// Whether a page from a URL has something done while the user is in a book of his own or of another server. A dialog
// would take what he types there, and seem to be that one's.
bool isUserWithOthers();
// Whether a dialog may come up now.
bool mayDialogOpen();
// Whether the running script may take him from one window to another. A book from a URL leaves him in his own until he
// comes.
bool mayScriptActivate(HWND before, HWND window);

#pragma GCC visibility pop

}
