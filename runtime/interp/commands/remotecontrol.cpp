// Script text from another program. Nothing of it runs in secure mode, and a name is never more than a name.

#include "runtime/interp/remotecontrol.h"

#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "platform/text.h"
#include "runtime/interp/bridge.h"
#include "runtime/interp/commands.h"
#include "runtime/interp/needs.h"
#include "runtime/interp/routines.h"

namespace interp {

namespace {

// Of the request that waits for a value.
std::span<char> resultBuffer;

// A null text is passed on as an empty one. If a string can't be made, the error is cleared and no
// message is sent at all.
void tellPage(ScriptMessage message, std::initializer_list<const char*> texts)
{
    const HeapSection section(environment.heap);
    std::vector<VALUE> arguments;
    for (const char* const text : texts)
        if (!newString(&environment, &arguments.emplace_back(), text ? text : "")) {
            ResetScriptError();
            return;
        }
    // An error ends the scripts up to here, and no further: an outside library lies between.
    const Replaced idle(environment.idleLevel, uint16_t{environment.frame});
    TellScripts(*Reference(CdbRefVALUE(environment.currentPage)), message, arguments);
}

uint32_t OleRemoteCommandDefault(const CommandCall& call)
{
    if (call.arguments.empty() || refusedInSecureMode())
        return 0;
    // The error is cleared after the run, so the number is all that the caller learns of a
    // failure.
    const int done = RunScriptText(textOfValue(call.argument(0)).c_str(), SpecialRun::FromOutside, emptyValue);
    ResetScriptError();
    return uint32_t(done);
}

uint32_t OleRemoteGetDefault(const CommandCall& call)
{
    // Set by OleRemoteGetCallback while its request waits. With an empty buffer there is nowhere
    // to put a value, and nothing is compiled.
    const std::span<char> buffer = resultBuffer;
    if (buffer.empty() || refusedInSecureMode())
        return 0;
    // A failure further down thus leaves an empty text, not what the buffer held before.
    buffer[0] = 0;
    const HGLOBAL expression = CompileScriptText(textOfValue(call.argument(0)).c_str(), true);
    // Runs on every way out, after the result has been copied as text.
    const AtExit freeIt([&] { FreeCompiledScript(expression); });
    const VALUE result = expression ? RunCompiledScript(expression) : noValue;
    // Covers text that didn't compile as well as a run that failed.
    if (result == noValue || environment.severity)
        return 0;
    CopyText(buffer.data(), buffer.size(), textOfValue(result));
    return 1;
}

// What compiles as one expression carries no second statement, unless a comment swallows the rest.
bool isOneReference(const std::string& name)
{
    // Each quotation mark switches isQuoted. So field "a;b" gets through this loop, while a;b and
    // a--b are refused. Control characters, line breaks among them, are refused even within
    // quotes. The cast keeps bytes above 127 from counting as negative and so as control
    // characters.
    bool isQuoted = false;
    for (size_t at = 0; at < name.size(); at++) {
        isQuoted ^= name[at] == '"';
        if (uint8_t(name[at]) < ' ' || (!isQuoted && (name[at] == ';' || name.compare(at, 2, "--") == 0))) {
            raiseError(SeverityText, ScriptError::InvalidParameter, name.c_str());
            return false;
        }
    }
    // Compiled only to see whether it can be, and not run. After the release just the handle's
    // value is compared.
    const HGLOBAL expression = CompileScriptText(name.c_str(), false);
    FreeCompiledScript(expression);
    return expression != 0;
}

uint32_t OleRemoteSetDefault(const CommandCall& call)
{
    if (call.arguments.size() < 2 || refusedInSecureMode())
        return 0;
    const std::string name = textOfValue(call.argument(0));
    // The name is checked before it becomes part of a statement: field "a" gives set field "a" to
    // it. The value isn't put into the text but handed over beside it, so it is not parsed as
    // script.
    return isOneReference(name)
        && RunScriptText(("set " + name + " to it").c_str(), SpecialRun::FromOutside, call.argument(1));
}

}

}

using namespace interp;

COMMAND(174, OleRemoteCommandDefault)
COMMAND(175, OleRemoteGetDefault)
COMMAND(176, OleRemoteSetDefault)

void OleRemoteCommandCallback(const char* text) { tellPage(ScriptMessage::OleRemoteCommand, {text}); }

void OleRemoteGetCallback(const char* text, std::span<char> result)
{
    // Must stay in place until tellPage returns, for OleRemoteGetDefault writes straight into this
    // buffer.
    const Replaced waiting(resultBuffer, result);
    tellPage(ScriptMessage::OleRemoteGet, {text});
}

// The order matters: OleRemoteSetDefault takes argument 0 as the name and argument 1 as the value.
void OleRemoteSetCallback(const char* name, const char* value) { tellPage(ScriptMessage::OleRemoteSet, {name, value}); }
