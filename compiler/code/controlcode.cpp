// Code of blocks, and of the ways out of them.

#include "compiler/inner/generate.h"

namespace compiler {
namespace {

// Puts a jumpMark in front of the instruction, unlike the bare OP_JUMP at the end of leaveTo. The
// target may still be unplaced, as with a forward jump to an exit.
void jump(EmitContext& emitter, CodeLabel& target)
{
    emitter.record(jumpMark, {});
    emitter.emit(OP_JUMP, target);
}

// The window of an "in" block gives way to the one before.
void restoreWindow(EmitContext& emitter, const Scope& in)
{
    // InBlock::generate fills this cell from viewerSlot on entry, so the code emitted here is
    // right only within that block or directly at its end.
    emitter.loadCell(emitter.rebase(in.savedSlot), valueBytes);
    emitter.emit(OP_STORE_SPECIAL, viewerSlot);
}

void recordEnd(EmitContext& emitter, Span end)
{
    // A span of length zero records nothing.
    if (end.length)
        emitter.recordStatement(end);
}

// --- Ways out

enum class Way : bool { Exit, Continue };

// Fits: whether it is this scope that the script means.
template<class Fits> void leaveTo(EmitContext& emitter, Span source, Way way, Fits&& fits)
{
    // The search runs from the innermost scope outwards and collects what has to be undone on the
    // way. The loop stops before it looks at the target itself, so the target's own clean-up is
    // left to the code at its labels.
    Scope* target = emitter.unit.scope;
    const Scope* outermostWindow = nullptr;
    bool leavesSpooler = false;
    for (; target && !fits(*target); target = target->outer) {
        // Overwritten by each "in" block that is passed, so the outermost one stays. With B inside
        // A, B's cell holds A's window and A's cell holds the one before both, so restoring A's
        // cell alone is enough.
        if (target->kind == Scope::Kind::In)
            outermostWindow = target;
        // The jump bypasses the EndSpooler call that SpoolerBlock::generate puts behind its
        // statements, so the call has to be made here, before the jump.
        leavesSpooler |= target->kind == Scope::Kind::Spooler;
    }
    // A missing target and a target that can't be continued give the same mistake. This comes
    // before any code is emitted for the jump.
    if (!target || (way == Way::Continue && !target->isLoop))
        throw CompileError{Mistake::NoEnclosingStructure, source};
    if (leavesSpooler)
        callRoutine(emitter, Routine::EndSpooler);
    if (outermostWindow)
        restoreWindow(emitter, *outermostWindow);
    emitter.emit(OP_JUMP, way == Way::Exit ? target->exit : target->next);
}

// The nearest scope of the given kind is the target, however many scopes of other kinds lie
// between.
void leaveTo(EmitContext& emitter, Span source, Way way, Scope::Kind kind)
{
    leaveTo(emitter, source, way, [kind](const Scope& scope) { return scope.kind == kind; });
}

// With a variable: the loop that counts with it.
void leaveToStep(EmitContext& emitter, const JumpStatement& statement, Way way)
{
    // Null if the statement names no variable; then the innermost counting loop fits.
    const auto* const variable = as<VariableNode>(statement.value);
    leaveTo(emitter, statement.source, way, [&](const Scope& scope) {
        // The kind is tested first because the casts below hold only for the scope of a counting
        // loop. Loops are told apart by the variable's descriptor: in a loop over k inside one
        // over i, a jump that names i passes the inner loop.
        return scope.kind == Scope::Kind::Step
            && (!variable
                || static_cast<StepStatement*>(static_cast<const BlockScope&>(scope).block)->variable->variable
                    == variable->variable);
    });
}

}

void JumpStatement::generate(EmitContext& emitter)
{
    // There may be no handler at all. Then answers is false, and a return with a value is refused
    // below.
    const HandlerNode* const handler = emitter.unit.handler;
    const bool answers = handler && handler->kind == kind::ToGet;
    emitter.recordStatement(source);
    // Settled before the scope is looked at, since this way out needs no enclosing block.
    if (kind == kind::BreakSystem) {
        callRoutine(emitter, Routine::BreakToSystem);
        return;
    }
    if (!emitter.unit.scope)
        throw CompileError{Mistake::OutsideControlStructure, source};
    switch (kind) {
    case kind::Break:
        if (answers)
            throw CompileError{Mistake::BreakInGet, source};
        leaveTo(emitter, source, Way::Exit, Scope::Kind::Handler);
        break;
    // The value is generated first and stays on the stack while leaveTo emits the clean-up and the
    // jump. It is thus computed with the window and the spooler of the enclosing blocks still in
    // force.
    case kind::Return:
        if (!answers && value)
            throw CompileError{Mistake::ReturnOutsideGet, source};
        if (answers && !value)
            throw CompileError{Mistake::GetWithoutReturn, source};
        if (value) {
            // An array is asked for as a whole. This has to be set before generate, which works by
            // what is requested.
            if (value->delivered == type::Array)
                value->requested = type::Array;
            value->generate(emitter);
        }
        leaveTo(emitter, source, Way::Exit, Scope::Kind::Handler);
        break;
    // The handler's scope fits too, so the search ends there; leaveTo then reports a mistake if
    // that scope is no loop.
    case kind::Continue:
        leaveTo(emitter, source, Way::Continue,
                [](const Scope& scope) { return scope.isLoop || scope.kind == Scope::Kind::Handler; });
        break;
    case kind::BreakWhile:
        leaveTo(emitter, source, Way::Exit, Scope::Kind::While);
        break;
    case kind::BreakDo:
        leaveTo(emitter, source, Way::Exit, Scope::Kind::Do);
        break;
    case kind::BreakConditions:
        leaveTo(emitter, source, Way::Exit, Scope::Kind::Conditions);
        break;
    case kind::BreakIn:
        leaveTo(emitter, source, Way::Exit, Scope::Kind::In);
        break;
    case kind::BreakStep:
        leaveToStep(emitter, *this, Way::Exit);
        break;
    case kind::ContinueWhile:
        leaveTo(emitter, source, Way::Continue, Scope::Kind::While);
        break;
    case kind::ContinueDo:
        leaveTo(emitter, source, Way::Continue, Scope::Kind::Do);
        break;
    case kind::ContinueStep:
        leaveToStep(emitter, *this, Way::Continue);
        break;
    default:
        throw CompileError{Mistake::Internal, source};
    }
}

// --- Branches

void IfStatement::generate(EmitContext& emitter)
{
    // A false condition leads to other, where the else part begins, if there is one. Without an
    // else part no jump to exit is emitted, and both paths run on through the record of the end.
    CodeLabel exit, other;
    emitter.recordStatement(source);
    jumpWhen(emitter, condition, false, other);
    generateStatements(body, emitter);
    if (otherwise)
        jump(emitter, exit);
    emitter.place(other);
    generateStatements(otherwise, emitter);
    recordEnd(emitter, end);
    emitter.place(exit);
}

void ConditionsStatement::generate(EmitContext& emitter)
{
    // The label belongs to the statement's scope and not to this call, so it must be made new
    // before anything jumps to it.
    scope.exit = {};
    emitter.recordStatement(source);
    emitter.unit.push(&scope);
    // Clauses without statements wait for those of the next one.
    CodeLabel shared;
    bool isShared = false;
    for (WhenClause* clause = clauses(); clause; clause = clause->nextClause()) {
        CodeLabel next;
        emitter.recordStatement(clause->source);
        jumpWhen(emitter, clause->condition, false, next);
        // For the clauses a (empty), b with X: if a holds, the code jumps to shared, which is
        // placed behind b's test, so X runs without b being tested. If a fails, next leads to b's
        // test as usual.
        if (clause->body) {
            if (isShared)
                emitter.place(shared);
            // The label has been placed, so the next run of empty clauses needs another one.
            shared = {};
            isShared = false;
            clause->generate(emitter);
            jump(emitter, scope.exit);
        } else {
            jump(emitter, shared);
            isShared = true;
        }
        emitter.place(next);
    }
    generateStatements(otherwise, emitter);
    // Empty clauses at the very end have nothing to share. Their jump lands behind the else part,
    // so a condition that holds there still keeps the else part from running.
    if (isShared)
        emitter.place(shared);
    emitter.unit.pop(&scope);
    emitter.place(scope.exit);
}

void WhenClause::generate(EmitContext& emitter) { generateBody(emitter); }

// --- Loops

void LoopStatement::generate(EmitContext& emitter)
{
    CodeLabel top;
    scope.exit = scope.next = {};
    emitter.recordStatement(source);
    // A while loop tests at the top, and scope.next lies in front of the test, so that a continue
    // tests again. The other kind tests at the bottom and goes back to top as long as the
    // condition is false.
    if (isWhile()) {
        emitter.place(scope.next);
        jumpWhen(emitter, condition, false, scope.exit);
        generateBody(emitter);
        jump(emitter, scope.next);
    } else {
        emitter.place(top);
        // Else a loop that comes first would begin where this one does, and both conditions would look like one.
        if (const auto* const first = as<LoopStatement>(body); first && !first->isWhile()) {
            CodeLabel next;
            emitter.emit(OP_JUMP, next);
            emitter.place(next);
        }
        generateBody(emitter);
        // Placed behind the statements, so a continue still reaches the test and can't repeat the
        // loop unchecked.
        emitter.place(scope.next);
        jumpWhen(emitter, condition, false, top);
    }
    recordEnd(emitter, end);
    emitter.place(scope.exit);
}

// Counting loops test at their end whether the variable has passed the bound, and in
// front of the first run unless constants tell.
namespace {

class StepCode {
public:
    StepCode(StepStatement& step, EmitContext& emitter)
        : step_(step),
          emitter_(emitter),
          counter_(*step.variable->variable),
          to_(emitter.rebase(step.toSlot)),
          by_(emitter.rebase(step.bySlot)),
          direction_(emitter.rebase(step.directionSlot))
    {
    }

