// After a script error: where the script goes on, or that it ends.
//
// Statements leave the stack as they found it, so the next one begins where the
// bytes pushed so far are gone again. A loop whose bounds or condition fail is over,
// and a condition that fails isn't true.

#include "runtime/machine/errors.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/machine/inner/failedloops.h"

using namespace pcode;

namespace runtime {

Effect effectOf(const uint8_t* at, const Literals& pushed)
{
    const auto op = Opcode(*at);
    const auto word = [&](int from) { return loadNumber<uint16_t>(at + from); };
    Effect effect{opcodes[op].takes, opcodes[op].leaves};
    switch (op) {
    case OP_ADJUST_STACK:
        effect.takes = int16_t(word(1));
        break;
    case OP_DUPLICATE:
        effect.leaves = at[1];
        break;
    case OP_CALL_LOCAL:
        effect = {8 + int(pushed[0] & 0xFF), 0};
        break;
    case OP_QUEUE_MESSAGE:
        effect.takes = 20 + int(pushed[0] & 0xFFFF);
        break;
    case OP_CALL_ROUTINE:
    case OP_CALL_FUNCTION:
    case OP_CALL_FUNCTION_B: {
        const int place = countWord(word(1));
        const int given = place < 0 ? 0 : 4 * (int(pushed[size_t(place)] & 0xFFFF) + place + 1);
        effect.takes = uint8_t(given) == at[3] ? given : at[3];
        break;
    }
    case OP_CALL_ROUTINE_CALLEE_POPS:
    case OP_CALL_FUNCTION_CALLEE_POPS:
    case OP_CALL_FUNCTION_CALLEE_POPS_B:
        effect.takes = int(getCfun(word(1))->argumentBytes());
        break;
    case OP_NATIVE_TO_NUMBER:
        effect.leaves = at[1] == 10 || at[1] == 100 ? 0 : 16;
        break;
    case OP_TO_NATIVE:
        effect.leaves = nativeSize(at[1]).stack;
        break;
    case OP_SEND_ACCESSOR:
        effect = {8 + word(4) + (at[3] == MessageSet ? 4 : 0), at[3] == MessageGet ? 4 : 0};
        break;
    case OP_FORWARD_ACCESSOR:
        effect = {8, at[3] == MessageGet ? 4 : 0};
        break;
    case OP_JUMP_TO_ADDRESS:
        // Into a text that is evaluated: it comes back with its value.
        effect.leaves = at[1] == OP_DROP_UNDER ? 4 : 0;
        break;
    case OP_CONVERT_NATIVE: {
        constexpr int sizes[] = {4, 4, 8, 16};
        effect = {sizes[at[1] >> 2 & 3], sizes[at[1] & 3]};
        break;
    }
    case OP_CALL_NATIVE:
    case OP_CALL_NATIVE_B:
    case OP_CALL_NATIVE32:
        effect.takes = 0;
        break;
    default:
        break;
    }
    return effect;
}

namespace {

// Walks through one statement after the other.
struct Walk {
    Code* code = nullptr;
    uint32_t at = 0;
    int pushed = 0;       // by the statement, at the failing instruction
    int leftByText = 0;   // by leaving a text that a handler runs
    bool jumped = false;  // ... into that handler
    bool needsValue = false;
    bool wasEvaluated = false;  // the text: `at` is the jump into it, in the middle of a statement
    int texts = 0;              // that were left
    bool isEndless = false;

