// Code of expressions: constants, operators, calls of built-in functions, objects,
// and the parts of texts that follow any of them.

#include "base/tables/objectclass.h"
#include "compiler/inner/generate.h"
#include "compiler/inner/numbers.h"
#include "compiler/inner/tokens.h"

namespace compiler {
namespace {

// A byte of the instructions.
unsigned chunkCode(uint16_t kind)
{
    // Characters, and whatever else is not named here, get 0.
    return kind == kind::Items ? 1 : kind == kind::Textlines ? 2 : kind == kind::Words ? 3 : 0;
}

// What takeWholeText adds takes nothing away.
bool takesAll(const RangeExpression& chunk) { return !chunk.from && chunk.index == 0; }

void generateAll(EmitContext& emitter, Expression* list)
{
    for (; list; list = list->sibling)
        list->generate(emitter);
}

void discardAll(EmitContext& emitter, Expression* list)
{
    for (; list; list = list->sibling)
        list->generateDiscard(emitter);
}

// The values on the stack become one list.
void makeList(EmitContext& emitter, unsigned count, int wanted)
{
    // The count and the 1 lie on top of the values and are removed along with them: three values
    // make a call with 5 cells.
    emitter.pushSmallInteger(count);
    emitter.pushSmallInteger(1);
    callRoutine(emitter, Routine::ListFromValues, valueBytes * (count + 2), wanted);
}

void finish(EmitContext& emitter, const Expression& node, ResultUse use)
{
    // Even when nobody wants the result, the expressions that give the chunk positions still have
    // to be run for their effects.
    if (use == ResultUse::Discarded)
        discardChunks(emitter, node);
    else
        takeChunks(emitter, node);
}

void callFor(EmitContext& emitter, Expression& node, const Cfun& routine, Expression* arguments, ResultUse use)
{
    const unsigned bytes = emitArgs(routine, emitter, arguments);
    // Recorded after the arguments, so that the entry points at the call and not at the code of
    // its operands.
    emitter.recordExpression(node.source);
    emitCall(routine, node, emitter, bytes, node.produced(), use);
}

// Two sides that are known to be numbers: the machine compares these by itself.
bool comparesNumbers(const OperatorExpression& node)
{
    // A negative type is a native one, not a script value. Both sides must be native numbers here,
    // otherwise the general routine has to compare them.
    const auto isNumber = [](const Expression& side) {
        return side.delivered < 0 && valueType(side.delivered).numeric();
    };
    return (node.routine.id == uint16_t(Routine::ValuesEqual) || node.routine.id == uint16_t(Routine::ValuesNotEqual))
        && !node.comparesEmpty && isNumber(*node.operands) && isNumber(*node.operands->sibling);
}

void emitEqual(EmitContext& emitter, const OperatorExpression& node)
{
    // Asking both sides for a native number spares the detour through script values. What is left
    // is always the answer to "equal", so for "not equal" the caller has to turn it round.
    for (Expression* side = node.operands; side; side = side->sibling)
        side->requested = -type::Number;
    callWith(emitter, getCfun(Routine::NumbersEqual), node.operands);
    emitter.recordExpression(node.source);
}

}

// --- Shared with the other files

void callWith(EmitContext& emitter, const Cfun& routine, Expression* arguments, int wanted)
{
    const unsigned bytes = emitArgs(routine, emitter, arguments);
    callRoutine(emitter, routine, bytes, routine.result, wanted);
}

void pushIndex(EmitContext& emitter, const RangeExpression& chunk)
{
    if (chunk.from)
        chunk.from->generate(emitter);
    else
        emitter.pushSmallInteger(chunk.index);
}

void duplicate(EmitContext& emitter, unsigned bytes)
{
    // The operand of the instruction is a single byte.
    if (bytes > 0xFF)
        throw CompileError{Mistake::TooManyArguments};
    emitter.emit(OP_DUPLICATE, bytes);
}

unsigned pushReversed(EmitContext& emitter, Expression* list, Lists lists)
{
    // The list is linked forwards only, so it is gathered first and then walked from its end. For
    // a, b, c the code pushes c, b, a, which leaves a on top.
    std::vector<Expression*> all;
    for (; list; list = list->sibling)
        all.push_back(list);
    for (auto each = all.rbegin(); each != all.rend(); ++each) {
        // The mark must be set before the variable generates its code: without it,
        // VariableNode::emitGet may refuse a whole array.
        if (auto* const variable = as<VariableNode>(*each))
            variable->isArgument = true;
        else if (lists == Lists::Copied && (*each)->isUserProperty() && !(*each)->chunks)
            (*each)->requested = type::Array;  // whatever it answers
        (*each)->generate(emitter);
        const bool isNative = (*each)->delivered < 0;  // then it was made into a value just now
        if (lists == Lists::Copied && !isNative)
            emitter.emit(OP_COPY_IF_SHARED);
    }
    return unsigned(all.size());
}

bool isNull(const Expression& value)
{
    // A constant with an empty source span was not written in the script and doesn't count.
    // isConstant() comes first because the cast relies on it.
    return value.isConstant() && value.source.length && static_cast<const LiteralExpression&>(value).literal.isNull();
}

void convertUnlessNull(EmitContext& emitter, int type)
{
    CodeLabel behind;
    // The test uses up its argument, so it gets a copy. Both ways reach the label with one value
    // on the stack, converted or still empty.
    emitter.emit(OP_DUPLICATE, valueBytes);
    callRoutine(emitter, Routine::IsEmpty, valueBytes);
    emitter.emit(OP_JUMP_IF_TRUE, behind);
    emitter.convertValue(type);
    emitter.place(behind);
}

void emitChunks(EmitContext& emitter, const Expression& text)
{
    const bool inObject = text.isTextValue();
    // Each chunk narrows the text that the one before it left on the stack, so the order of the
    // list matters. Positions are pushed as "from", then "to"; without a "to" the instruction
    // takes one position.
    for (const RangeExpression* chunk = text.chunks; chunk; chunk = chunk->nextChunk()) {
        if (takesAll(*chunk))
            continue;
        pushIndex(emitter, *chunk);
        if (chunk->to)
            chunk->to->generate(emitter);
        emitter.recordExpression(chunk->source);
        emitter.emit(chunk->to ? (inObject ? OP_CHUNK_RANGE_B : OP_CHUNK_RANGE) : (inObject ? OP_CHUNK_B : OP_CHUNK),
                     chunkCode(chunk->kind));
    }
}

void discardChunks(EmitContext& emitter, const Expression& text)
{
    // Follows the same order and skips the same chunks as emitChunks, so side effects happen alike
    // whether or not the result is used.
    for (const RangeExpression* chunk = text.chunks; chunk; chunk = chunk->nextChunk()) {
        if (takesAll(*chunk))
            continue;
        if (chunk->from)
            chunk->from->generateDiscard(emitter);
        if (chunk->to)
            chunk->to->generateDiscard(emitter);
    }
}

void emitText(EmitContext& emitter, const Expression& text, int wanted)
{
    emitter.emit(text.isTextValue() ? OP_STRING_OF_OBJECT_TEXT : OP_STRING_OF_TEXT);
    emitter.convert(type::String, wanted);
}

void takeChunks(EmitContext& emitter, const Expression& text)
{
    if (!text.chunks)
        return;
    // The string is turned into a text, the chunks narrow that, and emitText makes a string of
    // what remains.
    emitter.emit(OP_TEXT_OF_STRING);
    emitChunks(emitter, text);
    emitText(emitter, text, text.requested);
}

void takeWholeText(EmitContext& emitter, Expression& text)
{
    if (text.chunks)
        return;
    // Position 0 without an expression is what takesAll looks for, so no chunk instruction is
    // emitted. But chunks is no longer null, which sends the expression through the text
    // instructions all the same. One that already has chunks is left as it is, with its requested
    // type.
    text.chunks = emitter.unit.arena.make<RangeExpression>(Span{}, kind::Characters, nullptr, nullptr, uint16_t{0});
    text.requested = -type::String;
}

// --- Constants, pairs, lists

void Expression::generateDiscard(EmitContext& emitter) { discardChunks(emitter, *this); }

void LiteralExpression::generate(EmitContext& emitter)
{
    emitter.recordExpression(source);
    compiler::emitConstant(emitter, literal, produced());
    takeChunks(emitter, *this);
}

void KeptExpression::generate(EmitContext& emitter)
{
    // Reads a value that other code must already have put into the scratch slot; nothing is
    // evaluated again.
    emitter.loadCell(emitter.unit.scratchSlot(CompileUnit::ValueSlot), valueBytes);
    emitter.convert(type::Value, requested);
}

void PairExpression::generate(EmitContext& emitter)
{
    // The second half goes first, so that the first one ends up on top, where OP_PACK_WORDS
    // expects it.
    second->generate(emitter);
    first->generate(emitter);
    emitter.emit(OP_PACK_WORDS);
    emitter.recordExpression(source);
    emitter.convert(type, produced());
    takeChunks(emitter, *this);
}

void PairExpression::generateDiscard(EmitContext& emitter)
{
    // Both halves are generated in full and in the same order as above; only the packing is left
    // out, hence two values to drop.
    second->generate(emitter);
    first->generate(emitter);
    drop(emitter, 2 * valueBytes);
    discardChunks(emitter, *this);
}

void ListExpression::generate(EmitContext& emitter)
{
    generateAll(emitter, operands);
    emitter.recordExpression(source);
    makeList(emitter, operandCount(), produced());
    takeChunks(emitter, *this);
}

void ListExpression::generateDiscard(EmitContext& emitter)
{
    // No list is made at all; just the effects of the operands remain.
    discardAll(emitter, operands);
    discardChunks(emitter, *this);
}

// --- Operators

namespace {

void evaluate(OperatorExpression& node, EmitContext& emitter, ResultUse use)
{
    const auto routine = Routine(node.routine.id);
    Expression* const first = node.operands;
    // A minus sign with one operand is a subtraction from 0. Room for the result lies lowest, then
    // the 0, then x. The address pushed last skips the two numbers and so points at that room.
    if (routine == Routine::Subtract && !first->sibling) {
        // 0 - x
        reserve(emitter, numberBytes);
        emitter.emit(OP_PUSH_NUMBER_BYTE, 0);
        first->generate(emitter);
        emitter.recordExpression(node.source);
        emitter.emit(OP_PUSH_STACK_ADDRESS, 2 * numberBytes);
        callRoutine(emitter, node.routine, 0, node.type, node.produced(), use);
    } else if (node.comparesEmpty) {
        // One side is the constant empty value and gets no code; the other side alone goes to a
        // test for emptiness. If the first side isn't that constant, the second one is taken to
        // be.
        const bool isFirstEmpty = first->isConstant() && static_cast<LiteralExpression*>(first)->literal.isEmpty();
        const bool isEqual = routine == Routine::TextsEqual || routine == Routine::ValuesEqual;
        Expression* const side = isFirstEmpty ? first->sibling : first;
        side->generate(emitter);
        emitter.recordExpression(node.source);
        callRoutine(emitter, getCfun(isEqual ? Routine::IsEmpty : Routine::IsNotEmpty), valueBytes, node.type,
                    node.produced(), use);
    } else if (comparesNumbers(node)) {
        // The machine can only test for equality, so "not equal" is turned round before the result
        // is converted. A result that nobody wants is still computed and then dropped.
        emitEqual(emitter, node);
        if (routine == Routine::ValuesNotEqual)
            callRoutine(emitter, Routine::Not);
        if (use == ResultUse::Discarded)
            drop(emitter, valueBytes);
        else
            emitter.convert(node.type, node.produced());
    } else {
        callFor(emitter, node, node.routine, first, use);
    }
    // Shared by the four ways above: each has left one result in the requested form, or none if it
    // is discarded.
    finish(emitter, node, use);
}

}

void OperatorExpression::generate(EmitContext& emitter) { evaluate(*this, emitter, ResultUse::Wanted); }
void OperatorExpression::generateDiscard(EmitContext& emitter) { evaluate(*this, emitter, ResultUse::Discarded); }

// --- And, or, not
//
// Given a label for one of the two outcomes, the code jumps there and goes on behind
// itself for the other one. Else it leaves 0 or 1.

void jumpWhen(EmitContext& emitter, Expression* condition, bool outcome, CodeLabel& target)
{
    // A logical expression gets the label handed down and jumps by itself, so no 0 or 1 is made
    // just to be tested. With chunks its value is needed as text, and it takes the general way
    // below.
    if (condition->isLogical() && !condition->chunks) {
        auto* const logical = static_cast<LogicalExpression*>(condition);
        (outcome ? logical->whenTrue : logical->whenFalse) = &target;
        logical->generate(emitter);
        return;
    }
    const auto* const comparison = as<OperatorExpression>(condition);
    if (comparison && !comparison->chunks && comparesNumbers(*comparison)) {
        emitEqual(emitter, *comparison);
        // emitEqual answers "equal" only, so for "not equal" the jump is reversed instead of the
        // value: to leave when a <> b is false, the code jumps when a = b is true.
        outcome ^= comparison->routine.is(Routine::ValuesNotEqual);
    } else {
        condition->generate(emitter);
    }
    emitter.record(jumpMark, {});
    emitter.emit(outcome ? OP_JUMP_IF_TRUE : OP_JUMP_IF_FALSE, target);
}

namespace {

void emitAndOr(LogicalExpression& node, EmitContext& emitter)
{
    // True on the left settles an "or", false settles an "and"; the right side is then skipped.
    const bool deciding = node.kind == kind::Or;  // what the left side settles alone
    Expression* const left = node.operands;
    Expression* const right = left->sibling;
    if (node.whenTrue || node.whenFalse) {
        const bool outcome = node.whenTrue;
        CodeLabel& target = outcome ? *node.whenTrue : *node.whenFalse;
        CodeLabel behind;
        // If the left side settles the outcome that is asked for, it goes straight to the target,
        // otherwise behind both. "a and b", asked to jump when true: a false a goes behind, and a
        // true b jumps to the target. Asked to jump when false, either side goes to the target.
        jumpWhen(emitter, left, deciding, deciding == outcome ? target : behind);
        jumpWhen(emitter, right, outcome, target);
        emitter.place(behind);
        return;
    }
    CodeLabel isTrue, isFalse;
    // The 0 is pushed before the sides are tested and lies below them meanwhile. A false result
    // leaves it there; a true one replaces it with 1. The right side, when true, simply runs on
    // into isTrue.
    emitter.emit(OP_PUSH_BYTE, 0);
    jumpWhen(emitter, left, deciding, deciding ? isTrue : isFalse);
    jumpWhen(emitter, right, false, isFalse);
    emitter.place(isTrue);
    drop(emitter, valueBytes);
    emitter.emit(OP_PUSH_BYTE, 1);
    emitter.place(isFalse);
}

void emitNot(LogicalExpression& node, EmitContext& emitter)
{
    const bool outcome = node.whenTrue;
    CodeLabel* const target = outcome ? node.whenTrue : node.whenFalse;
    // The operand is asked for the opposite outcome and no Not is emitted: "not (a and b)", to
    // jump when true, becomes "a and b", to jump when false.
    if (target && node.operands->isLogical()) {
        jumpWhen(emitter, node.operands, !outcome, *target);
        return;
    }
    node.operands->generate(emitter);
    emitter.recordExpression(node.source);
    callRoutine(emitter, Routine::Not, valueBytes);
    if (target)
        emitter.emit(outcome ? OP_JUMP_IF_TRUE : OP_JUMP_IF_FALSE, *target);
}

}

void LogicalExpression::generate(EmitContext& emitter)
{
    emitter.recordExpression(source);
    kind == kind::Not ? emitNot(*this, emitter) : emitAndOr(*this, emitter);
    // With a label the outcome is the jump itself. Nothing is on the stack, so there is nothing to
    // convert or to take chunks of.
    if (whenTrue || whenFalse)
        return;
    emitter.convert(type, produced());
    takeChunks(emitter, *this);
}

void LogicalExpression::generateDiscard(EmitContext& emitter)
{
    if (kind == kind::Not) {
        operands->generateDiscard(emitter);
    } else {
        CodeLabel behind;
        // The left side is still tested, because it decides whether the right one runs at all.
        // Running both sides for their effects would change what the script does.
        jumpWhen(emitter, operands, kind == kind::Or, behind);
        operands->sibling->generateDiscard(emitter);
        emitter.place(behind);
    }
    discardChunks(emitter, *this);
}

// --- Built-in functions

namespace {

// The number of bytes that such a call removes is one byte of the instruction.
constexpr unsigned mostFormats = 61;

void evaluate(CallExpression& node, EmitContext& emitter, ResultUse use)
{
    const Cfun& routine = node.routine;
    const unsigned count = node.operandCount();

    if (routine.flags & CFUN_TAKES_LIST) {
        // Neither the list nor the call is made; the operands are run for their effects. This
        // returns early, so it has to deal with the chunks itself.
        if (use == ResultUse::Discarded) {
            discardAll(emitter, node.operands);
            discardChunks(emitter, node);
            return;
        }
        // The room for the result must be reserved before the operands. Once they have become one
        // list, that list is the only thing above the room, so an address one value up points at
        // it.
        const bool byAddress = routine.flags & CFUN_RESULT_BY_ADDRESS;
        if (byAddress)
            reserve(emitter, numberBytes);
        generateAll(emitter, node.operands);
        emitter.recordExpression(node.source);
        makeList(emitter, count, type::Void);
        if (byAddress)
            emitter.emit(OP_PUSH_STACK_ADDRESS, valueBytes);
        callRoutine(emitter, routine, 0, node.type, node.produced(), use);
    } else if (routine.is(Routine::TypeFormatTest)) {
        // The operands are the type, the value, then the formats. On the stack the formats come
        // first, in reverse, then their number, the value, and the type on top. Four operands thus
        // take 5 cells: two formats, the number 2, the value and the type.
        Expression* const type = node.operands;
        Expression* const value = type->sibling;
        if (count - 2 > mostFormats)
            throw CompileError{Mistake::TooManyArguments, node.source};
        pushReversed(emitter, value->sibling, Lists::Shared);
        emitter.pushSmallInteger(count - 2);
        value->generate(emitter);
        type->generate(emitter);
        emitter.recordExpression(node.source);
        callRoutine(emitter, routine, valueBytes * (count + 1), node.type, node.produced(), use);
    } else if (routine.is(Routine::ExpandString)) {
        // The count lies on top and the first operand right below it, so the routine can find the
        // operands however many there are. The count itself is the extra cell.
        pushReversed(emitter, node.operands, Lists::Shared);
        emitter.pushSmallInteger(count);
        emitter.recordExpression(node.source);
        callRoutine(emitter, routine, valueBytes * (count + 1), node.type, node.produced(), use);
    } else {
        if (routine.is(Routine::IsObject)) {
            // The object and the objects that contain it are to be made as references, without
            // looking them up. Otherwise a missing object would be searched for before the test
            // could answer.
            for (auto* object = as<ObjectExpression>(node.operands); object;
                 object = as<ObjectExpression>(object->container))
                object->byReference = true;
        }
        callFor(emitter, node, routine, node.operands, use);
    }
    finish(emitter, node, use);
}

}

void CallExpression::generate(EmitContext& emitter) { evaluate(*this, emitter, ResultUse::Wanted); }
void CallExpression::generateDiscard(EmitContext& emitter) { evaluate(*this, emitter, ResultUse::Discarded); }

// --- Objects

void ImplicitObjectExpression::generate(EmitContext& emitter)
{
    emitter.recordExpression(source);
    if (which == Implicit::Self)
        emitter.loadSelf();
    else if (which == Implicit::Target)
        emitter.loadTarget();
    else
        emitter.loadSpecial(uint8_t(which));
    // A single object from the store is all of these already.
    switch (produced()) {
    // These return before the chunks too, not just before the conversion.
    case type::FileObject:
    case type::FileObjects:
    case type::Objects:
        return;
    }
    emitter.convert(type, produced());
    takeChunks(emitter, *this);
}

namespace {

// The number of a class that only the book knows.
void pushClassNumber(EmitContext& emitter, const ObjectExpression& object)
{
    Arena& arena = emitter.unit.arena;
    Expression* book = object.container;
    // Goes outwards to the nearest book that contains the object. If the chain ends at something
    // that is no object expression, or at nothing, this book is used.
    while (const auto* const outer = as<ObjectExpression>(book)) {
        if (outer->objectClass == numberOf(ObjectClass::Book))
            break;
        book = outer->container;
    }
    if (!as<ObjectExpression>(book))
        book = arena.make<ImplicitObjectExpression>(Span{}, Implicit::ThisBook);
    // Another code may have been asked for where it contains the object.
    const int16_t requested = std::exchange(book->requested, int16_t(type::Book));
    // The two arguments of the call have to be siblings, so the name is hung behind the book for
    // the moment. The book node is still part of the tree: its sibling and its requested type must
    // be put back afterwards, or code generated from it later would be wrong.
    Expression* const next = book->sibling;
    auto* const name = arena.make<LiteralExpression>(Literal{
        .kind = Literal::Kind::Word, .source = object.source, .text = emitter.unit.compilation.text(object.source)});
    name->requested = -type::String;
    book->sibling = name;
    callWith(emitter, getCfun(Routine::ClassNumberByName), book);
    book->sibling = next;
    book->requested = requested;
}

// Pages are found by a number as well as by a name: 4 bytes, of which a number
// fills the lower half.
void pushName(EmitContext& emitter, const ObjectExpression& object)
{
    Expression* const name = object.selector.expression;
    const bool isNumber = object.objectClass == numberOf(ObjectClass::Page)
        && object.selector.by == Selector::NameOrNumber && name->requested == -type::NonZeroWord;
    // The zero goes below the number and becomes the upper half: page 5 is packed as 0x00000005.
    if (isNumber)
        emitter.emit(OP_PUSH_BYTE, 0);
    name->generate(emitter);
    if (isNumber)
        emitter.emit(OP_PACK_WORDS);
}

void pushContainer(EmitContext& emitter, const ObjectExpression& object)
{
    if (object.container) {
        object.container->generate(emitter);
        return;
    }
    // Without a container, these kinds start from special value 0 and others from 2. loadSpecial
    // may replace the latter with the window slot.
    const bool isInBook = object.kind == kind::ResourceObject || object.objectClass == numberOf(ObjectClass::Book)
        || object.objectClass == numberOf(ObjectClass::Background) || object.objectClass == numberOf(ObjectClass::Page)
        || object.objectClass == numberOf(ObjectClass::Viewer);
    emitter.loadSpecial(isInBook ? 0 : 2);
}

// Asks nobody whether the object exists.
void pushReference(EmitContext& emitter, const ObjectExpression& object)
{
    pushContainer(emitter, object);
    if (object.selector.expression)
        pushName(emitter, object);
    else
        emitter.emit(OP_PUSH_DWORD, object.selector.number);
    // The class and the way of selecting go along as plain numbers, so one routine serves them
    // all. An unknown class is passed as 0xFFFF and its name is not looked up.
    emitter.pushSmallInteger(object.objectClass == unknownClass ? 0xFFFF : object.objectClass);
    emitter.pushSmallInteger(unsigned(object.selector.by));
    emitter.recordExpression(object.source);
    callRoutine(emitter, Routine::ObjectRefMake);
}

}

void ObjectExpression::generate(EmitContext& emitter)
{
    const bool byId = selector.by == Selector::Id;
    if (byReference) {
        pushReference(emitter, *this);
        takeChunks(emitter, *this);
        return;
    }
    // A book has no container to push. Resources are kept out by their kind, even if their class
    // number is the same as that of a book.
    if (objectClass == numberOf(ObjectClass::Book) && kind != kind::ResourceObject) {
        const unsigned bytes = emitArgs(getCfun(Routine::BookByName), emitter, selector.expression);
        emitter.recordExpression(source);
        callRoutine(emitter, Routine::BookByName, bytes, produced());
        takeChunks(emitter, *this);
        return;
    }

    // The lookup routines take their arguments in this order: the container, then the name or
    // number, then the class for resources and graphics. Backgrounds and pages have routines of
    // their own and need no class.
    pushContainer(emitter, *this);
    if (selector.expression)
        pushName(emitter, *this);
    else
        emitter.pushSmallInteger(selector.number);
    Routine routine;
    if (kind == kind::ResourceObject) {
        routine = byId ? Routine::ResourceById : Routine::ResourceByName;
        emitter.pushSmallInteger(objectClass);
    } else if (objectClass == numberOf(ObjectClass::Background)) {
        routine = byId ? Routine::BackgroundById : Routine::BackgroundByName;
    } else if (objectClass == numberOf(ObjectClass::Page)) {
        routine = byId                          ? Routine::PageById
            : selector.by == Selector::Ordinal  ? Routine::PageByOrdinal
            : selector.by == Selector::Relative ? Routine::PageRelative
                                                : Routine::PageInContainer;
    } else {
        routine = byId ? Routine::GraphicById : Routine::GraphicByName;
        // Such a class has no number yet, so the code asks the book for it at run time, with the
        // container and name already on the stack.
        if (objectClass == unknownClass)
            pushClassNumber(emitter, *this);
        else
            emitter.pushSmallInteger(objectClass);
    }
    emitter.recordExpression(source);
    callRoutine(emitter, routine, 0, produced());
    takeChunks(emitter, *this);
}

void ObjectExpression::generateDiscard(EmitContext& emitter)
{
    // The lookup is still made and its result dropped. generate() has run the chunks already, so
    // they must not be discarded a second time here.
    generate(emitter);
    drop(emitter, valueBytes);
}

// --- References

void Reference::generate(EmitContext& emitter)
{
    // A target that is simply overwritten needs no old value, so no code is made here.
    if (isStoreTarget() && !chunks && !mustBeReadFirst())
        return;
    auto* const variable = as<VariableNode>(this);
    if (variable && declaredType == type::Stack && variable->readsListItem()) {
        // Without making a text of the list.
        variable->emitGet(emitter, ResultUse::Wanted);
        // The list stays a list: its index goes on top and the routine picks the one item. Further
        // down, the whole list would first have become a string.
        pushIndex(emitter, *chunks);
        emitter.recordExpression(chunks->source);
        callRoutine(emitter, Routine::StackItemGet, 0, requested);
        return;
    }
    if (chunks && isTextValue()) {
        pushObjectText(emitter, *this);
    } else {
        emitGet(emitter, ResultUse::Wanted);
        if (!chunks)
            return;
        emitter.emit(OP_TEXT_OF_STRING);
        emitChunks(emitter, *this);
    }
    // For a store target the narrowed text is left on the stack as it is, not made into a string,
    // since the store still needs the place it refers to.
    if (!isStoreTarget())
        emitText(emitter, *this, requested);
}

void Reference::generateDiscard(EmitContext& emitter)
{
    // Reading the text of an object just to throw it away is left out, though the object of a
    // contents reference is still run for its effects.
    if (!chunks || !isTextValue())
        emitGet(emitter, ResultUse::Discarded);
    else if (auto* const contents = as<ContentsReference>(this))
        contents->object->generateDiscard(emitter);
    discardChunks(emitter, *this);
}

void VariableNode::emitGet(EmitContext& emitter, ResultUse result)
{
    if (result == ResultUse::Discarded)
        return;
    if (!isStoreTarget())
        emitter.recordExpression(source);
    // The room has to lie below the value, so it is reserved before the variable is loaded.
    if (modified)
        reserve(emitter, numberBytes);
    // When an item is read, the variable must arrive as a list, whatever type is requested:
    // Reference::generate converts the item, not the list.
    const int wanted = declaredType == type::Stack && readsListItem() ? +type::Stack : produced();
    // A whole array is accepted only where an array is wanted or where pushReversed has marked the
    // variable as an argument.
    if (declaredType == type::Array && wanted != type::Array && !isArgument)
        throw CompileError{Mistake::WholeArray, source};
    loadVariable(emitter, *variable, wanted);
}

}
