// Translates expressions. Compiled code computes on the stack, with five instructions
// for each operator; here each operator becomes one instruction that names its operands
// and where its result goes.
//
// The translation runs the compiled code with terms in place of what it would push. A
// formula ends with the store or jump that takes the last term, or it pushes one itself.
//
// It may also end by asking an object, or with the end of a loop, and begin with what
// others have pushed.
//
// Only the last instruction of a formula changes anything that a script can see:
// those before it write to scratch places far below the frame. So each of them may
// leave the whole formula to the plain instructions.
//
// Each level of the machine makes scripts twice as fast. Beside Lua, the programs of bench-scripts run at 0.20 of its
// speed with compiled code as it is, at 0.43 with instructions for single types, and at 0.87 with formulas.

#include "runtime/machine/inner/operands.h"

#include "base/value/typecodes.h"

#include <optional>

using namespace pcode;

namespace runtime {
namespace {

// Frame offsets from -31744 up to -30720, 64 places of 16 bytes each. All of them can still be
// named by the int16_t operand of an instruction.
constexpr int scratchStart = INT16_MIN + 1024, scratchPlaces = 64;
// A formula with more than 24 terms on its stack at once fails, and one formula looks at no more
// than 400 compiled instructions.
constexpr size_t mostTerms = 24, longestFormula = 400;
// Tests the upper bound alone, so everything below the scratch places counts as scratch too.
constexpr bool isScratch(int place) { return place < scratchStart + scratchPlaces * int(sizeof(Number)); }

// A variable that holds a number.
struct Variable {
    // 0 stands for no variable, and Source::variable() goes by that to see whether madeOf is set.
    int32_t place = 0;
    CounterKind kind = {};
};

// The place where a number is, or the number itself.
struct Source {
    // The order of the kinds matters: isConstant() takes Small and all that follow it for
    // constants, and instructions are chosen by adding the kind to a first opcode.
    OperandKind kind = OperandKind::Small;
    int32_t value = 0;
    // What it was made of, if that is not itself, and how much more it is.
    Variable madeOf = {};
    // After i + 1 this is 1, and after i + 1 - 3 it is -2, while madeOf stays i. That is how the
    // end of a counting loop is recognized although the sum itself lies in a scratch place.
    int more = 0;

    bool isConstant() const { return kind >= OperandKind::Small; }
    // A source that was made of nothing else is its own variable, so a plain load of i is i with 0
    // more.
    Variable variable() const { return madeOf.place ? madeOf : Variable{value, CounterKind(kind)}; }
    bool isOf(int place, int more) const { return !isConstant() && variable().place == place && this->more == more; }
};

constexpr Source small(int32_t number) { return {OperandKind::Small, number}; }

// Stands for what the compiled code would have on the stack at this point. Nothing is computed
// yet: a term names the places or constants from which a later instruction can get the value.
struct Term {
    enum class Form {
        Room,           // for a number
        Address,        // of the room under `detail` bytes
        Numeric,        // x
        Word,           // the 32 bits at x: a script value or a long
        Element,        // ... that an array holds
        Argument,       // ... that a handler will get
        Growing,        // ... that may be a text which grows
        HalfWord,       // the 16 bits at x
        Constant,       // the bits x
        Whole,          // x, not yet known to be in the range `detail`
        ValueOfNumber,  // x
        Literal,        // at x, of the kind `detail`
        NativeLiteral,  // at x
        Text,           // of the value at x
        Record,         // of that text
        PartRecord,     // of its part y, of the type `detail`
        Part,           // that part as a value
        Condition,      // the instruction `detail` jumps on x and y when it holds
    };

    Form form;
    Source x = {}, y = {};
    int detail = 0;

    bool isWord() const { return form == Form::Word || form == Form::Element || form == Form::Growing; }
    int bytes() const
    {
        // These sizes have to agree with what the compiled code really pushes, because
        // OP_DUPLICATE says in bytes how much it copies and termsIn() turns that into terms.
        return form == Form::Room || form == Form::Numeric || form == Form::Record || form == Form::PartRecord ? 16 : 4;
    }
};
using enum Term::Form;

// Whatever can't be translated fails the formula as a whole, and what is done after that doesn't count.
class Formula {
public:
    // The vector may already hold the instructions of earlier formulas. first_ marks where this
    // one's begin, and nothing before it may be changed or looked at.
    Formula(std::span<const Instruction> code, std::vector<Instruction>& made)
        : code_(code.first(std::min(code.size(), longestFormula))), made_(made), first_(made.size())
    {
    }

    // How many instructions it stands for; 0: none begins here.
    size_t translate()
    {
        // The last point at which a single term was left that the formula could push itself. When
        // a later instruction can't be translated, the formula is cut back to here instead of
        // being given up.
        struct {
            size_t at = 0, made = 0;
            Term term{Room};
        } pushable;
        while (at_ < code_.size() && !failed_ && !isComplete_) {
            run(code_[at_++]);
            if (!failed_ && terms_.size() == 1 && !keptArray_ && !counter_ && canPush(terms_[0]))
                pushable = {at_, made_.size(), terms_[0]};
        }
        // A store, jump or other end was reached, and everything up to it has been replaced.
        if (isComplete_ && !failed_)
            return at_;
        // A store that counts was complete in itself, but no matching loop test followed. What was
        // made for the test is dropped, and the formula ends with the store after all.
        if (counter_ && counter_->end) {
            made_.resize(counter_->made);
            return counter_->end;
        }
        // One compiled instruction alone gains nothing by being replaced. This also covers the
        // case that no such point was found, where the position is still 0.
        if (pushable.at < 2)
            return 0;
        // The failure belongs to instructions behind the point that is gone back to, so it is
        // forgotten. pushOnStack() may fail again, and then no formula begins here.
        failed_ = false;
        made_.resize(pushable.made);
        // Up to such a point each instruction made has filled one scratch place, so their number
        // is also the number of places in use.
        scratchUsed_ = int(pushable.made - first_);
        pushOnStack(pushable.term);
        return failed_ ? 0 : pushable.at;
    }

private:
    // Terms

