// Code of the statements that are neither blocks nor ways out of them.

#include "base/store/keywords.h"
#include "base/value/convert.h"
#include "compiler/inner/generate.h"
#include "compiler/inner/numbers.h"
#include "pcode/property.h"

namespace compiler {
namespace {

// Statements turn themselves into pcode here: they have their operands push values, call a runtime
// routine and store or drop what it leaves. The order of emission is the order on the machine's
// stack, so operands, flags and counts must be pushed just as the routine takes them. Assignments
// work in three steps, with the place first, then the value, then the store that uses up both.
// Scratch slots hold what is needed more than once or must be worked out early.
void call(EmitContext& emitter, const Statement& statement, const Cfun& routine)
{
    constexpr unsigned leavesWord = OP_CALL_FUNCTION_CALLEE_POPS_B;
    const unsigned bytes = emitArgs(routine, emitter, statement.operands);
    emitCall(routine, statement, emitter, bytes, type::Void, ResultUse::Wanted);
    // A statement has no use for the word that such a routine leaves. It has to go, or the stack
    // would be one value deeper after the statement.
    if (routine.kind == leavesWord && !(routine.flags & CFUN_CONTINUES_IN_TEXT))
        drop(emitter, valueBytes);
}

// The password becomes the first one of those that are tried; the system keeps ten,
// each on a line of its own.
void tryPassword(EmitContext& emitter, Expression* password)
{
    constexpr uint16_t passwords = numberOf(SystemProperty::SysPasswords);
    const PropertyEnviron& environ = *FindSysPropertyEnviron(passwords);
    // The new password and its line end are joined first and stay on the stack while the old list
    // is fetched, so they come out in front: "new" before a list "old" gives "new", a line break,
    // "old".
    password->generate(emitter);
    emitter.emit(OP_PUSH_POOL_ADDRESS, emitter.literal("\r\n", true));
    callRoutine(emitter, Routine::Concatenate, 0, -type::String);
    emitter.pushSmallInteger(passwords);
    callRoutine(emitter, *environ.get, 0, environ.get->result, -type::String);
    callRoutine(emitter, Routine::Concatenate, 0, -type::String);
    emitter.pushSmallInteger(passwords);
    callRoutine(emitter, *environ.set, 0, type::Void, type::Void);
}

void go(EmitContext& emitter, Expression* destination)
{
    // A second operand is the password. It is set before the destination is worked out, and
    // outside the time in which goingSlot is 1.
    if (destination->sibling)
        tryPassword(emitter, destination->sibling);
    emitter.emit(OP_PUSH_DWORD, 1);
    emitter.emit(OP_STORE_SPECIAL, goingSlot);
    destination->generate(emitter);
    // The destination's value stays on the stack beneath this, so the slot can be put back to 0
    // before Routine::Go runs.
    emitter.emit(OP_PUSH_DWORD, 0);
    emitter.emit(OP_STORE_SPECIAL, goingSlot);
    callRoutine(emitter, Routine::Go);
}

// Anything but an array has nothing to reset.
void reset(EmitContext& emitter, Expression* what)
{
    const auto* const node = as<VariableNode>(what);
    if (!node || !node->variable->isArray())
        return;
    loadVariable(emitter, *node->variable, type::Array);
    callRoutine(emitter, Routine::ArrayReset);
    // What ArrayReset leaves goes back into the same variable.
    storeVariable(emitter, *node->variable, Store::Plain);
}

}

void PlainStatement::generate(EmitContext& emitter)
{
    emitter.recordStatement(source);
    if (routine.is(Routine::Go))
        go(emitter, operands);
    else if (routine.is(Routine::Clear))  // "clear" itself has another node
        reset(emitter, operands);
    else
        call(emitter, *this, routine);
}

void CommandStatement::generate(EmitContext& emitter)
{
    emitter.recordStatement(source);
    callWith(emitter, routine, operands, type::Value);
    emitter.storeIt();
}

void GetStatement::generate(EmitContext& emitter)
{
    emitter.recordStatement(source);
    // With no slot to keep the result, the expression is still run for its effects, and its value
    // is thrown away.
    if (!emitter.itSlot()) {
        operands->generateDiscard(emitter);
        return;
    }
    operands->generate(emitter);
    emitter.storeIt();
}

// --- Put, increment, decrement, push, pop, format

namespace {

// One array takes the elements of another.
void assignArray(EmitContext& emitter, AssignStatement& statement)
{
    Reference& target = *statement.target;
    Expression& value = *statement.value;
    // An array can't be mixed with a single value. A user property on either side is let through
    // here.
    if (target.delivered != value.delivered && !target.isUserProperty() && !value.isUserProperty())
        throw CompileError{Mistake::WholeArray, statement.source};
    value.requested = type::Array;
    // Where the target is no variable, the array is stored as one value. A variable takes the
    // other way below: both arrays are pushed for ArrayCopy, and no store follows.
    if (!target.isVariable()) {
        target.emitContainer(emitter);
        value.generate(emitter);
        target.emitSet(emitter, Store::Plain);
        return;
    }
    emitter.emit(OP_PUSH_BYTE, 0);
    value.generate(emitter);
    emitter.recordExpression(target.source);
    target.requested = type::Array;
    target.emitGet(emitter, ResultUse::Wanted);
    callRoutine(emitter, Routine::ArrayCopy);
    drop(emitter, valueBytes);
}

// Null empties a variable of any declared type.
void generatePut(EmitContext& emitter, AssignStatement& statement)
{
    const Reference& target = *statement.target;
    Expression& value = *statement.value;
    const int type = target.declaredType;
    const bool isVariable = target.isVariable() || target.is == NodeClass::Element;
    // A null known at compile time needs no conversion: the variable gets the first value of its
    // type.
    if (isVariable && isNull(value)) {
        pushFirstValue(emitter, type);
    } else if (isVariable && beginsAsNull(type) && !value.isConstant() && !value.isImplicitObject()) {
        // Whether this value is null shows when the script runs. It is therefore fetched
        // unconverted, and the conversion is skipped for null.
        value.requested = type::Value;
        value.generate(emitter);
        convertUnlessNull(emitter, type);
    } else if (isNull(value) && valueType(type).family == TypeClass::Integer) {
        // A colour, say. It is refused when the script runs.
        emitter.emit(OP_PUSH_DWORD, emptyValue.word);
        emitter.convert(type::Value, value.requested);
    } else {
        value.generate(emitter);
    }
}

// A value that lives in a system variable may change while the local one is in use.
bool copiesSystemValue(const AssignStatement& statement)
{
    const auto* const from = as<VariableNode>(statement.value);
    const auto* const to = as<VariableNode>(statement.target);
    // Just for a put from a system variable into one that isn't. A negative type asked of the
    // source rules the copy out.
    return from && to && from->requested >= 0 && from->variable->isSystem() && !to->variable->isSystem();
}

void count(EmitContext& emitter, const AssignStatement& statement, int type)
{
    const bool up = statement.kind == kind::Increment;
    if (statement.value) {
        statement.value->generate(emitter);
        // The address has to reach past the operands. With an amount on top of the number that is
        // two numbers deep; without one, as below, it is one.
        emitter.emit(OP_PUSH_STACK_ADDRESS, 2 * numberBytes);
        callRoutine(emitter, up ? Routine::Add : Routine::Subtract, 0, type);
    } else {
        emitter.emit(OP_PUSH_STACK_ADDRESS, numberBytes);
        callRoutine(emitter, up ? Routine::Increment : Routine::Decrement, 0, type);
    }
}

// By pictures: of the text there is, and of the one to make.
void format(EmitContext& emitter, const AssignStatement& statement, int type)
{
    const Cfun& routine = getCfun(statement.kind == kind::FormatNumber     ? Routine::ConvertNumber
                                      : statement.kind == kind::FormatDate ? Routine::ConvertDate
                                                                           : Routine::ConvertTime);
    // The third operand goes first, and a missing picture is pushed as zero, so the routine finds
    // the same number of arguments each time.
    for (Expression* const picture : {statement.third, statement.value}) {
        if (picture)
            picture->generate(emitter);
        else
            emitter.emit(OP_PUSH_DWORD, 0);
    }
    // Tells the routine which pictures were given: 1 for the value, 2 for the third operand, 3 for
    // both.
    if (statement.kind == kind::FormatNumber)
        emitter.pushSmallInteger((statement.value ? 1 : 0) + (statement.third ? 2 : 0));
    callRoutine(emitter, routine, 0, routine.result, type);
}

// After an error a script goes on where the stack is as before the statement. One that keeps values in slots would
// go on in its middle, with what the slots happen to hold: this word lies on the stack until it ends.
void beginWhole(EmitContext& emitter) { emitter.emit(OP_PUSH_BYTE, 0); }
// Pairs with beginWhole. Everything pushed in between must be gone by now, or this drops the wrong
// value.
void endWhole(EmitContext& emitter) { drop(emitter, valueBytes); }

// Puts the value into an element of a list, or without one takes the element out. False: the target is no such thing.
bool changeListItem(EmitContext& emitter, Reference& target, Expression* value)
{
    // The tests come before any code is emitted, so after a false the caller can go on with its
    // general way.
    auto* const list = as<VariableNode>(&target);
    if (!list || list->declaredType != type::Stack || !list->namesItem())
        return false;
    // One without a value becomes an empty list.
    loadVariable(emitter, *list->variable, type::Stack);
    emitter.convert(type::Value, type::Stack);
    duplicate(emitter, valueBytes);
    if (value) {
        value->requested = type::Value;
        value->generate(emitter);
    } else {
        emitter.emit(OP_PUSH_DWORD, noValue.word);
    }
    pushIndex(emitter, *list->chunks);
    emitter.recordExpression(list->chunks->source);
    callRoutine(emitter, Routine::StackItemPut);
    // The changed list is written back to the variable as a whole.
    list->emitSet(emitter, Store::Plain);
    return true;
}

}

// Settles the types first, then emits the place, the value and the store. The steps share the
// nodes: the requested types, the modified flag and even the value pointer are changed on the way,
// and later steps rely on those changes.
void AssignStatement::generate(EmitContext& emitter)
{
    emitter.recordStatement(source);
    // Handles an element of a list completely. With a modifier the put takes the general way
    // below.
    if (kind == kind::Put && !modifier && changeListItem(emitter, *target, value))
        return;
    const bool writesChunk = isChunkStore(), isPut = isPlainPut(), modifies = modifiesChunk();
    const bool counts = kind == kind::Increment || kind == kind::Decrement;
    if (modifier)
        takeWholeText(emitter, *target);
    if (isPut) {
        if (value->delivered == type::Array || target->delivered == type::Array) {
            assignArray(emitter, *this);
            return;
        }
        // From one user property to another the value goes over without being forced into the
        // declared type of the target. Chunks of the source rule this out, as they need text.
        const bool passesOn = value->isUserProperty() && !value->chunks && target->isUserProperty();
        value->requested = passesOn ? int16_t(type::Array) : target->declaredType;
        storeType = passesOn ? int16_t(type::Value) : target->declaredType;
    } else if (value && !value->requested) {
        // A type that was asked for earlier stands; zero means that none was.
        value->requested = valueWanted;
    }
    // Says that the target's old number is needed as well as its place. A counted chunk is read by
    // the code below instead.
    target->modified = counts && !modifies;

    if (valueComesFirst) {
        beginWhole(emitter);
        // Takes the type asked for before the next line overwrites it. The value itself is worked
        // out as type::Value, waits in the scratch slot, and this node stands in for it wherever
        // the steps below generate the value.
        auto* const kept = emitter.unit.arena.make<KeptExpression>(value->requested);
        value->requested = type::Value;
        value->generate(emitter);
        emitter.storeCell(emitter.unit.scratchSlot(CompileUnit::ValueSlot), valueBytes);
        value = kept;
    }
    target->generate(emitter);
    if (modifies) {
        if (counts) {
            // Leaves room for a number between the place of the text and a second copy of that
            // place. Text and room are duplicated together, and then the copied room, which is on
            // top, is dropped: text, room, text. The upper text is used up by the reading, the
            // lower one is left for the store.
            reserve(emitter, numberBytes);
            duplicate(emitter, textBytes + numberBytes);
            drop(emitter, numberBytes);
        } else {
            duplicate(emitter, textBytes);
        }
        emitText(emitter, *target, readType);
    }
    // With chunks, or where the target must be read first, generate has already pushed what the
    // store needs.
    if (!target->chunks && !target->mustBeReadFirst())
        target->emitContainer(emitter);

    int type = storeType;
    switch (kind) {
    case kind::Increment:
    case kind::Decrement:
        count(emitter, *this, type);
        break;
    case kind::Push:
        value->generate(emitter);
        callRoutine(emitter, Routine::PushItem);
        break;
    case kind::Put:
        if (writesChunk) {
            value->generate(emitter);
            // A chunk is replaced by text, whatever type the whole target has.
            type = -type::String;
        } else {
            generatePut(emitter, *this);
        }
        break;
    case kind::Pop:
        callRoutine(emitter, Routine::PageHistoryPopInto);
        break;
    default:
        format(emitter, *this, type);
        break;
    }

    // The value is copied before it is stored, so that a later change of the system variable
    // doesn't reach the local one. Other puts store with Store::Own.
    if (isPut && copiesSystemValue(*this)) {
        emitter.emit(OP_COPY_VALUE);
        store(emitter, *target, modifier, type, Store::Plain);
    } else {
        store(emitter, *target, modifier, type, isPut ? Store::Own : Store::Plain);
    }
    if (valueComesFirst)
        endWhole(emitter);
}

// Two places are written: the target gets the item, then the stack gets its list back. The list is
// therefore read first and kept in a slot, since it is needed for PopItem and again for the second
// store.
void PopStatement::generate(EmitContext& emitter)
{
    CompileUnit& unit = emitter.unit;
    const int slot = unit.scratchSlot(CompileUnit::PopSlot);
    emitter.recordStatement(source);
    beginWhole(emitter);
    // With a position the item goes into the text that the target already has, so the target is
    // read as well as written.
    if (position) {
        takeWholeText(emitter, *target);
        target->alsoRead = true;
    }
    stack->alsoRead = true;
    stack->generate(emitter);
    if (stack->chunks) {
        // One copy of the place is read now, the other waits beneath for the store at the end.
        duplicate(emitter, textBytes);
        emitText(emitter, *stack, type::Stack);
    }
    emitter.storeCell(slot, valueBytes);

    // What finds an element or a user property waits in a slot of its kind until it is written. When both places need
    // the same slot, that of the stack moves onto the machine's stack while the target uses it.
    const bool shares = stack->is == target->is && (stack->is == NodeClass::Element || stack->isUserProperty());
    const int finder = !shares
        ? 0
        : unit.scratchSlot(stack->isUserProperty() ? CompileUnit::UserPropertySlot : CompileUnit::ElementSlot);
    // Saved while the target writes to the same slot. It lies below all that the target pushes, so
    // it is on top again once the target is stored.
    if (shares)
        emitter.loadCell(finder, valueBytes);
    if (target->chunks)
        target->generate(emitter);
    else
        target->emitContainer(emitter);
    emitter.loadCell(slot, valueBytes);
    callRoutine(emitter, Routine::PopItem);
    store(emitter, *target, position, type::Value, Store::Plain);
    // Must come before the store into the stack, which looks into this slot to find its place.
    if (shares)
        emitter.storeCell(finder, valueBytes);
    emitter.loadCell(slot, valueBytes);
    store(emitter, *stack, 0, type::Stack, Store::Plain);
    endWhole(emitter);
}

// --- Clear, select, insert

void ClearStatement::generate(EmitContext& emitter)
{
    emitter.recordStatement(source);
    // What isn't a reference has no place to write to, so the runtime routine clears it by its
    // value.
    if (!operands->isReference()) {
        callWith(emitter, getCfun(Routine::Clear), operands);
        return;
    }
    auto& what = *static_cast<Reference*>(operands);
    if (changeListItem(emitter, what, nullptr))
        return;
    // Text of an object is cleared where it stands. Any other chunk is cut out of a text, and the
    // text that remains is stored back.
    if (what.chunks && what.isTextValue()) {
        pushObjectText(emitter, what);
        callRoutine(emitter, Routine::FieldChunkClear);
    } else if (what.chunks) {
        what.generate(emitter);
        callRoutine(emitter, Routine::StringChunkRemove, 0, what.declaredType);
        what.emitSet(emitter, Store::Plain);
    } else if (what.isVariable() && what.declaredType == type::Array) {
        // The array itself is emptied and needs no store afterwards.
        what.requested = type::Array;
        what.emitGet(emitter, ResultUse::Wanted);
        callRoutine(emitter, Routine::ArrayClear);
    } else if (what.isVariable() || what.is == NodeClass::Element) {
        what.emitContainer(emitter);
        pushFirstValue(emitter, what.declaredType);
        what.emitSet(emitter, Store::Plain);
    } else {
        what.emitContainer(emitter);
        // Negative types start from a zero, the others from the empty value. Either is taken as a
        // string and converted to the type that the place declares.
        emitter.emit(OP_PUSH_DWORD, what.declaredType < 0 ? 0 : emptyValue.word);
        emitter.convert(what.declaredType < 0 ? -type::String : +type::String, what.declaredType);
        what.emitSet(emitter, Store::Plain);
    }
}

void SelectStatement::generate(EmitContext& emitter)
{
    emitter.recordStatement(source);
    // A part of an object's text has a routine of its own. This way returns before the old
    // selection is given up by UnselectAll.
    if (routine.is(Routine::SelectObjects) && operands->isTextValue()) {
        pushObjectText(emitter, *static_cast<Reference*>(operands));
        callRoutine(emitter, Routine::FieldChunkSelect);
        return;
    }
    const unsigned bytes = emitArgs(routine, emitter, operands);
    // Comes after the operands are worked out, so an expression that reads the selection still
    // finds the old one. The arguments wait on the stack meanwhile.
    if (replaces)
        callRoutine(emitter, Routine::UnselectAll);
    callRoutine(emitter, routine, bytes, type::Void, type::Void);
}

void InsertStatement::generate(EmitContext& emitter)
{
    if (!destination->isTextValue())
        throw CompileError{Mistake::Syntax, destination->source};
    emitter.recordStatement(source);
    emitter.pushSmallInteger(position);
    inserted->generate(emitter);
    pushObjectText(emitter, *destination);
    callRoutine(emitter, Routine::FieldChunkInsertGraphic);
}

// --- Draw and sort

namespace {

// The types of shapes, by the number of points that they need.
enum : uint16_t { TwoPoints = 70, ThreePoints = 71, ManyPoints = 72 };

// Finds how many points the shape takes by trying to convert it to each of the three types. The
// first that fits decides: a shape of ThreePoints is refused with 2 points as too few, and with 4
// as too many.
void checkPoints(Compilation& compilation, const DrawStatement& statement, unsigned count)
{
    ENVPACKET* const packet = compilation.values();
    // Made by hand: the store may be looking at another book, which doesn't know the class.
    const VALUE shape = ::makeValue(KindKeyword, uint32_t{136} << 16 | statement.shape);
    const auto is = [&](uint16_t type) {
        CDatum datum;
        const bool converted = VALUEasC(packet, type, &datum, shape);
        // A conversion that fails is an answer here, so its error mustn't stay in the packet.
        CDBresetPLErr(packet);
        return converted;
    };
    unsigned least, most;
    // There is no upper bound: most is the count itself, so just a single point or none is
    // refused.
    if (is(ManyPoints))
        least = 2, most = count;
    else if (is(ThreePoints))
        least = most = 3;
    else if (is(TwoPoints))
        least = most = 2;
    else
        throw CompileError{Mistake::ValueNotUsable, statement.source};
    if (count < least || count > most)
        throw CompileError{count < least ? Mistake::TooFewPointsForShape : Mistake::TooManyPointsForShape,
                           statement.source};
}

}

void DrawStatement::generate(EmitContext& emitter)
{
    constexpr unsigned mostPoints = 511;
    emitter.recordStatement(source);
    const unsigned count = pushReversed(emitter, operands, Lists::Shared);
    if (count > mostPoints)
        throw CompileError{Mistake::TooManyPoints, source};
    checkPoints(emitter.unit.compilation, *this, count);
    emitter.pushSmallInteger(count);
    emitter.pushSmallInteger(keys);
    emitter.pushSmallInteger(shape);
    // The points and the three numbers above: with 4 points, 7 values.
    callRoutine(emitter, Routine::Draw, valueBytes * (count + 3));
}

// Emits a loop over the pages from first to last. Each round adds the keys of one page to the
// sorter, and after the loop the pages are sorted. Cells of the frame keep the bounds, the page
// and the sorter between rounds, so the stack is level at the top of the loop.
void SortStatement::generate(EmitContext& emitter)
{
    int cells[5];
    for (int n = 0; n < 5; n++)
        cells[n] = emitter.rebase(slots[n]);
    const auto [unused, from, to, page, sorter] = cells;
    const auto load = [&](int cell, unsigned bytes = 4) { emitter.loadCell(cell, bytes); };
    const auto bound = [&](Expression* given, unsigned otherwise, int cell) {
        if (given)
            given->generate(emitter);
        else
            emitter.pushSmallInteger(otherwise);
        // One copy goes into the cell for the loop, the other stays on the stack as an argument of
        // SortCreate.
        emitter.emit(OP_DUPLICATE, valueBytes);
        emitter.storeCell(cell, 2);
    };

    emitter.recordStatement(source);
    // The cell holds 0 until SortCreate has given a sorter, also while the bounds are worked out.
    emitter.emit(OP_PUSH_DWORD, 0);
    emitter.storeCell(sorter, 4);
    emitter.loadSpecial(0);
    emitter.storeCell(page, 4);
    // The last page is pushed before the first. Without bounds they are 0 and 1.
    bound(last, 0, to);
    bound(first, 1, from);
    emitter.record(loopMark, {});
    emitter.pushSmallInteger(Expression::count(operands));
    callRoutine(emitter, Routine::SortCreate);
    emitter.storeCell(sorter, 4);

    CodeLabel top, exit;
    emitter.place(top);
    load(page);
    load(from, 2);
    load(to, 2);
    callRoutine(emitter, Routine::SortNextPage);
    // The page is both kept and tested. A zero ends the loop, and the two uses leave nothing on
    // the stack.
    emitter.emit(OP_DUPLICATE, valueBytes);
    emitter.storeCell(page, 4);
    emitter.emit(OP_JUMP_IF_ZERO, exit);

    // Names in the keys mean objects of the page at hand.
    emitter.cacheWindow(page);
    // Fetched once for each page and held on the stack while the keys take their copies.
    load(page);
    emitter.pushSmallInteger(numberOf(Property::PageNumber));
    callRoutine(emitter, Routine::PropGetWord);
    unsigned number = 0;
    for (Expression* key = operands; key; key = key->sibling) {
        emitter.emit(OP_DUPLICATE, valueBytes);
        // The place of the key in the statement, from 0. The sorter follows it, on top, where
        // SortKeyExpression expects it.
        emitter.pushSmallInteger(number++);
        load(sorter);
        key->generate(emitter);
    }
    drop(emitter, valueBytes);
    // Undoes the setting made for this page, before the next round or the exit.
    emitter.cacheWindow(0);

    // The search goes on behind the page just handled, with the cell one higher.
    load(from, 2);
    callRoutine(emitter, Routine::IncrementWord);
    emitter.storeCell(from, 2);
    emitter.emit(OP_JUMP, top);
    emitter.place(exit);
    // Pushed once for three calls in a row, so nothing may come between them. SortFree has to be
    // last.
    load(sorter);
    callRoutine(emitter, Routine::SortPages);
    callRoutine(emitter, Routine::SortApply);
    callRoutine(emitter, Routine::SortFree);
}

void SortKeyExpression::generate(EmitContext& emitter)
{
    if (key) {
        key->generate(emitter);
    } else {
        // The sorter is on top here. SortDefaultKey gets a copy, so that SortAddKey still finds
        // the sorter beneath the key.
        emitter.emit(OP_DUPLICATE, valueBytes);
        emitter.loadSpecial(2);
        callRoutine(emitter, Routine::SortDefaultKey);
    }
    emitter.pushSmallInteger(order + valueKind);
    callRoutine(emitter, Routine::SortAddKey);
}

// --- Declarations, messages of windows

void ArrayDeclStatement::generate(EmitContext& emitter)
{
    // The declaration or the sizes given may name more dimensions; the larger number counts. Zero
    // leads to the case of the parameter.
    const unsigned count = std::max<unsigned>(variable.dimensionCount, Expression::count(operands));
    if (!count) {
        // A parameter: the caller may have given anything.
        emitter.emit(OP_LOAD_LOCAL32, uint16_t(variable.slot));
        if (beginsAsNull(variable.type))
            convertUnlessNull(emitter, variable.type);
        else
            emitter.convert(type::Value, variable.type);
        storeVariable(emitter, variable, Store::Plain);
        return;
    }
    if (operands)
        pushReversed(emitter, operands, Lists::Shared);
    else
        for (unsigned n = 0; n < count; n++)
            emitter.emit(OP_PUSH_BYTE, 0);
    // The low byte is the number of dimensions; 0x100 is added when sizes are given or
    // variable.extra is set. Two dimensions with sizes give 0x102, without either just 2.
    emitter.pushSmallInteger((operands || variable.extra ? 0x100 : 0) + count);
    emitter.pushSmallInteger(uint8_t(compiler::valueType(variable.elementType).code));
    // The sizes, the count and the type: 4 values for two dimensions. A variable that isn't local
    // is pushed on top of them and makes it 5.
    const unsigned bytes = valueBytes * (count + 2);
    // A local one gets a new array. For the others the present value is an argument too.
    if (variable.isLocal()) {
        callRoutine(emitter, Routine::ArrayCreate, bytes);
    } else {
        const bool isSystem = variable.isSystem();
        loadVariable(emitter, variable, isSystem ? type::Value : type::Array);
        callRoutine(emitter, isSystem ? Routine::ArrayDeclare : Routine::ArrayRedeclare, bytes + valueBytes);
        // An array that isn't passed by reference is copied before it is stored. System variables
        // and references skip this.
        if (!isSystem && !byReference)
            emitter.emit(OP_COPY_VALUE);
    }
    storeVariable(emitter, variable, Store::Plain);
}

void WindowMessageStatement::generate(EmitContext& emitter)
{
    emitter.recordStatement(source);
    emitter.pushSmallInteger(first);
    emitter.pushSmallInteger(second);
    // Without a name a zero takes its place, so the arguments that follow lie where the routine
    // looks for them.
    if (handler.empty())
        emitter.emit(OP_PUSH_DWORD, 0);
    else
        emitter.emit(OP_PUSH_POOL_ADDRESS, emitter.literal(handler, true));
    message->generate(emitter);
    target->generate(emitter);
    emitter.pushSmallInteger(isProtected);
    callRoutine(emitter, Routine::TranslateMessage);
}

}
