// Translates calculations. Compiled code computes on the stack, with five
// instructions for each operator; here each operator becomes one instruction that
// names its operands and where its result goes.
//
// Only the last instruction of a formula changes anything that a script can see:
// those before it write to scratch places far below the frame. So each of them may
// leave the whole formula to the plain instructions.

#include "runtime/interp/inner/calls.h"

#include <optional>

using namespace pcode;

namespace interp {

namespace {

constexpr int scratchStart = INT16_MIN + 1024, scratchPlaces = 16;

// A number as an operand: the place in the frame where it is, or the number itself.
struct Operand {
    OperandKind kind;
    int16_t value;
};

constexpr Operand zero{OperandKind::Small, 0}, one{OperandKind::Small, 1};

std::optional<Operator> operatorOf(const Instruction& i)
{
    if (i.op >= OP_ADD && i.op <= OP_MODULO)
        return Operator(i.op - OP_ADD);
    return {};
}

// Reads instructions from the front and writes what stands for them. A reading function that
// answers nothing may have read and written something: see `attempt`.
class Formula {
public:
    Formula(std::span<const Instruction> code, bool hasScratch, std::vector<Instruction>& made)
        : code_(code), places_(hasScratch ? scratchPlaces : 0), made_(made), first_(made.size())
    {
    }

    // How many instructions it stands for; 0: none begins here.
    size_t translate()
    {
        for (const auto form : {&Formula::comparison, &Formula::comparisonOfValues, &Formula::calculation})
            if (attempt([&] { return (this->*form)(); }))
                return at_;
        return 0;
    }

private:
    template<class Read> std::invoke_result_t<Read> attempt(Read read)
    {
        const size_t at = at_, count = made_.size();
        const auto result = read();
        if (!result) {
            at_ = at;
            made_.resize(count);
        }
        return result;
    }

    const Instruction* take(uint16_t op) { return at_ < code_.size() && code_[at_].op == op ? &code_[at_++] : nullptr; }

    bool take(uint16_t op, int a, int32_t value)
    {
        return at_ < code_.size() && code_[at_].a == a && code_[at_].value == value && take(op);
    }

    const Instruction* takeEither(uint16_t op, uint16_t other) { return take(op) ? &code_[at_ - 1] : take(other); }

    static int16_t scratch(int depth) { return int16_t(scratchStart + depth * int(sizeof(Number))); }

    // The result of an instruction that fills the scratch place of this depth.
    std::optional<Operand> intoScratch(int depth, uint16_t op, int32_t value)
    {
        if (depth >= places_) {
            // Without scratch, only a formula of this one instruction can be had.
            if (depth > 0 || made_.size() > first_)
                return {};
        }
        made_.push_back({.op = op, .a = scratch(depth), .value = value});
        return Operand{OperandKind::Number, scratch(depth)};
    }

    std::optional<Operand> constant(int depth, int32_t whole)
    {
        if (whole == int16_t(whole))
            return Operand{OperandKind::Small, int16_t(whole)};
        return intoScratch(depth, OP_WHOLE_CONSTANT, whole);
    }

    // Instructions have no small number as their first operand.
    std::optional<Operand> inFrame(int depth, Operand x)
    {
        return x.kind == OperandKind::Small ? intoScratch(depth, OP_WHOLE_CONSTANT, x.value) : x;
    }

    std::optional<Operand> compute(int depth, Operator op, Operand x, Operand y)
    {
        if (x.kind == OperandKind::Small && (op == Operator::Add || op == Operator::Multiply))
            std::swap(x, y);
        // The second operand may be waiting in the place above.
        const auto first = inFrame(depth, x);
        if (!first)
            return {};
        return intoScratch(depth, computing(op, first->kind, y.kind, Destination::Number),
                           Instruction::pair(first->value, y.value));
    }

    // Room for the result, the operands, the address of the room, the operator.
    std::optional<Operand> operation(int depth)
    {
        const auto x = number(depth);
        if (!x)
            return {};
        if (take(OP_PUSH_STACK_ADDRESS, 16, 0)) {
            const Instruction* const step = takeEither(OP_NEXT_NUMBER, OP_PREVIOUS_NUMBER);
            if (!step)
                return {};
            return compute(depth, step->op == OP_NEXT_NUMBER ? Operator::Add : Operator::Subtract, *x, one);
        }
        const auto y = number(depth + 1);
        if (!y || !take(OP_PUSH_STACK_ADDRESS, 32, 0) || at_ == code_.size())
            return {};
        const auto op = operatorOf(code_[at_++]);
        return op ? compute(depth, *op, *x, *y) : std::nullopt;
    }