    bool require(bool condition)
    {
        // A failure sticks. From then on this returns false even for a condition that holds, so
        // callers can test several things in a row and need not stop after each.
        failed_ = failed_ || !condition;
        return !failed_;
    }

    void push(Term term)
    {
        if (require(terms_.size() < mostTerms))
            terms_.push_back(term);
    }

    Term pop()
    {
        // A formula can't take what others have pushed in this way. The empty room returned here
        // just lets the caller run on to its end; the formula has failed already.
        if (!require(!terms_.empty()))
            return {Room};
        const Term term = terms_.back();
        terms_.pop_back();
        return term;
    }

    Term pop(Term::Form form)
    {
        // A term of the wrong form is returned nevertheless, with the failure noted.
        const Term term = pop();
        require(term.form == form);
        return term;
    }

    bool isOnTop(Term::Form form) const { return !terms_.empty() && terms_.back().form == form; }

    // How many terms on top have so many bytes.
    size_t termsIn(int bytes)
    {
        size_t count = 0;
        // Goes down from the top until the bytes are used up. They must come out at exactly 0: 32
        // bytes over two numbers give 2, but 16 bytes over a word and a number end at -4 and fail,
        // since a term can't be split.
        while (bytes > 0 && count < terms_.size())
            bytes -= terms_[terms_.size() - ++count].bytes();
        return require(bytes == 0) ? count : 0;
    }

    // Consumes the next compiled instruction if it is the expected one, and otherwise leaves the
    // position alone and gives null. What has been consumed needs no undoing, as a failing formula
    // goes back to an earlier position.
    const Instruction* take(uint16_t op) { return at_ < code_.size() && code_[at_].op == op ? &code_[at_++] : nullptr; }
    bool take(uint16_t op, int32_t value) { return at_ < code_.size() && code_[at_].value == value && take(op); }

    // Instructions on the way

    // The place that an instruction fills: each has one of its own.
    int16_t emit(uint16_t op, int32_t operands)
    {
        // Places aren't used again within a formula, so a source stays valid until the end. The
        // 65th instruction fails; the remainder below merely keeps its offset inside the scratch
        // places.
        require(scratchUsed_ < scratchPlaces);
        const auto place = int16_t(scratchStart + scratchUsed_++ % scratchPlaces * int(sizeof(Number)));
        made_.push_back({.op = op, .a = place, .value = operands});
        return place;
    }
    int16_t emit(uint16_t op, int b, int c) { return emit(op, Instruction::pair(b, c)); }

    // For operands that an instruction can take only from the frame: a constant is first written
    // to a scratch place by an instruction of its own.
    Source inFrame(Source x)
    {
        if (!x.isConstant())
            return x;
        return {OperandKind::Number,
                emit(x.kind == OperandKind::Small ? OP_WHOLE_CONSTANT : OP_REAL_CONSTANT, x.value)};
    }

    // A small second operand shares the instruction's value with the first one and has 16 bits.
    // 40000 would come back as -25536, so it goes to a scratch place instead.
    Source asSecond(Source x) { return x.kind == OperandKind::Small && x.value != int16_t(x.value) ? inFrame(x) : x; }

    Source compute(Operator op, Source x, Source y)
    {
        // The second operand may be a constant, the first may not. For 5 + x the two change
        // places, which saves the instruction that would put 5 into the frame. Differences and
        // quotients can't be turned round like this.
        if (x.isConstant() && (op == Operator::Add || op == Operator::Multiply))
            std::swap(x, y);
        x = inFrame(x);
        y = asSecond(y);
        Source result{OperandKind::Number, emit(computing(op, x.kind, y.kind, Destination::Number), x.value, y.value)};
        // Remembers sums with a small constant for the sake of loops. The comparison relies on Add
        // and Subtract being the first two operators.
        if (y.kind == OperandKind::Small && op <= Operator::Subtract) {
            result.madeOf = x.variable();
            result.more = x.more + (op == Operator::Add ? y.value : -y.value);
        }
        return result;
    }

    int numberAt(Source x)
    {
        // For instructions that read a Number and nothing else. A long or a script value becomes
        // one by subtracting 0, which leaves the result in a scratch place.
        return (x.kind == OperandKind::Number || x.isConstant() ? inFrame(x) : compute(Operator::Subtract, x, small(0)))
            .value;
    }

    // Whether it is what the last instruction gives.
    bool isFresh(Source x) const { return !x.isConstant() && made_.size() > first_ && made_.back().a == x.value; }

    // A small number or a long.
    Source narrow(Source x, int range)
    {
        // The range of a constant is known now, so no instruction has to test it at run time. One
        // that lies outside fails the formula, and the plain instructions deal with it.
        if (x.kind == OperandKind::Small)
            require(wholeRanges[range].contains(x.value));
        if (x.kind == OperandKind::Small || (x.kind == OperandKind::Long && range == AnyLong))
            return x;
        x = inFrame(x);
        // The origin is handed on, so that i + 1 is still known as one more than i after its range
        // has been tested.
        return {OperandKind::Long, emit(uint16_t(OP_NARROW_NUMBER + int(x.kind)), x.value, range), x.variable(),
                x.more};
    }