    void emit()
    {
        if (counter_.isArray())
            throw CompileError{Mistake::WholeArray, step_.variable->source};
        // Only the static types of the bounds and the step decide this, not the counter's type.
        // From 1 to 10 by 0.5 is not whole.
        const bool isWhole =
            step_.from->isIntegral() && step_.to->isIntegral() && (!step_.by || step_.by->isIntegral());
        int32_t by = 1;
        // A missing step counts as the constant 1. The value in by means something only if
        // isConstant is true.
        const bool isConstant = !step_.by || constant(step_.by, &by);
        request(step_.from, counter_.type);
        request(step_.to, isWhole ? -type::Long : -type::Number);
        if (step_.by)
            request(step_.by, isWhole ? -type::Long : -type::Number);
        // The start is stored before the bound is computed, so a bound that uses the counter sees
        // the new value: from 5 to i + 3 ends at 8. The bound is computed once and kept in its
        // cell.
        step_.from->generate(emitter_);
        storeVariable(emitter_, counter_, Store::Plain);
        step_.to->generate(emitter_);
        if (isWhole)
            countWhole(isConstant, by);
        else if (isConstant && by == 1)
            countByOne();
        else
            countReal();
    }

private:
    static void request(Expression* node, int type) { node->requested = int16_t(type); }

