// Running scripts from native code: the protected calls. Whatever a script does,
// each of them comes back with the machine as it was. Read environment.h for
// what the machine looks like inside.
//
// Scripts that run for long collect the heap. What the caller made before and needs
// afterwards belongs in a section of it (HeapSection), in which built-in routines are
// already. Arguments are safe, and results until CollectRuntimeGarbage.
//
// All of them belong to the user-interface thread.
#pragma once

#include "runtime/shared/environment.h"

namespace runtime {

#pragma GCC visibility push(default)

// Every protected call begins with it.
SCRIPTCALLREC* ScriptCallRecInit(SCRIPTCALLREC* record);

// Runs compiled code, which has been checked, until it returns its value.
// emptyValue after a script error; at level 0 the severity is 1 then.
VALUE PcodeRun(Addr32 code, SCRIPTCALLREC* record);

// Send a message and run what answers it. The result counts when the category is
// MessageGet or the system answered. emptyValue: nobody answered. After a script
// error ended the run at level 0, the severity is 1 and the caller resets it.
VALUE ScriptSendProtected(VALUE object, const VALUE* arguments, uint16_t count, uint16_t category, ScriptMessage symbol,
                          SCRIPTCALLREC* record);
VALUE ScriptSendProtectedByName(VALUE object, const VALUE* arguments, uint16_t count, uint16_t category,
                                const char* name, SCRIPTCALLREC* record);
// Bit 15 of the category: scripts of resources too.
VALUE ScriptSendProtectedEx(VALUE searchFrom, VALUE target, const VALUE* arguments, uint16_t count, uint16_t category,
                            const char* name, SCRIPTCALLREC* record);
// For callers that go on when a script error ends what they send: the severity is 1 then at any level.
VALUE ScriptSendNested(VALUE object, const VALUE* arguments, uint16_t count, uint16_t category, ScriptMessage symbol,
                       SCRIPTCALLREC* record);

// Counts the outermost runs in which a script had a part.
uint32_t scriptRunsEnded();

// The code that runs when no script answers a system message (0 to 318).
Addr32 BuiltinMsgSnippet(ScriptMessage message);

// A block of compiled code has moved, and a script may stand in it.
void PcodeRelocate(Addr32 from, Addr32 to, uint32_t length);

// Frees what neither scripts nor the runtime reach. The loop that waits for the user
// calls it when the heap's globalGrowth exceeds 32768.
void CollectRuntimeGarbage();

// What the script heap and extension libraries ask for:
//   0  collect                         1  a running handler moves, see HEAPCALLBACK
//   2  a system variable: key, handle  5  set one: key, value
ARG PLcallback(uint32_t operation, ARG first, ARG second);

// Older tools call it. It does nothing.
ARG ToolNotify(ARG, ARG);

#pragma GCC visibility pop

}