    // The same of a native whole number.
    Source whole(const Term& term, bool isLong, bool hasSign)
    {
        if (term.form == Constant) {
            const int32_t bits = term.x.value;
            // The same bits are read as the type demands: 0xFFFF as a signed 16-bit number is -1,
            // without a sign it is 65535.
            return narrow(small(isLong        ? bits
                                    : hasSign ? int16_t(bits)
                                              : uint16_t(bits)),
                          hasSign ? AnyLong : AnyDword);
        }
        // The range test that was put off when the term was made happens here, because the number
        // is now needed as a native one.
        if (term.form == Whole)
            return narrow(term.x, term.detail);
        if (term.form == HalfWord && !isLong)
            return {OperandKind::Long,
                    emit(hasSign ? OP_LONG_OF_INT : OP_LONG_OF_WORD, term.x.value, 0),
                    {hasSign ? term.x.value : 0, CounterKind::Int}};
        require(term.isWord() && isLong);
        // A signed long is used where it lies, with no instruction at all. For one without a sign
        // narrow() emits a range test.
        return narrow({OperandKind::Long, term.x.value}, hasSign ? AnyLong : AnyDword);
    }
    Source popLong() { return whole(pop(), true, true); }

    int longAt(Source x) { return x.isConstant() ? emit(OP_STORE_CONSTANT, x.value) : x.value; }

    int valueAt(const Term& term)
    {
        // Gives the place of a script value. Literals and small constants are first written to a
        // scratch place, words are used where they lie. A number that was computed has no script
        // value in the frame and fails.
        if (term.form == Literal)
            return emit(OP_STORE_LITERAL, term.x.value, term.detail);
        if (const auto constant = constantOf(term))
            return emit(OP_STORE_CONSTANT, *constant);
        require(term.isWord());
        return term.x.value;
    }

    static std::optional<int32_t> constantOf(const Term& term)
    {
        // Small whole numbers are held in the word itself, so their script value is known at
        // translation. Others are not, and the caller has to find another way.
        if (term.form == ValueOfNumber && term.x.kind == OperandKind::Small && isSmall(term.x.value))
            return int32_t(smallValue(term.x.value).word);
        return term.form == Constant ? std::optional(term.x.value) : std::nullopt;
    }

    // Of a script value.
    Source numberIn(const Term& term)
    {
        // Reads the number straight out of the text, so that no string has to be made for the
        // part.
        if (term.form == Part) {
            const int index = longAt(term.y);
            return {OperandKind::Number, emit(uint16_t(OP_CHARACTER_NUMBER + term.detail), term.x.value, index)};
        }
        // Anything else is left as a script value, and the kind tells the instruction that uses it
        // to read the number from there.
        return term.form == ValueOfNumber ? term.x : Source{OperandKind::Value, valueAt(term)};
    }

    // Compiled instructions