    // A whole number.
    bool constant(Expression* node, int32_t* value) const
    {
        // The first two tests guard the cast to a literal; asInteger can still refuse the value.
        return node->isConstant() && node->isIntegral()
            && asInteger(emitter_.unit.compilation, static_cast<LiteralExpression*>(node)->literal, value);
    }

    void load(int type) { loadVariable(emitter_, counter_, type); }
    void store(int type)
    {
        emitter_.convert(type, counter_.type);
        storeVariable(emitter_, counter_, Store::Plain);
    }

    void body(CodeLabel& top)
    {
        emitter_.place(top);
        emitter_.unit.push(&step_.scope);
        generateStatements(step_.body, emitter_);
        emitter_.unit.pop(&step_.scope);
        // A continue lands here, in front of the code that advances the counter, and so can't skip
        // the step.
        emitter_.place(step_.scope.next);
    }

    // Leaves whether the bound isn't passed yet.
    void testWhole(bool isConstant, int by)
    {
        // OP_AT_LEAST tells whether the upper cell is at least the lower one. Counting up from 3
        // to 10 asks if 10 >= 3; counting down swaps the operands. With a step known only at run
        // time, the routine chooses by direction_.
        if (!isConstant) {
            load(-type::Long);
            emitter_.loadCell(to_, 4);
            emitter_.loadCell(direction_, 2);
            callRoutine(emitter_, Routine::LongStepReaches);
        } else if (by > 0) {
            load(-type::Long);
            emitter_.loadCell(to_, 4);
            emitter_.emit(OP_AT_LEAST);
        } else {
            emitter_.loadCell(to_, 4);
            load(-type::Long);
            emitter_.emit(OP_AT_LEAST);
        }
    }

