// Conversations as scripts see them: the words that ask another program, and the messages in which
// another program's questions arrive.

#include "base/value/convert.h"
#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "pcode/routinecalls.h"
#include "platform/text.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/commands.h"
#include "runtime/machine/plainvalues.h"
#include "runtime/machine/remotetext.h"
#include "runtime/machine/routines.h"
#include "runtime/programs/dde.h"
#include "runtime/programs/remotecontrol.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/needs.h"
#include "util/messages.h"

namespace runtime {
namespace {

std::string textOfMessage(ScriptError message) { return messageText(int(message)); }

// Asking

DdeAddress addressOf(std::string_view topic, std::string_view application)
{
    // The routines here have the topic first, DdeAddress the application. Both are strings, so the
    // compiler wouldn't notice a swap.
    return {std::string(application), std::string(topic)};
}

// Leaves the result of a conversation where scripts look for it, in sysError: a word for the
// outcome, then the eight low bits of the status, the highest first.
void reportStatus(DdeStatus status)
{
    // The first row whose bits are all in the status wins. Busy includes ddeRefused, so it must
    // stand before the plain refusal, or a busy program would be reported as one that denied.
    // ddeAccepted is last, for what none of the others match.
    constexpr std::pair<DdeStatus, ScriptError> outcomes[] = {
        {ddeRefused | ddeBusy, ScriptError::RemoteBusy},  {ddeRefused, ScriptError::RemoteDenied},
        {ddeNoMemory, ScriptError::RemoteNoMemory},       {ddeNoServer, ScriptError::RemoteNoServer},
        {ddeInterrupted, ScriptError::RemoteInterrupted}, {ddeAccepted, ScriptError::RemoteOk},
    };
    endIfUserWants();  // he may have given up the wait
    ResetScriptError();
    const std::string outcome =
        textOfMessage(std::ranges::find_if(outcomes, [&](auto& o) { return (status & o.first) == o.first; })->second);
    // The shift binds before the &, so this is bit n alone, 0 or 1. A low byte of 5 is written as
    // 0, 0, 0, 0, 0, 1, 0, 1.
    const auto bit = [&](int n) { return status >> n & 1; };
    const std::string text = Format(textOfMessage(ScriptError::RemoteResult), outcome.substr(0, 31), bit(7), bit(6),
                                    bit(5), bit(4), bit(3), bit(2), bit(1), bit(0));
    // Without a word for the outcome, or when the string can't be made, setSystemError isn't
    // called. The error's number is handed back as it was; the text is what is new.
    if (VALUE error; !outcome.empty() && newString(&environment, &error, text))
        setSystemError(error, environment.sysErrorNumber);
}

void closeRemote(std::string_view topic, std::string_view application)
{
    DdeCloseConversations(addressOf(topic, application), DdeClose::Named);
}

void keepRemote(std::string_view topic, std::string_view application)
{
    DdeKeepConversation(addressOf(topic, application));
}

void executeRemote(std::string_view topic, std::string_view application, std::string_view command)
{
    reportStatus(DdeExecute(addressOf(topic, application), std::string(command)));
}

// A failure shows in sysError, not in the value: that is whatever DdeRequest has put into the
// text, which starts out empty.
VALUE getRemote(std::string_view topic, std::string_view application, std::string_view item)
{
    std::string text;
    reportStatus(DdeRequest(addressOf(topic, application), std::string(item), &text));
    return textValue(text);
}

void setRemote(std::string_view topic, std::string_view application, std::string_view value, std::string_view item)
{
    // Item and value change places on the way: DdePoke wants the item first.
    reportStatus(DdePoke(addressOf(topic, application), std::string(item), std::string(value)));
}

// Answering

struct RemoteRequest {
    ScriptMessage kind;  // None once it is answered
    // Belongs to the caller of the callback, so a RemoteRequest must not outlive
    // sendRemoteMessage.
    DdeQuestion& question;