    void run(const Instruction& i)
    {
        switch (i.op) {
        case OP_LOAD_LOCAL16:
            return push({HalfWord, {OperandKind::Long, i.a}});
        case OP_LOAD_LOCAL32:
            // While an array waits for its element, its slot isn't written in the frame. Loading
            // that slot therefore has to give the remembered term and not what the frame holds.
            return push(keptArray_ && keptArray_->place == i.a ? keptArray_->array
                                                               : Term{Word, {OperandKind::Value, i.a}});
        case OP_LOAD_SHARED:
            // Kept apart from other words because passing it on, putting it into an array or
            // storing it in a variable isn't translated. Computing with it is.
            return push({Growing, {OperandKind::Value, i.a}});
        case OP_LOAD_LOCAL128:
            return push({Numeric, {OperandKind::Number, i.a}});
        case OP_LOAD_SYSVAR:
            // The value is read at this point into a scratch place, and later instructions use
            // that copy.
            return push({Word, {OperandKind::Value, emit(OP_SYSTEM_VALUE, i.value)}});
        case OP_PUSH_BYTE:
        case OP_PUSH_WORD:
        case OP_PUSH_DWORD:
            return push({Constant, small(i.value)});
        case OP_PUSH_NUMBER_BYTE:
        case OP_PUSH_NUMBER_WORD:
        case OP_PUSH_NUMBER_DWORD:
            return push({Numeric, small(i.value)});
        case OP_PUSH_QWORD:
            // A real constant is pushed in three steps of 8, 4 and 4 bytes, which together make
            // the 16 bytes of one number. Other sequences aren't translated.
            require(take(OP_PUSH_DWORD, 0) && take(OP_PUSH_BYTE, 0));
            return push({Numeric, {OperandKind::Real, i.value}});
        case OP_PUSH_CODE_ADDRESS:
            if (take(OP_LITERAL_STRING))
                return push({Literal, small(i.value), {}, KindLitStr});
            require(take(OP_LITERAL_DOUBLE));
            return push({Literal, small(i.value), {}, KindLitDbl});
        case OP_PUSH_POOL_ADDRESS:
            // The instructions that use the literal hold its address in 16 bits.
            require(i.value <= UINT16_MAX);
            return push({NativeLiteral, small(i.value)});
        case OP_ADJUST_STACK:
            // Only the room for a single number is known here. A negative amount makes it, a
            // positive one drops it again, and then nothing may have filled it.
            require(std::abs(i.a) == 16);
            return i.a < 0 ? push({Room}) : void(pop(Room));
        case OP_DUPLICATE:
            // The index counts from the top while the stack grows with each push, so the same
            // expression walks through the terms. With a and b on the stack the first push copies
            // a, the second b.
            for (size_t count = termsIn(i.value), n = 0; n < count; n++)
                push(terms_[terms_.size() - count]);
            return;
        case OP_PUSH_STACK_ADDRESS:
            return push({Address, {}, {}, i.a});
        case OP_CONVERT_NATIVE:
            return convertNative(i);
        case OP_TO_NATIVE:
            // The flag isn't part of the type and would spoil the comparisons.
            return toNative(i.value & ~countsItems);
        case OP_FROM_NUMBER:
            return push({ValueOfNumber, pop(Numeric).x});
        case OP_FROM_NATIVE16:
        case OP_FROM_NATIVE32: {
            if (i.value == KindPoint)
                return itemOfPoint();
            // The width comes from the instruction and the sign from the type. Any type other than
            // these four fails.
            const bool isLong = i.op == OP_FROM_NATIVE32,
                       hasSign = i.value == (isLong ? TypeCode::Long : TypeCode::Int);
            require(hasSign || i.value == (isLong ? TypeCode::Dword : TypeCode::Word));
            return push({ValueOfNumber, whole(pop(), isLong, hasSign)});
        }
        case OP_COPY_IF_SHARED:
            return passOn();
        case OP_CONVERT:
            // Every object is of this type. No formula may end in between: what is none has to meet the error.
            if (require(i.value == TypeCode::Object && at_ + 1 < code_.size() && isGetter(code_[at_ + 1])))
                run(code_[at_++]);
            return;
        case OP_NOTHING:
            // The position is already past this instruction, so this says that no formula begins
            // with it.
            return void(require(at_ > 1));
        case OP_TEXT_OF_VALUE:
            // Here, and in texts and tests of values, the small number is the place of the value
            // in the frame and not a number to compute with.
            return push({Record, small(valueAt(pop()))});
        case OP_TEXT_OF_STRING:
            return push({Record, small(valueAt({Literal, pop(NativeLiteral).x, {}, KindLitStr}))});
        case OP_CHUNK: {
            const Source index = whole(pop(), false, false);
            // A constant index is written as an operand with 16 bits and a sign, so it may not
            // exceed 32767. One that is computed names a place and needs no such limit.
            require(i.value <= ChunkWord && (!index.isConstant() || index.value <= INT16_MAX));
            return push({PartRecord, pop(Record).x, index, i.value});
        }
        case OP_STRING_OF_TEXT: {
            const Term part = pop(PartRecord);
            return push({Part, part.x, part.y, part.detail});
        }
        case OP_INCREMENT_LOCAL:
            // Treated as if i + 1 had been computed and stored, so this short form can start the
            // end of a loop like the long one.
            push({Whole, compute(Operator::Add, {OperandKind::Long, i.a}, small(1)), {}, AnyLong});
            return storeNumber({OP_STORE_LOCAL32, i.a});
        case OP_STORE_LOCAL16:
        case OP_STORE_LOCAL32:
        case OP_STORE_LOCAL_VALUE:
        case OP_STORE_LOCAL128:
            return storeNumber(i);
        case OP_SEND_ACCESSOR: {
            // The object is pushed twice for this, and both words must come from the same place.
            // The formula ends here, as OP_ASK names the object just once.
            const int object = pop(Word).x.value;
            require(pop(Word).x.value == object && i.a == MessageGet);
            return end({OP_ASK, int16_t(object), i.value});
        }
        case OP_JOIN_TEXTS:
        case OP_CHUNK_TARGET: {
            constexpr int after = 2;
            const bool isJoin = i.op == OP_JOIN_TEXTS, grows = isJoin ? i.a == 0 : i.value == after;
            // The operands were pushed by others, so this has to be the first instruction of the
            // formula, whose position is 1 by now. The store must follow at once, for the two
            // together become the append.
            const Instruction* const store = at_ == 1 && grows ? take(OP_STORE_SYSVAR) : nullptr;
            if (require(store))
                end({OP_APPEND_TO_SYSTEM, int16_t(isJoin ? 1 : sizeof(ChunkRecord) / 4), store->value});
            return;
        }
        case OP_STORE_SYSVAR:
            return end({OP_SET_SYSTEM_NUMBER, int16_t(numberAt(pop(ValueOfNumber).x)), i.value});
        case OP_LEAVE_VALUE:
            return end({OP_RETURN_NUMBER, int16_t(numberAt(pop(ValueOfNumber).x)), 0});
        case OP_JUMP_IF_TRUE:
        case OP_JUMP_IF_FALSE: {
            // When a loop's counter has just been stored, the jump must be the loop's own.
            // Otherwise it becomes one instruction that tests and jumps, with the contrary test
            // for a jump on false.
            const Term test = popCondition();
            if (counter_)
                return endLoop(i, test);
            const auto op = uint16_t(test.detail);
            return end({i.op == OP_JUMP_IF_TRUE ? op : contraryOf(op), int16_t(test.x.value),
                        Instruction::pair(test.y.value, i.value)});
        }
        default:
            return runRoutine(i);
        }
    }