    void statement(uint32_t failed, Addr32 codeBase)
    {
        Pushed stack;
        uint32_t within = 0;  // "and" and "or" jump about in a statement, and may leave nothing on the stack there
        const Code* const failedIn = code;
        pushed = 0;
        needsValue = false;
        for (;;) {
            if (code == failedIn && !jumped && at == failed)
                pushed = stack.bytes;
            const uint8_t* const here = code->bytes.data() + at;
            const uint8_t op = *here;
            if (op == OP_END || op == OP_LEAVE || op == OP_RETURN)
                return;
            if (op == OP_LEAVE_VALUE || op == OP_RETURN_VALUE) {
                needsValue = true;
                return;
            }
            const uint32_t next = at + opcodes[op].length();
            if (op == OP_JUMP_TO_OFFSET || (op == OP_JUMP_TO_ADDRESS && code->bytes[next] == OP_END)) {
                // The end of a text: on in the handler that runs it.
                const Addr32 target = op == OP_JUMP_TO_OFFSET ? codeBase + stack.literals[0] : stack.literals[0];
                const Place place = findPlace(target);
                // Texts run inside each other, but damaged ones lead back to themselves.
                isEndless = ++texts > heapFrames;
                if (!place.next || isEndless)
                    return;
                code = place.code;
                at = target - code->address;
                jumped = true;
                wasEvaluated = at > 0 && code->bytes[at] == OP_DROP_UNDER && code->bytes[at - 1] == OP_JUMP_TO_ADDRESS;
                if (wasEvaluated) {
                    at--;
                    return;
                }
                leftByText += 4;
                continue;
            }
            stack.pass(here);
            at = next;
            if (op == OP_JUMP) {
                // A "return" jumps to the end of the handler with its value.
                const uint32_t target = next + uint32_t(loadNumber<int16_t>(here + 1));
                if (next >= failed && code->bytes[target] == OP_LEAVE_VALUE) {
                    at = target;
                    needsValue = true;
                }
                return;
            }
            if ((op == OP_JUMP_IF_TRUE || op == OP_JUMP_IF_FALSE) && stack.bytes > 0)
                within = std::max(within, next + uint32_t(loadNumber<int16_t>(here + 1)));
            if (stack.bytes <= 0 && at >= within)
                return;
        }
    }
};

struct Resumption {
    Place place;
    int32_t dropped = 0;      // bytes to drop from the stack
    bool needsValue = false;  // then push an empty one
};

// begun: the failed instruction was, so its statement is over.
Resumption findResumption(Code& code, uint32_t failed, bool begun, Addr32 codeBase, int texts = 0)
{
    Walk walk{.code = &code, .texts = texts};
    // The statements begin behind the entry sequence, as the header in front of
    // the code tells.
    if (code.address == codeBase) {
        constexpr uint32_t bodyOffsetBefore = 22;
        const uint16_t body = loadNumber<uint16_t>(regionBase + code.address - bodyOffsetBefore);
        if (body <= failed && code.checked.startsAt(body))
            walk.at = body;
    }
    uint32_t before = 0;
    for (;;) {
        before = walk.at;
        walk.statement(failed, codeBase);
        if (walk.isEndless || walk.jumped || walk.at > failed || (walk.at == failed && !begun) || walk.at == before)
            break;
    }
    if (walk.isEndless)
        return {};
    if (walk.wasEvaluated) {
        // The statement that wanted its value fails with it. The jump has taken the text's address.
        Resumption outer = findResumption(*walk.code, walk.at, true, codeBase, walk.texts);
        outer.dropped += walk.pushed + walk.leftByText - int{sizeof(Addr32)};
        return outer;
    }
    if (const uint32_t end = walk.jumped || walk.needsValue ? 0 : behindFailedCondition(code, before, walk.at))
        walk.at = end;
    return {
        .place = placeIn(*walk.code, walk.at), .dropped = walk.pushed + walk.leftByText, .needsValue = walk.needsValue};
}

}

void stopRun()
{
    ReportPendingScriptError();
    AbortToCurrentRecord();
    throw ScriptUnwind();
}

Recovery recover(Code* code, const Instruction* ip, bool begun, uint32_t* sp, uint8_t* fp)
{
    Environment& env = environment;
    if (code == &ownCode) {
        // Called by native code, which hears of the error; but nobody would tell the user. The scripts that run around
        // it may have asked for silence.
        if (env.idleLevel == env.frame) {
            if (env.frame > 0)
                ReportScriptError();
            stopRun();
        }
        return {};
    }
    if (const auto loop = begun ? finishedLoop(*code, code->placeOf(ip), sp, fp) : std::nullopt) {
        CDBresetPLErr(&env);
        return {placeIn(*code, loop->end), sp + loop->words};
    }
    {
        const HeapSection section(env.heap);
        ReportScriptError();
        if (env.sysErrorNumber != ScriptError::NestedTooDeeply && AddrOf(sp) - env.stackLimit <= reservedBytes) {
            env.errorPending = false;
            CDBresetPLErr(&env);
            raiseError(SeverityNumber, ScriptError::NestedTooDeeply);
            ReportScriptError();
        }
        // The script goes on, so nothing is pending any more.
        env.errorPending = false;
        if (env.severity)
            CDBresetPLErr(&env);
    }
    const Resumption on = findResumption(*code, code->placeOf(ip), begun, HeapGetHandler(env.heap, env.frame));
    // Damaged code may end where it can't: it would fail there for ever.
    const bool stands = on.place.next && on.place.code->addressOf(on.place.next) == code->addressOf(ip);
    if (!on.place.next || (stands && begun && (!on.needsValue || *sp == emptyValue.word)))
        stopRun();
    uint32_t* top = sp + on.dropped / 4;
    if (on.dropped < 0 || reinterpret_cast<uint8_t*>(top) > fp)
        top = sp;
    if (on.needsValue)
        *--top = emptyValue.word;
    return {on.place, top};
}

}
