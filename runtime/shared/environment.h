// The machine that runs compiled scripts, as the rest of the runtime sees it.
// Read base/value/errors.h for the packet under the environment,
// base/value/message.h for messages, pcode/routinecalls.h for how a function
// becomes a built-in routine, runtime/machine/commands.h for what the system does by itself.
//
// The machine has a stack of its own in the address region, of 32-bit words,
// growing downward. A word is a VALUE, a number or an address (Addr32). A
// running handler's frame, in bytes from its frame pointer:
//
//     +0       frame of the caller
//     +4       address of the code to return to
//     +8       count word: bytes of arguments passed, and declared << 8
//     +12...   arguments, the first one lowest
//     below 0  local variables
//
// Handlers call handlers without leaving the machine's loop. Native code enters
// it through a protected call (protected.h), which puts a SCRIPTCALLREC on the
// native stack. These nest. A script error that ends a run throws ScriptUnwind,
// which the innermost protected call catches.
//
// A native routine gets its arguments where the script pushed them, answers a
// word, and reports a failure by recording a script error (raiseError); the
// machine looks at the severity after every call. It may enter the machine
// again. ScriptUnwind passes through it, so what it holds belongs in guards.
#pragma once

#include "base/value/heap.h"
#include "base/value/message.h"
#include "base/value/value.h"
#include "generated/scripterror.h"

#include <atomic>
#include <string>
#include <vector>

namespace runtime {

#pragma GCC visibility push(default)

// One for each protected call: what the machine gets back when it ends.
struct SCRIPTCALLREC {
    uint16_t level = 0;  // handlers running when it began
    SCRIPTCALLREC* previous = nullptr;
    Addr32 position = 0;         // where the script stood
    uint32_t translating16 = 0;  // see Environment
    uint16_t idleLevel = 0;
    uint32_t translating32 = 0;
    void* translationRecord = nullptr;
    NotificationRecord* events = nullptr;  // of messages sent during the call

    uint32_t* stack = nullptr;  // top of the machine's stack
    Addr32 frame = 0;

    ScriptMessage message{};           // one of the system's, that it has sent
    const VALUE* arguments = nullptr;  // of the message, with the caller
    uint16_t argumentCount = 0;
};

// Ends the runs of scripts up to the innermost protected call. Thrown by
// AbortToCurrentRecord only.
struct ScriptUnwind {};

enum SendOutcome : uint8_t {
    Unanswered = 0,
    AnsweredByScript = 1,
    AnsweredBySystem = 2,
    AnsweredByLibrary = 3,
    AnsweredBySharedScript = 4,
};

struct NamedValues;

// What the running scripts have in common, and the packet of all value
// functions that are called for them.
struct Environment : ENVPACKET {
    // Objects that scripts reach by a word. The compiler knows them by number:
    // 0 to 2 are currentBook, currentBackground and currentPage of the packet, 4 and
    // 6 its target and targetWindow.
    VALUE self = noValue;           // 3: owner of the running handler
    VALUE commandIt = emptyValue;   // 5: It of the command window
    VALUE spareObject = noValue;    // 7: compiled code can name it; no word of the language does
    VALUE currentViewer = noValue;  // 9

    // Where messages go when no object of the book answers, in this order. A
    // script forwards from one to the next: the object that was asked for its
    // parent last, and has none, tells where it stands.
    std::vector<VALUE> systemBooks;
    VALUE lastOrphan = emptyValue;

    // Settings of scripts.
    uint32_t suspendMessages = 0;     // sysSuspendMessages: only the system answers messages
    uint32_t suspend = 1;             // sysSuspend: errors end the script
    uint32_t suspendStackFull = 0;    // sysSuspendStackFull
    uint32_t mediaSuspend = 0;        // sysMediaSuspend
    VALUE numberFormat = emptyValue;  // sysNumberFormat, in the global frame

    bool noScripts = false;   // protected calls do nothing and answer 1
    bool secureMode = false;  // started with "-SYS:S"
    bool isGuests = false;    // no script is trusted in this reader (home.h)

    // Not 0 while the user asks to end the running scripts. Another thread writes it.
    static inline const std::atomic<uint8_t> neverBroken{0};
    const std::atomic<uint8_t>* breakByte = &neverBroken;

    // Errors. The severity in the packet tells whether one is pending.
    uint16_t sysErrorNumber = 0;
    bool errorPending = false;  // handed over for reporting, and the script still runs

    // Runs. `frame` of the packet is the level: how many handlers are running.
    SCRIPTCALLREC* record = nullptr;  // innermost protected call
    MSGPACKET message;                // the current one
    uint16_t idleLevel = 0;           // level at which the nearest modal loop waits
    bool scriptRan = false;           // a script answered, so the end of the run has to clean up
    bool outermost = false;
    uint8_t runMode = 0;          // who answers: SendOutcome
    uint8_t* reportTo = nullptr;  // where the next reported send leaves its outcome
    std::string methodName;       // that an object is asked to run

    // Window messages that are being sent as script messages, in the 16-bit and the 32-bit form.
    uint32_t translating16 = 0;
    uint32_t translating32 = 0;
    void* translationRecord = nullptr;

    // Where the running script stands. Up to date whenever native code runs.
    Addr32 position = 0;
    Addr32 framePointer = 0;
    uint32_t* stack = nullptr;

    NamedValues* systemVariables = nullptr;
};

extern Environment environment;

// The word of a script for the environment, which takes no address.
constexpr uint32_t environmentToken = 8;

// Gives the machine its stack. False: no memory.
bool startMachine();
void stopMachine();

#pragma GCC visibility pop

// The object that a script reaches by number 0 to 7.
inline VALUE& specialSlot(unsigned number)
{
    Environment& e = environment;
    VALUE* const slots[] = {&e.currentBook, &e.currentBackground, &e.currentPage,  &e.self,
                            &e.target,      &e.commandIt,         &e.targetWindow, &e.spareObject};
    return *slots[number & 7];
}

// Records a script error, unless one is pending: the first one is reported.
void raiseError(uint16_t severity, ErrorCode code, ErrorArgument argument = {});
// The same with a message that takes several arguments.
void raiseError(ErrorCode code, std::initializer_list<ErrorArgument> arguments);

}
