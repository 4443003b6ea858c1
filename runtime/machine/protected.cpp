// Protected calls: native code runs scripts, and gets the machine back as it was.

#include "runtime/machine/protected.h"

#include "common/guards.h"
#include "runtime/machine/collect.h"
#include "runtime/machine/dispatch.h"
#include "runtime/machine/errors.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

using namespace pcode;

namespace runtime {
namespace {

// Scripts that call native code that runs scripts nest on the native stack too,
// which has 8 MB.
constexpr size_t nativeRoom = 4 << 20;
uintptr_t nativeTop = 0;

// Fills the record and makes it the innermost one, for the length of a call. What the
// caller made in a section of the heap stays safe, but the scripts begin without one:
// they may run for long. However they end, even amid "in ... end", the caller goes on in his own
// viewer.
class ProtectedCall {
public:
    explicit ProtectedCall(SCRIPTCALLREC& record) : record_(record), caller_(topCall), code_(runningCode)
    {
        Environment& env = environment;
        VLHeapSaveCritSect(env.heap, &section_);
        const HeapSectionRecord none{0, section_.count};
        VLHeapRestoreCritSect(env.heap, &none);
        countChangeOfValue();  // the store may be in the middle of one
        record.level = env.frame;
        record.previous = env.record;
        record.position = env.position;
        record.translating16 = env.translating16;
        record.translating32 = env.translating32;
        record.translationRecord = env.translationRecord;
        record.idleLevel = env.idleLevel;
        record.events = nullptr;
        record.stack = env.stack;
        record.frame = env.framePointer;
        env.record = &record;
        const auto here = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
        if (!record.previous)
            nativeTop = here;
        fits_ = nativeTop - here < nativeRoom;
    }

    ~ProtectedCall() { restore(); }
    ProtectedCall(const ProtectedCall&) = delete;
    ProtectedCall& operator=(const ProtectedCall&) = delete;

    void restore()
    {
        if (restored_)
            return;
        restored_ = true;
        Environment& env = environment;
        VLHeapRestoreCritSect(env.heap, &section_);
        env.record = record_.previous;
        env.position = record_.position;
        env.translating16 = record_.translating16;
        env.translating32 = record_.translating32;
        env.translationRecord = record_.translationRecord;
        env.idleLevel = record_.idleLevel;
        env.stack = record_.stack;
        env.framePointer = record_.frame;
        topCall = caller_;
        runningCode = code_;
        viewer_.restore();
        if (record_.events)
            releaseEventRecords(&record_);
    }

    // After an error has ended the run: the heap's frames are gone already.
    void restoreAfterUnwind()
    {
        forgetSharedSlots(uint16_t(environment.frame + 1));
        restore();
    }