    // A script value, of which only the number is wanted.
    std::optional<Operand> value(int depth)
    {
        if (const Instruction* const load = takeEither(OP_LOAD_LOCAL32, OP_LOAD_SHARED))
            return Operand{OperandKind::Value, load->a};
        if (const Instruction* const load = take(OP_LOAD_SYSVAR))
            return intoScratch(depth, OP_SYSTEM_NUMBER, load->value);
        return {};
    }

    std::optional<Operand> term(int depth)
    {
        if (take(OP_ADJUST_STACK, -16, 0))
            return ++nesting_ > 4 * scratchPlaces ? std::nullopt : operation(depth);
        if (const Instruction* const load = take(OP_LOAD_LOCAL128))
            return Operand{OperandKind::Number, load->a};
        for (const uint16_t op : {OP_PUSH_NUMBER_BYTE, OP_PUSH_NUMBER_WORD, OP_PUSH_NUMBER_DWORD})
            if (const Instruction* const push = take(op))
                return constant(depth, push->value);
        if (const Instruction* const push = take(OP_PUSH_QWORD)) {
            if (!take(OP_PUSH_DWORD, 0, 0) || !take(OP_PUSH_BYTE, 0, 0))
                return {};
            return intoScratch(depth, OP_REAL_CONSTANT, push->value);
        }
        const auto x = value(depth);
        if (x && x->kind == OperandKind::Value && take(OP_CONVERT_NATIVE, longToNumber, signedCheck))
            return intoScratch(depth, OP_NUMBER_OF_LONG, x->value);
        return x && take(OP_TO_NATIVE, 0, realType) ? x : std::nullopt;
    }

    std::optional<Operand> asNumber(int depth, Operand x)
    {
        if (x.kind == OperandKind::Value)
            return compute(depth, Operator::Subtract, x, zero);
        return inFrame(depth, x);
    }

    // Behind the last index of an array: the other one if there is one, their number, the array.
    std::optional<Operand> element(int depth, Operand last)
    {
        if (!take(OP_CONVERT_NATIVE, numberToWord, positiveCheck))
            return {};
        auto index = asNumber(depth, last);
        int count = 1;
        if (index && !take(OP_PUSH_WORD, 0, 0x101)) {
            const auto other = ++nesting_ > 4 * scratchPlaces ? std::nullopt : number(depth + 1);
            const auto first = other ? asNumber(depth + 1, *other) : other;
            if (!first || !take(OP_CONVERT_NATIVE, numberToWord, positiveCheck) || !take(OP_PUSH_WORD, 0, 0x102))
                return {};
            index = intoScratch(depth, OP_TWO_INDEXES, Instruction::pair(first->value, index->value));
            count = 2;
        }
        const Instruction* const array = index ? takeEither(OP_LOAD_LOCAL32, OP_LOAD_SHARED) : nullptr;
        if (!array)
            return {};
        const int32_t operands = Instruction::pair(array->a, index->value);
        if (take(OP_GET_VALUE))
            return take(OP_TO_NATIVE, 0, realType)
                ? intoScratch(depth, count == 1 ? OP_ELEMENT_VALUE : OP_CELL_VALUE, operands)
                : std::nullopt;
        if (count == 1 && take(OP_GET_WORD) && take(OP_CONVERT_NATIVE, wordToNumber, unsignedCheck))
            return intoScratch(depth, OP_ELEMENT_WORD, operands);
        return {};
    }

    // May use the scratch places from `depth` on.
    std::optional<Operand> number(int depth)
    {
        auto x = term(depth);
        while (x)
            if (const auto indexed = attempt([&] { return element(depth, *x); }))
                x = indexed;
            else
                break;
        return x;
    }

    // ... or a constant, as script values are compared with.
    std::optional<Operand> valueOrConstant(int depth)
    {
        if (const Instruction* const push = take(OP_PUSH_DWORD))
            return push->value >= 0 && take(OP_FROM_NATIVE32, 0, dwordType) ? constant(depth, push->value)
                                                                            : std::nullopt;
        return value(depth);
    }