    // Replies once at most. kind becomes None with the first answer, so when a script has used
    // respondRemote and the default command runs after it, the second answer goes nowhere.
    void answer(DdeStatus status, const std::optional<std::string>& text = {})
    {
        if (std::exchange(kind, ScriptMessage::None) != ScriptMessage::None)
            question.reply(status, text);
    }
};

// The innermost.
RemoteRequest* request = nullptr;

void sendRemoteMessage(DdeQuestion& question, ScriptMessage kind, std::initializer_list<const char*> texts)
{
    // Lives on the stack while the scripts run. If another question comes in meanwhile, request
    // points to that one until it is done, and then to this one again.
    RemoteRequest asked{kind, question};
    const Replaced current(request, &asked);
    // respondRemote prefers awaitedAnswer to request. Left in place, it would catch the answer
    // that is meant for this question.
    const Replaced<std::optional<std::string>*> notByAutomation(awaitedAnswer, nullptr);
    tellPageFromOutside(kind, texts);
}

// A word, then the bits of the return code from the highest down.
DdeStatus statusOfList(VALUE list)
{
    constexpr int codeBits = 8;
    // Stays so for an empty list and for a first word that is neither of the two known ones. Case
    // doesn't matter in the comparison.
    DdeStatus status = ddeRefused;
    int place = 0;
    const bool isRead = ForEachListItem(list, [&](VALUE item) {
        if (place++ == 0) {
            const std::string word = textOfValue(item);
            if (lstrcmpi(word, textOfMessage(ScriptError::RemoteOk)) == 0)
                status = ddeAccepted;
            else if (lstrcmpi(word, textOfMessage(ScriptError::RemoteBusy)) == 0)
                status = ddeRefused | ddeBusy;
        } else if (CDatum bit; place <= 1 + codeBits) {
            // A bit that can't be read as a number ends the walk, and the whole answer becomes a
            // plain refusal, even if the word before it was the one for accepted.
            if (!VALUEasC(&environment, TypeCode::Long, &bit, item))
                return false;
            // place is already one ahead: the first bit has place 2 and goes to 9 - 2 = 7, the
            // eighth has place 9 and goes to 0. So 0,0,0,0,0,1,0,1 after the word gives 5. Any
            // number but 0 counts as 1, and items after the eighth bit are passed over.
            status |= DdeStatus((bit.number != 0) << (1 + codeBits - place));
        }
        return true;
    });
    return isRead ? status : ddeRefused;
}

void respondRemote(VALUE statusList, VALUE value)
{
    // There are two who may be waiting: a conversation, by request, or automation, by
    // awaitedAnswer.
    if (!request && !awaitedAnswer)
        return raiseError(SeverityNumber, ScriptError::NoRemoteRequest);
    // noValue stands for an answer without a value. Turning a value into text can fail, and then
    // nobody is answered yet.
    const std::string text = value == noValue ? "" : textOfValue(value);
    if (environment.severity)
        return;
    const DdeStatus status = statusOfList(statusList);
    const bool tells = !(status & ddeRefused) && value != noValue;
    // request can't be null in this branch, after the check at the top. Automation gets a text and
    // no status: a refusal reaches it as an empty string. There too the first answer stays.
    if (!awaitedAnswer)
        request->answer(status, tells ? std::optional(text) : std::nullopt);
    else if (!*awaitedAnswer)
        *awaitedAnswer = tells ? text : "";
}

// False as well for a question that is answered already, and for a message that a script has sent
// by itself while no question of that kind is open.
bool isToAnswer(ScriptMessage kind) { return request && request->kind == kind; }

// Call it only after isToAnswer, for it uses request unchecked. When the work has failed, the
// error is cleared, the question stays unanswered and the command returns 0.
uint32_t answerWhen(bool isDone, DdeStatus status = ddeAccepted, const std::optional<std::string>& text = {})
{
    if (isDone)
        request->answer(status, text);
    else
        ResetScriptError();
    return isDone;
}

uint32_t remoteCommandDefault(const CommandCall& call)
{
    // The order of the conditions matters: the text is run only when there is an open question of
    // this kind. Should it call respondRemote itself, the answer given afterwards has no effect.
    return !call.arguments.empty() && isToAnswer(ScriptMessage::RemoteCommand)
        && answerWhen(RunScriptText(textOfValue(call.argument(0)).c_str(), SpecialRun::FromOutside, emptyValue));
}

uint32_t remoteGetDefault(const CommandCall& call)
{
    if (call.arguments.empty() || !isToAnswer(ScriptMessage::RemoteGet))
        return 0;
    const VALUE result = evaluateFromOutside(textOfValue(call.argument(0)));
    // No value and no error: the other program is refused. With an error, answerWhen leaves the
    // question open.
    if (result == noValue)
        return answerWhen(!environment.severity, ddeRefused);
    // On a line of its own because it may raise an error, which the check of severity has to see.
    // Among the arguments of one call the order wouldn't be certain.
    const std::string text = textOfValue(result);
    return answerWhen(!environment.severity, ddeAccepted, text);
}

uint32_t remoteSetDefault(const CommandCall& call)
{
    return call.arguments.size() == 2 && isToAnswer(ScriptMessage::RemoteSet)
        && answerWhen(assignFromOutside(textOfValue(call.argument(0)), call.argument(1)));
}

}

BUILTIN(CloseRemote, closeRemote)
BUILTIN(ExecuteRemote, executeRemote)
BUILTIN(GetRemote, getRemote)
BUILTIN(KeepRemote, keepRemote)
BUILTIN(RespondRemote, respondRemote)
BUILTIN(SetRemote, setRemote)

COMMAND(RemoteCommand, remoteCommandDefault)
COMMAND(RemoteGet, remoteGetDefault)
COMMAND(RemoteSet, remoteSetDefault)

DdeCallbacks remoteMessageCallbacks()
{
    // In the order of the members of DdeCallbacks: command, get, set. The texts are lent for the
    // length of the call.
    return {
        [](DdeQuestion& question, const std::string& command) {
            sendRemoteMessage(question, ScriptMessage::RemoteCommand, {command.c_str()});
        },
        [](DdeQuestion& question, const std::string& item) {
            sendRemoteMessage(question, ScriptMessage::RemoteGet, {item.c_str()});
        },
        [](DdeQuestion& question, const std::string& item, const std::string& value) {
            sendRemoteMessage(question, ScriptMessage::RemoteSet, {item.c_str(), value.c_str()});
        },
    };
}

}