    void runRoutine(const Instruction& i)
    {
        switch (i.op) {
        case OP_ADD:
        case OP_SUBTRACT:
        case OP_MULTIPLY:
        case OP_DIVIDE:
        case OP_INTEGER_DIVIDE:
        case OP_MODULO: {
            // The stack holds the room, x, y and the address of the room. The address must point
            // just below the two numbers, 32 bytes down, and y comes off before x.
            popAddress(32);
            const Source y = pop(Numeric).x, x = pop(Numeric).x;
            // Works because the opcodes and the operators have the same order, as do the
            // comparisons and the kinds of elements further down.
            return fillRoom(compute(Operator(i.op - OP_ADD), x, y));
        }
        case OP_NEXT_NUMBER:
        case OP_PREVIOUS_NUMBER:
            popAddress(16);
            return fillRoom(compute(Operator::Add, pop(Numeric).x, small(i.op == OP_NEXT_NUMBER ? 1 : -1)));
        case OP_CALL_ROUTINE_CALLEE_POPS:
            return callFunction(i);
        case OP_CALL_FUNCTION_B:
            return foldList(i);
        case OP_CALL_FUNCTION_CALLEE_POPS:
        case OP_CALL_FUNCTION_CALLEE_POPS_B:
            return isGetter(i) ? readProperty(Routine(i.value)) : countParts(Routine(i.value));
        case OP_INCREMENT_TOP:
            return push({Whole, compute(Operator::Add, popLong(), small(1)), {}, AnyLong});
        case OP_ADD_LONGS: {
            const Source y = popLong(), x = popLong();
            return push({Whole, compute(Operator::Add, x, y), {}, AnyLong});
        }
        case OP_LESS:
        case OP_NOT_GREATER:
        case OP_EQUAL: {
            const Source y = pop(Numeric).x, x = pop(Numeric).x;
            return push(comparison(Comparison(i.op - OP_LESS), x, y));
        }
        case OP_AT_LEAST: {
            // The top is the left side of this test, so "top at least the one below" is turned
            // into x not greater than y, with y the top. Loops that count in longs are tested this
            // way.
            const Source y = popLong(), x = popLong();
            return push(comparison(Comparison::NotGreater, x, y));
        }
        case OP_VALUES_EQUAL:
        case OP_VALUES_DIFFER:
            return push(negatedIf(i.op == OP_VALUES_DIFFER, sameValues()));
        case OP_TEXTS_EQUAL:
        case OP_TEXTS_DIFFER: {
            const Source literal = pop(NativeLiteral).x;
            return push(
                negatedIf(i.op == OP_TEXTS_DIFFER, {Condition, pop(Text).x, literal, testing(Test::HasText, true)}));
        }
        case OP_IS_EMPTY:
        case OP_IS_NOT_EMPTY:
            return push(negatedIf(i.op == OP_IS_NOT_EMPTY,
                                  {Condition, small(valueAt(pop())), {}, testing(Test::IsEmpty, true)}));
        case OP_NOT:
            return push(negatedIf(true, popCondition()));
        case OP_GET_VALUE:
        case OP_GET_WORD:
        case OP_GET_DWORD:
        case OP_GET_NUMBER:
            return getElement(ElementKind(i.op - OP_GET_VALUE), i);
        case OP_SET_VALUE:
        case OP_SET_WORD:
        case OP_SET_DWORD:
        case OP_SET_NUMBER:
            return setElement(ElementKind(i.op - OP_SET_VALUE));
        default:
            require(false);
        }
    }

    void convertNative(const Instruction& i)
    {
        constexpr int word = 0, dword = 1, number = 3;
        // The operand packs both types: 13 is 3 * 4 + 1, from a number to 32 bits, and 7 is 1 * 4
        // + 3, from 32 bits to a number. The value 2 isn't translated on either side.
        const int from = i.a >> 2, to = i.a & 3;
        const Source x = from == number ? pop(Numeric).x : whole(pop(), from == dword, i.value & signedSource);
        require(from == word || from == dword || (from == number && to != number));
        require(to == word || to == dword || to == number);
        // A number needs no range test. For a native result the test is put off until something
        // needs the number as such, and an index may do without it.
        push(to == number ? Term{Numeric, x} : Term{Whole, x, {}, rangeOfConversion(i.a, i.value)});
    }

    void toNative(int type)
    {
        const Term value = pop();
        if (type == KindString)
            return push({Text, small(valueAt(value))});
        // The test is made by the jump that takes the condition, so no truth value is ever written
        // anywhere.
        if (type == TypeCode::Logical)
            return push({Condition, small(valueAt(value)), {}, testing(Test::IsTrue, true)});
        if (type == TypeCode::Real)
            return push({Numeric, numberIn(value)});
        if (require(rangeOfType(type) != NoRange))
            push({Whole, numberIn(value), {}, rangeOfType(type)});
    }

    // A list is copied when it is pushed.
    void passOn()
    {
        // A plain word becomes an argument so that it is pushed by OP_PUSH_VALUE rather than by an
        // ordinary load. An element of an array keeps its form, which has its own variant of that
        // instruction.
        Term argument = pop();
        require(argument.form != Growing);
        if (argument.form == Word)
            argument.form = Argument;
        push(argument);
    }

    void popAddress(int bytes) { require(pop(Address).detail == bytes); }

    void fillRoom(Source result)
    {
        const Term room = pop();
        // A number computed before may serve as the room for the next result, which then takes its
        // place on the stack.
        require(room.form == Room || (room.form == Numeric && room.x.kind == OperandKind::Number));
        push({Numeric, result});
    }

    Source applied(int function, int x, int y)
    {
        return {OperandKind::Number, emit(uint16_t(firstFunction + function), x, y)};
    }

    void callFunction(const Instruction& call)
    {
        const int function = findPureFunction(call);
        // A function that isn't known, or one that works on lists, has 0 operands in this sense
        // and isn't translated here.
        const int operands = function < 0 ? 0 : pureFunctions[size_t(function)].operands;
        if (!require(operands > 0))
            return;
        popAddress(16 * operands);
        // The second operand lies on top. With a single operand both places are the same.
        const int y = numberAt(pop(Numeric).x), x = operands == 2 ? numberAt(pop(Numeric).x) : y;
        fillRoom(applied(function, x, y));
    }

    // The values, their number, that they are spread, the list, the function.
    void foldList(const Instruction& call)
    {
        const Instruction* const address =
            call.value == int(Routine::ListFromValues) ? take(OP_PUSH_STACK_ADDRESS) : nullptr;
        // The list made by this call must be handed to the function directly: its address points 4
        // bytes down, and the function's call follows. Then the list need not be made at all.
        const int function = address && address->a == 4 && at_ < code_.size() ? findPureFunction(code_[at_++]) : -1;
        pop(Constant);
        const auto count = size_t(pop(Constant).x.value);
        // Below the values there must be one more term, the room for the result. A negative count
        // turns into a huge one and fails as well.
        if (!require(function >= 0 && pureFunctions[size_t(function)].operands == 0 && count >= 2
                     && count < terms_.size()))
            return;
        const size_t first = terms_.size() - count;
        // Three values a, b and c become f(f(a, b), c), in two instructions.
        Source result = numberIn(terms_[first]);
        for (size_t n = first + 1; n < terms_.size(); n++) {
            const int x = numberAt(result), y = numberAt(numberIn(terms_[n]));
            result = applied(function, x, y);
        }
        // Cuts the values off. The room in the braces is there because resize() asks for something
        // to fill with, and isn't used, as the stack gets no longer.
        terms_.resize(first, {Room});
        fillRoom(result);
    }