    void countWhole(bool isConstant, int by)
    {
        // The bound is on top of the stack on entry and has to go to its cell before the step is
        // computed.
        emitter_.storeCell(to_, 4);
        if (!isConstant) {
            step_.by->generate(emitter_);
            // One copy is kept as the step, the other is compared with 0. The direction is thus
            // true for a step of 0 or less, such as -2, and false for 2.
            emitter_.emit(OP_DUPLICATE, 4);
            emitter_.storeCell(by_, 4);
            emitter_.emit(OP_PUSH_DWORD, 0);
            emitter_.emit(OP_AT_LEAST);
            emitter_.storeCell(direction_, 2);
        }
        int32_t first, last;
        // With constant bounds and step the first test is made now. From 5 to 1 by 1 emits no
        // loop, only the start and the bound already stored; from 1 to 5 goes straight into the
        // body.
        if (isConstant && constant(step_.from, &first) && constant(step_.to, &last)) {
            if (by > 0 ? last < first : by < 0 && last > first)
                return;
        } else {
            emitter_.record(jumpMark, {});
            testWhole(isConstant, by);
            emitter_.emit(OP_JUMP_IF_FALSE, step_.scope.exit);
        }
        CodeLabel top;
        body(top);
        emitter_.record(loopMark, {});
        if (isConstant && by == 1) {
            incrementVariable(emitter_, counter_);
        } else {
            load(-type::Long);
            if (isConstant)
                emitter_.emit(OP_PUSH_DWORD, uint32_t(by));
            else
                emitter_.loadCell(by_, 4);
            callRoutine(emitter_, Routine::AddLongs);
            store(-type::Long);
        }
        emitter_.record(jumpMark, {});
        testWhole(isConstant, by);
        emitter_.emit(OP_JUMP_IF_TRUE, top);
    }

    void countByOne()
    {
        emitter_.record(jumpMark, {});
        emitter_.storeCell(to_, 16);
        load(-type::Number);
        emitter_.loadCell(to_, 16);
        callRoutine(emitter_, Routine::NumbersNotGreater);
        emitter_.emit(OP_JUMP_IF_FALSE, step_.scope.exit);
        CodeLabel top;
        body(top);
        emitter_.record(jumpMark, {});
        // The routine writes its result to memory, so room for it is reserved below the operand.
        // The address pushed is numberBytes up the stack, just past the counter's value.
        reserve(emitter_, numberBytes);
        load(-type::Number);
        emitter_.emit(OP_PUSH_STACK_ADDRESS, numberBytes);
        callRoutine(emitter_, Routine::Increment);
        // One copy goes to the counter in the counter's own type. The other stays for the test,
        // which therefore sees the sum as computed, before that conversion.
        emitter_.emit(OP_DUPLICATE, numberBytes);
        store(-type::Number);
        emitter_.loadCell(to_, 16);
        callRoutine(emitter_, Routine::NumbersNotGreater);
        emitter_.emit(OP_JUMP_IF_TRUE, top);
    }