    bool jump(Comparison comparison, bool isNegated, Operand x, Operand y)
    {
        const Instruction* const taken = takeEither(OP_JUMP_IF_TRUE, OP_JUMP_IF_FALSE);
        if (!taken || (places_ == 0 && made_.size() > first_))
            return false;
        bool whenTrue = (taken->op == OP_JUMP_IF_TRUE) != isNegated;
        if (x.kind == OperandKind::Small) {
            // 0 < n is the contrary of n <= 0.
            std::swap(x, y);
            if (comparison != Comparison::Equal) {
                comparison = comparison == Comparison::Less ? Comparison::NotGreater : Comparison::Less;
                whenTrue = !whenTrue;
            }
        }
        if (x.kind == OperandKind::Small)
            return false;
        made_.push_back({.op = jumping(comparison, x.kind, y.kind, whenTrue),
                         .a = x.value,
                         .value = Instruction::pair(y.value, taken->value)});
        return true;
    }

    bool comparison()
    {
        const auto x = number(0), y = x ? number(1) : x;
        if (!y || at_ == code_.size() || code_[at_].op < OP_LESS || code_[at_].op > OP_EQUAL)
            return false;
        const auto comparison = Comparison(code_[at_++].op - OP_LESS);
        return jump(comparison, take(OP_NOT) != nullptr, *x, *y);
    }

    // What is compared with a number is nearly always one.
    bool comparisonOfValues()
    {
        const auto x = value(0),
                   y = x && at_ < code_.size() && code_[at_].op == OP_PUSH_DWORD ? valueOrConstant(1) : std::nullopt;
        const Instruction* const test = y ? takeEither(OP_VALUES_EQUAL, OP_VALUES_DIFFER) : nullptr;
        return test && jump(Comparison::Equal, test->op == OP_VALUES_DIFFER, *x, *y);
    }

    // The instruction that gives the number, to be told where it goes.
    Instruction* lastFor(Operand x, Destination destination)
    {
        const bool isFresh = made_.size() > first_ && x.kind == OperandKind::Number && x.value == scratch(0);
        if (!isFresh || (destination != Destination::Number && !isComputing(made_.back().op))) {
            const bool isConstant = x.kind == OperandKind::Small;
            if (isConstant && destination != Destination::Number)
                return nullptr;
            if (!(isConstant ? inFrame(0, x) : compute(0, Operator::Subtract, x, zero)))
                return nullptr;
        }
        made_.back().op = uint16_t(made_.back().op + int(destination));
        return &made_.back();
    }

    bool store(Operand x, Destination destination, int16_t place)
    {
        Instruction* const last = lastFor(x, destination);
        if (last)
            last->a = place;
        return last != nullptr;
    }

    bool handOn(Operand x, uint16_t op, int32_t value)
    {
        const auto whole = places_ > 0 ? asNumber(0, x) : std::nullopt;
        if (whole)
            made_.push_back({.op = op, .a = whole->value, .value = value});
        return whole.has_value();
    }

    bool calculation()
    {
        const auto x = number(0);
        if (!x)
            return false;
        if (const Instruction* const to = take(OP_STORE_LOCAL128))
            return store(*x, Destination::Number, to->a);
        if (!take(OP_FROM_NUMBER)) {
            // Others push single numbers, and may join that with what follows.
            return made_.size() > first_ && handOn(*x, OP_LOAD_LOCAL128, 0);
        }
        if (const Instruction* const to = takeEither(OP_STORE_LOCAL32, OP_STORE_LOCAL_VALUE))
            return store(*x, Destination::Value, to->a);
        if (const Instruction* const to = take(OP_STORE_SYSVAR))
            return handOn(*x, OP_SET_SYSTEM_NUMBER, to->value);
        if (take(OP_LEAVE_VALUE))
            return handOn(*x, OP_RETURN_NUMBER, 0);
        return store(*x, Destination::Stack, 0);
    }

    const std::span<const Instruction> code_;
    const int places_;
    std::vector<Instruction>& made_;
    const size_t first_;
    size_t at_ = 0;
    int nesting_ = 0;  // all operators and indexes that were tried: damaged code may have any number
};

}

bool leavesRoomForScratch(const Code& code)
{
    if (code.bytes.empty() || code.bytes[0] != OP_ENTER_ARGS)
        return false;
    // Too much rather than too little: what a call or a return takes may be left out.
    int depth = 0;
    for (uint32_t at = 0; at < code.bytes.size(); at++) {
        if (!code.checked.startsAt(at))
            continue;
        const Effect effect = effectOf(&code.bytes[at], {});
        depth +=
            std::max(effect.leaves, 0) - (code.bytes[at] == OP_ADJUST_STACK ? effect.takes : std::max(effect.takes, 0));
        if (depth > -scratchStart / 2)
            return false;
    }
    return true;
}

size_t joinFormula(std::span<const Instruction> code, bool hasScratch, std::vector<Instruction>& made)
{
    return Formula(code, hasScratch, made).translate();
}

}