    // Properties

    static bool isGetter(const Instruction& call)
    {
        using enum Routine;
        constexpr Routine getters[] = {PropGetBool,  PropGetWord,  PropGetRect, PropGetString,
                                       PropGetDword, PropGetPoint, PropGetValue};
        return (call.op == OP_CALL_FUNCTION_CALLEE_POPS || call.op == OP_CALL_FUNCTION_CALLEE_POPS_B)
            && std::ranges::count(getters, Routine(call.value));
    }

    void readProperty(Routine getter)
    {
        // The property was pushed last. If nothing lies under it, the object was computed before
        // this formula and lies on the real stack, which OP_PROPERTY_OF_TOP takes it from.
        const int property = pop(Constant).x.value;
        if (terms_.empty())
            return end({OP_PROPERTY_OF_TOP, 0, property});
        const int object = valueAt(pop());
        push({getter == Routine::PropGetBool || getter == Routine::PropGetWord ? HalfWord : Word,
              {OperandKind::Value, emit(OP_PROPERTY, object, property)}});
    }

    // "item 2 of position of ..." as a number: the two lie side by side.
    void itemOfPoint()
    {
        const int point = pop(Word).x.value;
        const Instruction* const index = take(OP_TEXT_OF_VALUE) && take(OP_NOTHING) ? take(OP_PUSH_BYTE) : nullptr;
        // The conversion to a number that must follow is looked at but not consumed. Without it
        // the item would be used as text, and the number given here would be wrong.
        if (!require(index && (index->value == 1 || index->value == 2) && take(OP_CHUNK, ChunkItem)
                     && take(OP_STRING_OF_TEXT) && at_ < code_.size() && code_[at_].op == OP_TO_NATIVE
                     && (code_[at_].value == TypeCode::Real || rangeOfType(code_[at_].value) != NoRange)))
            return;
        // Both coordinates have 16 bits: item 1 is read at the place of the point itself, item 2
        // two bytes further.
        push({ValueOfNumber, {OperandKind::Long, emit(OP_LONG_OF_INT, point + 2 * (index->value - 1), 0)}});
    }

    void countParts(Routine routine)
    {
        constexpr Routine byType[] = {Routine::CharCount, Routine::ItemCount, Routine::TextlineCount,
                                      Routine::WordCount};
        // The position in the list is the type of the part. A routine that isn't in the list gets
        // the number behind the last one and fails.
        const auto type = int(std::ranges::find(byType, routine) - byType);
        require(type <= ChunkWord);
        push({Whole, {OperandKind::Long, emit(OP_COUNT_PARTS, pop(Text).x.value, type)}, {}, AnyLong});
    }

    // Conditions

    static Term negatedIf(bool isNegated, Term condition)
    {
        // After a failure the term may be of another form, whose detail is no opcode.
        if (isNegated && condition.form == Condition)
            condition.detail = contraryOf(uint16_t(condition.detail));
        return condition;
    }

    Term comparison(Comparison comparison, Source x, Source y)
    {
        bool holds = true;
        // A constant has to stand second. 5 < x becomes the contrary of x <= 5, and 5 <= x the
        // contrary of x < 5; equality needs no such change.
        if (x.isConstant()) {
            // 0 < n is the contrary of n <= 0.
            std::swap(x, y);
            if (comparison != Comparison::Equal) {
                comparison = comparison == Comparison::Less ? Comparison::NotGreater : Comparison::Less;
                holds = false;
            }
        }
        x = inFrame(x);
        y = asSecond(y);
        return {Condition, x, y, jumping(comparison, x.kind, y.kind, holds)};
    }

    Term sameValues()
    {
        const Term y = pop(), x = pop();
        // What is compared with a number is nearly always one.
        if (x.form == ValueOfNumber || y.form == ValueOfNumber) {
            // Computed in a statement of its own because both sides may emit instructions, and the
            // order of arguments in a call isn't fixed.
            const Source first = numberIn(x);
            return comparison(Comparison::Equal, first, numberIn(y));
        }
        const Source first = small(valueAt(x));
        // A string literal is compared by its address, without making a script value of it first.
        if (y.form == Literal && y.detail == KindLitStr)
            return {Condition, first, y.x, testing(Test::SameAsLiteral, true)};
        return {Condition, first, small(valueAt(y)), testing(Test::Same, true)};
    }

    Term popCondition()
    {
        if (isOnTop(Condition))
            return pop();
        // A native truth value has 16 bits and holds when it isn't 0, which is the contrary of
        // being equal to 0.
        return negatedIf(true, comparison(Comparison::Equal, whole(pop(HalfWord), false, false), small(0)));
    }

    // Elements of arrays

    // A number of any kind. Each is tested against the size of the array, which leaves nothing to a wider range.
    Source popIndex()
    {
        const Term index = pop();
        // For these two ranges the test is left out and the number is used as it was computed.
        // Numbers of other ranges are narrowed first.
        const bool isWide = index.form == Whole && (index.detail == PositiveWord || index.detail == AnyLong);
        const Source x = isWide ? index.x : whole(index, false, false);
        return x.kind == OperandKind::Small ? Source{OperandKind::Long, longAt(x)} : inFrame(x);
    }

    // Their number lies on top, and the first one under it.
    std::pair<IndexKind, int> popIndexes()
    {
        // The number of indexes is in the low byte. Arrays with more than two indexes aren't
        // translated.
        const int count = uint8_t(pop(Constant).x.value);
        const Source first = popIndex();
        if (count == 1)
            return {IndexKind(first.kind), first.value};
        require(count == 2);
        const Source second = popIndex();
        // Two longs are packed as they are. If either is something else, both are brought to
        // numbers, so that two instructions suffice for all combinations.
        if (first.kind == OperandKind::Long && second.kind == OperandKind::Long)
            return {IndexKind::Pair, emit(OP_TWO_LONGS, first.value, second.value)};
        const int x = numberAt(first), y = numberAt(second);
        return {IndexKind::Pair, emit(OP_TWO_NUMBERS, x, y)};
    }

