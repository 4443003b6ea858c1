// The passes that go through the tree before code is generated. For each node:
// which type it asks of its operands, and what it does itself.
//
// - Operands come first, so that a node knows their types when it is checked.
// - References of a variable are recorded in the order in which the handler uses
//   it: the first one decides whether its beginning value matters.

#include "base/tables/objectclass.h"
#include "base/value/convert.h"
#include "compiler/inner/conversions.h"
#include "compiler/inner/nodes.h"
#include "compiler/inner/numbers.h"
#include "pcode/property.h"

namespace compiler {
namespace {

// The node is taken by reference because visit() may hand back another one, which then replaces it
// in the parent. Null is an operand that was left out, such as the step width of a loop.
void visitNode(Expression*& node, const Pass& pass, int expected, Use use = Use::Read)
{
    if (node)
        node = node->visit(pass, expected, use);
}

// Type: of the n-th member.
template<class Type> void visitList(Expression*& first, const Pass& pass, Type&& type)
{
    unsigned n = 0;
    for (Expression** link = &first; *link; link = &(*link)->sibling) {
        // Remembered before the visit, for a replacement such as the literal made from a pair or a
        // word doesn't know its neighbours. The link is set again afterwards, or the rest of the
        // list would be lost.
        Expression* const next = (*link)->sibling;
        *link = (*link)->visit(pass, type(n++));
        (*link)->sibling = next;
    }
}

void visitAll(Expression*& first, const Pass& pass, int type)
{
    visitList(first, pass, [type](unsigned) { return type; });
}

void visitArguments(Expression*& first, const Pass& pass, const Cfun& routine)
{
    visitList(first, pass, [&](unsigned n) { return routine.getArgType(n); });
}

void requestSlots(CompileUnit& unit, const Cfun& routine)
{
    // What such a text will use can't be seen here, so everything is requested and the finer flags
    // no longer matter.
    if (routine.flags & (CFUN_EXECUTES_TEXT | CFUN_EVALUATES_TEXT)) {
        unit.requestAllSlots();
        return;
    }
    if (routine.flags & CFUN_USES_IT)
        unit.requestIt();
    if (routine.flags & CFUN_USES_TARGET)
        unit.requestMessageSlots();
}

}

// --- Expressions

Expression::Expression(NodeClass is, Span source, Expression* operands, uint16_t kind)
    : Node(is, source, kind), operands(operands)
{
    if (!source.length)
        return;
    // Widens the span to take in the operands. An operator at 10 with length 1 and operands at 5
    // (length 3) and 14 (length 2) begins with 10 to 11; the first operand moves the start to 5,
    // the second the end to 16, which gives start 5 and length 11. A start of 0 never moves the
    // beginning.
    int start = source.start, end = source.start + source.length;
    for (const Expression* each = operands; each; each = each->sibling) {
        if (each->source.start && each->source.start < start)
            start = each->source.start;
        else if (each->source.start >= end)
            end = each->source.start + each->source.length;
    }
    this->source = {uint16_t(start), uint16_t(end - start)};
}

// One node in one pass: operands, then chunks, then the work of the pass itself. Only Resolve may
// return another node; the caller must store what comes back. The expected type is kept only in
// Check, while Scan merely looks at it.
Expression* Expression::visit(const Pass& pass, int expected, Use use)
{
    // "1 + 1 + 1 ..." fits into the parser's stack at any length, but not into ours.
    constexpr int mostNested = 2000;
    // Counts the visits that are open at this moment, not all nodes: it goes down again below, so
    // a long list of neighbours costs nothing. Level 2000 still passes, level 2001 throws.
    if (++pass.depth > mostNested)
        throw CompileError{Mistake::NestedTooDeeply, source};
    visitOperands(pass);
    // The result is dropped here, so a chunk must not replace itself when it is resolved.
    for (RangeExpression* chunk = chunks; chunk; chunk = chunk->nextChunk())
        chunk->visit(pass, -type::String);
    pass.depth--;
    switch (pass.kind) {
    case Pass::Scan:
        scan(pass.unit, expected, use);
        return this;
    case Pass::Resolve:
        return resolve(pass.unit);
    case Pass::Check:
        // Set before check(), because a keyword literal takes its type from it. What is delivered
        // is set after check(), which finds the type; a node with chunks delivers text whatever
        // its own type is.
        requested = int16_t(expected);
        check(pass.unit, use);
        delivered = chunks ? int16_t(type::String) : type;
        return this;
    }
    return this;
}

bool Expression::isSelectedText() const
{
    const auto* const reference = as<PropertyReference>(this);
    return reference && reference->property == numberOf(Property::SelectedText);
}

// Tells something only after Check, which sets the delivered type. Both signs of a type count
// alike.
bool Expression::isIntegral() const
{
    switch (std::abs(delivered)) {
    case type::Int:
    case type::PlusInt:
    case type::Word:
    case type::Dword:
    case type::Long:
        return true;
    default:
        return false;
    }
}

void Expression::emitConstant(EmitContext& emitter, int as)
{
    // The cast is unchecked: callers must have asked isConstant() first.
    compiler::emitConstant(emitter, static_cast<LiteralExpression*>(this)->literal, as);
}

void PairExpression::visitOperands(const Pass& pass)
{
    visitNode(first, pass, -type::Int);
    visitNode(second, pass, -type::Int);
}

Expression* PairExpression::resolve(CompileUnit& unit)
{
    // The tests stop at the first that fails, so x and y are read only when both were set. If
    // either side isn't a constant integer the pair stays as it is and is worked out at run time.
    int32_t x, y;
    if (!first->isConstant() || !asInteger(unit.compilation, static_cast<LiteralExpression*>(first)->literal, &x)
        || !second->isConstant() || !asInteger(unit.compilation, static_cast<LiteralExpression*>(second)->literal, &y))
        return this;
    auto* const point = unit.arena.make<LiteralExpression>(
        Literal{.kind = Literal::Kind::Point, .source = source, .number = packPoint(x, y)});
    // The new node replaces this one, and would otherwise lose the chunks that were asked of the
    // point.
    point->chunks = chunks;
    return point;
}

void ListExpression::visitOperands(const Pass& pass) { visitAll(operands, pass, type::Value); }

void SortKeyExpression::visitOperands(const Pass& pass) { visitNode(key, pass, -type::String); }

void OperatorExpression::visitOperands(const Pass& pass)
{
    // The flag comes from resolve(), which runs after the operands of that pass, so it first takes
    // effect in Check. Then both sides are asked for as script values instead of the routine's own
    // argument types.
    comparesEmpty ? visitAll(operands, pass, type::Value) : visitArguments(operands, pass, routine);
}

void OperatorExpression::scan(CompileUnit& unit, int, Use)
{
    if (routine.flags & CFUN_USES_TARGET)
        unit.requestMessageSlots();
}

Expression* OperatorExpression::resolve(CompileUnit&)
{
    switch (Routine(routine.id)) {
    case Routine::TextsEqual:
    case Routine::ValuesEqual:
    case Routine::TextsNotEqual:
    case Routine::ValuesNotEqual:
        // One constant empty side is enough, whichever it is.
        for (const Expression* side = operands; side; side = side->sibling)
            comparesEmpty |= side->isConstant() && static_cast<const LiteralExpression*>(side)->literal.isEmpty();
        break;
    default:
        break;
    }
    return this;
}

void LogicalExpression::visitOperands(const Pass& pass) { visitAll(operands, pass, -type::Bool); }

void CallExpression::visitOperands(const Pass& pass)
{
    if (routine.flags & CFUN_TAKES_LIST)
        visitAll(operands, pass, type::Value);
    else if (routine.is(Routine::TypeFormatTest))
        visitList(operands, pass, [](unsigned n) {
            return n == 0 ? -type::ValueType : n == 1 ? +type::Value : -type::String;
        });
    else
        visitArguments(operands, pass, routine);
}

void CallExpression::scan(CompileUnit& unit, int, Use) { requestSlots(unit, routine); }

void CallExpression::check(CompileUnit& unit, Use)
{
    type = routine.result;
    // AssignStatement compares this counter before and after it visits its value, and so learns
    // that a call like this lies somewhere inside, at any depth.
    if (routine.flags & CFUN_EVALUATES_TEXT)
        unit.asked++;
}

void ObjectExpression::visitOperands(const Pass& pass)
{
    const bool isBook = objectClass == numberOf(ObjectClass::Book), isPage = objectClass == numberOf(ObjectClass::Page);
    const bool byId = selector.by == Selector::Id;
    if (selector.expression) {
        // Only after this visit is the delivered type known, and the visit itself sets the
        // requested one; so the change for pages has to follow. A page selected by a number then
        // has NonZeroWord requested, one selected by a text keeps String.
        visitNode(selector.expression, pass, byId ? -type::Dword : -type::String);
        // Pages have numbers as well as names.
        if (pass.checks() && isPage && !byId && compiler::valueType(selector.expression->delivered).numeric())
            selector.expression->requested = -type::NonZeroWord;
    }
    int expected = type::ContainerObject;
    if (kind == kind::ResourceObject || objectClass == numberOf(ObjectClass::Background)
        || objectClass == numberOf(ObjectClass::Viewer))
        expected = type::Book;
    else if (isBook || isPage)
        expected = byId ? type::Book : type::BookOrBkgnd;
    visitNode(container, pass, expected);
}

void RangeExpression::visitOperands(const Pass& pass)
{
    visitNode(from, pass, -type::NonZeroWord);
    visitNode(to, pass, -type::NonZeroWord);
}

void ImplicitObjectExpression::scan(CompileUnit& unit, int, Use)
{
    if (which == Implicit::Self || which == Implicit::Target)
        unit.requestMessageSlots();
}

void LiteralExpression::check(CompileUnit& unit, Use)
{
    NumberRecord record;
    switch (literal.kind) {
    case Literal::Kind::SmallNumber:
        type = -type::Int;
        break;
    case Literal::Kind::Number:
        // The record is looked at only if the conversion succeeded. A number that can't be
        // converted, or has a fraction, counts as Number.
        type = asNumberRecord(unit.compilation, literal, &record) && record.isInteger ? -type::Long : -type::Number;
        break;
    case Literal::Kind::Integer:
        type = -type::PlusInt;
        break;
    case Literal::Kind::Point:
        type = -type::Point;
        break;
    case Literal::Kind::Text:
    case Literal::Kind::Word:
        type = -type::String;
        break;
    case Literal::Kind::Keyword:
        // A keyword has no type of its own and becomes whatever the parent asked for.
        type = requested;
        break;
    case Literal::Kind::Named:
        // This test comes before the one for negative numbers, so the constant gets its type
        // whatever its sign.
        if (literal.number == piConstant)
            type = -type::Number;
        else if (literal.number < 0)  // a key
            type = -type::Int;
        else
            type = -type::String;
        break;
    }
}

// --- References

void Reference::scan(CompileUnit&, int, Use use) { this->use = use; }

void Reference::check(CompileUnit&, Use use)
{
    this->use = use;
    // A target keeps its declared type, as that is what it can take. Subclasses must therefore set
    // declaredType before they call this, as VariableNode does.
    type = use == Use::Store ? declaredType : int16_t(storedType());
}

VariableDescriptor* VariableNode::find(CompileUnit& unit)
{
    // Success is kept, failure is not: a name that Scan didn't find is looked up again in Resolve,
    // when a later statement may have declared it.
    if (!variable)
        variable = unit.find(name);
    return variable;
}

bool VariableNode::readsListItem() const { return namesItem() && !isStoreTarget() && !chunksDone; }

bool VariableNode::namesItem() const
{
    // Exactly one item, and nothing further inside or around it: "item 3 of x" qualifies, "items 2
    // to 4 of x" and "word 1 of item 3 of x" don't. Type inference counts such a read as one of a
    // list, not of a text.
    return chunks && chunks->kind == kind::Items && !chunks->to && !chunks->sibling && (chunks->from || chunks->index);
}

void VariableNode::setType(int type)
{
    // inferTypes() calls this after Check, so the delivered type has to be worked out again here
    // in the same way as in visit().
    this->type = declaredType = int16_t(type);
    delivered = chunks ? int16_t(type::String) : this->type;
}

void VariableNode::scan(CompileUnit& unit, int expected, Use use)
{
    this->use = use;
    if (find(unit))
        return;
    // Where one of these is asked for, an unknown word is taken as a variable at once, without
    // trying it as a literal.
    switch (std::abs(expected)) {
    case type::Int:
    case type::PlusInt:
    case type::Point:
    case type::Color:
    case type::Rect:
    case type::PropObject:
    case type::ColorTable:
    case type::Word:
    case type::Number:
    case type::Dword:
    case type::RgbColor:
        variable = &unit.declareImplicitly(source);
        return;
    }
    // What is stored to must be a variable. Because of this, every target has one after Scan, and
    // Resolve never turns a target into a literal.
    if (use == Use::Store) {
        variable = &unit.declareImplicitly(source);
        return;
    }
    // Here the word could stand for its own text. That is left open until Resolve, for a store
    // further down in the handler may still make it a variable.
    switch (std::abs(expected)) {
    case type::Void:
    case type::Value:
    case type::String:
        return;
    }
    if (chunks)
        return;
    // A word of the type's own vocabulary, like "left" where an alignment is asked
    // for, means that.
    ENVPACKET* const packet = unit.compilation.values();
    VALUE value = makeValue(unit.compilation, {.kind = Literal::Kind::Word, .source = source, .text = name});
    literalAllowed = VALUEas(packet, uint16_t(compiler::valueType(expected).code), &value, value);
    if (!literalAllowed) {
        // The conversion was only a trial. Its failure means that the word is a variable, so the
        // error it left must not count.
        packet->severity = 0;
        variable = &unit.declareImplicitly(source);
    }
}

Expression* VariableNode::resolve(CompileUnit& unit)
{
    if (find(unit))
        return this;
    // The word is still unknown after the whole Scan. It becomes a literal if the trial in scan()
    // succeeded or the unit permits such words; if not it is declared, and later uses of the name
    // find that variable.
    if (!literalAllowed && !unit.literalWords) {
        variable = &unit.declareImplicitly(source);
        return this;
    }
    auto* const word =
        unit.arena.make<LiteralExpression>(Literal{.kind = Literal::Kind::Word, .source = source, .text = name});
    word->chunks = chunks;
    return word;
}

void VariableNode::check(CompileUnit& unit, Use use)
{
    // The variable can't be null here: Resolve found it, declared it or put a literal in place of
    // this node. Its type is copied first because Reference::check() reads declaredType.
    declaredType = find(unit)->type;
    Reference::check(unit, use);
    // Filled anew on each check, so whoever adds to it, as AssignStatement does with the copied
    // variable, must do so after the visit.
    entry = {.node = this,
             .type = int16_t(produced()),
             .store = isStoreTarget(),
             .forcesValue = byReference,
             .readsListItem = readsListItem()};
    unit.addReference(*variable, entry);
}

void SystemPropertyReference::scan(CompileUnit& unit, int, Use use)
{
    this->use = use;
    if (isStoreTarget())
        unit.requestMessageSlots();
}

bool PropertyReference::isTextAttribute() const
{
    // The same property counts as a text attribute or not, depending on the object it is asked of.
    switch (property) {
    case numberOf(Property::FontFace):
    case numberOf(Property::FontSize):
    case numberOf(Property::FontStyle):
    case numberOf(Property::StrokeColor):
    case numberOf(Property::RgbStroke):
    case numberOf(Property::Graphic):
        return object->isTextValue();
    default:
        return false;
    }
}

void PropertyReference::visitOperands(const Pass& pass)
{
    // A plain store may go to type::Objects. As soon as the old value is needed too, for a change
    // in place or to replace a chunk, PropObject is asked for as in a read.
    visitNode(object, pass, !isStoreTarget() || mustBeReadFirst() || chunks ? type::PropObject : type::Objects);
}

void PropertyReference::scan(CompileUnit& unit, int, Use use)
{
    this->use = use;
    if (isStoreTarget())
        unit.requestMessageSlots();
}

void ContentsReference::visitOperands(const Pass& pass)
{
    visitNode(object, pass, !isStoreTarget() || mustBeReadFirst() || chunks ? type::Textish : type::FileObjects);
}

void ContentsReference::scan(CompileUnit& unit, int, Use use)
{
    this->use = use;
    if (isStoreTarget())
        unit.requestMessageSlots();
}

void UserPropertyReference::visitOperands(const Pass& pass)
{
    visitNode(object, pass, isStoreTarget() ? type::FileObjects : type::FileObject);
    if (pass.checks()) {
        // Must precede the visit of the operands, whose check() copies the mark into the
        // variable's reference, and there it keeps inference from giving the variable a native
        // type. Only an argument that is itself a variable is marked: x, but not x + 1.
        for (Expression* argument = operands; argument; argument = argument->sibling) {
            if (auto* const variable = as<VariableNode>(argument))
                variable->byReference = true;
        }
    }
    visitAll(operands, pass, type::Value);
}

void UserPropertyReference::scan(CompileUnit& unit, int, Use use)
{
    this->use = use;
    unit.requestMessageSlots();
}

void UserPropertyReference::check(CompileUnit& unit, Use use)
{
    // Counts for reads and stores alike, so that an assignment notices it inside its value.
    unit.asked++;
    if (use == Use::Store)
        unit.requestScratch(CompileUnit::UserPropertySlot);
    Reference::check(unit, use);
}

void SpecialReference::scan(CompileUnit& unit, int, Use use)
{
    this->use = use;
    if (kind == kind::It)
        unit.requestIt();
}

void ElementReference::visitOperands(const Pass& pass)
{
    visitNode(array, pass, type::Array);
    visitAll(operands, pass, -type::NonZeroWord);
}

void ElementReference::check(CompileUnit& unit, Use use)
{
    if (use == Use::Store)
        unit.requestScratch(CompileUnit::ElementSlot);
    Reference::check(unit, use);
}

// --- Statements

bool visitStatements(Statement* list, const Pass& pass)
{
    // Statements behind a return are visited as well, since each pass has work to do on them; the
    // result only says whether one of them is sure to leave the handler. An empty list gives
    // false.
    bool returns = false;
    for (; list; list = list->following)
        returns |= list->visit(pass);
    return returns;
}

void generateStatements(Statement* list, EmitContext& emitter)
{
    for (; list; list = list->following)
        list->generate(emitter);
}

bool PlainStatement::visit(const Pass& pass)
{
    // Behind the place to go to stands a password, which the routine doesn't get.
    visitList(operands, pass,
              [&](unsigned n) { return n && routine.is(Routine::Go) ? -type::String : routine.getArgType(n); });
    if (pass.kind == Pass::Scan)
        requestSlots(pass.unit, routine);
    return false;
}

AssignStatement::AssignStatement(Span source, uint16_t kind, Reference* target, Expression* value, uint16_t modifier,
                                 Expression* third)
    : Statement(nodeClass, source, nullptr, kind), modifier(modifier), target(target), value(value), third(third)
{
    // Fixes which types go in and out. A put returns early with none set, as visit() derives them
    // from target and value. Pop returns early too, because it doesn't need the old content; the
    // kinds that reach the end do, and mark the target as also read.
    switch (kind) {
    case kind::Put:
        return;
    case kind::Increment:
    case kind::Decrement:
        valueWanted = readType = storeType = -type::Number;
        break;
    case kind::Push:
        valueWanted = type::Value;
        readType = storeType = type::Stack;
        break;
    case kind::Pop:
        valueWanted = storeType = type::Value;
        return;
    default:  // format
        valueWanted = -type::String;
        readType = storeType = type::Value;
    }
    target->alsoRead = true;
}

bool AssignStatement::visit(const Pass& pass)
{
    int wanted = valueWanted, stored = storeType;
    // Text is what goes into a chunk. It is also kept in the member, so that it holds after this
    // visit.
    if (pass.checks() && isChunkStore() && !valueWanted)
        wanted = valueWanted = -type::String;
    // The value is asked for in the type of the target, to spare a conversion. In Scan the target
    // may not be declared yet, and then its declaredType serves.
    if (isPlainPut() && !valueWanted) {
        const auto* const variable =
            target->isVariable() ? static_cast<VariableNode*>(target)->find(pass.unit) : nullptr;
        wanted = variable ? variable->type : target->declaredType;
    }
    // If the counter has moved after the visit, the value contains a call that evaluates text or
    // reads a user property. With a target whose old content is needed, the value then gets a
    // scratch slot, and for all but non-system variables it is marked to come first.
    const unsigned asked = pass.unit.asked;
    visitNode(value, pass, wanted);
    if (pass.checks() && asked != pass.unit.asked && (modifier || target->mustBeReadFirst())) {
        const auto* const variable = as<VariableNode>(target);
        valueComesFirst = !variable || variable->variable->isSystem();
        pass.unit.requestScratch(CompileUnit::ValueSlot);
    }
    if (pass.checks() && isChunkStore() && !modifiesChunk()) {
        stored = type::String;
        readType = -type::String;
    } else if (pass.checks() && isPlainPut()) {
        // The target is told what really arrives, not what was wished for; this is known only now
        // that the value has been checked.
        stored = value->delivered;
    }
    // After the value, as the handler does it: in "put x + 1 into x" the read of x is recorded
    // before the store, so x counts as used with its beginning value. The result can be dropped,
    // since a target isn't replaced.
    target->visit(pass, stored, Use::Store);
    if (pass.checks() && isChunkStore())
        target->requested = -type::String;
    // A value whose type isn't known yet, because it is a variable itself. After "put a into b"
    // inference looks up what a can hold and passes it on to b.
    if (pass.checks() && isPlainPut() && stored == type::Void && target->isVariable() && value->isVariable())
        static_cast<VariableNode*>(target)->entry.copied = static_cast<VariableNode*>(value)->variable;
    visitNode(third, pass, -type::String);
    return false;
}

bool JumpStatement::visit(const Pass& pass)
{
    if (kind == kind::Return)
        visitNode(value, pass, type::Value);
    else if (kind == kind::BreakStep || kind == kind::ContinueStep)
        visitNode(value, pass, -type::Number, Use::Store);
    // Both leave the handler. The other jumps only leave or repeat a loop, so code behind it can
    // still be reached.
    return kind == kind::Return || kind == kind::BreakSystem;
}

bool GetStatement::visit(const Pass& pass)
{
    visitNode(operands, pass, type::Value);
    return false;
}

bool SendStatement::visit(const Pass& pass)
{
    visitNode(window, pass, type::Window);
    visitNode(target, pass, type::PropObject);
    visitAll(operands, pass, type::Value);
    visitNode(message, pass, -type::String);
    if (pass.kind == Pass::Scan)
        pass.unit.requestMessageSlots();
    return false;
}

bool ClearStatement::visit(const Pass& pass)
{
    if (operands->isReference()) {
        auto* const target = static_cast<Reference*>(operands);
        // Set before the visit, during which the variable's check() asks whether it reads a list
        // item.
        target->chunksDone |= pass.checks() && target->isVariable();
        target->visit(pass, -type::String, Use::Store);
    } else {
        visitNode(operands, pass, type::Selectable);
    }
    if (pass.kind == Pass::Scan)
        pass.unit.requestMessageSlots();
    return false;
}

bool SelectStatement::visit(const Pass& pass)
{
    if (routine.is(Routine::SelectAllOfKind))
        visitAll(operands, pass, -type::Word);
    else
        visitArguments(operands, pass, routine);
    if (pass.kind == Pass::Scan)
        pass.unit.requestMessageSlots();
    return false;
}

bool InsertStatement::visit(const Pass& pass)
{
    visitNode(inserted, pass, type::Value);
    destination->visit(pass, -type::String, Use::Store);
    return false;
}

bool ForwardStatement::visit(const Pass& pass)
{
    if (pass.kind == Pass::Scan)
        pass.unit.requestMessageSlots();
    return false;
}

bool PopStatement::visit(const Pass& pass)
{
    if (pass.checks())
        pass.unit.requestScratch(CompileUnit::PopSlot);
    // Both the list and the place for its value are stored to, the list first. With chunks either
    // of them is a piece of text and is treated as one.
    stack->visit(pass, stack->chunks ? -type::String : +type::Stack, Use::Store);
    target->visit(pass, target->chunks ? -type::String : +type::Value, Use::Store);
    return false;
}

bool DrawStatement::visit(const Pass& pass)
{
    visitAll(operands, pass, -type::Point);
    if (pass.kind == Pass::Scan)
        pass.unit.requestMessageSlots();
    return false;
}

bool SortStatement::visit(const Pass& pass)
{
    visitNode(first, pass, -type::Word);
    visitNode(last, pass, -type::Word);
    visitAll(operands, pass, -type::String);
    // Only in Check, or every pass would take new slots and waste those of the one before.
    if (pass.checks()) {
        for (int& slot : slots)
            slot = pass.unit.emitter.allocateBlock(4);
    }
    return false;
}

bool ArrayDeclStatement::visit(const Pass& pass)
{
    visitAll(operands, pass, -type::NonZeroWord);
    return false;
}

bool WindowMessageStatement::visit(const Pass& pass)
{
    visitNode(message, pass, -type::Dword);
    visitNode(target, pass, type::PropObject);
    return false;
}

bool DllFunctionDecl::visit(const Pass&) { return false; }

bool LinkDllStatement::visit(const Pass& pass)
{
    visitNode(library, pass, -type::String);
    return false;
}

// --- Blocks

bool BlockStatement::visitBody(const Pass& pass)
{
    // The scope is open just for the body. Conditions, windows and limits are visited by the
    // callers outside it, so they don't see names declared in the block.
    pass.unit.push(&scope);
    const bool returns = visitStatements(body, pass);
    pass.unit.pop(&scope);
    return returns;
}

void BlockStatement::generateBody(EmitContext& emitter)
{
    // The same scope as in the passes, so that names mean the same while code is generated.
    emitter.unit.push(&scope);
    generateStatements(body, emitter);
    emitter.unit.pop(&scope);
}

// A handler of kind ToGet must return on every path, or it is refused, except in the command
// window. An "if" whose two branches return is enough; without the second branch it isn't. The
// body is visited first in the condition, so that the visit happens for all kinds.
bool HandlerNode::visit(const Pass& pass)
{
    // A loop counts for what its body does, although it may not run at all.
    if (!visitBody(pass) && kind == kind::ToGet && !pass.unit.isCommandWindow())
        throw CompileError{Mistake::GetWithoutReturn, source};
    return false;
}

bool IfStatement::visit(const Pass& pass)
{
    const auto visitBranch = [&](Statement* branch) {
        pass.unit.push(nullptr);
        const bool returns = visitStatements(branch, pass);
        pass.unit.pop(nullptr);
        return returns;
    };
    visitNode(condition, pass, -type::Bool);
    const bool thenReturns = visitBranch(body);
    // The visit must stand on the left: behind && it would be skipped whenever the first branch
    // doesn't return, and its variables would never be scanned or checked.
    return visitBranch(otherwise) && thenReturns;
}

bool LoopStatement::visit(const Pass& pass)
{
    // The condition of a "while" is visited before the body, that of the other loops after it, in
    // the order in which they run. This decides whether a variable is first read or first stored.
    if (isWhile())
        visitNode(condition, pass, -type::Bool);
    const bool returns = visitBody(pass);
    if (!isWhile())
        visitNode(condition, pass, -type::Bool);
    return returns;
}

bool StepStatement::visit(const Pass& pass)
{
    visitNode(from, pass, -type::Number);
    visitNode(to, pass, -type::Number);
    visitNode(by, pass, -type::Number);
    // Until Check the types of the limits aren't known, and the counter passes for an integer.
    int counter = -type::Long;
    if (pass.checks()) {
        EmitContext& emitter = pass.unit.emitter;
        // One limit that isn't integral makes the whole loop real. From 1 to 10 by 0.5 takes 16
        // bytes each for end and width and 4 for the direction; from 1 to 10 without a width takes
        // only 4 for the end.
        const bool isReal = !from->isIntegral() || !to->isIntegral() || (by && !by->isIntegral());
        const unsigned bytes = isReal ? 16 : 4;
        if (isReal)
            counter = -type::Number;
        toSlot = emitter.allocateBlock(bytes);
        // A constant integer width needs no slots, as its value and sign are known while
        // compiling.
        if (by && (isReal || !by->isConstant())) {
            bySlot = emitter.allocateBlock(bytes);
            directionSlot = emitter.allocateBlock(4);
        }
    }
    // Behind the limits, which may read the same variable before the loop sets it.
    variable->visit(pass, counter, Use::Store);
    return visitBody(pass);
}

bool ConditionsStatement::visit(const Pass& pass)
{
    pass.unit.push(&scope);
    // Starts as true and stays so only if each clause returns. The operator &= doesn't stop early,
    // so all clauses are visited. Without an "else" the empty list below gives false, for then no
    // clause may apply.
    bool returns = true;
    for (Statement* clause = body; clause; clause = clause->following)
        returns &= clause->visit(pass);
    returns &= visitStatements(otherwise, pass);
    pass.unit.pop(&scope);
    return returns;
}

bool WhenClause::visit(const Pass& pass)
{
    visitNode(condition, pass, -type::Bool);
    // Without statements it shares those of the next clause.
    return visitBody(pass) || !body;
}

bool SpoolerBlock::visit(const Pass& pass)
{
    if (pass.kind == Pass::Scan)
        pass.unit.requestMessageSlots();
    return visitBody(pass);
}

bool InBlock::visit(const Pass& pass)
{
    visitNode(window, pass, type::Window);
    if (pass.kind == Pass::Scan)
        pass.unit.requestMessageSlots();
    if (pass.checks())
        scope.savedSlot = pass.unit.emitter.allocateBlock(4);
    return visitBody(pass);
}

bool PrefixedBlock::visit(const Pass& pass)
{
    visitNode(argument, pass, -type::Dword);
    return visitBody(pass);
}

// --- Functions of outside libraries

DllFunctionDecl::DllFunctionDecl(Compilation& compilation, Span source, uint16_t kind, Span name, Span other,
                                 uint16_t returnType, std::span<const uint16_t> parameters)
    : Statement(nodeClass, source),
      name(compilation.text(kind ? other : name)),
      byOrdinal(kind == 2),
      returnType(returnType),
      parameters(parameters)
{
    // With a kind the two names change places: the member name comes from the other span and the
    // first span becomes the alias.
    if (kind)
        alias = compilation.text(name);
    if (byOrdinal) {
        // The digits are taken from the member, not from the parameter of the same name, which is
        // a span. "23" gives 2, then 2 * 10 + 3 = 23.
        for (const char c : this->name) {
            if (c < '0' || c > '9')
                break;
            ordinal = uint16_t(ordinal * 10 + (c - '0'));
        }
        // Zero is accepted only when it was written as such: "0" passes, a text that doesn't begin
        // with a digit is a syntax error.
        if (!ordinal && !this->name.starts_with('0'))
            throw CompileError{Mistake::Syntax, other};
    }
    constexpr int noReturnType = 8, mostParameters = 31;
    if (returnType == noReturnType)
        throw CompileError{Mistake::Syntax, source};
    // 31 parameters still pass, 32 don't.
    if (parameters.size() > mostParameters)
        throw CompileError{Mistake::TooManyArguments, source};
}

}
