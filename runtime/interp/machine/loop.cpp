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

#include "base/value/array.h"
#include "base/value/simple.h"
#include "common/guards.h"
#include "common/poison.h"
#include "pcode/routinecalls.h"
#include "runtime/interp/inner/arithmetic.h"
#include "runtime/interp/monitor.h"
#include "runtime/interp/variables.h"

#include <charconv>
#include <cmath>

// With the sanitizer's checks in each copy, the loop would take minutes to compile.
#ifdef VELLUMIA_ASAN
#define IN_THE_LOOP [[gnu::noinline]]
#else
#define IN_THE_LOOP [[gnu::always_inline]] inline
#endif

using namespace pcode;

namespace interp {

// The loop counts in its own `top` and writes it to topCall with save(), so others see the calls
// as of the last save. A run that starts inside another goes on above the calls of that one. The
// first entry is never filled by a call, as `top` moves before it is written.
Call calls[callLimit];
Call* topCall = calls;
KnownHandler knownHandlers[1024];
// The first is for `self`, the second for `target`. sharedLevel tells leaveFrame() whether their
// values would end with the frame it is about to release.
SharedSlot sharedSlots[2];
uint16_t sharedLevel = 0;
Code* runningCode = nullptr;
// Each built-in routine that succeeds and each linked function writes it, so NATIVE_FLOAT_RESULT
// has to follow its call before another one is made.
double floatingResult = 0;
// Counts on through all places for brief texts and begins again at the first: a text is
// overwritten after briefTexts more have been made, so nobody may keep its address for long.
static uint32_t briefText = 0;

namespace {

// Handlers that are running, by level. Most end without ever using their frame
// in the heap, so it is made when the first native code runs under them.
struct Level {
    Addr32 owner = 0;
    uint32_t callerFrame = 0;
    uint8_t runMode = 0;  // how the machine was dispatching when it began
};
// Indexed by env.frame. What lies above the running level is left over from handlers that have
// ended. `owner` is also how a literal finds its code, so it must be right from the moment a
// handler is entered, long before there may be a frame in the heap.
Level levels[heapFrames];

void openFrames(uint16_t upTo)
{
    VALUEHEAP* const heap = environment.heap;
    // Frames are made from the lowest missing one upwards: with three in the heap and level 5
    // wanted, it makes 3, 4 and 5. If one can't be had, the level is put back to the last that has
    // a frame, since the error is reported from there.
    while (heap->frameCount <= upTo) {
        const Level& level = levels[heap->frameCount];
        if (HeapCreateFrame(heap, level.owner, level.callerFrame))
            continue;
        environment.frame = uint16_t(heap->frameCount - 1);
        raiseError(SeverityNumber, ScriptError::NoMemory);
        stopRun();
    }
}

template<class T> inline T load(const void* from)
{
    // By way of memcpy, because these places hold now one type and now another and needn't be
    // aligned for any of them.
    T value;
    std::memcpy(static_cast<void*>(&value), from, sizeof value);
    return value;
}

template<class T> inline void store(void* to, T value) { std::memcpy(to, &value, sizeof value); }

// Numbers move in two halves: reading at once what was just written in pieces makes the processor wait.
template<> inline Number load<Number>(const void* from)
{
    Number number;
    number.isWhole = load<uint32_t>(from);
    number.whole = load<int64_t>(static_cast<const std::byte*>(from) + 8);
    return number;
}

inline void store(void* to, const Number& number)
{
    int64_t half = number.whole;
    asm("" : "+r"(half));  // or the compiler joins them again
    // Eight bytes for a flag of four: the upper half becomes zero, and nothing old stays between
    // the flag and the number.
    store(to, uint64_t{number.isWhole});
    store(static_cast<std::byte*>(to) + 8, half);
}

// Room in a record that a frame variable points to. Scripts may only name
// memory that is in use. Null: no such place.
std::byte* outer(const uint8_t* fp, Instruction i, size_t bytes)
{
    const Addr32 base = load<uint32_t>(fp + i.a);
    const Addr32 address = base + uint32_t(i.value);
    // One unsigned comparison for both ends: an address below the limit wraps round to a very
    // large distance. Elsewhere in the region a base of 0 is refused, even if adding the offset
    // would lead to a place that exists.
    const bool isOnStack = address - environment.stackLimit < environment.stackTop - environment.stackLimit;
    if (isOnStack || (base && InRegion(address, bytes)))
        return static_cast<std::byte*>(PtrOf(address));
    raiseError(SeverityNumber, ScriptError::Internal);
    return nullptr;
}

bool copyOwned(uint32_t* word, uint16_t frame)
{
    // The word is replaced only when there is a copy, so that after a failure the stack is still
    // what recover() expects. Callers save() first, since a copy needs the frame in the heap.
    VALUE copy;
    if (!VALUEcopy(&environment, &copy, frame, {*word}))
        return false;
    *word = copy.word;
    return true;
}

// Somebody else will hold the text of a variable too. Its place may also hold a number.
void share(Environment& env, VALUE value)
{
    if (kindOf(value) == KindString && HeapValidateValue(env.heap, value))
        VALUEshareSTRING(&env, value);
}

// The upper six bits of a value are its kind; the other 26 say which one it is.
constexpr bool isStack(uint32_t word) { return word >> 26 == KindStack; }

// What a call with a varying number of arguments removes. The instruction has
// only the low byte; the number itself lies among the arguments.
uint32_t wordsGiven(const uint32_t* sp, Instruction i)
{
    // With the count on top and 70 words of arguments, 71 words go, or 284 bytes, whose low byte
    // is 28. If the instruction says 28 too, the count is believed; taking that byte alone would
    // remove 7 words. If they disagree, the instruction decides.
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
    // Before the frame goes, as the shared slots may refer to values that live in it.
    if (sharedLevel >= environment.frame)
        forgetSharedSlots(environment.frame);
    HeapReleaseFrame(environment.heap);
}

void lowerIdleLevel()
{
    if (environment.idleLevel && environment.idleLevel == environment.frame)
        environment.idleLevel--;
}

// Arithmetic as far as there is nothing to report. The routines do the rest.

template<class Op> IN_THE_LOOP bool compute(const Number& a, const Number& b, Number* result)
{
    // Whole numbers first. If the whole result can't be had, the same operands are computed as
    // reals. *result is written even when the answer is false, so it must not be used then.
    if (int32_t whole; a.isWhole && b.isWhole && Op::whole(a.integer(), b.integer(), &whole)) [[likely]] {
        *result = Number::of(whole);
        return true;
    }
    const double x = a.asReal(), y = b.asReal(), real = Op::real(x, y);
    *result = Number::of(real);
    return Op::complete(real, x, y);
}

template<class Op> IN_THE_LOOP bool compute(const Number& a, const Number& b, void* to)
{
    // Computed beside its destination: if the answer is false, somebody else repeats the work and
    // needs the operands as they were. In the steps of loops, `to` is the variable that is being
    // read.
    Number result;
    const bool isDone = compute<Op>(a, b, &result);
    if (isDone)
        store(to, result);
    return isDone;
}

// 0 when it is none.
inline uint32_t wholeOf(const Number& number) { return number.isWhole ? uint32_t(number.integer()) : 0; }

inline bool areComparable(const Number& a, const Number& b)
{
    return (a.isWhole && b.isWhole) || (isOrdinary(a.asReal()) && isOrdinary(b.asReal()));
}

// Values that lie in their word alone.
constexpr bool isPlain(uint32_t value) { return value >> 26 <= KindColor || value >> 26 == KindKeyword; }

// A text in the heap, its length first. Null: the value is none, or leads nowhere.
// Whoever follows such a value may end the run, so the loop leaves that to others:
// its registers would not survive it.
inline const char* findText(const Environment& env, VALUE value)
{
    return kindOf(value) == KindString ? static_cast<const char*>(HeapFindObject(env.heap, value)) : nullptr;
}

// The element of an array on top of the stack, whose number of indexes lies at
// the given word; null when finding it takes more. Most arrays have one index.
inline std::byte* elementAt(const Environment& env, const uint32_t* sp, uint32_t countAt, uint32_t bytes)
{
    // The word has more than the count in it: 0x101 stands for one index and 0x102 for two, and
    // the low byte is what counts. The second index is read in any case and ignored if there is
    // only one.
    const uint32_t count = uint8_t(sp[countAt]);
    const uint16_t indexes[] = {uint16_t(sp[countAt + 1]), uint16_t(sp[countAt + 2])};
    return count >= 1 && count <= 2 ? findArrayElement(&env, {*sp}, bytes, uint16_t(count), indexes) : nullptr;
}

// Of an array in which an element was found.
inline bool holdsValues(const Environment& env, uint32_t array)
{
    return reinterpret_cast<const ARRAYHEAD*>(regionBase + HeapValueToAddress(env.heap, {array}))->valueElements;
}

constexpr char folded(char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; }

// Without regard to the case of English letters; 0 is the empty text. Behind any
// address of the region there is a NUL sooner or later.
inline bool areEqualTexts(Addr32 first, Addr32 second)
{
    const auto* a =
        reinterpret_cast<const char*>(first < slotBytes ? regionBase + textOfLetter(0) : regionBase + first);
    const auto* b =
        reinterpret_cast<const char*>(second < slotBytes ? regionBase + textOfLetter(0) : regionBase + second);
    // One test for the end is enough: where only one text ends, the characters differ and the loop
    // stops before either pointer moves on.
    while (folded(*a) == folded(*b)) {
        if (*a == 0)
            return true;
        ++a;
        ++b;
    }
    return false;
}

// Whether a text is a literal of the code; -1 when both may be numbers. A literal
// without digits is none.
inline int isLiteral(std::string_view text, Addr32 address)
{
    const auto* const literal = reinterpret_cast<const char*>(regionBase + address);
    bool same = true;
    // "Hello" and the literal "hello" give 1. The loop doesn't stop at the first difference,
    // because a digit further on still changes the answer to -1: both could be numbers then, and
    // "2.0" is equal to "2" without looking like it.
    size_t length = 0;
    for (; literal[length]; length++) {
        if (uint8_t(literal[length] - '0') <= 9)
            return -1;
        same = same && length < text.size() && folded(literal[length]) == folded(text[length]);
    }
    return same && length == text.size();
}

// `self` or `target` as scripts have it, when no slot has to be made for it; else {}.
inline VALUE valueOf(const Environment& env, unsigned which, VALUE object)
{
    // An object that is no reference to the store is already its own value. Otherwise a lasting
    // one is preferred to the shared slot, which counts only as long as it was filled for this
    // very reference.
    if (!isStoreReference(object))
        return object;
    if (const VALUE lasting = findLasting(object); lasting != VALUE())
        return lasting;
    const SharedSlot& shared = sharedSlots[which];
    return shared.reference == object && isFilled(env.heap, shared) ? shared.value : VALUE();
}

// Native conversions between whole numbers that fit, or null. convertNative tells
// what the operands mean.
inline uint32_t* convertWhole(uint32_t* sp, Instruction i)
{
    switch (i.a) {
    case numberToWord:
    case numberToLong: {
        const Number number = load<Number>(sp);
        int32_t whole = number.integer();
        if (!number.isWhole) {
            // A real that is too large, or is no number at all, becomes 0 here and then fails the
            // comparison below, as 2.5 does after being cut to 2. So the cast never sees a number
            // outside of 32 bits.
            whole = std::abs(number.real()) < 0x7FFFFFFF ? int32_t(number.real()) : 0;
            if (whole != number.real())
                return nullptr;
        }
        // Fits every type; or one that is as long and has a sign.
        const bool positive = (i.value & 3) == 2;
        // Both ends in one unsigned comparison: without `positive` 0 to 32766 pass, with it 1 to
        // 32767, as 0 - 1 wraps round to the largest number. A whole number going to a signed long
        // passes whatever it is.
        if (uint32_t(whole - positive) >= 0x7FFF && (i.a == numberToWord || i.value != 0x83))
            return nullptr;
        sp += 3;
        *sp = uint32_t(whole);
        return sp;
    }
    case longToNumber:
    case wordToNumber: {
        // The bit 0x80 says that the type has a sign: the word 0xFFFF is -1 with it and 65535
        // without. A negative long of a type without a sign isn't decided here.
        const int32_t whole = i.a == longToNumber ? int32_t(*sp) : i.value & 0x80 ? int16_t(*sp) : uint16_t(*sp);
        if (whole < 0 && !(i.value & 0x80))
            return nullptr;
        sp -= 3;
        store(sp, Number::of(whole));
        return sp;
    }
    default:
        return nullptr;
    }
}

// A loop's counter that would leave 32 bits stays where it is, and the test that follows ends the loop.
bool counterIsAtEnd = false;

inline uint32_t countOn(uint32_t counter, uint32_t by)
{
    // A counter at 2147483647 stays there and leaves the mark for goesOn(). Wrapping round to a
    // negative number would let the loop run on.
    if (int32_t next; !__builtin_add_overflow(int32_t(counter), int32_t(by), &next)) [[likely]]
        return uint32_t(next);
    counterIsAtEnd = true;
    return counter;
}

// The mark is taken away whichever way the comparison goes, or it would end the next loop as well.
inline bool goesOn(bool isWithinBound) { return !std::exchange(counterIsAtEnd, false) && isWithinBound; }

// Moves the sign of a 26-bit number up and back. -33554432 to 33554431 survive it; 33554432 comes
// back negative and needs a place in the heap.
constexpr bool isSmall(int32_t number) { return number << 6 >> 6 == number; }

// A literal is named by a running handler and a place in its code.
inline const std::byte* literalOf(VALUE value)
{
    // The lower 16 bits are the place in the code, those above them the level of the handler; the
    // mask works because heapFrames is a power of two. The address is looked up each time, so code
    // may be moved while a literal of it is in use, see relocateLevels().
    return regionBase + levels[value.word >> 16 & (heapFrames - 1)].owner + uint16_t(value.word);
}

// False: the value is of another kind.
inline bool findCharacters(const Environment& env, VALUE value, std::string_view* characters)
{
    if (const char* const text = findText(env, value))
        *characters = {text + 2, load<uint16_t>(text)};
    else if (kindOf(value) == KindLitStr && (value.word >> 16 & (heapFrames - 1)) - 1 < env.frame)
        *characters = reinterpret_cast<const char*>(literalOf(value));
    else
        return false;
    return true;
}

// Where a number lies that doesn't fit into its value; null: the value is no such number.
[[gnu::noinline]] const void* findLargeNumber(VALUE value)
{
    if (kindOf(value) == KindLitDbl)
        return (value.word >> 16 & (heapFrames - 1)) - 1 < environment.frame ? literalOf(value) : nullptr;
    return kindOf(value) == KindDouble || kindOf(value) == KindLong ? HeapFindObject(environment.heap, value) : nullptr;
}

IN_THE_LOOP bool numberOf(VALUE value, Number* number)
{
    // On false *number hasn't been written. Everything that isn't a small whole number goes
    // through a function that is kept out of the loop, so the likely case stays short.
    if (kindOf(value) == KindInteger) [[likely]] {
        *number = Number::of(integerOf(value));
        return true;
    }
    const void* const large = findLargeNumber(value);
    if (large)
        *number = kindOf(value) == KindLong ? Number::of(load<int32_t>(large)) : Number::of(load<double>(large));
    return large;
}

template<OperandKind kind> IN_THE_LOOP bool fetch(const uint8_t* fp, int16_t operand, Number* number)
{
    if constexpr (kind == OperandKind::Value)
        return numberOf(load<VALUE>(fp + operand), number);
    *number = kind == OperandKind::Small ? Number::of(int32_t{operand}) : load<Number>(fp + operand);
    return true;
}

template<class Op, OperandKind first, OperandKind second>
IN_THE_LOOP bool computeOperands(const uint8_t* fp, const Instruction* ip, Number* result)
{
    // The place of the result is in `a`, so the operands are in `b` and `c`. Comparisons have no
    // result to store: there the operands are `a` and `b`, and `c` is how far to jump.
    Number x, y;
    return fetch<first>(fp, ip->b(), &x) && fetch<second>(fp, ip->c(), &y) && compute<Op>(x, y, result);
}

// -1: they can't be compared here. Comparisons were turned round, which is wrong for what is no number.
template<auto compare, OperandKind first, OperandKind second>
IN_THE_LOOP int compareOperands(const uint8_t* fp, const Instruction* ip)
{
    Number x, y;
    if (!fetch<first>(fp, ip->a, &x) || !fetch<second>(fp, ip->b(), &y))
        return -1;
    // 0 < n is written as the contrary of n <= 0. For an n that is no number the second is false,
    // so its contrary would be true, while 0 < n is false as well. Such pairs must go to the plain
    // instructions, which kept the original order.
    return !(x.isWhole && y.isWhole) && std::isunordered(x.asReal(), y.asReal()) ? -1 : compare(x, y);
}

IN_THE_LOOP void storeResult(uint8_t* fp, const Instruction* ip, const Number& number) { store(fp + ip->a, number); }
IN_THE_LOOP const void* labelOf(const void* const* labels, const Instruction* ip) { return labels[ip->op]; }

inline bool fitsInValue(const Number& number) { return number.isWhole && isSmall(number.integer()); }
inline uint32_t smallValueOf(const Number& number) { return makeValue(KindInteger, uint32_t(number.integer())).word; }

// False: it doesn't fit into a word, and is in *boxed instead.
IN_THE_LOOP bool storeAsValue(void* to, const Number& number, Number* boxed)
{
    // Both destinations of a result use this: a small one is finished here, and for the rest the
    // caller jumps to the common code that makes a number in the heap.
    if (fitsInValue(number))
        store(to, smallValueOf(number));
    else
        store(boxed, number);
    return fitsInValue(number);
}

bool newNumber(const Number& number, uint32_t* word)
{
    VALUE made;
    const bool isMade = number.isWhole ? VALUEnewFromLong(&environment, &made, number.integer())
                                       : VALUEnewFromDouble(&environment, &made, number.real());
    *word = made.word;
    return isMade;
}

bool inCallersFrame(auto make)
{
    // While `make` runs, the level is that of the caller, so what it makes outlives the handler
    // that is ending. There must be a caller with a frame: env.frame has to be above 1, which
    // callers test.
    const Replaced caller(environment.frame, uint16_t(environment.frame - 1));
    return make();
}

// Null: there is none of that name yet.
inline VALUE* findVariable(const Instruction* user, const Code& code)
{
    // The address of the instruction chooses the entry, and several instructions may share one, so
    // the user is compared too. A change of variableEpoch makes all entries worthless at once;
    // learnVariable() then looks the name up again.
    KnownVariable& known = knownVariables[reinterpret_cast<uintptr_t>(user) / sizeof *user % std::size(knownVariables)];
    if (known.user == user && known.epoch == variableEpoch) [[likely]]
        return known.value;
    return learnVariable(known, user, regionBase + code.address + user->value);
}

// Whether the instruction has sent its message to these objects before, and the answer still holds. Then
// its handler becomes the receiver.
IN_THE_LOOP Code* recallHandler(Environment& env, const Instruction* sender, MessageObjects objects)
{
    // Nothing is changed unless everything agrees: the instruction, the generation of handlers and
    // both objects. The upper half of the identity is the target, which is why it can be taken out
    // of the entry again.
    const uint64_t receivers = identity(env.heap, objects);
    const KnownHandler& known = knownHandler(sender, receivers);
    if (known.sender != sender || known.generation != handlerGeneration || known.objects != receivers)
        return nullptr;
    env.self = known.owner;
    env.target = {uint32_t(known.objects >> 32)};
    env.runMode = known.runMode;
    return known.code;
}

// Other values than references may come to mean something else without anybody noticing.
void rememberHandler(const Instruction* sender, MessageObjects objects, Addr32 handler)
{
    // Has to follow the search directly: the receiver and the way of dispatching are read from the
    // environment, where the search has just left them. recallHandler() puts the same things back.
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

// The object of an instruction that reads a property.
inline VALUE subjectOf(const Instruction* ip, const uint32_t* sp, const uint8_t* fp)
{
    // No place in `a` means that the object lies on the stack, and the answer will replace it;
    // otherwise it is in the frame and the answer is pushed. Users of this move `sp` accordingly,
    // and only once they have the answer.
    return ip->a ? load<VALUE>(fp + ip->a) : VALUE{*sp};
}

bool newDigits(int32_t number, uint32_t* word)
{
    // "-2147483648" has eleven characters. to_chars adds no NUL, so the end it returns is what
    // gives the length.
    char digits[12];
    VALUE made;
    const bool isMade = newString(&environment, &made, {digits, std::to_chars(digits, std::end(digits), number).ptr});
    *word = made.word;
    return isMade;
}

}

void relocateLevels(Addr32 from, Addr32 to, uint32_t length)
{
    // Owners before `from` wrap round and are left alone. When 200 bytes move from 1000 to 3000,
    // an owner at 1100 becomes 3100; moving downwards works the same way, by wrapping. Without
    // this the literals of running handlers would be read from the old place.
    for (Level& level : levels)
        if (level.owner - from < length)
            level.owner += to - from;
}

// The instructions of formulas, in the order of their numbers.
// clang-format off
#define WITH_OPERANDS(each, op) \
    each(op, Number, Number) each(op, Number, Value) each(op, Number, Small) \
    each(op, Value, Number) each(op, Value, Value) each(op, Value, Small)
// The destination changes fastest, and the order is that of Destination: formulas are translated
// for a number first, and turned to another destination by adding it to the number of the
// instruction.
#define TO_EACH_PLACE(...) COMPUTING(__VA_ARGS__, Number) COMPUTING(__VA_ARGS__, Value) COMPUTING(__VA_ARGS__, Stack)
#define BOTH_WAYS(...) JUMPING(__VA_ARGS__, false) JUMPING(__VA_ARGS__, true)
#define ALL_COMPUTING \
    WITH_OPERANDS(TO_EACH_PLACE, Add) WITH_OPERANDS(TO_EACH_PLACE, Subtract) WITH_OPERANDS(TO_EACH_PLACE, Multiply) \
    WITH_OPERANDS(TO_EACH_PLACE, Divide) WITH_OPERANDS(TO_EACH_PLACE, IntegerDivide) WITH_OPERANDS(TO_EACH_PLACE, Modulo)
#define ALL_JUMPING WITH_OPERANDS(BOTH_WAYS, less) WITH_OPERANDS(BOTH_WAYS, notGreater) WITH_OPERANDS(BOTH_WAYS, equal)
// clang-format on

uint32_t run(Place place, uint32_t* sp, uint8_t* fp)
{
    // Indexed by the number of the instruction: those of the compiled code, the joined ones, then
    // the formulas. The assertion below checks how many there are, not their order, so the lists
    // must be changed together with the numbers.
    static const void* const labels[] = {
#define OPCODE(number, name, operands, takes, leaves) &&L_##name,
#include "pcode/opcodes.def"
#define X(name) &&L_OP_##name,
        JOINED_INSTRUCTIONS(X)
#undef X
#define COMPUTING(op, first, second, to) &&L_##op##_##first##_##second##_##to,
            ALL_COMPUTING
#undef COMPUTING
#define JUMPING(compare, first, second, when) &&L_##compare##_##first##_##second##_##when,
                ALL_JUMPING
#undef JUMPING
    };
    static_assert(std::size(labels) == joinedEnd);

    Environment& env = environment;
    const Instruction* ip = place.next;
    Code* code = place.code;
    uint32_t result = emptyValue.word;
    Addr32 target;
    uint32_t words;
    bool wantsValue;
    Number computed, boxed;  // the second is on its way into the heap
    bool begun = true;       // whether the instruction that failed was begun

    Call* top = topCall;

    // How many levels need a frame in the heap is up to the caller. A handler that returns a value
    // made for its caller asks for one level less than the running one, and so may end without
    // ever having had a frame.
    const auto saveUpTo = [&](uint16_t frame) {
        if (env.heap->frameCount <= frame)
            openFrames(frame);
        topCall = top;
        env.position = code->addressOf(ip);
        env.framePointer = AddrOf(fp);
        env.stack = sp;
        runningCode = code;
    };
    const auto save = [&] { saveUpTo(env.frame); };

#define GO goto* labelOf(labels, ip)
// There is no common head of the loop: each instruction ends with a jump of its own to the label
// of the next.
#define NEXT \
    do { \
        ++ip; \
        GO; \
    } while (0)
// Unsigned, so that a top below the limit becomes a huge distance and one comparison covers both
// ends.
#define OUTSIDE __builtin_expect(uint32_t(AddrOf(sp) - env.stackLimit) > env.stackTop - env.stackLimit, 0)
#define BROKEN __builtin_expect(env.breakByte->load(std::memory_order_relaxed), 0)
#define LOCAL(type) load<type>(fp + ip->a)
// A jump forwards can't repeat anything, so it goes untested; 0 is a jump to itself and counts as
// one backwards. The distance is evaluated once, as it often takes a word off the stack. On
// overflow `ip` still names the jump.
#define JUMP_TO(distance) \
    do { \
        const int32_t by = (distance); \
        if (by <= 0 && (OUTSIDE || BROKEN)) \
            goto overflow; \
        ip += by; \
        GO; \
    } while (0)
// The called function gives the new top, or null if it failed. `sp` is changed only after both
// tests, so whoever deals with the failure finds it where it was before the instruction.
#define SLOW(call) \
    do { \
        save(); \
        uint32_t* const after = call; \
        if (!after || OUTSIDE) \
            goto failed; \
        sp = after; \
        NEXT; \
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
    share(env, {*sp});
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
    // A variable may not keep a value of this kind; it gets a copy that belongs to the current
    // frame. The word is taken off the stack only after that has worked.
    if (isStack(*sp)) {
        save();
        if (!copyOwned(sp, currentFrame))
            goto failed;
    }
    store(fp + ip->a, *sp++);
    NEXT;
L_OP_INCREMENT_LOCAL:
    store(fp + ip->a, countOn(LOCAL(uint32_t), 1));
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
        share(env, {*sp});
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
    // With the copy in its place on the stack, it goes on as the store of a plain word below.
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
    // The one instruction that can move the top by up to 32 KB at once, so it compares it with the
    // bounds itself.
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
    // The two stretches lie next to each other and don't overlap, so memcpy will do: for 16 bytes
    // the top moves down 4 words, and the 4 words above are copied.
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
    // Counted from the top as it was before this push, so 0 is the word that was on top. With 32
    // the address is that of sp + 9 afterwards, just what the operators on the stack compare it
    // with.
    --sp;
    *sp = AddrOf(sp + 1) + uint32_t(ip->a);
    NEXT;
L_OP_PACK_WORDS:
    sp[1] = sp[1] << 16 | uint16_t(sp[0]);
    ++sp;
    NEXT;
L_OP_INCREMENT_TOP:
    *sp = countOn(*sp, 1);
    NEXT;
L_OP_AT_LEAST:
    sp[1] = goesOn(int32_t(sp[0]) >= int32_t(sp[1]));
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
    // If it jumps, the word stays as the result; if not, it is dropped, since what follows
    // computes another one.
    if (*sp != 0)
        JUMP_TO(ip->value);
    ++sp;
    NEXT;
L_OP_JUMP_TO_OFFSET:
    // The handler is asked of its frame in the heap, which may not exist before save() has made
    // it.
    save();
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
    // An address inside code is looked for first. Failing that, it may be the beginning of code
    // that has yet to be read, which then starts with its first instruction. 0 leads nowhere.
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
    // The low byte of the count word is how many bytes were passed, the next one how many the
    // handler declared; the larger of the two is what lies there. 0x0C04 means 4 passed and 12
    // declared, so 3 words are handed on.
    words = std::max(uint8_t(count), uint8_t(count >> 8)) / 4u;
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
        save();
        raiseError(SeverityNumber, ScriptError::Internal);
        goto failed;
    }
callPlace:
    // Arrives with the count word on top and `place` and `wantsValue` set. All tests come before
    // anything is pushed, so `ip` still names the call if it is refused. The return address on the
    // stack only keeps the frame in its expected shape; returning goes by the entry in `top`.
    if (OUTSIDE || BROKEN || top == calls + callLimit - 1)
        goto overflow;
    ++ip;
    *--sp = code->addressOf(ip);
    *++top = {ip, code, fp, wantsValue};
    code = place.code;
    ip = place.next;
    GO;
L_OP_ENTER_ARGS : {
    const uint32_t declared = uint32_t(ip->value);
    const uint32_t passed = uint8_t(sp[1]) & ~3u;
    // With 12 bytes declared and 4 passed, 2 words are missing: the return address, the count word
    // and the one argument move down by 2 words, and the gap behind them is filled with empty
    // values. Arguments beyond the declared ones stay where they are.
    if (passed < declared) {
        const uint32_t missing = (declared - passed) / 4;
        sp -= missing;
        std::memmove(sp, sp + missing, 8 + passed);
        std::fill_n(sp + 2 + passed / 4, missing, emptyValue.word);
    }
    // Both counts are kept, since the number passed no longer tells how much has to be removed at
    // the end. From here on the frame begins with the caller's frame, the return address and this
    // word, and the arguments start at fp + 12.
    sp[1] = passed | declared << 8;
    *--sp = AddrOf(fp);
    fp = reinterpret_cast<uint8_t*>(sp);
    if (OUTSIDE)
        goto overflow;
    NEXT;
}
L_OP_ENTER:
    // One call counts as one level. Entering twice would raise env.frame twice, while leaving
    // lowers it once.
    if (top->entered)
        goto unsupported;
    // To a script, too many levels are the same as a stack that is too deep.
    if (AddrOf(sp) - env.stackLimit > reservedBytes && env.frame + 1 < heapFrames) {
        levels[++env.frame] = {code->address, load<uint32_t>(fp), env.runMode};
        top->entered = true;
        NEXT;
    }
    if (env.suspendStackFull || env.suspend) {
        // Reported here, where one sees who called too often.
        save();
        raiseError(SeverityNumber, ScriptError::NestedTooDeeply);
        goto failed;
    }
    // The handler is left as if it had returned, so the stack is right again for the caller. The
    // error then shows in `leave`, which looks at the severity.
    raiseError(SeverityNumber, ScriptError::NestedTooDeeply);
    goto leave;
L_OP_RETURN_NUMBER:
    boxed = LOCAL(Number);
    if (!top->entered)
        goto plainly;
    if (fitsInValue(boxed)) {
        result = smallValueOf(boxed);
        goto leaveLevel;
    }
    // Without a caller that has a level, there is no frame to make the number in, and the plain
    // instructions return it.
    if (env.frame <= 1)
        goto plainly;
    // Made where it is going, so that this handler needs no frame in the heap.
    saveUpTo(uint16_t(env.frame - 1));
    if (uint32_t made; inCallersFrame([&] { return newNumber(boxed, &made); })) {
        result = made;
        goto leaveLevel;
    }
    goto failed;
L_OP_LEAVE_VALUE:
    if (!top->entered)
        goto unsupported;
    // A literal names the level that is about to end and would lead nowhere afterwards, so its
    // characters become a string of the caller. Plain values mean the same everywhere and go as
    // they are; the others are copied.
    result = *sp;
    if (std::string_view text;
        result >> 26 == KindLitStr && env.frame > 1 && findCharacters(env, {result}, &text) && !text.empty()) {
        saveUpTo(uint16_t(env.frame - 1));
        VALUE made;
        if (!inCallersFrame([&] { return newString(&env, &made, text); }))
            goto failed;
        result = made.word;
    } else if (!isPlain(result)) {
        // It goes on living in the caller's frame. Native code gets one of its own: that of
        // a system variable ends when the variable changes.
        save();
        VALUE copy;
        if (!VALUEcopy(&env, &copy, env.frame > 1 ? uint16_t(env.frame - 1) : globalFrame, {result}))
            goto failed;
        result = copy.word;
    }
leaveLevel:
    // The order matters: the idle level, the way of dispatching and the frame in the heap all
    // belong to env.frame as it still is, so it is lowered last. Most handlers never had a frame,
    // and then there is none to release.
    lowerIdleLevel();
    env.runMode = levels[env.frame].runMode;
    if (env.heap->frameCount > env.frame)
        leaveFrame();
    env.frame--;
    goto leaveWithValue;
L_OP_RETURN_VALUE:
    if (top->entered)
        goto L_OP_LEAVE_VALUE;
    result = *sp;
leaveWithValue:
    // The result takes the place of the last word that is removed. With one argument the call
    // occupies fp[0] to fp[3]; the result goes to fp[3], while `leave` sets the top to fp[4].
    words = load<uint32_t>(fp + 8);
    words = std::max(uint8_t(words), uint8_t(words >> 8)) / 4u;
    sp = reinterpret_cast<uint32_t*>(fp) + 2 + words;
    *sp = result;
    ip = top->next;
    code = top->code;
    fp = top->frame;
    --top;
    GO;
L_OP_LEAVE:
    if (!top->entered)
        goto unsupported;
    lowerIdleLevel();
    env.runMode = levels[env.frame].runMode;
    if (env.heap->frameCount > env.frame)
        leaveFrame();
    env.frame--;
    goto leave;
L_OP_RETURN:
    if (top->entered)
        goto L_OP_LEAVE;
leave:
    words = load<uint32_t>(fp + 8);
    words = std::max(uint8_t(words), uint8_t(words >> 8)) / 4u;
    sp = reinterpret_cast<uint32_t*>(fp) + 3 + words;
    ip = top->next;
    code = top->code;
    fp = top->frame;
    // The caller counts on a word being there, even from a handler that ended without a value.
    // Read before `top` goes back, as it belongs to the call that ends.
    if (top->wantsValue)
        *--sp = emptyValue.word;
    --top;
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
L_OP_LITERAL_STRING:
    *sp = makeValue(KindLitStr, uint32_t{env.frame} << 16 | uint16_t(*sp - code->address)).word;
    NEXT;
L_OP_LITERAL_DOUBLE:
    *sp = makeValue(KindLitDbl, uint32_t{env.frame} << 16 | uint16_t(*sp - code->address)).word;
    NEXT;
L_OP_COPY_IF_SHARED:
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
    if (*sp >> 26 == KindArray) {
        // The array gives way to an empty value before the error is dealt with, so that whoever
        // goes on behind this instruction doesn't meet it again.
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
    save();
    const RoutineFunction function = routineFunctions[size_t(ip->value)];
    if (!function) {
        raiseError(SeverityNumber, ScriptError::Internal);
        goto failed;
    }
    // The machine's own arithmetic comes here too.
    const uint16_t op = ip->op > firstJoined ? getCfun(uint16_t(ip->value))->kind : ip->op;
    // Routines that leave their arguments to the caller can have any number of them, and these are
    // counted on the stack; the others have their size in `a`. `sp` isn't moved until the routine
    // has come back without an error.
    words = op < OP_CALL_ROUTINE_CALLEE_POPS ? wordsGiven(sp, *ip) : uint32_t(ip->a) / 4;
    const uint32_t section = HeapEnterCritSect(env.heap);
    RoutineCall call{.stack = sp};
    const uint32_t answer = function(call);
    HeapLeaveCritSect(env.heap, section);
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

    // Functions of linked libraries.
L_OP_CALL_NATIVE:
L_OP_CALL_NATIVE_B:
L_OP_CALL_NATIVE32 : {
    save();
    LinkedCall call{.stack = sp};
    if (!CallLinkedFunction(uint32_t(ip->value), &call)) {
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
    save();
    VALUE number;
    if (!VALUEnewFromDouble(&env, &number, floatingResult))
        goto failed;
    *--sp = number.word;
    NEXT;
}
L_OP_STRING_RESULT:
    save();
    // 0: it went well, and what an earlier one reported stays.
    *sp = *sp ? ExtResultRecordToVALUE(*sp).word : emptyValue.word;
    NEXT;

    // Conversions.
L_OP_CONVERT:
    if (*sp >> 26 == uint32_t(ip->value) || *sp >> 16 == 0x7C00u + uint32_t(ip->value))
        NEXT;
    if (isKnownToBe(uint8_t(ip->value), env.heap, {*sp}))
        NEXT;
    SLOW(convertValue(sp, *ip));
L_OP_BRIEF_TEXT:
    if (*sp >> 26 == KindInteger) {
        // Numbers of this kind have at most nine characters with their sign, besides the NUL.
        // Anything else than a small whole number goes on as an ordinary TO_NATIVE.
        const uint32_t number = briefText++ % briefTexts;
        const Addr32 text = ownCode.address + briefTextsAt + number * briefTextBytes;
        auto* const characters = reinterpret_cast<char*>(regionBase + text);
        *std::to_chars(characters, characters + briefTextBytes, integerOf({*sp})).ptr = 0;
        *sp = text;
        NEXT;
    }
L_OP_TO_NATIVE:
    if (Number number; ip->value == realType && numberOf({*sp}, &number)) {
        sp -= 3;
        store(sp, number);
        NEXT;
    }
    if (ip->value == longType && *sp >> 26 == KindInteger) {
        *sp = uint32_t(integerOf({*sp}));
        NEXT;
    }
    // A text becomes the address of characters that exist already: behind the two bytes of length
    // in the heap, or in the code for a literal; 0 stands for the empty text. Nothing is copied,
    // so the address is good only while the value stays where it is.
    if (ip->value == textType) {
        const VALUE value{*sp};
        if (const void* const text = findText(env, value)) {
            *sp = AddrOf(text) + 2;
            NEXT;
        }
        if (value == emptyValue) {
            *sp = 0;
            NEXT;
        }
        if (kindOf(value) == KindLitStr) {
            *sp = AddrOf(literalOf(value));
            NEXT;
        }
    }
    SLOW(toNative(sp, *ip));
L_OP_FROM_NATIVE32:
    // The types need different tests: 0xFFFFFFFF is -1 as a long and fits, but as a dword it is
    // 4294967295 and must not become a small number.
    if ((ip->value == longType && isSmall(int32_t(*sp))) || (ip->value == dwordType && *sp < 0x2000000)) {
        *sp = makeValue(KindInteger, *sp).word;
        NEXT;
    }
L_OP_FROM_NATIVE8:
L_OP_FROM_NATIVE16:
    SLOW(fromNative(sp, *ip));
L_OP_FROM_NUMBER:
    if (const Number number = load<Number>(sp); number.isWhole && isSmall(number.integer())) {
        sp += 3;
        *sp = makeValue(KindInteger, uint32_t(number.integer())).word;
        NEXT;
    }
L_OP_FROM_NATIVE64:
L_OP_FROM_FLOAT:
    SLOW(fromNumber(sp, *ip));
L_OP_NATIVE_TO_NUMBER:
    SLOW(fetchNativeResult(sp, *ip));
L_OP_CONVERT_NATIVE:
    if (uint32_t* const after = convertWhole(sp, *ip)) {
        sp = after;
        NEXT;
    }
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
L_OP_CHUNK_B:
L_OP_CHUNK_RANGE:
L_OP_CHUNK_RANGE_B:
L_OP_CHUNK_TARGET:
L_OP_CHUNK_TARGET_B:
L_OP_SELECTION_TEXT:
slowChunk:
    SLOW(chunk(sp, *ip));

L_OP_CHUNK : {
    // The n-th character needs no search.
    CHUNKRECORD record = load<CHUNKRECORD>(sp + 1);
    const uint16_t ordinal = uint16_t(*sp);
    if (!singleBytes)
        goto slowChunk;
    if (ip->value != ChunkCharacter && uint16_t(ordinal - 1) < 0xFFF0) {
        findChunk(&record, uint16_t(ip->value), ordinal);
        ++sp;
        store(sp, record);
        NEXT;
    }
    // For a character, the fifth of a part with 5 is at start + 4. The sixth is beyond the length,
    // and 0 wraps round to 65535, so both are left to the search.
    if (uint16_t(ordinal - 1) >= record.length)
        goto slowChunk;
    record.type = ChunkCharacter;
    record.found = 1;
    record.start = uint16_t(record.start + ordinal - 1);
    record.length = 1;
    record.missing = 0;
    ++sp;
    store(sp, record);
    NEXT;
}
L_OP_TEXT_OF_VALUE : {
    const VALUE value{*sp};
    CHUNKRECORD record;
    if (const char* const text = findText(env, value)) {
        record.length = load<uint16_t>(text);
        record.source = AddrOf(text) + 2;
    } else if (value != emptyValue) {
        goto plainly;
    }
    sp -= 3;
    store(sp, record);
    NEXT;
}
L_OP_NATIVE_TEXT : {
    const std::string_view part = partOf(load<CHUNKRECORD>(sp));
    // The empty text and all texts of one character have an address already, so no string has to
    // be made for them. The record's four words then shrink to one.
    if (part.size() > 1)
        goto plainly;
    sp += 3;
    *sp = part.empty() ? 0 : textOfLetter(uint8_t(part[0]));
    NEXT;
}
L_OP_JOIN_TEXTS:
    SLOW(joinTexts(sp, *ip));
L_OP_APPEND : {
    // append() works on a copy of the variable's word, and the variable gets it only when all went
    // well.
    VALUE text = LOCAL(VALUE);
    save();
    uint32_t* const after = append(sp, *ip, &text);
    if (!after)
        goto failed;
    store(fp + ip->a, text);
    sp = after;
    NEXT;
}
L_OP_NOTHING:
    NEXT;
L_OP_PART_TO_NUMBER : {
    // Up to eight digits are a whole number, whatever stands in front of the part.
    const std::string_view part = partOf(load<CHUNKRECORD>(sp));
    int32_t number = 0;
    size_t digits = 0;
    while (digits < part.size() && uint8_t(part[digits] - '0') <= 9)
        number = number * 10 + part[digits++] - '0';
    // "042" is 42. A sign, a blank or a point ends the digits before the part does, and such parts
    // are left to the plain conversion.
    if (part.empty() || part.size() > 8 || digits < part.size())
        goto plainly;
    store(sp, Number::of(number));
    NEXT;
}
L_OP_PART_LENGTH : {
    const std::string_view part = partOf(load<CHUNKRECORD>(sp));
    const size_t length = part.empty() ? 0 : strnlen(part.data(), part.size());
    if (!singleBytes)
        goto plainly;
    if (ip->a) {
        store(sp, Number::of(int32_t(length)));
    } else {
        sp += 3;
        *sp = uint32_t(length);
    }
    NEXT;
}
L_OP_VALUE_LENGTH : {
    const VALUE value{*sp};
    size_t length = 0;
    if (!singleBytes)
        goto plainly;
    if (std::string_view text; findCharacters(env, value, &text)) {
        length = strnlen(text.data(), text.size());
    } else if (value != emptyValue) {
        goto plainly;
    }
    if (ip->a) {
        sp -= 3;
        store(sp, Number::of(int32_t(length)));
    } else {
        *sp = uint32_t(length);
    }
    NEXT;
}
L_OP_PART_IS : {
    const int same = isLiteral(partOf(load<CHUNKRECORD>(sp)), code->address + uint32_t(ip->value));
    if (same < 0)
        goto plainly;
    sp += 3;
    *sp = uint32_t(same);
    NEXT;
}
L_OP_VALUE_IS : {
    std::string_view text;
    if (!findCharacters(env, {*sp}, &text))
        goto plainly;
    const int same = isLiteral(text, code->address + uint32_t(ip->value));
    if (same < 0)
        goto plainly;
    *sp = uint32_t(same);
    NEXT;
}
L_OP_VALUES_EQUAL:
L_OP_VALUES_DIFFER : {
    // For two small whole numbers, comparing the words is enough. Others are asked about, and a
    // negative answer sends them to the routine with the stack unchanged. If they are the same,
    // EQUAL gives 1 and DIFFER 0; otherwise it is the other way round.
    int same = sp[0] == sp[1];
    if (sp[0] >> 26 != KindInteger || sp[1] >> 26 != KindInteger) {
        save();
        same = compareAtOnce({sp[1]}, {sp[0]});
    }
    if (same < 0)
        goto callRoutine;
    ++sp;
    *sp = same == (ip->op == OP_VALUES_EQUAL);
    NEXT;
}
L_OP_TEXTS_EQUAL:
L_OP_TEXTS_DIFFER:
    sp[1] = areEqualTexts(sp[0], sp[1]) == (ip->op == OP_TEXTS_EQUAL);
    ++sp;
    NEXT;

    // Messages. The first four leave the address of the code that answers, for
    // the call that follows.
L_OP_FORWARD_NAMED:
    // It goes on from the level of the loop that waits, if there is one.
    if (env.idleLevel + 1 == env.frame)
        env.idleLevel = env.frame;
L_OP_SEND_NAMED:
L_OP_SEND_NUMBERED:
    if (const Code* const known = recallHandler(env, ip, objectsAt(sp))) {
        *++sp = known->address;
        NEXT;
    }
L_OP_SEND_NAMED_BY_VALUE : {
    save();
    // Read before the search, which puts its answer on the stack. A name that came as a value can
    // be another one next time, while handlers are remembered by instruction and objects alone, so
    // those sends aren't remembered.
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
L_OP_TELL : {
    const VALUE object = LOCAL(VALUE);
    wantsValue = false;
    if (Code* const known = recallHandler(env, ip, {object, object})) {
        place = {known, known->instructions.data()};
        *--sp = uint16_t(ip->b());
        goto callPlace;
    }
    save();
    // The search gets two words of its own instead of the stack, where the object was never
    // pushed. So a failure leaves the stack as it was.
    uint32_t objects[] = {object.word, object.word};
    const uint32_t section = HeapEnterCritSect(env.heap);
    const uint32_t* const found =
        findHandler(objects, {OP_SEND_NAMED, MessageHandle, uint16_t(ip->c())}, code->address);
    HeapLeaveCritSect(env.heap, section);
    if (!found)
        goto failed;
    target = *found;
    rememberHandler(ip, {object, object}, target);
    *--sp = uint16_t(ip->b());
    goto call;
}
L_OP_ASK : {
    const VALUE object = LOCAL(VALUE);
    if (Code* const known = recallHandler(env, ip, {object, object})) {
        place = {known, known->instructions.data()};
        *--sp = uint16_t(ip->b());
        wantsValue = true;
        goto callPlace;
    }
    // Not known yet: the object is pushed twice, as the joined instructions would have done, and
    // it goes on like an accessor. `unanswered` takes the two words away again.
    sp -= 2;
    sp[0] = sp[1] = object.word;
}
L_OP_SEND_ACCESSOR:
    if (const KnownUserProperty* const known = recallUserProperty(env.heap, ip, {*sp});
        known && ip->b() == 0 && sp[0] == sp[1]) {
        // Without arguments and with the same object twice, the property's word can be read or
        // written directly. Reading turns the two objects into one value; writing takes them and
        // the new value away.
        if (VALUE value; (ip->op == OP_ASK || ip->a == MessageGet) && getWord(*known, &value)) {
            *++sp = value.word;
            NEXT;
        }
        if (ip->op != OP_ASK && ip->a == MessageSet && setWord(*known, {sp[2]})) {
            sp += 3;
            NEXT;
        }
    }
L_OP_FORWARD_ACCESSOR : {
    const MessageObjects objects = objectsAt(sp);
    const bool forward = ip->op == OP_FORWARD_ACCESSOR;
    const auto category = ip->op == OP_ASK ? uint16_t{MessageGet} : uint16_t(ip->a);
    uint32_t* arguments = sp + 2;
    uint16_t argumentBytes = uint16_t(ip->b()), name = uint16_t(ip->c());
    if (forward) {
        // The arguments of the running handler again.
        name = uint16_t(ip->value);
        const uint32_t count = load<uint32_t>(fp + 8);
        words = std::max(uint8_t(count), uint8_t(count >> 8)) / 4u;
        arguments -= words;
        // The arguments are laid right below those words that follow the two objects, and so over
        // the objects themselves, which is why they were read before.
        std::memmove(arguments, fp + 12, 4 * words);
        // The new value of a property comes with the arguments but isn't counted as one: of two
        // words handed on with a SET, 4 bytes are arguments. The count word for the call adds it
        // again.
        argumentBytes = uint16_t(4 * words - (category != MessageGet && words ? 4 : 0));
        if (env.idleLevel + 1 == env.frame)
            env.idleLevel = env.frame;
    }
    wantsValue = category == MessageGet;
    if (wantsValue && isStack(objects.target.word))
        goto unanswered;
    if (Code* const known = recallHandler(env, ip, objects)) {
        place = {known, known->instructions.data()};
        sp = arguments;
        *--sp = argumentBytes + (wantsValue ? 0u : 4u);
        goto callPlace;
    }
    save();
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
    // No handler was found and nothing went wrong, so the access is complete: the arguments go,
    // with SET the new value too, and GET leaves what was found.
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
    save();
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
    if (const VALUE object = ip->value < 3 ? findLasting(specialSlot(unsigned(ip->value))) : VALUE();
        object != VALUE()) {
        *--sp = object.word;
        NEXT;
    }
    SLOW(loadSpecial(sp, *ip));
L_OP_STORE_SPECIAL:
    SLOW(storeSpecial(sp, *ip));
L_OP_LOAD_SYSVAR:
    if (const VALUE* const variable = findVariable(ip, *code)) {
        *--sp = variable->word;
        NEXT;
    }
    SLOW(systemVariable(sp, false, fp + ip->a, regionBase + code->address + ip->value));
L_OP_STORE_SYSVAR:
    // Neither the old nor the new value has anything outside of its word, so one can replace the
    // other without copying or releasing.
    if (VALUE* const variable = findVariable(ip, *code); variable && isPlain(variable->word) && isPlain(*sp)) {
        variable->word = *sp++;
        NEXT;
    }
    SLOW(systemVariable(sp, true, fp + ip->a, regionBase + code->address + ip->value));
L_OP_LOAD_SYSVAR_OUTER:
L_OP_STORE_SYSVAR_OUTER:
    save();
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
    save();
    const uint32_t section = HeapEnterCritSect(env.heap);
    result = behave(*ip, uint8_t(sp[1]) / 4u, reinterpret_cast<VALUE*>(sp + 2));
    HeapLeaveCritSect(env.heap, section);
    lowerIdleLevel();
    words = std::max(uint8_t(sp[1]), uint8_t(sp[1] >> 8)) / 4u;
    // No frame was set up for these, so two words lie above the arguments, and not three as in
    // `leave`. They end the call themselves, with the caller taken from `top`.
    sp += 2 + words;
    ip = top->next;
    code = top->code;
    fp = top->frame;
    if (top->wantsValue)
        *--sp = result;
    --top;
    if (env.severity)
        goto calleeFailed;
    GO;
}
L_OP_EXIT_VALUE:
    result = *sp++;
L_OP_EXIT:
    return result;

    // Arithmetic on the stack: the address of the room for the result, the second
    // operand, the first one, and the room itself in most cases.
#define ON_STACK(name, Op) \
    L_OP_##name : if (*sp == AddrOf(sp + 9) && compute<Op>(load<Number>(sp + 5), load<Number>(sp + 1), sp + 9)) \
    { \
        sp += 9; \
        NEXT; \
    } \
    goto callRoutine;
    // From the top: the address, the second operand in sp[1] to sp[4], the first in sp[5] to
    // sp[8], and the room from sp[9] on. Dropping 9 words leaves the result on top. If the address
    // leads elsewhere, or the result can't be had here, the routine does the work.
    ON_STACK(ADD, Add)
    ON_STACK(SUBTRACT, Subtract)
    ON_STACK(MULTIPLY, Multiply)
    ON_STACK(DIVIDE, Divide)
    ON_STACK(INTEGER_DIVIDE, IntegerDivide)
    ON_STACK(MODULO, Modulo)
#undef ON_STACK
L_OP_NEXT_NUMBER:
L_OP_PREVIOUS_NUMBER:
    if (*sp == AddrOf(sp + 5)
        && compute<Add>(load<Number>(sp + 1), Number::of(ip->op == OP_NEXT_NUMBER ? 1 : -1), sp + 5)) {
        sp += 5;
        NEXT;
    }
    goto callRoutine;
// Two numbers of four words each become one word with the answer. The second operand is on top.
#define ON_STACK(name, compare) \
    L_OP_##name: \
    { \
        const Number x = load<Number>(sp + 4), y = load<Number>(sp); \
        if (!areComparable(x, y)) \
            goto callRoutine; \
        sp += 7; \
        *sp = compare(x, y); \
        NEXT; \
    }
    ON_STACK(LESS, less)
    ON_STACK(NOT_GREATER, notGreater)
    ON_STACK(EQUAL, equal)
#undef ON_STACK
L_OP_ADD_LONGS:
    sp[1] = countOn(sp[1], sp[0]);
    ++sp;
    NEXT;
L_OP_LONG_REACHES:
    // Direction, bound, variable.
    sp[2] = goesOn(uint16_t(sp[0]) ? int32_t(sp[1]) <= int32_t(sp[2]) : int32_t(sp[2]) <= int32_t(sp[1]));
    sp += 2;
    NEXT;
L_OP_NUMBER_REACHES : {
    const Number bound = load<Number>(sp + 1), variable = load<Number>(sp + 5);
    if (!areComparable(bound, variable))
        goto callRoutine;
    const bool down = uint16_t(*sp) != 0;
    sp += 8;
    *sp = down ? notGreater(bound, variable) : notGreater(variable, bound);
    NEXT;
}
L_OP_NOT:
    *sp = uint16_t(*sp) == 0;
    NEXT;

    // Elements of arrays: the array, with SET the new value, the number of indexes
    // and the indexes. With GET_NUMBER the address of the result comes first.
#define GET(name, bytes, type, good) \
    L_OP_##name : if (const std::byte* const element = elementAt(env, sp, 1, bytes); element && good) \
    { \
        const uint32_t found = load<type>(element); \
        sp += uint8_t(sp[1]) + 2; \
        *--sp = found; \
        NEXT; \
    } \
    goto callRoutine;
    // With one index there are three words: the array, the count, the index; they go and the
    // element comes. Of arrays that hold values, only plain ones are taken here, because others
    // have more to them than their word.
    GET(GET_WORD, 2, uint16_t, true)
    GET(GET_DWORD, 4, uint32_t, !holdsValues(env, *sp))
    GET(GET_VALUE, 4, uint32_t, holdsValues(env, *sp) && isPlain(load<uint32_t>(element)))
#undef GET
L_OP_GET_NUMBER:
    words = uint8_t(sp[2]) + 3u;
    if (const std::byte* const element = elementAt(env, sp + 1, 1, 16); element && *sp == AddrOf(sp + words)) {
        store(sp + words, load<Number>(element));
        sp += words;
        NEXT;
    }
    goto callRoutine;
// The count lies behind the new value, so its place depends on the size: word 2 for elements of 2
// or 4 bytes, and word 5 for numbers of 16.
#define SET(name, bytes, type, good) \
    L_OP_##name : words = (bytes + 3) / 4 + 1; \
    if (std::byte* const element = elementAt(env, sp, words, bytes); element && good) { \
        store(element, load<type>(sp + 1)); \
        sp += uint8_t(sp[words]) + words + 1; \
        NEXT; \
    } \
    goto callRoutine;
    SET(SET_WORD, 2, uint16_t, true)
    SET(SET_DWORD, 4, uint32_t, !holdsValues(env, *sp))
    SET(SET_NUMBER, 16, Number, true)
    SET(SET_VALUE, 4, uint32_t, holdsValues(env, *sp) && isPlain(sp[1]))
#undef SET

    // Formulas.
#define COMPUTING(op, first, second, to) \
    L_##op##_##first##_##second##_##to: \
    { \
        if (!computeOperands<op, OperandKind::first, OperandKind::second>(fp, ip, &computed)) \
            goto plainly; \
        RESULT_TO_##to \
    }
#define RESULT_TO_Number \
    const void* const next = labelOf(labels, ip + 1); \
    storeResult(fp, ip++, computed); \
    goto* next;
#define RESULT_TO_Value \
    if (storeAsValue(fp + ip->a, computed, &boxed)) \
        NEXT; \
    goto storeBoxed;
#define RESULT_TO_Stack PUSH_RESULT(0)
#define PUSH_RESULT(dropped) \
    if (storeAsValue(sp + dropped - 1, computed, &boxed)) { \
        sp += dropped - 1; \
        NEXT; \
    } \
    words = dropped; \
    goto pushBoxed;
    ALL_COMPUTING
#undef COMPUTING
storeBoxed:
    // Common to all formulas that store a value, so the heap isn't dealt with in each copy of
    // them. The variable keeps its old value if the number can't be made.
    save();
    if (uint32_t made; newNumber(boxed, &made)) {
        store(fp + ip->a, made);
        NEXT;
    }
    goto failed;
pushBoxed:
    // `words` is what has to be dropped first: nothing, or 12 for an operation on the stack. That
    // is done only when the number exists.
    save();
    if (uint32_t made; newNumber(boxed, &made)) {
        sp += words;
        *--sp = made;
        NEXT;
    }
    goto failed;
// Pairs that can't be compared go to the plain instructions. A jump forwards is made on the spot;
// one backwards goes through a common place, since only it needs the tests of JUMP_TO.
#define JUMPING(compare, first, second, when) \
    L_##compare##_##first##_##second##_##when: \
    { \
        const int holds = compareOperands<compare, OperandKind::first, OperandKind::second>(fp, ip); \
        if (holds < 0) \
            goto plainly; \
        if (holds != when) \
            NEXT; \
        if (ip->c() > 0) { \
            ip += ip->c(); \
            GO; \
        } \
        goto jumpBack; \
    }
    ALL_JUMPING
#undef JUMPING
jumpBack:
    JUMP_TO(ip->c());
L_OP_WHOLE_CONSTANT:
    store(fp + ip->a, Number::of(ip->value));
    NEXT;
L_OP_REAL_CONSTANT:
    store(fp + ip->a, Number::of(load<double>(code->bytes.data() + ip->value)));
    NEXT;
L_OP_NUMBER_OF_LONG:
    store(fp + ip->a, Number::of(load<int32_t>(fp + ip->value)));
    NEXT;
L_OP_SYSTEM_NUMBER : {
    const VALUE* const variable = findVariable(ip, *code);
    Number number;
    if (!variable || !numberOf(*variable, &number))
        goto plainly;
    store(fp + ip->a, number);
    NEXT;
}
L_OP_SET_SYSTEM_NUMBER : {
    VALUE* const variable = findVariable(ip, *code);
    const Number number = LOCAL(Number);
    // From the cheapest to the dearest: a small number replaces a plain word, a fraction may be
    // written over the one that the variable has, and otherwise a new number is made and set by
    // name.
    if (variable && fitsInValue(number) && isPlain(variable->word)) {
        variable->word = smallValueOf(number);
        NEXT;
    }
    env.stack = sp;
    if (variable && !number.isWhole && replaceFraction(*variable, number.real()))
        NEXT;
    save();
    if (uint32_t made; newNumber(number, &made)
        && NamedValueSetByKey(&env.systemVariables, regionBase + code->address + ip->value, {made}))
        NEXT;
    goto failed;
}
L_OP_TWO_INDEXES : {
    const uint32_t first = wholeOf(load<Number>(fp + ip->b())), second = wholeOf(load<Number>(fp + ip->c()));
    // Or-ing tests both at once: a bit above the lower 16 in either one shows. 3 and 2 are kept as
    // 0x20003 in a single word, which CELL_VALUE takes apart again.
    if ((first | second) > UINT16_MAX)
        goto plainly;
    store(fp + ip->a, first | second << 16);
    NEXT;
}
L_OP_CELL_VALUE:
L_OP_ELEMENT_VALUE : {
    const uint32_t array = load<uint32_t>(fp + ip->b());
    const bool hasTwo = ip->op == OP_CELL_VALUE;
    const uint32_t both = hasTwo ? load<uint32_t>(fp + ip->c()) : wholeOf(load<Number>(fp + ip->c()));
    const uint16_t indexes[] = {uint16_t(both), uint16_t(both >> 16)};
    const std::byte* const element = hasTwo ? findArrayElement(&env, {array}, 4, 2, indexes)
        : both <= UINT16_MAX                ? findArrayElement(&env, {array}, 4, 1, indexes)
                                            : nullptr;
    Number number;
    // In this order: whether the array holds values may be asked only after an element was found
    // in it.
    if (!element || !holdsValues(env, array) || !numberOf(load<VALUE>(element), &number))
        goto plainly;
    store(fp + ip->a, number);
    NEXT;
}
L_OP_ELEMENT_WORD : {
    const uint32_t whole = wholeOf(load<Number>(fp + ip->c()));
    const auto index = uint16_t(whole);
    const std::byte* const element =
        whole == index ? findArrayElement(&env, load<VALUE>(fp + ip->b()), 2, 1, &index) : nullptr;
    if (!element)
        goto plainly;
    store(fp + ip->a, Number::of(int32_t{load<uint16_t>(element)}));
    NEXT;
}

// Other joined instructions.
#define ON_TOP(name, Op) \
    L_OP_TOP_##name: \
    { \
        if (!compute<Op>(load<Number>(sp + 4), load<Number>(sp), &computed)) \
            goto plainly; \
        if (ip->a) { \
            PUSH_RESULT(12) \
        } \
        sp += 8; \
        store(sp, computed); \
        NEXT; \
    }
    // Here no address was pushed, so the operands are on top and the room begins at sp[8]. As a
    // number the result stays there; as a value it replaces all 12 words by one.
    ON_TOP(ADD, Add)
    ON_TOP(SUBTRACT, Subtract)
    ON_TOP(MULTIPLY, Multiply)
#undef ON_TOP
L_OP_STORE_CONSTANT:
    store(fp + ip->a, ip->value);
    NEXT;
L_OP_PUSH_LITERAL:
    *--sp = makeValue(KIND(ip->a), uint32_t{env.frame} << 16 | uint16_t(ip->value)).word;
    NEXT;
L_OP_MOVE_VALUE : {
    const uint32_t value = load<uint32_t>(fp + ip->b());
    if (isStack(value))
        goto plainly;
    share(env, {value});
    store(fp + ip->a, value);
    NEXT;
}
L_OP_STEP_LONG : {
    int32_t next;
    // A counter at its largest is left to the plain instructions with nothing changed; their
    // countOn() marks the end of the loop.
    if (__builtin_add_overflow(LOCAL(int32_t), 1, &next))
        goto plainly;
    store(fp + ip->a, next);
    JUMP_TO(next <= load<int32_t>(fp + ip->b()) ? ip->c() : 1);
}
L_OP_STEP_BY : {
    // The bound is at `b`, the step 4 bytes below and the direction 8 bytes below. From 10 by -3
    // down to 5: 7 still goes on, as 5 <= 7, and 4 ends the loop.
    const int32_t bound = load<int32_t>(fp + ip->b());
    int32_t next;
    if (__builtin_add_overflow(LOCAL(int32_t), load<int32_t>(fp + ip->b() - 4), &next))
        goto plainly;
    store(fp + ip->a, next);
    JUMP_TO((load<uint16_t>(fp + ip->b() - 8) ? bound <= next : next <= bound) ? ip->c() : 1);
}
L_OP_UNLESS_WORD_EQUAL : {
    const int32_t word = ip->a ? int16_t(*sp) : uint16_t(*sp);
    ++sp;
    JUMP_TO(word == ip->b() ? 1 : ip->c());
}
// Indexes outside of 1 to 65535 are left to the instructions that complain.
#define INDEXES(name, index) \
    L_OP_INDEX_##name: \
    { \
        const uint32_t number = index; \
        if (number - 1 >= 0xFFFF) \
            goto plainly; \
        sp -= 2; \
        sp[1] = number; \
        sp[0] = 0x101; \
        store(fp + ip->c(), load<uint32_t>(fp + ip->b())); \
        NEXT; \
    } \
    ELEMENT(GET_WORD_##name, index, 2, uint16_t, true) \
    ELEMENT(GET_DWORD_##name, index, 4, uint32_t, !holdsValues(env, array)) \
    ELEMENT(GET_VALUE_##name, index, 4, uint32_t, holdsValues(env, array) && isPlain(load<uint32_t>(element)))
// An index that doesn't survive the cut to 16 bits is refused; 65537 would otherwise read the
// first element.
#define ELEMENT(name, index, bytes, type, good) \
    L_OP_##name: \
    { \
        const uint32_t number = index, array = load<uint32_t>(fp + ip->b()); \
        const auto small = uint16_t(number); \
        const std::byte* const element = \
            number == small ? findArrayElement(&env, {array}, bytes, 1, &small) : nullptr; \
        if (!element || !(good)) \
            goto plainly; \
        *--sp = load<type>(element); \
        NEXT; \
    }
    // The first kind has its index as a long, the second as a number, where wholeOf() turns a
    // fraction into 0 and so has it refused. INDEX_ keeps the array in the frame as well, because
    // the new value is computed before the element is set.
    INDEXES(LONG, LOCAL(uint32_t))
    INDEXES(NUMBER, wholeOf(LOCAL(Number)))
#undef ELEMENT
#undef INDEXES
#define SET_IN(name, bytes, type, good) \
    L_OP_##name: \
    { \
        const uint32_t array = LOCAL(uint32_t); \
        const auto index = uint16_t(sp[2]); \
        std::byte* const element = uint8_t(sp[1]) == 1 ? findArrayElement(&env, {array}, bytes, 1, &index) : nullptr; \
        if (!element || !(good)) \
            goto plainly; \
        store(element, type(*sp)); \
        sp += 3; \
        NEXT; \
    }
    SET_IN(SET_WORD_IN, 2, uint16_t, true)
    SET_IN(SET_DWORD_IN, 4, uint32_t, !holdsValues(env, array))
    SET_IN(SET_VALUE_IN, 4, uint32_t, holdsValues(env, array) && isPlain(*sp))
#undef SET_IN
#define PUT(name, index, type) \
    L_OP_##name: \
    { \
        const uint32_t number = index; \
        const auto small = uint16_t(number); \
        std::byte* const element = number != small \
            ? nullptr \
            : findArrayElement(&env, {load<uint32_t>(fp + ip->b())}, sizeof(type), 1, &small); \
        if (!element) \
            goto plainly; \
        store(element, type(ip->c())); \
        NEXT; \
    }
    PUT(PUT_WORD_LONG, LOCAL(uint32_t), uint16_t)
    PUT(PUT_DWORD_LONG, LOCAL(uint32_t), uint32_t)
    PUT(PUT_WORD_NUMBER, wholeOf(LOCAL(Number)), uint16_t)
    PUT(PUT_DWORD_NUMBER, wholeOf(LOCAL(Number)), uint32_t)
#undef PUT
L_OP_STEP_WHOLE : {
    const Number number = LOCAL(Number);
    if (!number.isWhole || number.integer() == INT32_MAX)
        goto plainly;
    const int32_t next = number.integer() + 1;
    store(fp + ip->a, Number::of(next));
    JUMP_TO(next <= load<int32_t>(fp + ip->b()) ? ip->c() : 1);
}
L_OP_STEP_NUMBER : {
    const Number last = load<Number>(fp + ip->b());
    // The bound is tested before the addition, because that writes the variable: falling back on
    // the plain instructions afterwards would count twice. Comparing the bound with itself asks
    // whether it is an ordinary number.
    if (!areComparable(last, last) || !compute<Add>(LOCAL(Number), Number::of(1), fp + ip->a))
        goto plainly;
    JUMP_TO(notGreater(LOCAL(Number), last) ? ip->c() : 1);
}
L_OP_STEP_NUMBER_BY : {
    const Number last = load<Number>(fp + ip->b());
    if (!areComparable(last, last) || !compute<Add>(LOCAL(Number), load<Number>(fp + ip->b() - 16), fp + ip->a))
        goto plainly;
    // In the frame the step lies 16 bytes below the bound, and the direction 4 bytes below the
    // step.
    const bool down = load<uint16_t>(fp + ip->b() - 20) != 0;
    JUMP_TO((down ? notGreater(last, LOCAL(Number)) : notGreater(LOCAL(Number), last)) ? ip->c() : 1);
}
L_OP_BEGIN : {
    const uint32_t declared = uint32_t(ip->a), count = sp[1];
    const uint32_t variables = uint16_t(ip->b());
    // Everything is tested before anything is changed, since the plain instructions begin again
    // from the first. They also fill in missing arguments, which this one can't. The room for the
    // variables is included, so the top needs no test after it has moved.
    if (uint8_t(count) < declared || AddrOf(sp) - env.stackLimit <= reservedBytes + variables || OUTSIDE
        || env.frame + 1 >= heapFrames || top->entered)
        goto plainly;
    sp[1] = uint8_t(count) | declared << 8;
    *--sp = AddrOf(fp);
    fp = reinterpret_cast<uint8_t*>(sp);
    levels[++env.frame] = {code->address, *sp, env.runMode};
    top->entered = true;
    sp -= variables / 4;
    NEXT;
}
L_OP_KEEP_OBJECTS : {
    const VALUE self = valueOf(env, 0, env.self), object = valueOf(env, 1, env.target);
    // Both objects must be had before either is stored, or the handler would keep one of them from
    // a step that is then repeated.
    if (self == VALUE() || object == VALUE())
        goto plainly;
    store(fp + ip->a, self);
    store(fp + ip->b(), object);
    NEXT;
}
L_OP_STORE_AS : {
    // What the conversion makes is new, and nobody else's.
    if (*sp >> 26 == uint32_t(ip->value) || *sp >> 16 == 0x7C00u + uint32_t(ip->value))
        goto plainly;
    save();
    uint32_t* const converted = convertValue(sp, *ip);
    if (!converted)
        goto failed;
    store(fp + ip->a, *converted);
    sp = converted + 1;
    NEXT;
}
L_OP_PROPERTY:
    if (const KnownProperty* const known = recallProperty(env.heap, subjectOf(ip, sp, fp), uint32_t(ip->value))) {
        // Down by one word if the object was in the frame; if it was on the stack, the answer
        // takes its place.
        sp -= ip->a != 0;
        *sp = known->word;
        NEXT;
    }
    goto plainly;
L_OP_COPY_OF_PROPERTY:
    if (const KnownProperty* const known = recallProperty(env.heap, subjectOf(ip, sp, fp), uint32_t(ip->value))) {
        save();
        uint32_t copy = known->word;
        if (!copyOwned(&copy, currentFrame))
            goto failed;
        sp -= ip->a != 0;
        *sp = copy;
        NEXT;
    }
    goto plainly;
L_OP_ITEM_OF_POINT:
L_OP_ITEM_OF_RECT : {
    const bool isPoint = ip->op == OP_ITEM_OF_POINT;
    const uint32_t question = questionOf(Property(ip->b()), isPoint ? Routine::PropGetPoint : Routine::PropGetRect);
    const KnownProperty* const known = recallProperty(env.heap, subjectOf(ip, sp, fp), question);
    if (!known || (!isPoint && kindOf({known->word}) != KindRect))
        goto plainly;
    // Half of `c` is which item, and its lowest bit whether it is wanted as a number: 3 is the
    // second item as a number, 2 the same as text. A point has its items in the two halves of its
    // word, a rectangle in four bytes each in the heap.
    const int index = ip->c() / 2;
    const int32_t number = isPoint
        ? int16_t(known->word >> 16 * index)
        : load<int32_t>(regionBase + HeapValueToAddress(env.heap, {known->word}) + 4 * index);
    uint32_t item = makeValue(KindInteger, uint32_t(number)).word;
    if (ip->c() % 2 == 0) {
        save();
        if (uint32_t made; newDigits(number, &made))
            item = made;
        else
            goto failed;
    }
    sp -= ip->a != 0;
    *sp = item;
    NEXT;
}
L_OP_OBJECT_NAMED : {
    const auto how = std::bit_cast<NamedInPlace>(ip->a);
    // The container was named by the instruction or lies on the stack. In the second case the
    // object replaces it, but not before it is certain that the answer is known.
    const bool isOnStack = how.container == how.onStack;
    const VALUE container = isOnStack ? heldBy(env.heap, {*sp})
        : how.container == 2          ? env.currentPage
                                      : specialSlot(how.container);
    const VALUE object = recallInPlace(ip, *code, container);
    if (object == VALUE())
        goto plainly;
    sp += isOnStack;
    *--sp = object.word;
    if (how.pushesTwice)
        *--sp = object.word;
    NEXT;
}
L_OP_MOVE_OBJECT:
L_OP_LOAD_OBJECT_TWICE : {
    uint32_t object = LOCAL(uint32_t);
    if (!isKnownToBe(uint8_t(ip->b()), env.heap, {object})) {
        save();
        // The conversion works on a stack of this one word, so the real one stays untouched if it
        // fails.
        uint32_t converted = object;
        if (!convertValue(&converted, {OP_CONVERT, 0, ip->b()}))
            goto failed;
        object = converted;
    }
    if (ip->op == OP_MOVE_OBJECT) {
        store(fp + ip->c(), object);
        NEXT;
    }
    sp -= 2;
    sp[0] = sp[1] = object;
    NEXT;
}
L_OP_LOAD_TWICE:
    sp -= 2;
    sp[0] = sp[1] = LOCAL(uint32_t);
    NEXT;
L_OP_RESULT_TO_NUMBER : {
    Number number;
    if (!numberOf({*sp}, &number))
        goto plainly;
    sp -= 3;
    store(sp, number);
    NEXT;
}
plainly:
    // Joined code goes on in the plain code from the same place, and the instruction is done again
    // there. So whoever jumps here must have left the stack, the frame and the level as they were.
    // REJOIN leads back.
    place = plainPlace(*code, code->placeOf(ip));
    code = place.code;
    ip = place.next;
    GO;
L_OP_REJOIN:
    if (const Instruction* const same = code->joined->at(uint32_t(ip->value))) {
        code = code->joined;
        ip = same;
        GO;
    }
    NEXT;

L_OP_BREAKPOINT:
    // The store puts the true instruction back while we look.
    save();
    {
        CDBbreakpointState(BreakpointMode::Lift);
        Code* const restored = codeAt(code->address);
        CDBbreakpointState(BreakpointMode::Apply);
        place = restored ? placeIn(*restored, code->placeOf(ip)) : Place();
        // If there is still a breakpoint, going on would lead here again without end, so it is
        // reported like an unknown instruction.
        if (place.next && place.next->op != OP_BREAKPOINT) {
            code = place.code;
            ip = place.next;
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
    raiseError(SeverityNumber, ScriptError::Internal);
    goto failed;

overflow:
    // Or the user has ended the scripts, which needs no words.
    if (BROKEN && !OUTSIDE)
        raiseError(SeverityAbort, ScriptError::None);
    else
        raiseError(SeverityNumber, ScriptError::NestedTooDeeply);
    save();
    stopRun();
calleeFailed:
    // The call is over, and its result missing: `ip` is behind it.
    begun = false;
failed:
    // The stack is as it was before the instruction.
    save();
    {
        // It decides where to go on, and with which top; without a place the run is over and gives
        // an empty value. `begun` is set again at once, because the next failure will usually be
        // of an instruction that did begin.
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
