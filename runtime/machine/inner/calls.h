// What the machine's own files share: who called whom, and leaving the loop for
// everything that is not done in a few instructions.
#pragma once

#include "base/model/storednumber.h"
#include "runtime/machine/dispatch.h"
#include "runtime/machine/inner/code.h"
#include "runtime/machine/known.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/needs.h"

#include <bit>
#include <span>

namespace runtime {

// A call that has not returned. The stack holds the same as addresses, for those
// who look at frames; returning trusts only what is kept here.
struct Call {
    const Instruction* next = nullptr;
    Code* code = nullptr;
    uint8_t* frame = nullptr;
    bool wantsValue = false;  // the caller pops a value, whoever answers
    bool entered = false;     // the callee has a frame in the heap
    bool ends = false;        // the callee, as soon as it goes on (endingscripts.h)
    bool leads = false;       // to the book that is coming on show: the system finishes that first
};

// The room of a call's arguments, by its count word: the bytes that were passed, and those that the handler declares.
constexpr uint32_t argumentWords(uint32_t count) { return std::max(uint8_t(count), uint8_t(count >> 8)) / 4u; }

// Handlers end at 1024 levels, so only damaged code comes this far.
constexpr size_t callLimit = 8192;
extern Call calls[callLimit];
extern Call* topCall;  // the newest one

inline std::span<const Call> openCalls() { return {calls, size_t(topCall - calls) + 1}; }

void endIfLeft(const Code& running);

extern Code* runningCode;      // up to date whenever native code runs
extern double floatingResult;  // of the last routine or linked function that answered one

const Instruction* exitWithValue();
const Instruction* exitWithoutValue();

// One that does the usual cases of this instruction by itself, or the same.
Instruction specialise(Instruction);
// The same for an expression, which may take several; 0: none begins here. Results on the
// way need scratch places, which a handler has unless it fills its part of the stack.
size_t joinFormula(std::span<const Instruction> code, bool hasScratch, std::vector<Instruction>& made);
bool leavesRoomForScratch(const Code& code);

// Runs from a place until the call on top returns; its result. The arguments,
// the count word and the return address are on the stack.
uint32_t run(Place place, uint32_t* sp, uint8_t* fp);
// Running handlers whose code has moved.
void relocateLevels(Addr32 from, Addr32 to, uint32_t length);

// Finds where a script adds to a text in a variable ("t = t & x", "put x after t")
// and makes instructions of it that need no copy of the text.
void findAppends(const Code& code, std::vector<Instruction>& instructions, std::span<const uint16_t> places);
// Adds the texts on top to the one in a variable.
uint32_t* append(uint32_t* sp, Instruction, VALUE* variable);
uint32_t* joinTexts(uint32_t* sp, Instruction);
// Narrows a part that a text has to its n-th item, line or word. `around` is what becomes its context.
void findChunk(ChunkRecord* record, uint16_t type, uint16_t number, uint32_t around);

// Where the count lies among the arguments of a routine that takes any number of
// them, as a word from the top of the stack; -1 for other routines.
constexpr int countWord(uint16_t routine)
{
    using pcode::Routine;
    return routine == uint16_t(Routine::ListFromValues) ? 1
        : routine == uint16_t(Routine::Draw)            ? 2
        : routine == uint16_t(Routine::ExpandString)    ? 0
                                                        : -1;
}

// The part of a text that a record means. Scripts may name all of the region and
// nothing else; the record was made for a text that is there.
inline std::string_view partOf(const ChunkRecord& record)
{
    const uint64_t start = uint64_t{record.source} + record.start;
    if (record.isOfList() || record.source < slotBytes || start + record.length > UINT32_MAX)
        return {};
    return {reinterpret_cast<const char*>(regionBase + start), record.length};
}

// What an instruction of compiled code does to the stack, in bytes. Some take as much
// as the numbers say that were pushed before them, the newest first.
struct Effect {
    int takes = 0, leaves = 0;
};
using Literals = std::array<uint32_t, 3>;
Effect effectOf(const uint8_t* instruction, const Literals& pushed);

constexpr uint32_t machineStackBytes = 1 << 20;
// Bytes of the lowest part of the stack that no handler may begin in.
constexpr uint32_t reservedBytes = 40960;

// The failure of an instruction: reported, and the script goes on behind the
// statement, unless it ends. Without a place the run ends here.
struct Recovery {
    Place place;
    uint32_t* stack = nullptr;
};
Recovery recover(Code* code, const Instruction* ip, bool begun, uint32_t* sp, uint8_t* fp);
// The stack has left its bounds: nothing on it can be trusted.
[[noreturn]] void stopRun();

// With the type of a text: it is made only for its items to be counted.
constexpr int32_t countsItems = 0x100;
// With the type that a parameter gets: one that the caller has left out is what a variable of the type is at first.
constexpr int32_t mayBeLeftOut = 0x200;

// Instructions that are a function of their own get the top of the stack and
// answer the new one, or null with a script error recorded.
uint32_t* convertValue(uint32_t* sp, Instruction);
uint32_t* fromNative(uint32_t* sp, Instruction);
uint32_t* fromNumber(uint32_t* sp, Instruction);
uint32_t* fetchNativeResult(uint32_t* sp, Instruction);
uint32_t* convertNative(uint32_t* sp, Instruction);
uint32_t* chunk(uint32_t* sp, Instruction);
uint32_t* loadSpecial(uint32_t* sp, Instruction);
uint32_t* storeSpecial(uint32_t* sp, Instruction);
uint32_t* findHandler(uint32_t* sp, Instruction, Addr32 code);
uint32_t* systemVariable(uint32_t* sp, bool store, void* cell, const std::byte* key);

// The two objects of a message, as scripts push them. Put together in a register:
// reading both at once would wait for the two stores.
inline MessageObjects objectsAt(const uint32_t* sp)
{
    return std::bit_cast<MessageObjects>(uint64_t{sp[0]} << 32 | sp[1]);
}

// A property that a script reads or writes, by its compiled name (hash, text).
// The address of the handler that answers; 0: *value has the answer, or it is
// set, or an error was recorded. The arguments begin with the value to set.
Addr32 access(const Instruction* site, uint16_t category, bool forward, const std::byte* name, MessageObjects objects,
              const uint32_t* arguments, uint16_t argumentBytes, VALUE* value);

// The handler that answered an instruction for these objects; without code, none did.
struct KnownHandler {
    const Instruction* sender = nullptr;
    uint64_t objects = 0;
    uint32_t generation = 0;
    VALUE owner;
    Code* code = nullptr;
    uint8_t runMode = 0;

