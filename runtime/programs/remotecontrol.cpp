// Script text from another program. Nothing of it runs in a guest's reader, and a name is never more than a name.

#include "runtime/programs/remotecontrol.h"

#include "base/model/store.h"
#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "platform/text.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/commands.h"
#include "runtime/machine/remotetext.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/errorbox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"

namespace runtime {
namespace {

// What compiles as one expression carries no second statement, unless a comment swallows the rest.
bool isOneReference(const std::string& name)
{
    bool isQuoted = false;
    for (size_t at = 0; at < name.size(); at++) {
        // The second byte of a letter may look like a quote.
        if (IsDBCSLeadByte(uint8_t(name[at])) && uint8_t(name[at + 1]) >= ' ') {
            at++;
            continue;
        }
        isQuoted ^= name[at] == '"' || name[at] == '\x93' || name[at] == '\x94';
        if (uint8_t(name[at]) < ' ' || (!isQuoted && (name[at] == ';' || name.compare(at, 2, "--") == 0))) {
            raiseError(SeverityText, ScriptError::InvalidParameter, name.c_str());
            return false;
        }
    }
    const HGLOBAL expression = CompileScriptText(name.c_str(), false);
    FreeCompiledScript(expression);
    return expression != 0;
}

// A handler that has forwarded the text goes on, also when that was wrong.
uint32_t withoutError(bool isDone)
{
    ResetScriptError();
    return isDone;
}

uint32_t OleRemoteCommandDefault(const CommandCall& call)
{
    return !call.arguments.empty()
        && withoutError(RunScriptText(textOfValue(call.argument(0)).c_str(), SpecialRun::FromOutside, emptyValue));
}

uint32_t OleRemoteGetDefault(const CommandCall& call)
{
    if (!awaitedAnswer || *awaitedAnswer)
        return 0;
    const VALUE result = evaluateFromOutside(textOfValue(call.argument(0)));
    if (result != noValue)
        *awaitedAnswer = textOfValue(result);
    return withoutError(result != noValue);
}

uint32_t OleRemoteSetDefault(const CommandCall& call)
{
    return call.arguments.size() >= 2
        && withoutError(assignFromOutside(textOfValue(call.argument(0)), call.argument(1)));
}

std::string answerOfPage(ScriptMessage message, std::initializer_list<const char*> texts)
{
    std::optional<std::string> answer;
    const Replaced waiting(awaitedAnswer, &answer);
    tellPageFromOutside(message, texts);
    return answer.value_or("");
}

}

void tellPageFromOutside(ScriptMessage message, std::initializer_list<const char*> texts)
{
    if (environment.isGuests || state.starting || state.quitting)
        return;
    // A mistake is for whoever has sent it. Here nobody may sit who could close a box.
    const Replaced hidden(errorsStayHidden, true);
    const HeapSection section(environment.heap);
    std::vector<VALUE> arguments;
    for (const char* const text : texts)
        if (!newString(&environment, &arguments.emplace_back(), text ? text : "")) {
            ResetScriptError();
            return;
        }
    // An error ends the scripts up to here, and no further: an outside library lies between.
    const Replaced idle(environment.idleLevel, uint16_t{environment.frame});
    const CurrentViewerKept viewer;  // of a script that waits for the other program itself
    tellScripts(*Reference(CdbRefVALUE(environment.currentPage)), message, arguments);
}

VALUE evaluateFromOutside(const std::string& expression)
{
    const HGLOBAL block = CompileScriptText(expression.c_str(), 0);
    const AtExit freeIt([&] { FreeCompiledScript(block); });
    const VALUE result = block ? RunCompiledScript(block) : noValue;
    return environment.severity ? noValue : result;
}

bool assignFromOutside(const std::string& name, VALUE value)
{
    return isOneReference(name) && RunScriptText(("set " + name + " to it").c_str(), SpecialRun::FromOutside, value);
}

COMMAND(OleRemoteCommand, OleRemoteCommandDefault)
COMMAND(OleRemoteGet, OleRemoteGetDefault)
COMMAND(OleRemoteSet, OleRemoteSetDefault)

void OleRemoteCommandCallback(const char* text) { answerOfPage(ScriptMessage::OleRemoteCommand, {text}); }

std::string OleRemoteGetCallback(const char* text) { return answerOfPage(ScriptMessage::OleRemoteGet, {text}); }

void OleRemoteSetCallback(const char* name, const char* value)
{
    answerOfPage(ScriptMessage::OleRemoteSet, {name, value});
}

}
