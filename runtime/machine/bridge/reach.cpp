// Whether a script may go beyond books and what they show: the one place where routines and commands are refused to a
// guest's.

#include "runtime/shared/reach.h"

#include "generated/scriptmessage.h"
#include "pcode/routinecalls.h"
#include "platform/input.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/shared/home.h"
#include "runtime/shared/patience.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"

#include <algorithm>

using pcode::Reach;

namespace runtime {
namespace {

const OnBehalf* innermost = nullptr;
bool hasActed = false;  // the user, and no script has printed or led him elsewhere since

bool refuse(ScriptError inSecureMode)
{
    raiseError(SeverityNumber, environment.secureMode ? inSecureMode : ScriptError::NotForRemoteBook);
    return false;
}

bool mayGo(Reach reach)
{
    const bool isAtHome = reach < Reach::BringsIn || (reach == Reach::BringsIn && isHomeFolder());
    if (!environment.isGuests || isAtHome)
        return reach != Reach::Asks || mayHoldUp();
    return refuse(reach == Reach::Library ? ScriptError::PointerInSecureMode : ScriptError::NotInSecureMode);
}

// The machine's own code runs, and who has called it is on top: a script, or the system with a message that none takes.
bool isCalledByScript() { return topCall->code != &ownCode; }

bool isScriptOfBook() { return runningCode && runningCode != &ownCode && !OnBehalf::isUsersChoice(); }

// Whether scripts have only passed on what the system has sent, as for a menu.
bool isPassedOn(std::span<const VALUE> arguments)
{
    const SCRIPTCALLREC& sent = *environment.record;
    return sent.message != ScriptMessage::None && systemMessageOf(environment.message) == sent.message
        && std::ranges::equal(arguments, std::span(sent.arguments, sent.argumentCount));
}

}

bool isScriptUntrusted() { return environment.isGuests && isScriptOfBook(); }

bool isForUntrustedScript()
{
    const bool isSent = topCall > calls && isCalledByScript() && !OnBehalf::isUsersChoice();
    return environment.isGuests && (isScriptOfBook() || isSent);
}

bool isScriptTrusted() { return !environment.isGuests && isScriptOfBook(); }

bool refusedInSecureMode()
{
    if (environment.secureMode)
        raiseError(SeverityNumber, ScriptError::NotInSecureMode);
    return environment.secureMode;
}

void noteActOfUser() { hasActed = true; }
bool takeActOfUser() { return std::exchange(hasActed, false); }

bool mayPrint() { return !isForUntrustedScript() || takeActOfUser() || refuse(ScriptError::NotInSecureMode); }

bool mayReachByMessage(Reach reach, std::span<const VALUE> arguments)
{
    return (reach <= Reach::ByUser && OnBehalf::ofCommand(arguments) == OnBehalf::OfUser) || mayGo(reach);
}

CarryingOut::CarryingOut(std::span<const VALUE> arguments)
    : whose(OnBehalf::ofCommand(arguments)),
      wish_(isCalledByScript() && isPassedOn(arguments) ? environment.record : nullptr)
{
}

CarryingOut::~CarryingOut()
{
    if (wish_)
        wish_->message = {};
}

OnBehalf::OnBehalf(Whose whose, std::string file)
    : outer_(innermost), call_(environment.record), whose_(whose), file_(std::move(file))
{
    innermost = this;
}
OnBehalf::~OnBehalf() { innermost = outer_; }

bool OnBehalf::isUsersChoice()
{
    return innermost && innermost->call_ == environment.record && innermost->whose_ == OfUser;
}

std::string OnBehalf::fileOfUser() { return isUsersChoice() ? innermost->file_ : ""; }

OnBehalf::Whose OnBehalf::ofMessage()
{
    const SCRIPTCALLREC* const sent = environment.record;
    // Since it was sent, or since the system has begun to do something for it.
    const bool isKnown = innermost && sent && (innermost->call_ == sent->previous || innermost->call_ == sent);
    return isKnown ? innermost->whose_ : OfUser;
}

OnBehalf::Whose OnBehalf::ofCommand(std::span<const VALUE> arguments)
{
    return isCalledByScript() && !isPassedOn(arguments) ? OfBook : ofMessage();
}

bool isWindowFor(OnBehalf::Whose script, HWND window)
{
    return script == OnBehalf::OfUser || !environment.isGuests || ViewerFromWindow(window);
}

bool mayDialogOpen() { return !isForUntrustedScript() || (!state.makingRoom && mayHoldUp()); }

}

bool pcode::mayReach(Reach reach) { return runtime::mayGo(reach); }

bool pcode::isInputForScript() { return runtime::isWindowFor(runtime::OnBehalf::OfBook, platform::GetFocusOfUser()); }