    void countReal()
    {
        emitter_.storeCell(to_, 16);
        // The step can't be null here: without one, emit takes by as 1 and chooses countWhole or
        // countByOne.
        step_.by->generate(emitter_);
        emitter_.emit(OP_DUPLICATE, numberBytes);
        emitter_.storeCell(by_, 16);
        emitter_.emit(OP_PUSH_NUMBER_BYTE, 0);
        callRoutine(emitter_, Routine::NumbersNotGreater);
        emitter_.storeCell(direction_, 2);
        load(-type::Number);
        emitter_.loadCell(to_, 16);
        emitter_.loadCell(direction_, 2);
        callRoutine(emitter_, Routine::NumberStepReaches);
        emitter_.record(jumpMark, {});
        emitter_.emit(OP_JUMP_IF_FALSE, step_.scope.exit);
        CodeLabel top;
        body(top);
        emitter_.record(loopMark, {});
        reserve(emitter_, numberBytes);
        load(-type::Number);
        emitter_.loadCell(by_, 16);
        // Two operands now lie above the reserved room, the counter and the step, hence twice the
        // offset of countByOne.
        emitter_.emit(OP_PUSH_STACK_ADDRESS, 2 * numberBytes);
        callRoutine(emitter_, Routine::Add);
        emitter_.emit(OP_DUPLICATE, numberBytes);
        store(-type::Number);
        emitter_.record(jumpMark, {});
        emitter_.loadCell(to_, 16);
        emitter_.loadCell(direction_, 2);
        callRoutine(emitter_, Routine::NumberStepReaches);
        emitter_.emit(OP_JUMP_IF_TRUE, top);
    }

    StepStatement& step_;
    EmitContext& emitter_;
    VariableDescriptor& counter_;
    // Offsets of cells in the frame. Bound and step take 4 bytes in a whole loop and 16 otherwise,
    // the direction 2. A whole loop with a constant step, and countByOne, use only the bound's
    // cell.
    const int to_, by_, direction_;
};

}

void StepStatement::generate(EmitContext& emitter)
{
    scope.exit = scope.next = {};
    emitter.recordStatement(source);
    StepCode(*this, emitter).emit();
    // Placed here for all three forms, also when countWhole returns early without a loop.
    emitter.place(scope.exit);
}

// --- Blocks that change something around their statements

void SpoolerBlock::generate(EmitContext& emitter)
{
    emitter.recordStatement(source);
    callRoutine(emitter, Routine::StartSpooler);
    generateBody(emitter);
    // Reached only by running off the end of the statements; leaveTo emits its own call for jumps
    // out.
    callRoutine(emitter, Routine::EndSpooler);
}

void InBlock::generate(EmitContext& emitter)
{
    scope.exit = {};
    emitter.recordStatement(source);
    // Saved before the window expression is computed and the new window set, since afterwards the
    // old value would be gone.
    emitter.loadSpecial(viewerSlot);
    emitter.storeCell(emitter.rebase(scope.savedSlot), valueBytes);
    window->generate(emitter);
    emitter.emit(OP_STORE_SPECIAL, windowSlot);
    generateBody(emitter);
    // The label lies in front of the restoring code, so a break out of this block and the normal
    // end share it. Jumps to scopes farther out restore in leaveTo instead.
    emitter.place(scope.exit);
    restoreWindow(emitter, scope);
}

void PrefixedBlock::generate(EmitContext& emitter)
{
    emitter.recordStatement(source);
    // Nothing is undone behind the statements, so leaveTo needs no case for this block.
    callWith(emitter, getCfun(Routine::SelectMessageWindow), argument);
    generateStatements(body, emitter);
}

}