    bool fits(const Instruction* asking, uint64_t asked) const
    {
        return sender == asking && generation == handlerGeneration && objects == asked;
    }
};
extern KnownHandler knownHandlers[1024];

inline KnownHandler& knownHandler(const Instruction* sender, uint64_t objects)
{
    const uintptr_t place = reinterpret_cast<uintptr_t>(sender) / sizeof *sender + (objects >> 32) * 36 + objects;
    return knownHandlers[place % std::size(knownHandlers)];
}

// The property, where no handler answers for it. It lies apart, so that the others stay in the processor's cache.
extern StoredNumber knownNumbers[std::size(knownHandlers)];
inline StoredNumber& knownNumber(const KnownHandler& unanswered) { return knownNumbers[&unanswered - knownHandlers]; }

// Instructions name a system variable by a number that its name keeps for good. 0: it has none.
uint16_t numberOfVariable(std::string_view name);
// Where they lie, as far as instructions have asked.
extern VALUE* knownVariables[UINT16_MAX + 1];
VALUE* learnVariable(uint16_t number);
// Null: there is none of that name yet. The instruction has the place of its key in b, and the number in c.
inline VALUE* findVariable(Instruction user)
{
    const uint16_t number = uint16_t(user.c());
    VALUE* const known = knownVariables[number];
    return known ? known : learnVariable(number);
}

// As the functions of quickvalues.h. False: it has to be done in the usual way.
bool setVariable(VALUE* variable, VALUE value);
bool setVariable(VALUE* variable, double number);
// When the variable holds the text at that address, of which the stack knows only above `rest`.
bool appendToVariable(VALUE* variable, Addr32 text, std::string_view more, const uint32_t* rest);

// Scripts hold `self` and `target` through slots of their heap. When these get no lasting
// ones, handlers that call each other share those of the first: its frame outlives theirs.
struct SharedSlot {
    VALUE reference;     // as the store has it; {}: none
    VALUE value;         // as scripts have it
    uint16_t level = 0;  // handler in whose frame the slot lies
};
extern SharedSlot sharedSlots[2];
extern uint16_t sharedLevel;  // the higher one

// Whether the slot still holds its reference; a collection may have emptied it.
inline bool isFilled(const VALUEHEAP* heap, const SharedSlot& slot)
{
    return loadNumber<uint32_t>(regionBase + addressOfHeapValue(heap, slot.value)) == slot.reference.word;
}
// From a level on.
void forgetSharedSlots(uint16_t level);

// What two script values refer to. The same object may have several values.
inline uint64_t identity(const VALUEHEAP* heap, MessageObjects objects)
{
    const uint64_t target = heldBy(heap, objects.target).word;
    return target << 32 | (objects.searchFrom == objects.target ? target : heldBy(heap, objects.searchFrom).word);
}

// After a message was sent: who answers becomes `self`, and the objects that
// want to hear of it belong to the innermost protected call.
enum class SendResult { Found, NotFound };
void noteReceiver(SendResult result);

// What the system does for a message; the arguments, the first one lowest.
uint32_t behave(Instruction, uint32_t count, const VALUE* arguments);

// Numbers of linked functions and typed requests as script values, by the code
// of their type.
VALUE Int16ToVALUE(uint16_t type, uint16_t number);
VALUE Int32ToVALUE(uint32_t number, uint16_t type);

}
