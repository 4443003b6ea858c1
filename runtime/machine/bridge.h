// From native code into scripts: messages, texts to run, the scripts of objects, and
// messages that wait for later. protected.h has the protected calls below them, and says
// which values are safe from the collection meanwhile.
#pragma once

#include "base/model/scripts.h"
#include "base/value/message.h"

#include <initializer_list>
#include <span>

namespace base {
struct ScriptRequest;
}

namespace runtime {

struct VIEWER;

// Who has a text run. The box of a script error asks.
enum class SpecialRun : uint16_t { None = 0, FromOutside = 1, Request = 5 };

// What became of a script that was to be stored.
enum class ScriptStored { Done = 0, NoRoom = 1, Refused = 2, NoNotifyHandlers = 3 };

// In the order in which the loop that waits for the user serves them.
enum class DeferredQueue : uint16_t {
    BeforeNextMessage = 2,  // all of them, before each window message
    Idle = 1,               // one, when no window message waits
    TopLevel = 3,           // one, when besides no script runs
};

#pragma GCC visibility push(default)

// Messages, each in a protected call of its own. Objects may be references or slots.

// When an error has ended the scripts, it has been shown and the severity is 1: the caller gives up
// what he was about to do, and calls ResetScriptError.
VALUE sendScriptMessage(VALUE object, ScriptMessage message, std::span<const VALUE> arguments = {},
                        MessageCategory category = MessageHandle);
VALUE sendScriptMessageByName(VALUE object, const char* name, std::span<const VALUE> arguments = {},
                              MessageCategory category = MessageHandle);
// The same, and no error is pending afterwards. False: there was one.
bool tellScripts(VALUE object, ScriptMessage message, std::span<const VALUE> arguments = {});

// What an extension asks for. The viewer, which may be null, is current meanwhile.
ARG RunScriptRequest(const ScriptRequest* request, VIEWER* viewer);

// Texts. They are compiled for the current book, and run with the current page as self and target.

// An expression. 0: the mistake is a script error, or with showErrors has been shown.
HGLOBAL CompileScriptText(const char* text, int showErrors);
// Its value. The block stays.
VALUE RunCompiledScript(HGLOBAL block);
void FreeCompiledScript(HGLOBAL block);

// Statements. 1: they were run.
int CompileAndRunText(const char* text, SpecialRun run, VALUE it);
// 1: no error is pending afterwards.
int RunScriptText(const char* text, SpecialRun run, VALUE it);
SpecialRun currentSpecialRun();

// The scripts of objects. noValue stands for the selection. Failures are script errors.

// Without a text the script is removed. 1: stored.
int CompileAndSetScript(VALUE object, const char* text);
ScriptStored SetObjectScriptData(VALUE object, SCRIPTDATA* script);
// The caller frees it (freeScriptData).
int ReadObjectScriptData(VALUE object, SCRIPTDATA* script);
// A new string. 1: there is no compiled code.
int GetObjectScriptText(VALUE* out, VALUE object);
// *oldNames: the text was written when some of today's words were not part of the language.
int GetObjectScriptTextEx(VALUE* out, VALUE object, uint32_t* oldNames);
int ExpandScriptText(VALUE* out, const void* compressed, uint32_t* oldNames);
// Whether scripts may use another book. If not, they are aborted.
int CheckBookScriptAccess(VALUE book);
// Asks for the passwords that guard the scripts of the object's book; with alsoToSave for that too.
int CheckScriptAccess(VALUE object, int alsoToSave);

// Messages that scripts have put off.

// Keeps one; queue 1 to 3.
int DeferCall(uint16_t argumentBytes, uint32_t queue, const char* name, VALUE target, const VALUE* arguments);
// How many wait.
size_t deferredCalls(DeferredQueue queue);
// Sends the oldest. 0: an error ended it, which has been reset.
int runOneDeferred(DeferredQueue queue);
void FreeDeferredCalls();

// Libraries that scripts have linked.

// Their paths as a new list; emptyValue when there are none.
VALUE LinkedLibraryNames();
void UnloadScriptDlls();

// The arguments of the handler that has this frame on the machine's stack, as a new list; emptyValue
// when there are none.
VALUE HandlerArgsToList(Addr32 frame);

#pragma GCC visibility pop

inline VALUE sendScriptMessage(VALUE object, ScriptMessage message, std::initializer_list<VALUE> arguments)
{
    return sendScriptMessage(object, message, std::span(arguments.begin(), arguments.size()));
}

inline bool tellScripts(VALUE object, ScriptMessage message, std::initializer_list<VALUE> arguments)
{
    return tellScripts(object, message, std::span(arguments.begin(), arguments.size()));
}

}
