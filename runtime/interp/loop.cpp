// The loop that runs compiled scripts.
//
// Registers: `ip` the instruction, `sp` the top of the stack, `fp` the frame,
// `code` what `ip` lies in. Native code never sees them; save() writes down what
// it may ask for.
//
// No instruction tests its addresses, and yet damaged code stays in the stack:
// - Operands reach 32 KB around the frame, instructions move the top by at most
//   8 bytes for each byte of code. The margins on both sides are larger.
// - Where code can repeat itself (jumps back, calls) or move far, the top is
//   compared with the bounds.
// - Returning uses what calls.h keeps, not the addresses on the stack.

#include "compiler/routinecalls.h"
#include "base/value/simple.h"
#include "runtime/interp/inner/calls.h"

using namespace compiler;

namespace interp {

// The loop fills a record only through `++topCall`, so the first one is never written by a call
// here. The test before each call stops at `callLimit - 1`, which keeps the increment inside the
// array.
Call calls[callLimit];
Call* topCall = calls;
Code* runningCode = nullptr;
// Set when a routine or a linked function has returned. OP_NATIVE_FLOAT_RESULT makes a value of it
// later, so it holds the answer of the latest such call only.
double floatingResult = 0;

namespace {

constexpr uint16_t tooDeep = 8118, noMemory = 8058, internalError = 8005;

// How the machine was dispatching when each handler began.
uint8_t runModes[heapFrames];

// Frame operands are byte distances and may be unaligned for T. Copying the bytes avoids a
// misaligned or wrongly typed access.
template<class T> inline T load(const void* from)
{
    T value;
    std::memcpy(static_cast<void*>(&value), from, sizeof value);
    return value;
}

// The type of the argument decides how many bytes are written, hence the casts at the narrow
// stores.
template<class T> inline void store(void* to, T value)
{
    std::memcpy(to, &value, sizeof value);
}

// Room in a record that a frame variable points to. Scripts may only name
// memory that is in use. Null: no such place.
std::byte* outer(const uint8_t* fp, Instruction i, size_t bytes)
{
    const Addr32 base = load<uint32_t>(fp + i.a);
    const Addr32 address = base + uint32_t(i.value);
    // One unsigned comparison tests both ends: an address below the limit wraps to a huge number.
    // With a stack from 0x1000 to 0x5000, 0x0FFF gives 0xFFFFFFFF, which is not below 0x4000.
    const bool isOnStack = address - environment.stackLimit < environment.stackTop - environment.stackLimit;
    // A null base must not reach the region test, or a null pointer plus a field's distance could
    // pass for a valid address.
    if (isOnStack || (base && InRegion(address, bytes)))
        return static_cast<std::byte*>(PtrOf(address));
    raiseError(SeverityNumber, internalError);
    return nullptr;
}

// The word is replaced only after the copy has succeeded. On failure the stack still holds the old
// value, as recovery expects.
bool copyOwned(uint32_t* word, uint16_t frame)
{
    VALUE copy;
    if (!VALUEcopy(&environment, &copy, frame, {*word}))
        return false;
    *word = copy.word;
    return true;
}

// The kind of a value is in the top six bits of its word.
constexpr bool isStack(uint32_t word) { return word >> 26 == KindStack; }

// What a call with a varying number of arguments removes. The instruction has
// only the low byte; the number itself lies among the arguments.
uint32_t wordsGiven(const uint32_t* sp, Instruction i)
{
    // A negative place means that the routine has no count word, and the low byte is then the
    // whole answer.
    const int place = countWord(uint16_t(i.value));
    if (place >= 0) {
        // The count covers the words behind it; `place + 1` adds those up to and including the
        // count itself. With place 0 and count 70 that is 71 words or 284 bytes, whose low byte is
        // 28. The instruction must say 28 too, otherwise the count is not believed.
        const uint32_t words = uint16_t(sp[place]) + uint32_t(place) + 1;
        if (uint8_t(4 * words) == uint8_t(i.a))
            return words;
    }
    return uint8_t(i.a) / 4u;
}

const char* textAt(Addr32 address)
{
    const auto text = TextAt(address, slotBytes);
    return text ? text->data() : nullptr;
}

// Must run before `env.frame` goes down, because it compares with the frame that is being left. It
// takes back what OP_FORWARD_ACCESSOR raised.
void lowerIdleLevel()
{
    if (environment.idleLevel && environment.idleLevel == environment.frame)
        environment.idleLevel--;
}

}

// Runs from `place` until an exit instruction, or until recovery finds nowhere to go on, which
// gives the empty value. Calls between handlers do not recurse into this function; they push a
// record on `calls`.
uint32_t run(Place place, uint32_t* sp, uint8_t* fp)
{
    static const void* const labels[] = {
#define OPCODE(number, name, operands, takes, leaves) &&L_##name,
#include "compiler/opcodes.def"
        &&L_OP_NOTIFY, &&L_OP_PROPERTY_REQUEST,
    };
    // Catches a label too many or too few. It can't see a wrong order: the last two labels must
    // stay in the order of their numbers.
    static_assert(std::size(labels) == joinedEnd);

    Environment& env = environment;
    const Instruction* ip = place.next;
    Code* code = place.code;
    // Both ends are tested by one unsigned comparison in OUTSIDE. For a stack from 0x1000 to
    // 0x5000, a top of 0x0FFC wraps and fails, while 0x5000, the empty stack, still passes.
    const uint32_t lowest = env.stackLimit, room = env.stackTop - env.stackLimit;
    uint32_t result = emptyValue.word;
    Addr32 target;
    uint32_t words;
    bool wantsValue;
    bool begun = true;          // whether the instruction that failed was begun

    // Needed before whatever may fail, run scripts or look at the machine, since the registers are
    // locals of this function.
    const auto save = [&] {
        env.position = code->addressOf(ip);
        env.framePointer = AddrOf(fp);
        env.stack = sp;
        runningCode = code;
    };

#define GO goto *labels[ip->op]
#define NEXT do { ++ip; GO; } while (0)
#define OUTSIDE __builtin_expect(uint32_t(AddrOf(sp) - lowest) > room, 0)
#define LOCAL(type) load<type>(fp + ip->a)
// The distance counts instructions, not bytes. It is evaluated once, because the conditional jumps
// pop their condition inside it. Only backward jumps test the stack: a loop has to pass through
// one.
#define JUMP_TO(distance) do { const int32_t by = (distance); if (by < 0 && OUTSIDE) goto overflow; ip += by; GO; } while (0)
// The helper gets the old top and returns the new one, or null after a failure. `sp` changes only
// on success, so recovery starts from the stack as it was before.
#define SLOW(call) do { save(); uint32_t* const top = call; if (!top || OUTSIDE) goto failed; sp = top; NEXT; } while (0)

    GO;

    // Literals and variables.
L_OP_LOAD_LOCAL8:
    *--sp = LOCAL(uint8_t);
    NEXT;
L_OP_LOAD_LOCAL16:
    *--sp = LOCAL(uint16_t);
    NEXT;
L_OP_LOAD_LOCAL32:
    *--sp = LOCAL(uint32_t);
    NEXT;
L_OP_LOAD_LOCAL64:
    sp -= 2;
    store(sp, LOCAL(uint64_t));
    NEXT;
L_OP_LOAD_LOCAL128:
    sp -= 4;
    store(sp, LOCAL(Number));
    NEXT;
L_OP_PUSH_BYTE:
L_OP_PUSH_WORD:
L_OP_PUSH_DWORD:
    *--sp = uint32_t(ip->value);
    NEXT;
L_OP_PUSH_QWORD:
    sp -= 2;
    // The operand is a byte distance into the code, where the eight bytes lie, as they do not fit
    // into the instruction.
    store(sp, load<uint64_t>(code->bytes.data() + ip->value));
    NEXT;
L_OP_PUSH_CODE_ADDRESS:
L_OP_PUSH_POOL_ADDRESS:
L_OP_PUSH_LABEL_ADDRESS:
    *--sp = code->address + uint32_t(ip->value);
    NEXT;
// The distance is measured from the handler of the current heap frame, not from the running code.
// OP_JUMP_TO_OFFSET resolves it against the same handler.
L_OP_PUSH_CODE_OFFSET:
    *--sp = uint16_t(code->address + uint32_t(ip->value) - HeapGetHandler(env.heap, env.frame));
    NEXT;
L_OP_LOCAL_ADDRESS:
L_OP_LOCAL_ADDRESS_B:
    *--sp = AddrOf(fp + ip->a);
    NEXT;
L_OP_STORE_LOCAL8:
    fp[ip->a] = uint8_t(*sp++);
    NEXT;
L_OP_STORE_LOCAL16:
L_OP_STORE_LOCAL32:
    store(fp + ip->a, *sp++);
    NEXT;
L_OP_STORE_LOCAL64:
    store(fp + ip->a, load<uint64_t>(sp));
    sp += 2;
    NEXT;
L_OP_STORE_LOCAL96:
    // Source and target may overlap, so this has to be memmove. The other wide stores go through a
    // local copy instead.
    std::memmove(fp + ip->a, sp, 12);
    sp += 3;
    NEXT;
L_OP_STORE_LOCAL128:
    store(fp + ip->a, load<Number>(sp));
    sp += 4;
    NEXT;
L_OP_STORE_LOCAL_VALUE:
    // A value of KindStack is not put into a variable as it is: a copy takes its place on the
    // stack first, and only then is it popped.
    if (isStack(*sp)) {
        save();
        if (!copyOwned(sp, currentFrame))
            goto failed;
    }
    store(fp + ip->a, *sp++);
    NEXT;
L_OP_INCREMENT_LOCAL:
    store(fp + ip->a, LOCAL(uint32_t) + 1);
    NEXT;

    // Variables of the handler that runs this text, and records.
L_OP_LOAD_OUTER8:
    // When `outer` returns null it has already raised the error. Nothing has been pushed or popped
    // by then, here and in the instructions below.
    if (const std::byte* const from = outer(fp, *ip, 1)) {
        *--sp = load<uint8_t>(from);
        NEXT;
    }
    goto failed;
L_OP_LOAD_OUTER16:
    if (const std::byte* const from = outer(fp, *ip, 2)) {
        *--sp = load<uint16_t>(from);
        NEXT;
    }
    goto failed;
L_OP_LOAD_OUTER32:
    if (const std::byte* const from = outer(fp, *ip, 4)) {
        *--sp = load<uint32_t>(from);
        NEXT;
    }
    goto failed;
L_OP_LOAD_OUTER64:
    if (const std::byte* const from = outer(fp, *ip, 8)) {
        sp -= 2;
        store(sp, load<uint64_t>(from));
        NEXT;
    }
    goto failed;
L_OP_LOAD_OUTER128:
    if (const std::byte* const from = outer(fp, *ip, 16)) {
        sp -= 4;
        store(sp, load<Number>(from));
        NEXT;
    }
    goto failed;
L_OP_STORE_OUTER8:
    if (std::byte* const to = outer(fp, *ip, 1)) {
        store(to, uint8_t(*sp++));
        NEXT;
    }
    goto failed;
L_OP_STORE_OUTER16:
    if (std::byte* const to = outer(fp, *ip, 2)) {
        store(to, uint16_t(*sp++));
        NEXT;
    }
    goto failed;
L_OP_STORE_OUTER_VALUE:
    // Falls through to the plain store once the value is copied. If the address then proves bad,
    // the copy stays on the stack in place of the original.
    if (isStack(*sp)) {
        save();
        if (!copyOwned(sp, currentFrame))
            goto failed;
    }
L_OP_STORE_OUTER32:
    if (std::byte* const to = outer(fp, *ip, 4)) {
        store(to, *sp++);
        NEXT;
    }
    goto failed;
L_OP_STORE_OUTER64:
    if (std::byte* const to = outer(fp, *ip, 8)) {
        store(to, load<uint64_t>(sp));
        sp += 2;
        NEXT;
    }
    goto failed;
L_OP_STORE_OUTER128:
    if (std::byte* const to = outer(fp, *ip, 16)) {
        store(to, load<Number>(sp));
        sp += 4;
        NEXT;
    }
    goto failed;

    // The stack itself.
L_OP_ADJUST_STACK:
    // The operand counts bytes and may be large, so the margins alone are not enough and the top
    // is tested.
    sp += ip->a / 4;
    if (OUTSIDE)
        goto overflow;
    NEXT;
L_OP_DUPLICATE:
    // The operand counts bytes: 8 repeats the two words on top. The two areas touch but do not
    // overlap, so memcpy will do.
    words = uint32_t(ip->value) / 4;
    sp -= words;
    std::memcpy(sp, sp + words, 4 * words);
    if (OUTSIDE)
        goto overflow;
    NEXT;
L_OP_DROP_UNDER:
    sp[1] = sp[0];
    ++sp;
    NEXT;
L_OP_PUSH_STACK_ADDRESS:
    --sp;
    *sp = AddrOf(sp + 1) + uint32_t(ip->a);
    NEXT;
L_OP_PACK_WORDS:
    // The lower word supplies the high half: 0x12 below 0x00340056 gives 0x00120056.
    sp[1] = sp[1] << 16 | uint16_t(sp[0]);
    ++sp;
    NEXT;
L_OP_INCREMENT_TOP:
    ++*sp;
    NEXT;
L_OP_AT_LEAST:
    // Signed, with the top as the left side: 5 on top of 3 gives 1, and -1 on top of 0 gives 0.
    sp[1] = int32_t(sp[0]) >= int32_t(sp[1]);
    ++sp;
    NEXT;

    // Jumps.
L_OP_JUMP:
    JUMP_TO(ip->value);
L_OP_JUMP_IF_TRUE:
    // Only the low 16 bits count as the condition, so 0x10000 is false here but nonzero for the
    // two jumps that test the whole word. The condition is popped either way; a distance of 1 is
    // the next instruction.
    JUMP_TO(uint16_t(*sp++) != 0 ? ip->value : 1);
L_OP_JUMP_IF_FALSE:
    JUMP_TO(uint16_t(*sp++) == 0 ? ip->value : 1);
L_OP_JUMP_IF_ZERO:
    JUMP_TO(*sp++ == 0 ? ip->value : 1);
L_OP_JUMP_IF_NONZERO:
    JUMP_TO(*sp++ != 0 ? ip->value : 1);
L_OP_JUMP_KEEPING_TRUE:
    // A nonzero word stays for the code at the target; a zero is dropped before going on.
    if (*sp != 0)
        JUMP_TO(ip->value);
    ++sp;
    NEXT;
L_OP_JUMP_TO_OFFSET:
    target = HeapGetHandler(env.heap, env.frame);
    if (Code* const handler = codeAt(target))
        place = {handler, handler->at(uint16_t(*sp))};
    else
        place = {};
    goto jump;
L_OP_JUMP_THROUGH_ADDRESS:
    // The word on top is the address of a cell that holds the target. A cell outside the region
    // gives 0, for which `codeAt` is not asked.
    target = InRegion(*sp, 4) ? load<uint32_t>(PtrOf(*sp)) : 0;
    goto jumpToAddress;
L_OP_JUMP_TO_ADDRESS:
    target = *sp;
jumpToAddress:
    runningCode = code;
    place = findPlace(target);
    // An address that is no known place may still be that of a whole piece of code, which then
    // runs from its first instruction.
    if (!place.next)
        if (Code* const text = target ? codeAt(target) : nullptr)
            place = {text, text->instructions.data()};
jump:
    // Such jumps can form loops too, so the stack is tested as for backward jumps. The target is
    // popped only after both tests.
    if (!place.next || OUTSIDE) {
        raiseError(SeverityNumber, internalError);
        goto failed;
    }
    ++sp;
    code = place.code;
    ip = place.next;
    GO;

    // Calls between handlers.
L_OP_CALL_LOCAL:
    // The word on top becomes the count word.
    target = sp[1];
    sp[1] = sp[0];
    ++sp;
    wantsValue = false;
    goto call;
L_OP_CALL_LOCAL_WITH_ARGS: {
    target = *sp++;
    // In words from `fp`: the caller's frame, the return address, the count word, then the
    // arguments. The low byte of the count is the bytes passed, the next byte the bytes declared.
    // The larger one is what lies on the stack: 0x0C04 means 4 passed, 12 declared, so 3 words.
    const uint32_t count = load<uint32_t>(fp + 8);
    words = std::max(uint8_t(count), uint8_t(count >> 8)) / 4u;
    sp -= words + 1;
    *sp = count;
    std::memcpy(sp + 1, fp + 12, 4 * words);
    wantsValue = false;
    goto call;
}
call:
    // The count word lies on top.
    if (isOwnCode(target))
        place = {&ownCode, ownCode.at(target - ownCode.address)};
    else if (Code* const callee = codeAt(target))
        place = {callee, callee->instructions.data()};
    else
        place = {};
    if (!place.next) {
        save();
        raiseError(SeverityNumber, internalError);
        goto failed;
    }
    // Endless recursion ends here, by the stack or by the records, whichever runs out first.
    if (OUTSIDE || topCall == calls + callLimit - 1)
        goto overflow;
    // Advanced first, so that the return address and the record both name the instruction behind
    // the call.
    ++ip;
    *--sp = code->addressOf(ip);
    *++topCall = {ip, code, fp, wantsValue};
    code = place.code;
    ip = place.next;
    GO;
L_OP_ENTER_ARGS: {
    const uint32_t declared = uint32_t(ip->value);
    const uint32_t passed = uint8_t(sp[1]) & ~3u;
    // Missing arguments become empty values. With 12 bytes declared and 4 passed, the return
    // address, the count and the one argument move down by two words, and the words at `sp + 3`
    // and `sp + 4` are filled.
    if (passed < declared) {
        const uint32_t missing = (declared - passed) / 4;
        sp -= missing;
        std::memmove(sp, sp + missing, 8 + passed);
        std::fill_n(sp + 2 + passed / 4, missing, emptyValue.word);
    }
    // The declared size is noted beside the passed one, because leaving has to remove the
    // filled-in arguments as well.
    sp[1] = passed | declared << 8;
    *--sp = AddrOf(fp);
    fp = reinterpret_cast<uint8_t*>(sp);
    if (OUTSIDE)
        goto overflow;
    NEXT;
}
L_OP_ENTER:
    // One call owns at most one heap frame. `entered` tells the leaving instructions whether there
    // is one to release.
    if (topCall->entered)
        goto unsupported;
    // The reserve is tested first, so no heap frame is created when the stack is nearly full.
    if (AddrOf(sp) - lowest > reservedBytes && HeapCreateFrame(env.heap, code->address, load<uint32_t>(fp))) {
        env.frame++;
        runModes[env.frame] = env.runMode;
        topCall->entered = true;
        NEXT;
    }
    // Too many levels are the same to a script as a stack that is too deep.
    words = AddrOf(sp) - lowest <= reservedBytes || env.heap->frameCount == heapFrames ? tooDeep : noMemory;
    if (words == tooDeep && (env.suspendStackFull || env.suspend)) {
        // Reported here, where one sees who called too often.
        save();
        raiseError(SeverityNumber, tooDeep);
        goto failed;
    }
    // The call is undone through `leave`, so the error meets the caller behind its call
    // instruction. No heap frame exists yet, hence not through OP_LEAVE.
    raiseError(SeverityNumber, uint16_t(words));
    result = 0;
    goto leave;
L_OP_LEAVE_VALUE: {
    if (!topCall->entered)
        goto unsupported;
    result = *sp;
    lowerIdleLevel();
    env.runMode = runModes[env.frame];
    // Lowered before the copy, which is thereby made for the caller's frame. The heap frame itself
    // is released only afterwards, as the original may still depend on it. If the copy fails, the
    // number goes up again to match the frame that is still there.
    env.frame--;
    const unsigned kind = result >> 26;
    if (kind > KindColor && kind != KindKeyword) {
        save();
        VALUE copy;
        if (!VALUEcopy(&env, &copy, env.frame, {result})) {
            env.frame++;
            goto failed;
        }
        result = copy.word;
    }
    HeapReleaseFrame(env.heap);
    goto leaveWithValue;
}
L_OP_RETURN_VALUE:
    // A handler that has entered must also give up its heap frame, so it takes the longer way.
    if (topCall->entered)
        goto L_OP_LEAVE_VALUE;
    result = *sp;
leaveWithValue:
    words = load<uint32_t>(fp + 8);
    words = std::max(uint8_t(words), uint8_t(words >> 8)) / 4u;
    // Counted from `fp`, so whatever the handler left on the stack vanishes. The result takes the
    // place of the last argument: with 3 words that is word 5 of the frame. Without arguments it
    // replaces the count word.
    sp = reinterpret_cast<uint32_t*>(fp) + 2 + words;
    *sp = result;
    ip = topCall->next;
    code = topCall->code;
    fp = topCall->frame;
    --topCall;
    GO;
L_OP_LEAVE:
    if (!topCall->entered)
        goto unsupported;
    lowerIdleLevel();
    env.runMode = runModes[env.frame];
    env.frame--;
    HeapReleaseFrame(env.heap);
    goto leave;
L_OP_RETURN:
    if (topCall->entered)
        goto L_OP_LEAVE;
leave:
    words = load<uint32_t>(fp + 8);
    words = std::max(uint8_t(words), uint8_t(words >> 8)) / 4u;
    sp = reinterpret_cast<uint32_t*>(fp) + 3 + words;
    ip = topCall->next;
    code = topCall->code;
    fp = topCall->frame;
    // The sender expects a word even from a handler that returns none.
    if (topCall->wantsValue)
        *--sp = emptyValue.word;
    --topCall;
    // Tested only after the call is removed, so recovery works with the caller's registers. A
    // failed OP_ENTER arrives here as well.
    if (env.severity)
        goto calleeFailed;
    GO;

    // Values.
L_OP_COPY_LITERAL:
    if (const unsigned kind = *sp >> 26; kind == KindLitStr || kind == KindLitDbl) {
        save();
        if (!copyOwned(sp, currentFrame))
            goto failed;
    }
    NEXT;
// The address on top becomes a literal value: frame number in the upper half, distance from that
// frame's handler in the lower. Frame 3 and distance 0x20 give 0x00030020, to which the kind is
// added.
L_OP_LITERAL_STRING:
    *sp = makeValue(KindLitStr, uint32_t{env.frame} << 16 | uint16_t(*sp - HeapGetHandler(env.heap, env.frame))).word;
    NEXT;
L_OP_LITERAL_DOUBLE:
    *sp = makeValue(KindLitDbl, uint32_t{env.frame} << 16 | uint16_t(*sp - HeapGetHandler(env.heap, env.frame))).word;
    NEXT;
L_OP_COPY_IF_SHARED:
    // A value of KindStack falls through to the copy.
    if (!isStack(*sp))
        NEXT;
L_OP_COPY_VALUE:
    save();
    if (!copyOwned(sp, currentFrame))
        goto failed;
    NEXT;
L_OP_REJECT_ARRAY:
L_OP_REJECT_ARRAY_B:
L_OP_REJECT_ARRAY_C:
    // The array is replaced before failing, so recovery finds an empty value in its place.
    if (*sp >> 26 == KindArray) {
        raiseError(SeverityNumber, 8385);
        *sp = emptyValue.word;
        goto failed;
    }
    NEXT;

    // Built-in routines.
L_OP_CALL_ROUTINE:
L_OP_CALL_FUNCTION:
L_OP_CALL_FUNCTION_B:
L_OP_CALL_ROUTINE_CALLEE_POPS:
L_OP_CALL_FUNCTION_CALLEE_POPS:
L_OP_CALL_FUNCTION_CALLEE_POPS_B: {
    save();
    const RoutineFunction function = routineFunctions[size_t(ip->value)];
    if (!function) {
        raiseError(SeverityNumber, internalError);
        goto failed;
    }
    const uint16_t op = ip->op;
    // Relies on the order of the opcodes: those before OP_CALL_ROUTINE_CALLEE_POPS may take a
    // varying number of arguments. Counted before the call, since the routine gets the stack
    // itself and could change the count word.
    words = op < OP_CALL_ROUTINE_CALLEE_POPS ? wordsGiven(sp, *ip) : uint32_t(ip->a) / 4;
    const uint32_t section = HeapEnterCritSect(env.heap);
    RoutineCall call{.stack = sp};
    const uint32_t answer = function(call);
    // Left before the error is looked at, so that a failure can't skip it.
    HeapLeaveCritSect(env.heap, section);
    if (env.severity)
        goto failed;
    floatingResult = call.floating;
    // The arguments go only after success; recovery still finds them otherwise.
    sp += words;
    if (op != OP_CALL_ROUTINE && op != OP_CALL_ROUTINE_CALLEE_POPS)
        *--sp = answer;
    if (OUTSIDE)
        goto overflow;
    NEXT;
}

    // Functions of linked libraries.
L_OP_CALL_NATIVE:
L_OP_CALL_NATIVE_B:
L_OP_CALL_NATIVE32: {
    save();
    LinkedCall call{.stack = sp};
    if (!CallLinkedFunction || !CallLinkedFunction(uint32_t(ip->value), &call)) {
        raiseError(SeverityNumber, internalError);
        goto failed;
    }
    floatingResult = call.floating;
    // The linked function's caller reports how many bytes of arguments there were; the instruction
    // does not know.
    sp += call.argumentBytes / 4;
    *--sp = call.result;
    if (OUTSIDE)
        goto overflow;
    NEXT;
}
L_OP_NATIVE_FLOAT_RESULT: {
    save();
    VALUE number;
    if (!VALUEnewFromDouble(&env, &number, floatingResult))
        goto failed;
    *--sp = number.word;
    NEXT;
}
L_OP_STRING_RESULT:
    save();
    *sp = LinkedTextResult ? LinkedTextResult(*sp).word : emptyValue.word;
    NEXT;

    // Conversions.
L_OP_CONVERT:
    // Nothing to do if the kind already fits. The second test accepts words of kind 31 with the
    // wanted number in the ten bits below: for 5, the upper half is 0x7C05.
    if (*sp >> 26 == uint32_t(ip->value) || *sp >> 16 == 0x7C00u + uint32_t(ip->value))
        NEXT;
    SLOW(convertValue(sp, *ip));
L_OP_TO_NATIVE:
    SLOW(toNative(sp, *ip));
L_OP_FROM_NATIVE8:
L_OP_FROM_NATIVE16:
L_OP_FROM_NATIVE32:
    SLOW(fromNative(sp, *ip));
L_OP_FROM_NATIVE64:
L_OP_FROM_FLOAT:
L_OP_FROM_NUMBER:
    SLOW(fromNumber(sp, *ip));
L_OP_NATIVE_TO_NUMBER:
    SLOW(fetchNativeResult(sp, *ip));
L_OP_CONVERT_NATIVE:
    SLOW(convertNative(sp, *ip));
L_OP_PUSH_NUMBER_BYTE:
L_OP_PUSH_NUMBER_WORD:
L_OP_PUSH_NUMBER_DWORD:
    sp -= 4;
    store(sp, Number::of(ip->value));
    NEXT;

    // Parts of texts.
L_OP_TEXT_OF_STRING:
L_OP_TEXT_OF_OBJECT:
L_OP_STRING_OF_TEXT:
L_OP_STRING_OF_OBJECT_TEXT:
L_OP_CHUNK:
L_OP_CHUNK_B:
L_OP_CHUNK_RANGE:
L_OP_CHUNK_RANGE_B:
L_OP_CHUNK_TARGET:
L_OP_CHUNK_TARGET_B:
L_OP_SELECTION_TEXT:
    SLOW(chunk(sp, *ip));

    // Messages. The first four leave the address of the code that answers, for
    // the call that follows.
L_OP_SEND_NAMED_BY_VALUE:
L_OP_SEND_NUMBERED:
L_OP_SEND_NAMED:
L_OP_FORWARD_NAMED: {
    save();
    const uint32_t section = HeapEnterCritSect(env.heap);
    uint32_t* const top = findHandler(sp, *ip, code->address);
    HeapLeaveCritSect(env.heap, section);
    if (!top)
        goto failed;
    sp = top;
    NEXT;
}
L_OP_SEND_ACCESSOR:
L_OP_FORWARD_ACCESSOR: {
    save();
    Accessor request{uint16_t(ip->a), regionBase + code->address, 0, {{sp[1]}, {sp[0]}}};
    // The two words on top are taken into the request, and the arguments lie behind them. `sp`
    // itself stays until the outcome is known.
    uint32_t* top = sp + 2;
    if (ip->op == OP_SEND_ACCESSOR) {
        request.name += uint16_t(ip->c());
        request.argumentBytes = uint16_t(ip->b());
    } else {
        // The arguments of the running handler again.
        request.name += ip->value;
        request.forward = true;
        const uint32_t count = load<uint32_t>(fp + 8);
        words = std::max(uint8_t(count), uint8_t(count >> 8)) / 4u;
        top -= words;
        std::memmove(top, fp + 12, 4 * words);
        // When setting, the new value is among the words but not among the argument bytes: 3 words
        // give 8 bytes, against 12 when getting.
        request.argumentBytes = uint16_t(4 * words - (ip->a != MessageGet && words ? 4 : 0));
        // The forwarding handler joins the idle level if it stands directly above it.
        // lowerIdleLevel() takes that back when the frame is left.
        if (env.idleLevel + 1 == env.frame)
            env.idleLevel = env.frame;
    }
    const uint32_t section = HeapEnterCritSect(env.heap);
    const Accessed accessed = access(request, top);
    HeapLeaveCritSect(env.heap, section);
    wantsValue = ip->a == MessageGet;
    // A script answers: push the count word, which does include a value being set, and go on as
    // for any call. `wantsValue` travels along in the call record.
    if (accessed.code) {
        noteReceiver(SendResult::Found);
        sp = top;
        *--sp = request.argumentBytes + (ip->a == MessageSet ? 4u : 0u);
        target = accessed.code;
        goto call;
    }
    if (!accessed.answered || env.severity)
        goto failed;
    // Answered without a script, so the arguments and a value being set are removed here, with no
    // return to do it.
    sp = top + request.argumentBytes / 4 + (ip->a == MessageSet ? 1 : 0);
    if (wantsValue)
        *--sp = accessed.value.word;
    NEXT;
}
L_OP_QUEUE_MESSAGE:
    // Count, queue, name, target, where the search began, arguments.
    save();
    words = uint16_t(*sp) / 4u;
    if (!DeferCall || !DeferCall(uint16_t(4 * words), sp[1], textAt(sp[2]), {sp[3]}, reinterpret_cast<VALUE*>(sp + 5)))
        raiseError(SeverityNumber, 13);
    if (env.severity)
        goto failed;
    // Five fixed words and the arguments, removed only when the message has been queued.
    sp += 5 + words;
    if (OUTSIDE)
        goto overflow;
    NEXT;

    // Objects that scripts reach by a word, and system variables.
L_OP_LOAD_SPECIAL:
    if (ip->value == 3 || ip->value == 4) {
        const VALUE object = ip->value == 3 ? env.self : env.target;
        // The common objects are pushed directly. Kinds from KindCdbBook to KindCdbGraphic need
        // the work of `loadSpecial`.
        if (kindOf(object) < KindCdbBook || kindOf(object) > KindCdbGraphic) {
            *--sp = object.word;
            NEXT;
        }
    }
    SLOW(loadSpecial(sp, *ip));
L_OP_STORE_SPECIAL:
    SLOW(storeSpecial(sp, *ip));
L_OP_LOAD_SYSVAR:
L_OP_STORE_SYSVAR:
    SLOW(systemVariable(sp, ip->op == OP_STORE_SYSVAR, fp + ip->a, regionBase + code->address + ip->value));
L_OP_LOAD_SYSVAR_OUTER:
L_OP_STORE_SYSVAR_OUTER:
    save();
    // The operand holds two halves here: the first is the distance for `outer`, the second the
    // place in the code. A temporary instruction passes on the first alone.
    if (std::byte* const cell = outer(fp, {ip->op, ip->a, ip->b()}, 4))
        SLOW(systemVariable(sp, ip->op == OP_STORE_SYSVAR_OUTER, cell, regionBase + code->address + uint16_t(ip->c())));
    goto failed;

    // What the system does when no script answers.
L_OP_FRAME_CALL:
L_OP_FRAME_CALL_VALUE:
L_OP_NOTIFY:
L_OP_PROPERTY_REQUEST:
L_OP_NO_BEHAVIOUR: {
    // The return address and the count word lie on top.
    save();
    const uint32_t section = HeapEnterCritSect(env.heap);
    // Reached as the target of a call, but without a frame of its own: `fp` is still the caller's.
    // So the arguments are found from `sp`, and the return is done here from the call record.
    result = behave(*ip, uint8_t(sp[1]) / 4u, reinterpret_cast<VALUE*>(sp + 2));
    HeapLeaveCritSect(env.heap, section);
    lowerIdleLevel();
    words = std::max(uint8_t(sp[1]), uint8_t(sp[1] >> 8)) / 4u;
    sp += 2 + words;
    ip = topCall->next;
    code = topCall->code;
    fp = topCall->frame;
    if (topCall->wantsValue)
        *--sp = result;
    --topCall;
    if (env.severity)
        goto calleeFailed;
    GO;
}
L_OP_EXIT_VALUE:
    result = *sp++;
L_OP_EXIT:
    return result;

L_OP_BREAKPOINT:
    // The store puts the true instruction back while we look.
    save();
    if (CDBbreakpointState) {
        CDBbreakpointState(2);
        // Asked for between the two state changes, while the true instruction is in place. The
        // code found may be another object, so the instruction is looked up again by its place.
        Code* const restored = codeAt(code->address);
        CDBbreakpointState(1);
        const Instruction* const same = restored ? restored->at(code->placeOf(ip)) : nullptr;
        // Going on with a breakpoint still there would lead straight back here without end.
        if (same && same->op != OP_BREAKPOINT) {
            code = restored;
            ip = same;
            GO;
        }
    }
    goto unsupported;
L_OP_UNUSED_17:
L_OP_UNSUPPORTED_77:
L_OP_UNSUPPORTED_78:
L_OP_UNSUPPORTED_79:
L_OP_UNSUPPORTED_80:
L_OP_UNSUPPORTED_103:
L_OP_END:
unsupported:
    raiseError(SeverityNumber, internalError);
    goto failed;

overflow:
    raiseError(SeverityNumber, tooDeep);
    // Written down before the run is stopped. What follows treats the failure like that of a
    // finished call, not of an instruction to be repeated.
    save();
    stopRun();
calleeFailed:
    // The call is over, and its result missing: `ip` is behind it.
    begun = false;
failed:
    // The stack is as it was before the instruction.
    save();
    {
        // `begun` is set back at once, because the loop may go on and the next failure is normally
        // that of a begun instruction.
        const Recovery recovery = recover(code, ip, std::exchange(begun, true), sp, fp);
        // No place to go on ends this run. Otherwise the registers are taken from the recovery and
        // the loop continues there.
        if (!recovery.place.next)
            return emptyValue.word;
        sp = recovery.stack;
        code = recovery.place.code;
        ip = recovery.place.next;
    }
    GO;
}

}
