// Joins the end of a loop that counts: the variable goes on, and if it has not passed
// the bound, back to the top. Compiled code counts in longs when both ends of the loop
// are whole, else in numbers, and converts the variable each time that it reads or writes it.

#include "runtime/interp/inner/calls.h"

using namespace pcode;

namespace interp {

namespace {

// Recognises the instructions that end a counting loop and puts one or two joined ones in their
// place. joinStep tries the rows of counters in turn. Each row gets a fresh LoopEnd, which walks
// the code with take and gives up at the first instruction that does not fit. Nothing is written
// to made before jump, the last step of a match, so a failed try needs no undoing. The answer is
// the number of instructions used up, or 0 for no match.
constexpr uint16_t none = OP_NOTHING;

struct Conversions {
    Instruction afterLoad, beforeStore;
};

struct Counter {
    CounterKind kind;
    uint16_t load, store;
    Conversions asLong, asNumber;
};

constexpr Instruction native(int sizes) { return {OP_CONVERT_NATIVE, int16_t(sizes), signedCheck}; }

// Value and Long variables load with the same instruction; the conversion that must follow tells
// them apart. A conversion of none matches without using up an instruction.
constexpr Counter counters[] = {
    {CounterKind::Number,
     OP_LOAD_LOCAL128,
     OP_STORE_LOCAL128,
     {native(numberToLong), native(longToNumber)},
     {{none}, {none}}},
    {CounterKind::Value,
     OP_LOAD_LOCAL32,
     OP_STORE_LOCAL32,
     {{OP_TO_NATIVE, 0, longType}, {OP_FROM_NATIVE32, 0, longType}},
     {{OP_TO_NATIVE, 0, realType}, {OP_FROM_NUMBER}}},
    {CounterKind::Long,
     OP_LOAD_LOCAL32,
     OP_STORE_LOCAL32,
     {{none}, {none}},
     {native(longToNumber), native(numberToLong)}},
    {CounterKind::Int,
     OP_LOAD_LOCAL16,
     OP_STORE_LOCAL16,
     {native(wordToLong), native(longToWord)},
     {native(wordToNumber), native(numberToWord)}},
};

class LoopEnd {
public:
    LoopEnd(std::span<const Instruction> code, const Counter& counter, int16_t variable)
        : code_(code), counter_(counter), variable_(variable)
    {
    }

    size_t joinWhole(std::vector<Instruction>& made)
    {
        const Conversions& as = counter_.asLong;
        // While a is 0, the step is the constant in value; otherwise a is the slot that holds the
        // step.
        Instruction by{OP_STEP_SIZE, 0, 1};
        const bool isInPlace = counter_.kind == CounterKind::Long && take({OP_INCREMENT_LOCAL, variable_});
        if (!isInPlace && !(load(as) && add(&by) && store(as)))
            return 0;
        // Counting down, the bound is loaded before the variable, so the same OP_AT_LEAST serves
        // both directions. A constant step of 0 counts as down.
        const bool isDown = by.a == 0 && by.value <= 0;
        const Instruction* const bound = isDown || load(as) ? take(OP_LOAD_LOCAL32) : nullptr;
        if (!bound || (isDown && !load(as)))
            return 0;
        // The bound, a step that is no constant and its direction have slots side by side.
        if (by.a ? by.a != bound->a - 4 || !take({OP_LOAD_LOCAL16, int16_t(bound->a - 8)}) || !take(OP_LONG_REACHES)
                 : !take(OP_AT_LEAST))
            return 0;
        const bool isByOne = by.a == 0 && by.value == 1;
        const size_t used = jump(stepping(isByOne ? Step::Up : Step::By, counter_.kind), *bound, made);
        // A step of one is told by the joined instruction itself; another step follows it as
        // OP_STEP_SIZE.
        if (used && !isByOne)
            made.push_back(by);
        return used;
    }

    size_t joinNumber(std::vector<Instruction>& made)
    {
        const Conversions& as = counter_.asNumber;
        if (!take({OP_ADJUST_STACK, -16}) || !load(as))
            return 0;
        // Only a Number variable can have a step from a slot here; the other kinds match just
        // OP_NEXT_NUMBER.
        const Instruction* const by = counter_.kind == CounterKind::Number ? take(OP_LOAD_LOCAL128) : nullptr;
        // The address must reach back over the numbers that lie above the 16 bytes of room made
        // first: 32 bytes for variable and step, 16 for the variable alone.
        if (!take({OP_PUSH_STACK_ADDRESS, int16_t(by ? 32 : 16)}) || !take(by ? OP_ADD : OP_NEXT_NUMBER)
            || !take({OP_DUPLICATE, 0, 16}) || !store(as))
            return 0;
        const Instruction* const bound = take(OP_LOAD_LOCAL128);
        if (!bound)
            return 0;
        if (!by)
            return take(OP_NOT_GREATER) ? jump(stepping(Step::ToNumber, counter_.kind), *bound, made) : 0;
        // With the bound in slot 80, the step must be in slot 64 and its direction in slot 60.
        return by->a == bound->a - 16 && take({OP_LOAD_LOCAL16, int16_t(bound->a - 20)}) && take(OP_NUMBER_REACHES)
            ? jump(steppingByNumber, *bound, made)
            : 0;
    }

private:
    const Instruction* take(uint16_t op) { return at_ < code_.size() && code_[at_].op == op ? &code_[at_++] : nullptr; }
    bool take(Instruction wanted)
    {
        // All fields are compared before the index moves, so a miss uses up nothing and joinWhole
        // can go on to try the longer form.
        return wanted.op == none
            || (at_ < code_.size() && code_[at_].a == wanted.a && code_[at_].value == wanted.value && take(wanted.op));
    }

    bool load(const Conversions& as) { return take({counter_.load, variable_}) && take(as.afterLoad); }
    bool store(const Conversions& as) { return take(as.beforeStore) && take({counter_.store, variable_}); }

    bool add(Instruction* by)
    {
        if (take(OP_INCREMENT_TOP))
            return true;
        // Slot 0 is turned down, because a 0 in by->a means a constant step.
        if (const Instruction* const constant = take(OP_PUSH_DWORD))
            by->value = constant->value;
        else if (const Instruction* const slot = take(OP_LOAD_LOCAL32); slot && slot->a)
            by->a = slot->a;
        else
            return false;
        return take(OP_ADD_LONGS);
    }

    size_t jump(uint16_t op, const Instruction& bound, std::vector<Instruction>& made)
    {
        const Instruction* const back = take(OP_JUMP_IF_TRUE);
        if (!back)
            return 0;
        made.push_back({op, variable_, Instruction::pair(bound.a, back->value)});
        return at_;
    }

    const std::span<const Instruction> code_;
    const Counter& counter_;
    const int16_t variable_;
    size_t at_ = 0;
};

}

size_t joinStep(std::span<const Instruction> code, std::vector<Instruction>& made)
{
    // The shortest form has five: increment in place, load the variable, load the bound, compare,
    // jump. The check also makes sure that code[1] can be read below.
    constexpr size_t shortest = 5;
    if (code.size() < shortest)
        return 0;
    const bool inNumbers = code[0].op == OP_ADJUST_STACK;
    for (const Counter& counter : counters) {
        // In numbers the room on the stack is made first, so the variable's slot comes from the
        // second instruction.
        LoopEnd end(code, counter, code[inNumbers].a);
        if (const size_t used = inNumbers ? end.joinNumber(made) : end.joinWhole(made))
            return used;
    }
    return 0;
}

}