    void getElement(ElementKind kind, const Instruction& call)
    {
        // A number is returned in the caller's room. The address of that room is itself among the
        // bytes that the call takes, hence 4 less.
        if (kind == ElementKind::Number)
            popAddress(call.a - 4);
        const int array = valueAt(pop());
        const auto [indexKind, index] = popIndexes();
        const int16_t place = emit(getting(kind, indexKind), array, index);
        if (kind == ElementKind::Number)
            fillRoom({OperandKind::Number, place});
        else
            push({kind == ElementKind::Value      ? Element
                      : kind == ElementKind::Word ? HalfWord
                                                  : Word,
                  {OperandKind::Value, place}});
    }

    void setElement(ElementKind kind)
    {
        const int array = valueAt(pop());
        const Term value = pop();
        const auto [indexKind, index] = popIndexes();
        // A computed number has no script value yet, so the instruction that sets the element has
        // to make one. A small constant already has its value and takes the ordinary way.
        if (kind == ElementKind::Value && value.form == ValueOfNumber && !constantOf(value))
            kind = ElementKind::Boxed;
        // Numbers go into arrays of numbers and into no others. The comparison in the next step
        // relies on Number and Boxed being the last kinds.
        require(value.form != Growing && (kind == ElementKind::Number) == (value.form == Numeric));
        const int from = kind >= ElementKind::Number ? numberAt(value.x)
            : value.form == Whole                    ? longAt(narrow(value.x, value.detail))
            : value.form == HalfWord                 ? value.x.value
                                                     : valueAt(value);
        // The array has been used, and end() accepts no formula with one still waiting.
        keptArray_.reset();
        end({setting(kind, indexKind), int16_t(from), Instruction::pair(array, index)});
    }

    // Ends of loops. The variable goes on by one, which may be all, or is compared with the bound next.

    struct Counter {
        // The variable that the loop counts with, as it was before the step.
        Variable variable;
        // While end is 0 the store can't end the formula, since the number kept for the test would
        // be left over.
        size_t end = 0, made = 0;  // where the formula may end with the store
    };

    void storeNumber(const Instruction& i)
    {
        const Term number = terms_.empty() ? Term{Room} : terms_.back();
        const bool isNumber = number.form == Numeric || number.form == ValueOfNumber || number.form == Whole;
        // True for a store of i + 1 into i itself. Any other step, or a sum stored elsewhere, is
        // an ordinary store.
        const bool counts = isNumber && !counter_ && number.x.isOf(i.a, 1);
        // Under the stored number lies its copy. It is replaced by the variable, because after the
        // step the two are equal, and endLoop() can then recognize it.
        if (counts && terms_.size() == 2 && terms_[0].form == Numeric) {
            // The number that is compared was kept on the stack.
            terms_ = {{Numeric, {OperandKind::Number, i.a}}};
            counter_ = {number.x.variable()};
            return;
        }
        if (i.op == OP_STORE_LOCAL128)
            end(pop(Numeric).x, Destination::Number, i.a);
        else
            storeWord(i);
        if (counts && isComplete_) {
            // The store has completed the formula, but a test and a jump may follow that fit into
            // the same instruction. So the translation goes on, with this position to return to if
            // they don't.
            counter_ = {number.x.variable(), at_, made_.size()};
            isComplete_ = false;
        }
    }

    void endLoop(const Instruction& jump, const Term& test)
    {
        // The opcodes of comparing jumps come in pairs: the remainder says whether the jump is
        // taken when the comparison holds, the half which comparison of which kinds it is.
        const int how = test.detail - firstJumping;
        // A constant bound is neither a long nor a number in the frame. It fails below, and the
        // formula ends with the store.
        const Step step = test.y.kind == OperandKind::Long ? Step::Up : Step::ToNumber;
        // The bound is another variable, and nothing that the formula has computed.
        if (!require(jump.op == OP_JUMP_IF_TRUE && test.detail < firstTesting && how % 2
                     && operationOf(how / 2) == int(Comparison::NotGreater) && test.x.isOf(counter_->variable.place, 0)
                     && (step == Step::Up || test.y.kind == OperandKind::Number) && !isScratch(test.y.value)
                     && test.y.value != counter_->variable.place))
            return;
        const Instruction last{stepping(step, counter_->variable.kind), int16_t(counter_->variable.place),
                               Instruction::pair(test.y.value, jump.value)};
        // The addition, the store and the comparison are all dropped, as the one stepping
        // instruction does their work and the jump as well.
        made_.resize(first_);
        counter_.reset();
        end(last);
    }

    // Ends

    void end(Instruction last)
    {
        made_.push_back(last);
        // An end is valid only when it has used up everything. A term that is left over would be
        // missing on the real stack.
        isComplete_ = require(terms_.empty() && !keptArray_ && !counter_);
    }

    // The instruction that gives the number is told where it goes.
    void end(Source x, Destination destination, int16_t place)
    {
        // What was made so far has to stay as it is when the formula ends earlier.
        if (!require(terms_.empty() && !keptArray_ && !counter_))
            return;
        if (destination == Destination::Number && x.isConstant())
            x = inFrame(x);
        // Only the last instruction can be given another destination, and only computing ones have
        // variants for script values, longs and the stack.
        const bool fits = isFresh(x) && x.kind == OperandKind::Number
            && (destination == Destination::Number || isComputing(made_.back().op));
        // Nothing suitable was made last, so subtracting 0 serves as a move. Copying a into b
        // becomes a - 0 with b as its destination.
        if (!fits)
            compute(Operator::Subtract, x, small(0));
        Instruction last = made_.back();
        made_.pop_back();
        // The variants for the destinations follow each other, starting with the one for numbers.
        // The scratch place is replaced by the real one, so no separate instruction is needed for
        // the store.
        end({uint16_t(last.op + int(destination)), place, last.value});
    }

