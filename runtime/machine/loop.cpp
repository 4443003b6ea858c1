// The loop that runs compiled scripts.
//
// Registers: `ip` the instruction, `sp` the top of the stack, `fp` the frame,
// `code` what `ip` lies in. Native code never sees them; SAVE() writes down what
// it may ask for.
//
// No instruction tests its addresses, and yet damaged code stays in the stack:
// - Operands reach 32 KB around the frame, instructions move the top by at most
//   8 bytes for each byte of code. The margins on both sides are larger.
// - Where code can repeat itself (jumps back, calls) or move far, the top is
//   compared with the bounds.
// - Returning uses what calls.h keeps, not the addresses on the stack.
//
// It is one function, so that the registers stay where they are. Here are variables, jumps,
// calls and messages; two parts of it have files of their own.

#include "base/value/quicklists.h"
#include "base/value/simple.h"
#include "pcode/routinecalls.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/inner/linked.h"
#include "runtime/machine/inner/operands.h"
#include "runtime/machine/monitor.h"
#include "runtime/shared/endingscripts.h"

#include <charconv>

using namespace pcode;

namespace runtime {

// In a function of this size the compiler would keep them in memory.
#if defined(__x86_64__) && !defined(__clang__) && !defined(VELLUMIA_ASAN)
#define IN_REGISTER(declaration, name) register declaration asm(name)
#else
#define IN_REGISTER(declaration, name) declaration
#endif

Call calls[callLimit];
Call* topCall = calls;
KnownHandler knownHandlers[1024];
StoredNumber knownNumbers[std::size(knownHandlers)];
SharedSlot sharedSlots[2];
uint16_t sharedLevel = 0;
Code* runningCode = nullptr;
double floatingResult = 0;
Level levels[heapFrames];
static uint32_t briefText = 0;

namespace {

// The frames in the heap of handlers that have run without one so far.
[[gnu::noinline]] void openFrames(uint16_t upTo)
{
    VALUEHEAP* const heap = environment.heap;
    while (heap->frameCount <= upTo) {
        const Level& level = levels[heap->frameCount];
        if (HeapCreateFrame(heap, level.owner, level.callerFrame))
            continue;
        environment.frame = uint16_t(heap->frameCount - 1);
        raiseError(SeverityNumber, ScriptError::NoMemory);
        stopRun();
    }
}

// What native code may ask for, and the frames up to a level. All that takes long, or brings on other scripts, begins
// here: a script that the user wants to end gets no further. What the system itself does for a message isn't cut off.
IN_THE_LOOP void tell(uint16_t level, Code* code, const Instruction* ip, uint32_t* sp, const uint8_t* fp)
{
    Environment& env = environment;
    if (env.heap->frameCount <= level) [[unlikely]]
        openFrames(level);
    env.position = code->addressOf(ip);
    env.framePointer = AddrOf(fp);
    env.stack = sp;
    runningCode = code;
    if (topCall->ends) [[unlikely]]
        endIfLeft(*code);
    if (env.breakByte->load(std::memory_order_relaxed) && code != &ownCode) [[unlikely]]
        endIfUserWants();
}

// Where a script can go on and on. Nothing is left then that another one could change: the next handler isn't found
// yet.
[[gnu::noinline]] void heedUser(Code* code, const Instruction* ip, uint32_t* sp, const uint8_t* fp)
{
    if (code == &ownCode)
        return;
    tell(environment.frame, code, ip, sp, fp);
    hearLogout();
}

// Room in a record that a frame variable points to. Scripts may only name
// memory that is in use. Null: no such place.
std::byte* outer(const uint8_t* fp, Instruction i, size_t bytes)
{
    const Addr32 base = load<uint32_t>(fp + i.a);
    const Addr32 address = base + uint32_t(i.value);
    const bool isOnStack = address - environment.stackLimit < environment.stackTop - environment.stackLimit;
    if (isOnStack || (base && InRegion(address, bytes)))
        return static_cast<std::byte*>(PtrOf(address));
    raiseError(SeverityNumber, ScriptError::Internal);
    return nullptr;
}

bool copyOwned(uint32_t* word, uint16_t frame)
{
    VALUE copy;
    if (!VALUEcopy(&environment, &copy, frame, {*word}))
        return false;
    *word = copy.word;
    return true;
}

// Somebody else will hold the text of a variable too. Its place may also hold a number.
inline void share(VALUE value)
{
    if (char* const text = findText(value); text && isGrowing(text) && HeapValidateValue(environment.heap, value))
        setGrowing(text, false);
}

constexpr bool isStack(uint32_t word) { return word >> 26 == KindStack; }

// What a call with a varying number of arguments removes. The instruction has
// only the low byte; the number itself lies among the arguments.
uint32_t wordsGiven(const uint32_t* sp, Instruction i)
{
    const int place = countWord(uint16_t(i.value));
    if (place >= 0) {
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

void leaveFrame()
{
    if (sharedLevel >= environment.frame)
        forgetSharedSlots(environment.frame);
    HeapReleaseFrame(environment.heap);
}

void lowerIdleLevel()
{
    if (environment.idleLevel && environment.idleLevel == environment.frame)
        environment.idleLevel--;
}

// The end of a handler that has entered a level of its own.
IN_THE_LOOP void leaveLevel(Environment& env)
{
    lowerIdleLevel();
    env.runMode = levels[env.frame].runMode;
    if (env.heap->frameCount > env.frame)
        leaveFrame();
    env.frame--;
}

// The indexes of an element, whose number lies here and they under it. 0: there are more than two.
inline uint32_t indexesAt(const uint32_t* count)
{
    return uint8_t(*count) == 1 ? uint16_t(count[1]) : uint8_t(*count) == 2 ? uint16_t(count[1]) | count[2] << 16 : 0;
}

// Whether nothing comes behind a part of a text, and nothing is missing in front of it.
inline bool isAtEnd(const ChunkRecord& part)
{
    return !part.isOfList() && !part.isLacking() && part.source >= slotBytes
        && *charactersAt(part.source + part.start + part.length) == 0;
}

// A native whole number, by the sizes and the check of its conversion.
inline int64_t nativeWhole(uint32_t word, Instruction conversion)
{
    const bool hasSign = conversion.value & signedSource;
    if (conversion.a < longToWord)
        return hasSign ? int64_t{int16_t(word)} : int64_t{uint16_t(word)};
    return hasSign ? int64_t{int32_t(word)} : int64_t{word};
}

// What routines make stays until they return. Between them the machine has no section open.
inline uint32_t enterSection(VALUEHEAP* heap)
{
    heap->noCollectDepth++;
    return heap->protectedCount;
}
inline void leaveSection(VALUEHEAP* heap, uint32_t count)
{
    if (heap->protectedCount == count && heap->noCollectDepth)
        heap->noCollectDepth--;
    else
        HeapLeaveCritSect(heap, count);
}

// `self` or `target` as scripts have it, when no slot has to be made for it; else {}.
inline VALUE valueOf(const Environment& env, unsigned which, VALUE object)
{
    if (!isStoreReference(object))
        return object;
    if (const VALUE lasting = findLasting(object); lasting != VALUE())
        return lasting;
    const SharedSlot& shared = sharedSlots[which];
    return shared.reference == object && isFilled(env.heap, shared) ? shared.value : VALUE();
}

// A loop's counter that would leave 32 bits stays where it is, and the test that follows ends the loop.
inline uint32_t countOn(uint32_t counter, uint32_t by, bool& isAtEnd)
{
    if (int32_t next; !__builtin_add_overflow(int32_t(counter), int32_t(by), &next)) [[likely]]
        return uint32_t(next);
    isAtEnd = true;
    return counter;
}

inline bool goesOn(bool isWithinBound, bool& isAtEnd) { return !std::exchange(isAtEnd, false) && isWithinBound; }

IN_THE_LOOP const void* labelOf(const void* const* labels, const Instruction* ip) { return labels[ip->op]; }

// What each instruction has met last. The loop can go on with it before it has compared the objects.
struct LastHandler : KnownHandler {
    const Instruction* start = nullptr;
};
LastHandler lastHandlers[512];

// Whether the instruction has sent its message to these objects before, and the answer still holds. Then
// its handler becomes the receiver.
IN_THE_LOOP const LastHandler* recallHandler(Environment& env, const Instruction* sender, MessageObjects objects)
{
    const uint64_t receivers = identity(env.heap, objects);
    LastHandler& last = lastHandlers[reinterpret_cast<uintptr_t>(sender) / sizeof *sender % std::size(lastHandlers)];
    if (!last.fits(sender, receivers)) [[unlikely]] {
        const KnownHandler& known = knownHandler(sender, receivers);
        if (!known.fits(sender, receivers) || !known.code)
            return nullptr;
        last = {known, known.code->instructions.data()};
    }
    env.self = last.owner;
    env.target = {uint32_t(last.objects >> 32)};
    env.runMode = last.runMode;
    return &last;
}

// The number that the instruction has read or set in these objects before, if it still lies there.
IN_THE_LOOP const StoredNumber* recallNumber(const Environment& env, const Instruction* sender, MessageObjects objects)
{
    const uint64_t receivers = identity(env.heap, objects);
    const KnownHandler& known = knownHandler(sender, receivers);
    const StoredNumber& number = knownNumber(known);
    return known.fits(sender, receivers) && !known.code && number.isThere() ? &number : nullptr;
}

// Other values than references may come to mean something else without anybody noticing.
void rememberHandler(const Instruction* sender, MessageObjects objects, Addr32 handler)
{
    const Environment& env = environment;
    const uint64_t receivers = identity(env.heap, objects);
    if (env.message.event || isMonitored() || !isStoreReference({uint32_t(receivers)})
        || !isStoreReference({uint32_t(receivers >> 32)}))
        return;
    // What the system does needs what only the search leaves behind, such as the name of a control's member.
    if (isOwnCode(handler))
        return;
    if (Code* const code = handler ? codeAt(handler) : nullptr)
        knownHandler(sender, receivers) = {sender, receivers, handlerGeneration, env.self, code, env.runMode};
}

}

void relocateLevels(Addr32 from, Addr32 to, uint32_t length)
{
    for (Level& level : levels)
        if (level.owner - from < length)
            level.owner += to - from;
}

// The instructions of formulas, in the order of their numbers.
// clang-format off
#define WITH_SECONDS(each, ...) \
    each(__VA_ARGS__, Number) each(__VA_ARGS__, Value) each(__VA_ARGS__, Long) each(__VA_ARGS__, Small) each(__VA_ARGS__, Real)
#define WITH_OPERANDS(each, op) WITH_SECONDS(each, op, Number) WITH_SECONDS(each, op, Value) WITH_SECONDS(each, op, Long)
#define TO_EACH_PLACE(...) \
    COMPUTING(__VA_ARGS__, Number) COMPUTING(__VA_ARGS__, Long) COMPUTING(__VA_ARGS__, Value) COMPUTING(__VA_ARGS__, Stack)
#define ALL_COMPUTING \
    WITH_OPERANDS(TO_EACH_PLACE, Add) WITH_OPERANDS(TO_EACH_PLACE, Subtract) WITH_OPERANDS(TO_EACH_PLACE, Multiply) \
    WITH_OPERANDS(TO_EACH_PLACE, Divide) WITH_OPERANDS(TO_EACH_PLACE, IntegerDivide) WITH_OPERANDS(TO_EACH_PLACE, Modulo)
#define WITH_INDEXES(each, element) each(element, Number) each(element, Value) each(element, Long) each(element, Pair)
#define WITH_ELEMENTS(each) WITH_INDEXES(each, Value) WITH_INDEXES(each, Word) WITH_INDEXES(each, Dword) WITH_INDEXES(each, Number)
#define ALL_GETTING WITH_ELEMENTS(GETTING)
#define ALL_SETTING WITH_ELEMENTS(SETTING) WITH_INDEXES(SETTING, Boxed)
#define WITH_COUNTERS(step) STEPPING(step, Number) STEPPING(step, Value) STEPPING(step, Long) STEPPING(step, Int)
#define ALL_STEPPING WITH_COUNTERS(Up) WITH_COUNTERS(ToNumber)
#define BOTH_WAYS(...) JUMPING(__VA_ARGS__, false) JUMPING(__VA_ARGS__, true)
#define ALL_JUMPING WITH_OPERANDS(BOTH_WAYS, Less) WITH_OPERANDS(BOTH_WAYS, NotGreater) WITH_OPERANDS(BOTH_WAYS, Equal)
#define EITHER_WAY(test) TESTING(test, false) TESTING(test, true)
#define ALL_TESTING EITHER_WAY(IsTrue) EITHER_WAY(IsEmpty) EITHER_WAY(Same) EITHER_WAY(SameAsLiteral) EITHER_WAY(HasText)
#define FOUR_TIMES(...) __VA_ARGS__ __VA_ARGS__ __VA_ARGS__ __VA_ARGS__
// clang-format on

uint32_t run(Place place, uint32_t* stack, uint8_t* frame)
{
    // clang-format off
#define X(name) &&L_OP_##name,
#define COMPUTING(op, first, second, to) &&L_##op##_##first##_##second##_##to,
#define GETTING(element, index) &&L_get_##element##_##index,
#define SETTING(element, index) &&L_set_##element##_##index,
#define STEPPING(step, counter) &&L_##step##_##counter,
#define JUMPING(comparison, first, second, when) &&L_##comparison##_##first##_##second##_##when,
#define TESTING(test, when) &&L_##test##_##when,
    static const void* const labels[] = {
#define OPCODE(number, name, operands, takes, leaves) &&L_##name,
#include "pcode/opcodes.def"
        JOINED_INSTRUCTIONS(X) ALL_COMPUTING ALL_GETTING ALL_SETTING FOUR_TIMES(FOUR_TIMES(&&function, &&function,))
        ALL_STEPPING ALL_JUMPING ALL_TESTING
    };
#undef X
#undef COMPUTING
#undef GETTING
#undef SETTING
#undef STEPPING
#undef JUMPING
#undef TESTING
    // clang-format on
    static_assert(std::size(labels) == joinedEnd);

    Environment& env = environment;
    IN_REGISTER(const Instruction* ip, "rbx") = place.next;
    IN_REGISTER(uint32_t * sp, "r12") = stack;
    IN_REGISTER(uint8_t * fp, "r14") = frame;
    IN_REGISTER(Code * code, "r15") = place.code;
    uint32_t result = emptyValue.word;
    Addr32 target;
    uint32_t words;
    bool wantsValue;
    double large = 0;             // a number on its way into a script value
    bool begun = true;            // whether the instruction that failed was begun
    bool counterIsAtEnd = false;  // for the next test of a loop; only plain instructions mind it

#define SAVE_UP_TO(level) tell(level, code, ip, sp, fp)
#define SAVE() SAVE_UP_TO(env.frame)
// Enough for the functions of quickvalues.h.
#define NOTE() SAVE_UP_TO(env.frame != 0)
#define GO goto* labelOf(labels, ip)
#define NEXT \
    do { \
        ++ip; \
        GO; \
    } while (0)
#define OUTSIDE __builtin_expect(uint32_t(AddrOf(sp) - env.stackLimit) > machineStackBytes, 0)
#define HEED_USER() \
    do { \
        if (env.breakByte->load(std::memory_order_relaxed)) [[unlikely]] \
            heedUser(code, ip, sp, fp); \
    } while (0)
#define LOCAL(type) load<type>(fp + ip->a)
#define JUMP_TO(distance) \
    do { \
        const int32_t by = (distance); \
        if (by <= 0) { \
            if (OUTSIDE) \
                goto overflow; \
            HEED_USER(); \
        } \
        ip += by; \
        GO; \
    } while (0)
#define SLOW(call) \
    do { \
        SAVE(); \
        uint32_t* const after = call; \
        if (!after || OUTSIDE) \
            goto failed; \
        sp = after; \
        NEXT; \
    } while (0)

// The same for what needs no frame of the running handler.
#define LIGHT(call) \
    do { \
        NOTE(); \
        uint32_t* const after = call; \
        if (!after) \
            goto failed; \
        sp = after; \
        NEXT; \
    } while (0)
// Puts a new value in place of so many words, unless it can't be made here.
#define MAKE(dropped, make) \
    do { \
        NOTE(); \
        if (const VALUE made = make; made != VALUE()) { \
            sp += dropped; \
            *--sp = made.word; \
            NEXT; \
        } \
    } while (0)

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
L_OP_LOAD_SHARED:
    *--sp = LOCAL(uint32_t);
    share({*sp});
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
    store(sp, load<uint64_t>(code->bytes.data() + ip->value));
    NEXT;
L_OP_PUSH_CODE_ADDRESS:
L_OP_PUSH_POOL_ADDRESS:
L_OP_PUSH_LABEL_ADDRESS:
    *--sp = code->address + uint32_t(ip->value);
    NEXT;
L_OP_PUSH_CODE_OFFSET:
    *--sp = uint16_t(ip->value);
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
    std::memmove(fp + ip->a, sp, 12);
    sp += 3;
    NEXT;
L_OP_STORE_LOCAL128:
    store(fp + ip->a, load<Number>(sp));
    sp += 4;
    NEXT;
L_OP_STORE_LOCAL_VALUE:
    if (isStack(*sp)) {
        SAVE();
        if (!copyOwned(sp, currentFrame))
            goto failed;
    }
    store(fp + ip->a, *sp++);
    NEXT;
L_OP_INCREMENT_LOCAL:
    if (LOCAL(int32_t) == INT32_MAX && !code->joined)
        goto plainly;
    store(fp + ip->a, countOn(LOCAL(uint32_t), 1, counterIsAtEnd));
    NEXT;

    // Variables of the handler that runs this text, and records.
L_OP_LOAD_OUTER8:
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
        share({*sp});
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
    if (isStack(*sp)) {
        SAVE();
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
    sp += ip->a / 4;
    if (OUTSIDE)
        goto overflow;
    NEXT;
L_OP_DUPLICATE:
    if (ip->value == 4) {
        sp[-1] = sp[0];
        --sp;
        NEXT;
    }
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
    sp[1] = sp[1] << 16 | uint16_t(sp[0]);
    ++sp;
    NEXT;
L_OP_INCREMENT_TOP:
    if (*sp == INT32_MAX && !code->joined)
        goto plainly;
    *sp = countOn(*sp, 1, counterIsAtEnd);
    NEXT;
L_OP_AT_LEAST:
    sp[1] = goesOn(int32_t(sp[0]) >= int32_t(sp[1]), counterIsAtEnd);
    ++sp;
    NEXT;

    // Jumps.
L_OP_JUMP:
    JUMP_TO(ip->value);
L_OP_JUMP_IF_TRUE:
    JUMP_TO(uint16_t(*sp++) != 0 ? ip->value : 1);
L_OP_JUMP_IF_FALSE:
    JUMP_TO(uint16_t(*sp++) == 0 ? ip->value : 1);
L_OP_JUMP_IF_ZERO:
    JUMP_TO(*sp++ == 0 ? ip->value : 1);
L_OP_JUMP_IF_NONZERO:
    JUMP_TO(*sp++ != 0 ? ip->value : 1);
L_OP_JUMP_KEEPING_TRUE:
    if (*sp != 0)
        JUMP_TO(ip->value);
    ++sp;
    NEXT;
L_OP_JUMP_TO_OFFSET:
    SAVE();
    target = HeapGetHandler(env.heap, env.frame);
    if (Code* const handler = codeAt(target))
        place = placeIn(*handler, uint16_t(*sp));
    else
        place = {};
    goto jump;
L_OP_JUMP_THROUGH_ADDRESS:
    target = InRegion(*sp, 4) ? load<uint32_t>(PtrOf(*sp)) : 0;
    goto jumpToAddress;
L_OP_JUMP_TO_ADDRESS:
    target = *sp;
jumpToAddress:
    runningCode = code;
    place = findPlace(target);
    if (!place.next)
        if (Code* const text = target ? codeAt(target) : nullptr)
            place = {text, text->instructions.data()};
jump:
    if (!place.next || OUTSIDE) {
        raiseError(SeverityNumber, ScriptError::Internal);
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
L_OP_CALL_LOCAL_WITH_ARGS : {
    target = *sp++;
    const uint32_t count = load<uint32_t>(fp + 8);
    words = argumentWords(count);
    sp -= words + 1;
    *sp = count;
    std::memmove(sp + 1, fp + 12, 4 * words);
    wantsValue = false;
    goto call;
}
call:
    // The count word lies on top. Code that is running already needs no look.
    if (target == code->address)
        place = {code, code->instructions.data()};
    else if (isOwnCode(target))
        place = {&ownCode, ownCode.at(target - ownCode.address)};
    else if (Code* const callee = codeAt(target))
        place = {callee, callee->instructions.data()};
    else
        place = {};
    if (!place.next) {
        SAVE();
        raiseError(SeverityNumber, ScriptError::Internal);
        goto failed;
    }
callPlace:
    if (OUTSIDE || topCall == calls + callLimit - 1)
        goto overflow;
    if (topCall->ends) [[unlikely]]
        SAVE();
    ++ip;
    *--sp = code->addressOf(ip);
    *++topCall = {ip, code, fp, wantsValue};
    code = place.code;
    ip = place.next;
    GO;
L_OP_ENTER_ARGS : {
    const uint32_t declared = uint32_t(ip->value);
    const uint32_t passed = uint8_t(sp[1]) & ~3u;
    if (passed < declared) {
        const uint32_t missing = (declared - passed) / 4;
        sp -= missing;
        std::memmove(sp, sp + missing, 8 + passed);
        std::fill_n(sp + 2 + passed / 4, missing, emptyValue.word);
    }
    sp[1] = passed | declared << 8;
    *--sp = AddrOf(fp);
    fp = reinterpret_cast<uint8_t*>(sp);
    if (OUTSIDE)
        goto overflow;
    NEXT;
}
L_OP_ENTER:
    if (topCall->entered)
        goto unsupported;
    // To a script, too many levels are the same as a stack that is too deep.
    if (AddrOf(sp) - env.stackLimit > reservedBytes && env.frame + 1 < heapFrames) {
        levels[++env.frame] = {code->address, load<uint32_t>(fp), env.runMode};
        topCall->entered = true;
        NEXT;
    }
    if (env.suspendStackFull || env.suspend) {
        // Reported here, where one sees who called too often.
        SAVE();
        raiseError(SeverityNumber, ScriptError::NestedTooDeeply);
        goto failed;
    }
    raiseError(SeverityNumber, ScriptError::NestedTooDeeply);
    goto leave;
L_OP_RETURN_NUMBER : {
    const Number number = LOCAL(Number);
    if (!topCall->entered)
        goto plainly;
    if (number.isWhole && isSmall(number.integer())) {
        result = smallValue(number.integer()).word;
        goto leaveEntered;
    }
    if (topCall->code == &ownCode || env.frame <= 1)
        goto plainly;
    NOTE();
    result = newNumberIn(std::min(newestFrame(), uint16_t(env.frame - 1)), number.asReal()).word;
    if (!result)
        goto plainly;
    goto leaveEntered;
}
L_OP_LEAVE_VALUE:
    if (!topCall->entered)
        goto unsupported;
    result = *sp;
    if (!isPlain({result})) {
        if (topCall->code != &ownCode && env.frame > 1) {
            NOTE();
            if (const VALUE handed = handOver({result}); handed != VALUE()) {
                result = handed.word;
                goto leaveEntered;
            }
        }
        // It goes on living in the caller's frame. Native code gets one of its own: that of
        // a system variable ends when the variable changes.
        SAVE();
        VALUE copy;
        if (!VALUEcopy(&env, &copy, env.frame > 1 ? uint16_t(env.frame - 1) : globalFrame, {result}))
            goto failed;
        result = copy.word;
    }
leaveEntered:
    leaveLevel(env);
    goto leaveWithValue;
L_OP_RETURN_VALUE:
    if (topCall->entered)
        goto L_OP_LEAVE_VALUE;
    result = *sp;
leaveWithValue:
    sp = reinterpret_cast<uint32_t*>(fp) + 2 + argumentWords(load<uint32_t>(fp + 8));
    *sp = result;
    ip = topCall->next;
    code = topCall->code;
    fp = topCall->frame;
    --topCall;
    GO;
L_OP_LEAVE:
    if (!topCall->entered)
        goto unsupported;
    leaveLevel(env);
    goto leave;
L_OP_RETURN:
    if (topCall->entered)
        goto L_OP_LEAVE;
leave:
    sp = reinterpret_cast<uint32_t*>(fp) + 3 + argumentWords(load<uint32_t>(fp + 8));
    ip = topCall->next;
    code = topCall->code;
    fp = topCall->frame;
    if (topCall->wantsValue)
        *--sp = emptyValue.word;
    --topCall;
    if (env.severity)
        goto calleeFailed;
    GO;

    // Values.
L_OP_COPY_LITERAL:
    if (const unsigned kind = *sp >> 26; kind == KindLitStr || kind == KindLitDbl) {
        SAVE();
        if (!copyOwned(sp, currentFrame))
            goto failed;
    }
    NEXT;
L_OP_LITERAL_STRING:
    *sp = literalValue(KindLitStr, uint16_t(*sp - code->address)).word;
    NEXT;
L_OP_LITERAL_DOUBLE:
    *sp = literalValue(KindLitDbl, uint16_t(*sp - code->address)).word;
    NEXT;
L_OP_COPY_IF_SHARED:
    if (!isStack(*sp))
        NEXT;
L_OP_COPY_VALUE:
    if (isPlain({*sp}))
        NEXT;
    MAKE(1, copyInto(newestFrame(), {*sp}));
    SAVE();
    if (!copyOwned(sp, currentFrame))
        goto failed;
    NEXT;
L_OP_REJECT_ARRAY:
L_OP_REJECT_ARRAY_B:
L_OP_REJECT_ARRAY_C:
    if (*sp >> 26 == KindArray) {
        raiseError(SeverityNumber, ScriptError::NotForArrays);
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
L_OP_CALL_FUNCTION_CALLEE_POPS_B:
callRoutine : {
    SAVE();
    const RoutineFunction function = routineFunctions[size_t(ip->value)];
    if (!function) {
        raiseError(SeverityNumber, ScriptError::Internal);
        goto failed;
    }
    // The machine's own arithmetic comes here too.
    const uint16_t op = ip->op > firstJoined ? getCfun(uint16_t(ip->value))->kind : ip->op;
    words = op < OP_CALL_ROUTINE_CALLEE_POPS ? wordsGiven(sp, *ip) : uint32_t(ip->a) / 4;
    const uint32_t section = enterSection(env.heap);
    RoutineCall call{.stack = sp};
    const uint32_t answer = function(call);
    leaveSection(env.heap, section);
    if (env.severity)
        goto failed;
    floatingResult = call.floating;
    sp += words;
    if (op != OP_CALL_ROUTINE && op != OP_CALL_ROUTINE_CALLEE_POPS)
        *--sp = answer;
    if (OUTSIDE)
        goto overflow;
    NEXT;
}

L_OP_CALL_LIGHT_ROUTINE:
L_OP_CALL_LIGHT_FUNCTION : {
    NOTE();
    RoutineCall call{.stack = sp};
    const uint32_t answer = routineFunctions[size_t(ip->value)](call);
    if (env.severity)
        goto failed;
    sp += ip->a / 4;
    if (ip->op == OP_CALL_LIGHT_FUNCTION)
        *--sp = answer;
    if (OUTSIDE)
        goto overflow;
    NEXT;
}

    // Functions of linked libraries.
L_OP_CALL_NATIVE:
L_OP_CALL_NATIVE_B:
L_OP_CALL_NATIVE32 : {
    SAVE();
    LinkedCall call{.stack = sp};
    if (!callLinkedFunction(uint32_t(ip->value), &call)) {
        raiseError(SeverityNumber, ScriptError::Internal);
        goto failed;
    }
    floatingResult = call.floating;
    sp += call.argumentBytes / 4;
    *--sp = call.result;
    if (OUTSIDE)
        goto overflow;
    NEXT;
}
L_OP_NATIVE_FLOAT_RESULT : {
    SAVE();
    VALUE number;
    if (!VALUEnewFromDouble(&env, &number, floatingResult))
        goto failed;
    *--sp = number.word;
    NEXT;
}
L_OP_STRING_RESULT:
    SAVE();
    // 0: it went well, and what an earlier one reported stays.
    *sp = *sp ? ExtResultRecordToVALUE(*sp).word : emptyValue.word;
    if (env.severity)
        goto failed;
    NEXT;

#include "runtime/machine/loop-values.inc"

    // Messages. The first four leave the address of the code that answers, for
    // the call that follows.
L_OP_FORWARD_NAMED:
    // It goes on from the level of the loop that waits, if there is one.
    if (env.idleLevel + 1 == env.frame)
        env.idleLevel = env.frame;
L_OP_SEND_NAMED:
L_OP_SEND_NUMBERED:
    HEED_USER();
    if (const LastHandler* const known = recallHandler(env, ip, objectsAt(sp))) {
        *++sp = known->code->address;
        NEXT;
    }
L_OP_SEND_NAMED_BY_VALUE : {
    SAVE();
    const MessageObjects objects = objectsAt(sp);
    const uint32_t section = HeapEnterCritSect(env.heap);
    uint32_t* const after = findHandler(sp, *ip, code->address);
    HeapLeaveCritSect(env.heap, section);
    if (!after)
        goto failed;
    if (ip->op != OP_SEND_NAMED_BY_VALUE)
        rememberHandler(ip, objects, *after);
    sp = after;
    NEXT;
}
L_OP_ASK : {
    HEED_USER();
    const VALUE object = LOCAL(VALUE);
    if (const LastHandler* const known = recallHandler(env, ip, {object, object})) {
        place = {known->code, known->start};
        *--sp = uint16_t(ip->b());
        wantsValue = true;
        goto callPlace;
    }
    sp -= 2;
    sp[0] = sp[1] = object.word;
}
L_OP_SEND_ACCESSOR:
L_OP_FORWARD_ACCESSOR : {
    HEED_USER();
    const MessageObjects objects = objectsAt(sp);
    const bool forward = ip->op == OP_FORWARD_ACCESSOR;
    const auto category = ip->op == OP_ASK ? uint16_t{MessageGet} : uint16_t(ip->a);
    uint32_t* arguments = sp + 2;
    uint16_t argumentBytes = uint16_t(ip->b()), name = uint16_t(ip->c());
    if (forward) {
        // The arguments of the running handler again.
        name = uint16_t(ip->value);
        words = argumentWords(load<uint32_t>(fp + 8));
        arguments -= words;
        std::memmove(arguments, fp + 12, 4 * words);
        argumentBytes = uint16_t(4 * words - (category != MessageGet && words ? 4 : 0));
        if (env.idleLevel + 1 == env.frame)
            env.idleLevel = env.frame;
    }
    wantsValue = category == MessageGet;
    if (wantsValue && isStack(objects.target.word))
        goto unanswered;
    if (const LastHandler* const known = recallHandler(env, ip, objects)) {
        place = {known->code, known->start};
        sp = arguments;
        *--sp = argumentBytes + (wantsValue ? 0u : 4u);
        goto callPlace;
    }
    if (const StoredNumber* const number = recallNumber(env, ip, objects)) {
        if (wantsValue) {
            sp = arguments;
            *--sp = number->value().word;
            NEXT;
        }
        if (kindOf({*arguments}) == KindInteger && env.instance) {
            NOTE();
            changeNumber(*number, {*arguments});
            sp = arguments + 1;
            NEXT;
        }
    }
    SAVE();
    const uint32_t section = HeapEnterCritSect(env.heap);
    VALUE value = emptyValue;
    target =
        access(ip, category, forward, regionBase + code->address + name, objects, arguments, argumentBytes, &value);
    HeapLeaveCritSect(env.heap, section);
    if (target) {
        noteReceiver(SendResult::Found);
        rememberHandler(ip, objects, target);
        sp = arguments;
        *--sp = argumentBytes + (category == MessageSet ? 4u : 0u);
        goto call;
    }
    if (env.severity)
        goto unanswered;
    sp = arguments + argumentBytes / 4 + (category == MessageSet ? 1 : 0);
    if (wantsValue)
        *--sp = value.word;
    NEXT;
}
unanswered:
    if (ip->op == OP_ASK)
        sp += 2;
    goto failed;
L_OP_QUEUE_MESSAGE:
    // Count, queue, name, target, where the search began, arguments.
    SAVE();
    words = uint16_t(*sp) / 4u;
    if (!DeferCall(uint16_t(4 * words), sp[1], textAt(sp[2]), {sp[3]}, reinterpret_cast<VALUE*>(sp + 5)))
        raiseError(SeverityNumber, Status::NoMemory);
    if (env.severity)
        goto failed;
    sp += 5 + words;
    if (OUTSIDE)
        goto overflow;
    NEXT;

    // Objects that scripts reach by a word, and system variables.
L_OP_LOAD_SPECIAL:
    if (ip->value == 3 || ip->value == 4)
        if (const VALUE object = valueOf(env, unsigned(ip->value - 3), ip->value == 3 ? env.self : env.target);
            object != VALUE()) {
            *--sp = object.word;
            NEXT;
        }
    // The book, background and page of the current viewer.
    if (const VALUE object = ip->value <= 2 ? findLasting(specialSlot(unsigned(ip->value))) : VALUE();
        object != VALUE()) {
        *--sp = object.word;
        NEXT;
    }
    SLOW(loadSpecial(sp, *ip));
L_OP_STORE_SPECIAL:
    SLOW(storeSpecial(sp, *ip));
L_OP_LOAD_SYSVAR:
    if (const VALUE* const variable = findVariable(*ip)) {
        *--sp = variable->word;
        NEXT;
    }
    SLOW(systemVariable(sp, false, fp + ip->a, regionBase + code->address + uint16_t(ip->b())));
L_OP_STORE_SYSVAR:
    if (VALUE* const variable = findVariable(*ip)) {
        if (isPlain(*variable) && isPlain({*sp})) {
            variable->word = *sp++;
            NEXT;
        }
        NOTE();
        if (setVariable(variable, VALUE{*sp})) {
            ++sp;
            NEXT;
        }
    }
    SLOW(systemVariable(sp, true, fp + ip->a, regionBase + code->address + uint16_t(ip->b())));
L_OP_LOAD_SYSVAR_OUTER:
L_OP_STORE_SYSVAR_OUTER:
    SAVE();
    if (std::byte* const cell = outer(fp, {ip->op, ip->a, ip->b()}, 4))
        SLOW(systemVariable(sp, ip->op == OP_STORE_SYSVAR_OUTER, cell, regionBase + code->address + uint16_t(ip->c())));
    goto failed;

    // What the system does when no script answers.
L_OP_FRAME_CALL:
L_OP_FRAME_CALL_VALUE:
L_OP_NOTIFY:
L_OP_PROPERTY_REQUEST:
L_OP_NO_BEHAVIOUR : {
    // The return address and the count word lie on top.
    SAVE();
    const uint32_t section = HeapEnterCritSect(env.heap);
    result = behave(*ip, uint8_t(sp[1]) / 4u, reinterpret_cast<VALUE*>(sp + 2));
    HeapLeaveCritSect(env.heap, section);
    lowerIdleLevel();
    sp += 2 + argumentWords(sp[1]);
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

#include "runtime/machine/loop-formulas.inc"

L_OP_PROPERTY:
    if (const KnownProperty* const known = recallProperty(env.heap, load<VALUE>(fp + ip->b()), Property(ip->c()))) {
        store(fp + ip->a, known->word);
        NEXT;
    }
    goto plainly;
L_OP_PROPERTY_OF_TOP:
    if (const KnownProperty* const known = recallProperty(env.heap, {*sp}, Property(ip->value))) {
        *sp = known->word;
        NEXT;
    }
plainly:
    place = plainPlace(*code, code->placeOf(ip));
    code = place.code;
    ip = place.next;
    GO;
L_OP_REJOIN:
    if (const Instruction* const same = code->joined->at(uint32_t(ip->value)); same && !counterIsAtEnd) {
        code = code->joined;
        ip = same;
        GO;
    }
    NEXT;

L_OP_BREAKPOINT:
    // The store puts the true instruction back while we look.
    SAVE();
    {
        CDBbreakpointState(BreakpointMode::Lift);
        Code* const restored = codeAt(code->address);
        CDBbreakpointState(BreakpointMode::Apply);
        place = restored ? placeIn(*restored, code->placeOf(ip)) : Place();
        if (place.next && place.next->op != OP_BREAKPOINT) {
            code = place.code;
            ip = place.next;
            GO;
        }
    }
    goto unsupported;
L_OP_UNUSED_17:
L_OP_TRESPASS:
L_OP_UNSUPPORTED_77:
L_OP_UNSUPPORTED_78:
L_OP_UNSUPPORTED_79:
L_OP_UNSUPPORTED_80:
L_OP_UNSUPPORTED_103:
L_OP_END:
unsupported:
    raiseError(SeverityNumber, ScriptError::Internal);
    goto failed;

overflow:
    SAVE();
    raiseError(SeverityNumber, ScriptError::NestedTooDeeply);
    stopRun();
calleeFailed:
    // The call is over, and its result missing: `ip` is behind it.
    begun = false;
failed:
    // The stack is as it was before the instruction.
    SAVE();
    {
        const Recovery recovery = recover(code, ip, std::exchange(begun, true), sp, fp);
        if (!recovery.place.next)
            return emptyValue.word;
        sp = recovery.stack;
        code = recovery.place.code;
        ip = recovery.place.next;
    }
    GO;
}

}
