// Whether a script may go beyond books and what they show: the one place where routines and commands are refused in
// secure mode, and to books that came from a URL.

#include "runtime/shared/reach.h"

#include "base/model/store.h"
#include "generated/scriptmessage.h"
#include "pcode/routinecalls.h"
#include "platform/attention.h"
#include "platform/input.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/shared/patience.h"
#include "runtime/shared/servers.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"
#include "runtime/shared/visit.h"
#include "runtime/shared/visitsettings.h"

#include <algorithm>

using pcode::Reach;

namespace runtime {
namespace {

enum class FromAfar : uint8_t { Open, OnItsPages, InMainWindow, UntilClosed, Refused };

struct Rule {
    Reach reach;
    ScriptError inSecureMode = ScriptError::None;  // None: open
    FromAfar fromAfar = FromAfar::Open;
};

constexpr Rule rules[] = {
    {Reach::Inside},
    {Reach::OnShow, ScriptError::None, FromAfar::OnItsPages},
    {Reach::OnMain, ScriptError::None, FromAfar::InMainWindow},
    {Reach::Computes, ScriptError::PointerInSecureMode},
    {Reach::Asks, ScriptError::NotInSecureMode, FromAfar::UntilClosed},
    {Reach::BringsIn, ScriptError::None, FromAfar::Refused},
    {Reach::ByUser, ScriptError::NotInSecureMode, FromAfar::Refused},
    {Reach::Outside, ScriptError::NotInSecureMode, FromAfar::Refused},
    {Reach::Library, ScriptError::PointerInSecureMode, FromAfar::Refused},
};
static_assert([] {
    for (size_t n = 0; n < std::size(rules); n++)
        if (size_t(rules[n].reach) != n)
            return false;
    return true;
}());

bool areBooksFromAfarTrusted = false;
const OnBehalf* innermost = nullptr;

bool isFromAfar(const Code* code) { return code && code != &ownCode && code->isFromAfar; }

bool isOpenFromAfar(FromAfar rule)
{
    return areBooksFromAfarTrusted || rule == FromAfar::Open
        || (rule == FromAfar::OnItsPages && isOfItsServer(environment.currentPage))
        || (rule == FromAfar::InMainWindow && isOfItsServer(mainViewer().bookRef))
        || (rule == FromAfar::UntilClosed && mayHoldUp());
}

bool mayGo(Reach reach, const auto& isFromAfar)
{
    const Rule& rule = rules[size_t(reach)];
    ScriptError refusal = environment.secureMode ? rule.inSecureMode : ScriptError::None;
    if (refusal == ScriptError::None && !isOpenFromAfar(rule.fromAfar) && isFromAfar())
        refusal = ScriptError::NotForRemoteBook;
    if (refusal != ScriptError::None)
        raiseError(SeverityNumber, refusal);
    return refusal == ScriptError::None;
}

// The machine's own code runs, and who has called it is on top: a script, or the system with a message that none takes.
bool isCalledByScript() { return topCall->code != &ownCode; }

// The call that has sent the message, whoever has forwarded it since.
Call& callOfSender()
{
    Call* call = topCall;
    while (call->code != &ownCode && call->next[-1].op == pcode::OP_CALL_LOCAL_WITH_ARGS)
        --call;
    return *call;
}

// Whether the message comes from a script from afar, whoever has forwarded it since. What the user's own scripts have
// sent one from afar only hands on: once, without arguments that it could have changed, and for a page of his own.
bool isSentFromAfar()
{
    const Call& sender = callOfSender();
    const bool isBySystem = sender.code == &ownCode;
    const bool isHandedOn = !isBySystem && !sender.carriedOut
        && argumentWords(loadNumber<uint32_t>(topCall->frame + 8)) == 0 && !isOfBookFromAfar(environment.currentPage);
    return (isBySystem ? OnBehalf::ofMessage() == OnBehalf::OfBookFromAfar : isFromAfar(sender.code))
        || (!isHandedOn && std::ranges::any_of(&sender + 1, topCall + 1, isFromAfar, &Call::code));
}

bool isScriptOfBook() { return runningCode && runningCode != &ownCode && !OnBehalf::isUsersChoice(); }

// The one that the window is a part of.
const VIEWER* viewerAround(HWND window)
{
    const VIEWER* const viewer = ViewerFromWindow(window);
    return viewer || !(GetWindowLong(window, GWL_STYLE) & WS_CHILD) ? viewer : viewerAround(GetParent(window));
}

// Whose pages he has before him there.
const VIEWER* viewerReadIn(HWND window)
{
    const VIEWER* const viewer = viewerAround(window);
    return viewer && state.previewed && isMainViewer(*viewer) ? state.previewed : viewer;
}

// Whether scripts have only passed on what the system has sent, as for a menu.
bool isPassedOn(std::span<const VALUE> arguments)
{
    const SCRIPTCALLREC& sent = *environment.record;
    return sent.message != ScriptMessage::None && systemMessageOf(environment.message) == sent.message
        && std::ranges::equal(arguments, std::span(sent.arguments, sent.argumentCount));
}

}

bool isScriptFromAfar()
{
    const std::optional<OnBehalf::Whose> whose = OnBehalf::ofNow();
    return whose ? whose == OnBehalf::OfBookFromAfar : isFromAfar(runningCode);
}

bool isForScriptFromAfar()
{
    return isScriptFromAfar()
        || (topCall > calls && !topCall->isForOwnPage && !OnBehalf::isUsersChoice() && isSentFromAfar());
}

bool isScriptUntrusted() { return isScriptFromAfar() || (environment.secureMode && isScriptOfBook()); }

bool isForUntrustedScript()
{
    const bool isSent = topCall > calls && environment.secureMode && isCalledByScript();
    return isSent || isScriptUntrusted() || isForScriptFromAfar();
}

bool isScriptTrusted() { return isScriptOfBook() && !isScriptUntrusted(); }

bool isTextFromAfar()
{
    const bool isUsersOwn = OnBehalf::ofNow() == OnBehalf::OfBook;
    return isScriptFromAfar() || (!isUsersOwn && isOfBookFromAfar(environment.currentPage));
}

bool isOfBookFromAfar(VALUE object) { return !areBooksFromAfarTrusted && CdbIsBookRemote(object); }
bool isOfUntrustedBook(VALUE object) { return environment.secureMode || isOfBookFromAfar(object); }

void trustBooksFromAfar() { areBooksFromAfarTrusted = true; }
bool trustsBooksFromAfar() { return areBooksFromAfarTrusted; }

bool refusedInSecureMode()
{
    if (environment.secureMode)
        raiseError(SeverityNumber, ScriptError::NotInSecureMode);
    return environment.secureMode;
}

bool mayPrint()
{
    const bool isWanted = !isForUntrustedScript() || (!isUserWithOthers() && takeActOnVisit());
    if (!isWanted)
        raiseError(SeverityNumber,
                   environment.secureMode ? ScriptError::NotInSecureMode : ScriptError::NotForRemoteBook);
    return isWanted;
}

bool mayReachByMessage(Reach reach, std::span<const VALUE> arguments)
{
    const OnBehalf::Whose whose = OnBehalf::ofCommand(arguments);
    if (reach == Reach::ByUser && whose == OnBehalf::OfUser)
        return true;
    const bool isFromAfar = whose == OnBehalf::OfBookFromAfar;
    if (isFromAfar)
        keepSettingsApart();
    return mayGo(reach, [&] { return isFromAfar; });
}

OnBehalfOfBook::OnBehalfOfBook(VALUE object)
{
    if (CdbIsBookRemote(object))
        book_.emplace(OnBehalf::OfBookFromAfar, "", originOfBook(object));
}

CarryingOut::CarryingOut(std::span<const VALUE> arguments)
    : whose(OnBehalf::ofCommand(arguments)),
      sender_(callOfSender()),
      wish_(isCalledByScript() && isPassedOn(arguments) ? environment.record : nullptr)
{
    topCall->isForOwnPage = whose != OnBehalf::OfBookFromAfar && !isOfBookFromAfar(environment.currentPage);
}

CarryingOut::~CarryingOut()
{
    sender_.carriedOut = true;
    if (wish_)
        wish_->message = {};
}

bool mayCallLinkedFunction()
{
    return mayGo(Reach::Library, [] {
        return isCalledByScript() ? isFromAfar(topCall->code) : OnBehalf::ofMessage() == OnBehalf::OfBookFromAfar;
    });
}

OnBehalf::OnBehalf(Whose whose, std::string file, Origin origin)
    : outer_(innermost),
      call_(environment.record),
      whose_(whose == OfBookFromAfar && areBooksFromAfarTrusted ? OfBook : whose),
      file_(std::move(file)),
      origin_(origin.server.empty() ? OnBehalf::origin() : std::move(origin))
{
    innermost = this;
}
OnBehalf::~OnBehalf() { innermost = outer_; }

std::optional<OnBehalf::Whose> OnBehalf::ofNow()
{
    return innermost && innermost->call_ == environment.record ? std::optional(innermost->whose_) : std::nullopt;
}

bool OnBehalf::isUsersChoice() { return ofNow() == OfUser; }

std::string OnBehalf::fileOfUser() { return isUsersChoice() ? innermost->file_ : ""; }

Origin OnBehalf::origin() { return innermost ? innermost->origin_ : Origin(); }

OnBehalf::Whose OnBehalf::ofMessage()
{
    const SCRIPTCALLREC* const sent = environment.record;
    // Since it was sent, or since the system has begun to do something for it.
    const bool isKnown = innermost && sent && (innermost->call_ == sent->previous || innermost->call_ == sent);
    return isKnown ? innermost->whose_ : OfUser;
}

OnBehalf::Whose OnBehalf::ofCommand(std::span<const VALUE> arguments)
{
    if (isCalledByScript() && !isPassedOn(arguments))
        return isSentFromAfar() ? OfBookFromAfar : OfBook;
    // What the user wanted of a page from afar he didn't want of his own, which a script there may have shown in
    // between.
    const bool isForPageThatWent =
        isOfBookFromAfar(environment.message.target) && !isOfBookFromAfar(environment.currentPage);
    return isForPageThatWent ? OfBookFromAfar : ofMessage();
}

bool isWindowFor(OnBehalf::Whose script, HWND window)
{
    const bool isFromAfar = script == OnBehalf::OfBookFromAfar;
    if (script == OnBehalf::OfUser || (!environment.secureMode && !isFromAfar))
        return true;
    const VIEWER* const viewer = ViewerFromWindow(window);
    return viewer && (!isFromAfar || isOfItsServer(viewer->pageRef));
}

bool isUserWithOthers()
{
    if (!isForScriptFromAfar())
        return false;
    const HWND here = GetFocusOfUser();
    const VIEWER* const viewer = viewerReadIn(here ? here : FocusOnReturn());
    return viewer && !isOfItsServer(viewer->pageRef);
}

bool mayDialogOpen() { return !isForUntrustedScript() || (!isUserWithOthers() && !state.makingRoom && mayHoldUp()); }

bool mayScriptActivate(HWND before, HWND window)
{
    const VIEWER *const from = viewerReadIn(before), *const to = viewerReadIn(window);
    const bool isQuestion = !to && !(GetWindowLong(window, GWL_EXSTYLE) & WS_EX_TOOLWINDOW);
    const auto isForScript = [](const VIEWER* viewer) {
        return !viewer || isWindowFor(OnBehalf::ofRunningScript(), viewer->hwndFrame);
    };
    return isQuestion || from == to || (isForScript(from) && isForScript(to));
}

}

bool pcode::mayReach(Reach reach) { return runtime::mayGo(reach, runtime::isScriptFromAfar); }

bool pcode::isInputForScript()
{
    return runtime::isWindowFor(runtime::OnBehalf::ofRunningScript(), platform::GetFocusOfUser());
}