    void storeWord(const Instruction& i)
    {
        const Term term = pop();
        // Something still lies under the stored word, so this is no end. One array at a time can
        // be kept, and its store is left out of the translation.
        if (!terms_.empty()) {
            // Whoever writes an element keeps the array in a slot until the value is there.
            require(!keptArray_ && term.form == Word && i.op == OP_STORE_LOCAL32);
            keptArray_ = {i.a, term};
        } else if (const auto constant = constantOf(term)) {
            end({OP_STORE_CONSTANT, i.a, *constant});
        } else if (term.form == ValueOfNumber) {
            end(term.x, Destination::Value, i.a);
        } else if (term.form == Whole && term.detail == AnyLong && term.x.kind == OperandKind::Number) {
            // The range test for longs is part of this destination, so computing, testing and
            // storing take a single instruction.
            end(term.x, Destination::Long, i.a);
        } else if (term.form == Whole) {
            // Other ranges, and longs that are merely copied, go through a narrowing instruction
            // that writes to the variable directly.
            const Source x = inFrame(term.x);
            end({uint16_t(OP_NARROW_NUMBER + int(x.kind)), i.a, Instruction::pair(x.value, term.detail)});
        } else if (term.form == Literal) {
            end({OP_STORE_LITERAL, i.a, Instruction::pair(term.x.value, term.detail)});
        } else {
            require(term.form == Word || term.form == Element);
            const uint16_t op = term.form == Element ? OP_MOVE_ELEMENT
                : i.op == OP_STORE_LOCAL_VALUE       ? OP_MOVE_VALUE
                                                     : OP_MOVE_WORD;
            end({op, i.a, term.x.value});
        }
    }

    static bool canPush(const Term& term)
    {
        // Forms that pushOnStack() can bring onto the stack. Rooms, addresses, records and
        // conditions have meaning only inside a formula, which can't stop while one is left.
        switch (term.form) {
        case Numeric:
        case Word:
        case Element:
        case Argument:
        case Whole:
        case ValueOfNumber:
        case Literal:
        case Part:
        case HalfWord:
            return true;
        default:
            return false;
        }
    }

    void pushOnStack(const Term& term)
    {
        // What the failed attempt left behind is cleared, because end() asks for an empty stack.
        // The term to push was copied before.
        terms_.clear();
        keptArray_.reset();
        if (const auto constant = constantOf(term))
            return end({OP_PUSH_DWORD, 0, *constant});
        switch (term.form) {
        case ValueOfNumber:
            return end(term.x, Destination::Stack, 0);
        case Literal:
            return end({OP_PUSH_LITERAL, int16_t(term.detail), term.x.value});
        case Part:
            // The index may need one more instruction, which is emitted before the push because
            // the arguments are evaluated first.
            return end({OP_PUSH_PART, int16_t(term.detail), Instruction::pair(term.x.value, longAt(term.y))});
        case Element:
        case Argument:
            return end({OP_PUSH_VALUE, int16_t(term.x.value), term.form == Element});
        default:
            // The stack's own instructions convert single numbers as quickly.
            require(made_.size() > first_);
            if (term.form == Numeric)
                return end({OP_LOAD_LOCAL128, int16_t(numberAt(term.x)), 0});
            // A number whose range test was put off has to pass it now, before it reaches the
            // stack as a native long.
            return end({term.form == HalfWord ? OP_LOAD_LOCAL16 : OP_LOAD_LOCAL32,
                        int16_t(term.form == Whole ? longAt(narrow(term.x, term.detail)) : term.x.value), 0});
        }
    }

    struct KeptArray {
        // The local slot that the compiled code would have stored the array in.
        int16_t place;
        Term array;
    };

    const std::span<const Instruction> code_;
    std::vector<Instruction>& made_;
    const size_t first_;
    size_t at_ = 0;
    std::vector<Term> terms_;
    std::optional<KeptArray> keptArray_;
    std::optional<Counter> counter_;
    int scratchUsed_ = 0;
    // Both end the loop in translate(), which alone takes them back: failed_ to push the last good
    // term, while storeNumber() clears isComplete_ to look for a loop's test.
    bool failed_ = false, isComplete_ = false;
};

}

bool leavesRoomForScratch(const Code& code)
{
    // Any other beginning is refused, and its formulas must then do without scratch places.
    if (code.bytes.empty() || code.bytes[0] != OP_ENTER_ARGS)
        return false;
    // Too much rather than too little: what a call or a return takes may be left out.
    int depth = 0;
    // Adds up all instructions in the order they stand, whatever way the jumps take. Bytes inside
    // an instruction are skipped.
    for (uint32_t at = 0; at < code.bytes.size(); at++) {
        if (!code.checked.startsAt(at))
            continue;
        const Effect effect = effectOf(&code.bytes[at], {});
        depth +=
            std::max(effect.leaves, 0) - (code.bytes[at] == OP_ADJUST_STACK ? effect.takes : std::max(effect.takes, 0));
        // The limit is 15872 bytes, half the distance from the frame to the scratch places, so the
        // stack can't grow into them.
        if (depth > -scratchStart / 2)
            return false;
    }
    return true;
}

size_t joinFormula(std::span<const Instruction> code, bool hasScratch, std::vector<Instruction>& made)
{
    // The size is noted first, as the translation appends to the vector even when it fails.
    const size_t before = made.size(), used = Formula(code, made).translate();
    // Without scratch places a formula of one instruction is still possible, since the last
    // instruction writes its result to where it belongs and not to a scratch place.
    if (used && (hasScratch || made.size() == before + 1))
        return used;
    // Takes back what was appended. The result 0 tells the caller to keep the plain instruction
    // here.
    made.resize(before);
    return 0;
}

}