    // Whether there is room for the call.
    bool fits() const
    {
        if (fits_)
            return true;
        raiseError(SeverityNumber, ScriptError::NestedTooDeeply);
        return false;
    }

private:
    SCRIPTCALLREC& record_;
    Call* caller_;
    Code* code_;
    const CurrentViewerKept viewer_;
    HeapSectionRecord section_;
    const Replaced<bool> anyChange_{bookChanges.onlyValues, false};
    bool fits_ = false;
    bool restored_ = false;
};

// Puts the call on the stack and runs it to its end.
uint32_t enter(Addr32 target, const VALUE* arguments, uint16_t count, bool wantsValue)
{
    Place place;
    if (isOwnCode(target))
        place = findPlace(target);
    else if (Code* const code = target ? codeAt(target) : nullptr)
        place = {code, code->instructions.data()};
    // The count word holds no more.
    constexpr uint16_t mostArguments = 63;
    if (!place.next || count > mostArguments) {
        raiseError(SeverityNumber, ScriptError::Internal);
        return emptyValue.word;
    }
    uint32_t* sp = environment.stack;
    if (AddrOf(sp) - environment.stackLimit <= reservedBytes || topCall == calls + callLimit - 1) {
        raiseError(SeverityNumber, ScriptError::NestedTooDeeply);
        return emptyValue.word;
    }
    sp -= count;
    std::copy_n(arguments, count, reinterpret_cast<VALUE*>(sp));
    *--sp = 4u * count | 4u * count << 8;
    const Instruction* const end = wantsValue ? exitWithValue() : exitWithoutValue();
    *--sp = ownCode.addressOf(end);
    auto* const frame = static_cast<uint8_t*>(PtrOf(environment.framePointer));
    *++topCall = {end, &ownCode, frame, wantsValue};
    try {
        return run(place, sp, frame);
    } catch (const std::bad_alloc&) {
        // Nobody knows how far the script has come, so it ends, whatever it does with errors.
        raiseError(SeverityNumber, ScriptError::NoMemory);
        ReportScriptError();
        CDBsetPLErr(&environment, SeverityAbort, ScriptError::None);
        AbortToCurrentRecord();
    }
    return emptyValue.word;
}

// A routine that runs scripts may make other values before it looks at the result. Until
// it returns, the result lies on the machine's stack, where the collection finds it.
VALUE keepForCaller(VALUE result)
{
    if (isImmediate(result))
        return result;
    if (topCall > calls)
        *--environment.stack = result.word;
    else
        keepUntilIdle(result);
    return result;
}

uint32_t runsEnded = 0;

void endScripts()
{
    runsEnded++;
    environment.scriptRan = false;
    EndOutermostRun();
}

// The outermost run was ended by an error: its caller has to hear of it.
void reportAbort()
{
    endScripts();
    environment.severity = SeverityAbort;
}

bool isSystemAnswer(const MSGPACKET& packet) { return isOwnCode(packet.code); }

template<class Send> VALUE sendMessage(const VALUE* arguments, uint16_t count, SCRIPTCALLREC* record, Send send)
{
    Environment& env = environment;
    ProtectedCall call(*record);
    if (!call.fits())
        return emptyValue;
    try {
        record->arguments = arguments;
        record->argumentCount = count;
        env.message.argCount = count;
        env.message.args = arguments;
        bool found;
        {
            const HeapSection section(env.heap);
            found = send(&env.message);
        }
        // A handler may forward it to the system.
        record->message = systemMessageOf(env.message);
        if (!found) {
            call.restore();
            if (env.severity)
                ResetScriptError();
            return emptyValue;
        }
        noteReceiver(SendResult::Found);
        bool wantsValue = false;
        const bool bySystem = isSystemAnswer(env.message);
        if (!bySystem) {
            env.scriptRan = true;
            if (env.frame == 0)
                env.outermost = false;
            wantsValue = env.message.category == MessageGet;
        }
        const VALUE result{enter(env.message.code, arguments, count, wantsValue)};
        if (env.frame == 0 && env.scriptRan)
            endScripts();
        // What damaged code made up, or nobody asked for, stays in the machine.
        const bool isGood = isImmediate(result) || VALUEvalidate(&env, result);
        return bySystem || (wantsValue && isGood) ? result : emptyValue;
    } catch (const ScriptUnwind&) {
        call.restoreAfterUnwind();
    }
    if (env.frame == 0) {
        reportAbort();
        return emptyValue;
    }
    // The error ends everything up to the loop that waits for the user.
    if (env.record && env.idleLevel == env.record->idleLevel)
        AbortToCurrentRecord();
    return noValue;
}

template<class Send> VALUE sendProtected(const VALUE* arguments, uint16_t count, SCRIPTCALLREC* record, Send send)
{
    return keepForCaller(sendMessage(arguments, count, record, send));
}

VALUE runCode(Addr32 code, SCRIPTCALLREC* record)
{
    Environment& env = environment;
    ProtectedCall call(*record);
    if (!call.fits())
        return emptyValue;
    try {
        // Code that differs from the last at this place only in its names has the same translation.
        handlerGeneration++;
        const VALUE result{enter(code, nullptr, 0, true)};
        if (env.frame == 0 && env.scriptRan)
            endScripts();
        else if (env.frame == 0 && !env.severity)
            ZaCdbClearBookRefs();  // books that it has only looked at are free for others
        return result;
    } catch (const ScriptUnwind&) {
        call.restoreAfterUnwind();
    }
    if (env.frame == 0)
        reportAbort();
    return emptyValue;
}

VALUE sendNested(VALUE object, const VALUE* arguments, uint16_t count, uint16_t category, ScriptMessage symbol,
                 SCRIPTCALLREC* record)
{
    ProtectedCall call(*record);
    try {
        SCRIPTCALLREC inner;
        return ScriptSendProtected(object, arguments, count, category, symbol, ScriptCallRecInit(&inner));
    } catch (const ScriptUnwind&) {
        call.restoreAfterUnwind();
    }
    environment.severity = SeverityAbort;
    return emptyValue;
}

}

SCRIPTCALLREC* ScriptCallRecInit(SCRIPTCALLREC* record)
{
    *record = {};
    return record;
}

VALUE PcodeRun(Addr32 code, SCRIPTCALLREC* record) { return keepForCaller(runCode(code, record)); }

VALUE ScriptSendProtected(VALUE object, const VALUE* arguments, uint16_t count, uint16_t category, ScriptMessage symbol,
                          SCRIPTCALLREC* record)
{
    if (environment.noScripts)
        return {1};
    return sendProtected(arguments, count, record, [&](MSGPACKET* packet) {
        const auto send = environment.suspendMessages ? ForwardMsgBySymbol : SendMsgBySymbol;
        return send(category, symbol, packet, {object, object}) != 0;
    });
}

VALUE ScriptSendProtectedByName(VALUE object, const VALUE* arguments, uint16_t count, uint16_t category,
                                const char* name, SCRIPTCALLREC* record)
{
    return sendProtected(arguments, count, record, [&](MSGPACKET* packet) {
        return SendMsgByNameStr(category, packet, name, {object, object}) != 0;
    });
}

VALUE ScriptSendProtectedEx(VALUE searchFrom, VALUE target, const VALUE* arguments, uint16_t count, uint16_t category,
                            const char* name, SCRIPTCALLREC* record)
{
    return sendProtected(arguments, count, record, [&](MSGPACKET* packet) {
        return SendMsgByNameReported(name, category, packet, {searchFrom, target}) != 0;
    });
}

VALUE ScriptSendNested(VALUE object, const VALUE* arguments, uint16_t count, uint16_t category, ScriptMessage symbol,
                       SCRIPTCALLREC* record)
{
    if (environment.noScripts)
        return {1};
    return keepForCaller(sendNested(object, arguments, count, category, symbol, record));
}

Addr32 BuiltinMsgSnippet(ScriptMessage message) { return behaviourOf(uint16_t(message)); }

void PcodeRelocate(Addr32 from, Addr32 to, uint32_t length)
{
    const auto move = [&](Addr32& place) {
        if (place - from < length)
            place += to - from;
    };
    move(environment.position);
    relocateLevels(from, to, length);
    for (SCRIPTCALLREC* record = environment.record; record; record = record->previous)
        move(record->position);
    // The return addresses in the frames, for those who read them there.
    for (auto* frame = static_cast<uint32_t*>(PtrOf(environment.framePointer));
         frame && AddrOf(frame) >= environment.stackLimit && AddrOf(frame) < environment.stackTop;) {
        move(frame[1]);
        auto* const caller = static_cast<uint32_t*>(PtrOf(frame[0]));
        frame = caller > frame ? caller : nullptr;
    }
    relocateCodes(from, to, length);
}

uint32_t scriptRunsEnded() { return runsEnded; }

}
