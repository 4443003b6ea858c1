// Makes the nodes of the tree, and takes each unit from its tree to its code.

#include "compiler/inner/tree.h"

namespace compiler {

namespace {

Expression* link(Expressions list)
{
    for (size_t n = 0; n < list.size(); n++)
        list[n]->sibling = n + 1 < list.size() ? list[n + 1] : nullptr;
    return list.empty() ? nullptr : list[0];
}

Statement* link(Statements list)
{
    for (size_t n = 0; n < list.size(); n++)
        list[n]->following = n + 1 < list.size() ? list[n + 1] : nullptr;
    return list.empty() ? nullptr : list[0];
}

Reference* place(Expression* node)
{
    if (!node->isReference())
        throw CompileError{Mistake::NotAssignable, node->source};
    return static_cast<Reference*>(node);
}

// The type in which to compare comes in front of the two sides.
const Cfun& comparison(uint16_t kind, const Expression* type)
{
    // Equal, not equal, less, not greater
    static constexpr Routine asText[] = {Routine::TextsEqual, Routine::TextsNotEqual, Routine::TextsLess,
                                         Routine::TextsNotGreater};
    static constexpr Routine asNumber[] = {Routine::ValuesEqual, Routine::ValuesNotEqual, Routine::NumbersLess,
                                           Routine::NumbersNotGreater};
    static constexpr Routine asDate[] = {Routine::DatesEqual, Routine::DatesNotEqual, Routine::DatesLess,
                                         Routine::DatesNotGreater};
    static constexpr Routine asName[] = {Routine::NamesEqual, Routine::NamesNotEqual, Routine::NamesLess,
                                         Routine::NamesNotGreater};

    const int which = kind == kind::Equal ? 0 : kind == kind::NotEqual ? 1 : kind == kind::Less ? 2 : 3;
    switch (int16_t(static_cast<const LiteralExpression*>(type)->literal.number)) {
    case -type::String:
        return getCfun(asText[which]);
    case type::Date:
        return getCfun(asDate[which]);
    case type::String:
        return getCfun(asName[which]);
    default:
        return getCfun(asNumber[which]);
    }
}

constexpr bool isComparison(uint16_t kind)
{
    return kind == kind::Equal || kind == kind::NotEqual || kind == kind::Less || kind == kind::LessOrEqual;
}

// --- Arguments of functions that a script may leave out

struct Default {
    enum Kind : uint8_t { None, Integer, Keyword, Null, ThisWindow, FromType };

    Kind kind = None;
    int16_t number = 0;  // of a keyword: its value
    uint8_t keywordClass = 0;
};

constexpr Default zero{Default::Integer, 0}, minusOne{Default::Integer, -1}, two{Default::Integer, 2};
constexpr Default omitted{Default::Keyword, 1, 1}, keyword0{Default::Keyword, 0, 128},
    keyword1{Default::Keyword, 1, 128};
constexpr Default noObject{Default::Null}, thisWindow{Default::ThisWindow}, fromType{Default::FromType};

constexpr uint16_t any = 65535, all = 0;

struct ArgumentRule {
    Routine function;
    uint16_t fewest, most;     // all: as many as the function has
    Default defaults[4] = {};  // of the arguments behind the fewest
};

constexpr ArgumentRule argumentRules[] = {
    {Routine::Round, 1, all, {zero}},
    {Routine::ObjectFromPoint, 1, all, {thisWindow}},
    {Routine::IsType, 2, all},
    {Routine::TypeFormatTest, 3, any},
    {Routine::Nper, 3, all, {zero, keyword0}},
    {Routine::Pmt, 3, all, {zero, keyword0}},
    {Routine::Pv, 3, all, {zero, keyword0}},
    {Routine::Fv, 3, all, {zero, keyword0}},
    {Routine::Rate, 3, all, {zero, keyword0, minusOne}},
    {Routine::Npv, 2, all, {keyword0}},
    {Routine::Irr, 1, all, {minusOne}},
    {Routine::Ppmt, 4, all, {zero, keyword0}},
    {Routine::Ipmt, 4, all, {zero, keyword0}},
    {Routine::Ddb, 4, all, {two}},
    {Routine::PlaySound, 1, 2, {keyword0}},
    {Routine::CreateAutoObject, 1, all, {noObject}},
    {Routine::CallMCI, 1, all, {fromType}},
    {Routine::ImageCommand, 1, all, {fromType}},
    {Routine::MixerCommand, 1, all, {fromType}},
    {Routine::ExpandString, 1, 100},
    {Routine::ChooseResourceEx, 3, all, {omitted, omitted, keyword1, keyword1}},
    {Routine::CreateResource, 1, 2, {omitted}},
    {Routine::GetVlConfigVar, 2, all, {omitted, omitted}},
    {Routine::SetVlConfigVar, 3, all, {omitted, omitted}},
    {Routine::GetConfigVar, 2, all, {omitted, omitted}},
    {Routine::SetConfigVar, 3, all, {omitted, omitted}},
};

ArgumentRule argumentRule(const Cfun& routine)
{
    const auto declared = uint16_t(routine.getArgCount());
    if (routine.flags & CFUN_TAKES_LIST)
        return {{}, 1, any, {}};
    if (routine.allowsOmittedArgs())
        return {{}, 2, declared, {}};
    for (ArgumentRule rule : argumentRules) {
        if (routine.is(rule.function)) {
            rule.most = rule.most == all ? declared : rule.most;
            return rule;
        }
    }
    return {{}, declared, declared, {}};
}

}

// --- Units

void SyntaxTree::beginHandler(Span header, uint16_t kind, Span name)
{
    compilation_.open(1).root = make<HandlerNode>(header, kind, compilation_.text(name));
}

void SyntaxTree::endHandler(Statements body, Span end)
{
    HandlerNode* const handler = handlerOf(*compilation_.unit);
    handler->body = link(body);
    handler->end = end;
    finish(handler, nullptr, {handler->source.start, uint16_t(end.start + end.length - handler->source.start)});
}

void SyntaxTree::beginStatements() { compilation_.open(2); }

void SyntaxTree::endStatements(Statements body)
{
    const bool wrapped = compilation_.flags & COMPILE_WRAP;
    wrapped ? wrap(link(body)) : finish(link(body), nullptr, {0, uint16_t(compilation_.source.size())});
}

void SyntaxTree::beginExpression() { compilation_.open(3); }

void SyntaxTree::endExpression(Expression* root)
{
    if (!(compilation_.flags & COMPILE_WRAP))
        finish(nullptr, root, {0, uint16_t(compilation_.source.size())});
    else if (compilation_.unit->isCommandWindow())
        wrap(assignStatement({}, kind::Put, 0, specialReference({}, kind::CommandWindow), root, nullptr));
    else
        wrap(jumpStatement({}, kind::Return, root));
}

// Makes a handler of a text, for callers that run it like one.
void SyntaxTree::wrap(Statement* body)
{
    CompileUnit& unit = *compilation_.unit;
    const bool answers = (unit.flags & COMPILE_MODE) == 3 || unit.isCommandWindow();
    auto* const handler = make<HandlerNode>(Span{}, answers ? kind::ToGet : kind::ToHandle, "Dummy");
    handler->body = body;
    unit.root = handler;
    finish(handler, nullptr, {0, uint16_t(compilation_.source.size())});
}

// A handler, statements, or a value.
void SyntaxTree::finish(Statement* body, Expression* value, Span source)
{
    CompileUnit& unit = *compilation_.unit;
    HandlerNode* const handler = handlerOf(unit);

    // What declarations have to do comes before anything else.
    if (unit.pending) {
        Statement*& first = handler ? handler->body : body;
        auto* last = static_cast<Statement*>(unit.pending);
        while (last->following)
            last = last->following;
        last->following = first;
        first = static_cast<Statement*>(unit.pending);
    }

    // A text of the command window answers It, whether it uses it or not.
    if (unit.isCommandWindow())
        unit.emitter.ensureIt();

    for (const Pass::Kind kind : {Pass::Scan, Pass::Resolve, Pass::Check}) {
        const Pass pass{kind, unit};
        visitStatements(body, pass);
        if (value)
            value = value->visit(pass, type::Value);
    }
    inferTypes(unit);
    allocateVariables(unit);
    checked(unit, body, value);

    EmitContext& emitter = unit.emitter;
    if (emitter.inHandler)
        initialiseVariables(unit);
    generateStatements(body, emitter);
    if (value)
        value->generate(emitter);
    if (emitter.inHandler)
        emitter.resume(compilation_.running->resume);

    const int commandWindow = unit.isCommandWindow() ? 64 : 0;
    if ((unit.flags & COMPILE_MODE) == 1)
        emitter.finishHandler(handler->name, uint8_t(handler->handlerKind() + commandWindow), source);
    else if (commandWindow)
        emitter.finishHandler("CmdWindow", uint8_t(1 + commandWindow), source);
    else
        emitter.finishHandler("<Execute/Evaluate body>", 0, source);
    // A text that doesn't compile leaves the running handler as it was.
    if (emitter.inHandler)
        keepVariables(unit);
    compilation_.close();
}

// --- Names

void SyntaxTree::declare(const VariableDescriptor& variable, Expressions dimensions, Passing passing)
{
    CompileUnit& unit = *compilation_.unit;
    Expression* const bounds = link(dimensions);
    VariableDescriptor described = variable;
    described.dimensions = bounds;
    VariableDescriptor& added = unit.variables.add(unit.emitter, described);
    if (passing == Passing::NewValue)
        unit.variables.putFirst(added);

    const bool isParameter = added.storage == Storage::Parameter;
    if (!added.isArray() && (!isParameter || added.type == type::Value))
        return;
    Statement* const declaration = make<ArrayDeclStatement>(added, bounds, passing == Passing::ByReference);
    auto* last = static_cast<Statement*>(unit.pending);
    if (!last) {
        unit.pending = declaration;
        return;
    }
    while (last->following)
        last = last->following;
    last->following = declaration;
}

const VariableDescriptor* SyntaxTree::findVariable(Span name)
{
    return compilation_.unit->find(compilation_.text(name));
}

// --- Expressions

Expression* SyntaxTree::textLiteral(Span span, LiteralType type)
{
    const std::string_view text = compilation_.text(span);
    if (type == LiteralType::Quoted)
        return make<LiteralExpression>(compiler::textLiteral(arena_, text, span));
    return make<LiteralExpression>(Literal{.kind = Literal::Kind(type), .source = span, .text = text});
}

Expression* SyntaxTree::integerLiteral(Span span, int32_t value)
{
    return make<LiteralExpression>(Literal{.kind = Literal::Kind::Integer, .source = span, .number = value});
}

Expression* SyntaxTree::keywordLiteral(Span span, uint16_t value, uint16_t keywordClass)
{
    return make<LiteralExpression>(Literal{
        .kind = Literal::Kind::Keyword, .source = span, .number = int32_t(value | uint32_t{keywordClass} << 16)});
}

Expression* SyntaxTree::constantLiteral(Span span, int16_t constant)
{
    return make<LiteralExpression>(Literal{.kind = Literal::Kind::Named, .source = span, .number = constant});
}

Expression* SyntaxTree::pairExpression(Span span, Expression* x, Expression* y)
{
    return make<PairExpression>(span, x, y);
}

Expression* SyntaxTree::listExpression(Span span, Expressions items) { return make<ListExpression>(span, link(items)); }

Expression* SyntaxTree::sortKeyExpression(Span span, uint16_t order, uint16_t type, Expression* key)
{
    return make<SortKeyExpression>(span, order, type, key);
}

Expression* SyntaxTree::operatorExpression(Span span, uint16_t kind, Expressions operands)
{
    if (isComparison(kind))
        return make<OperatorExpression>(span, kind, comparison(kind, operands[0]), link(operands.subspan(1)));
    const CallEnviron* const environ = FindTokenEnviron(kind);
    if (!environ || !environ->routine)
        throw CompileError{Mistake::Internal, span};
    return make<OperatorExpression>(span, kind, *environ->routine, link(operands));
}

Expression* SyntaxTree::logicalExpression(Span span, uint16_t kind, Expressions operands)
{
    return make<LogicalExpression>(span, kind, link(operands));
}

Expression* SyntaxTree::callExpression(Span span, Routine function, Expressions arguments)
{
    if (function == Routine::IsType && arguments.size() > 2)
        function = Routine::TypeFormatTest;
    const Cfun& routine = getCfun(function);
    const ArgumentRule rule = argumentRule(routine);

    Expression* const first = link(arguments);
    Expression* last = first ? arguments.back() : nullptr;
    const size_t given = arguments.size();
    for (size_t n = given; given >= rule.fewest && n - rule.fewest < std::size(rule.defaults) && n < rule.most; n++) {
        const Default& value = rule.defaults[n - rule.fewest];
        Expression* added = nullptr;
        switch (value.kind) {
        case Default::Integer:
            added = integerLiteral({}, value.number);
            break;
        case Default::Keyword:
            added = keywordLiteral({}, uint16_t(value.number), value.keywordClass);
            break;
        case Default::Null:
            added = constantLiteral({}, nullConstant);
            break;
        case Default::ThisWindow:
            added = implicitObjectExpression({}, Implicit::ThisWindow);
            break;
        case Default::None:
        case Default::FromType:
            break;
        }
        if (added)
            last = last->sibling = added;
    }
    auto* const call = make<CallExpression>(span, routine, first);
    if (given < rule.fewest)
        throw CompileError{Mistake::TooFewArguments, call->source};
    if (given > rule.most)
        throw CompileError{Mistake::TooManyArguments, call->source};
    return call;
}

Expression* SyntaxTree::objectExpression(Span span, uint16_t kind, uint16_t objectClass, const ObjectSelector& selector,
                                         Expression* container)
{
    return make<ObjectExpression>(span, kind, objectClass, selector, container);
}

Expression* SyntaxTree::implicitObjectExpression(Span span, Implicit which)
{
    return make<ImplicitObjectExpression>(span, which);
}

Expression* SyntaxTree::rangeExpression(Span span, uint16_t kind, Expression* from, Expression* to, uint16_t index)
{
    return make<RangeExpression>(span, kind, from, to, index);
}

void SyntaxTree::appendChunk(Expression* text, Expression* chunk)
{
    auto* const range = static_cast<RangeExpression*>(chunk);
    if (!text->chunks) {
        text->chunks = range;
        return;
    }
    Expression* last = text->chunks;
    while (last->sibling)
        last = last->sibling;
    last->sibling = range;
}

// --- References

Expression* SyntaxTree::variableReference(Span name) { return make<VariableNode>(name, compilation_.text(name)); }

Expression* SyntaxTree::systemPropertyReference(Span span, uint16_t number)
{
    return make<SystemPropertyReference>(span, number);
}

Expression* SyntaxTree::propertyReference(Span span, uint16_t property, Expression* object)
{
    return make<PropertyReference>(span, property, object);
}

Expression* SyntaxTree::contentsReference(Span span, Expression* object)
{
    return make<ContentsReference>(span, object);
}

Expression* SyntaxTree::userPropertyReference(Span span, Span name, Expressions arguments, Expression* object)
{
    return make<UserPropertyReference>(span, compilation_.text(name), link(arguments), object);
}

Expression* SyntaxTree::specialReference(Span span, uint16_t kind) { return make<SpecialReference>(span, kind); }

Expression* SyntaxTree::elementReference(Span span, Expression* array, Expressions indexes)
{
    return make<ElementReference>(span, *static_cast<VariableNode*>(array)->find(*compilation_.unit), array,
                                  link(indexes));
}

// --- Statements

Statement* SyntaxTree::statement(Span span, uint16_t kind, Expressions operands)
{
    return make<PlainStatement>(span, kind, link(operands));
}

Statement* SyntaxTree::commandStatement(Span span, uint16_t kind, Expressions operands)
{
    return make<CommandStatement>(span, kind, link(operands));
}

Statement* SyntaxTree::assignStatement(Span span, uint16_t kind, uint16_t modifier, Expression* target,
                                       Expression* source, Expression* third)
{
    return make<AssignStatement>(span, kind, modifier, place(target), source, third);
}

Statement* SyntaxTree::jumpStatement(Span span, uint16_t kind, Expression* value)
{
    return make<JumpStatement>(span, kind, value);
}

Statement* SyntaxTree::getStatement(Span span, Expression* value) { return make<GetStatement>(span, value); }

Statement* SyntaxTree::sendStatement(Span span, uint16_t kind, const Message& message)
{
    Expression* const name = message.name ? textLiteral(*message.name, LiteralType::Word) : message.computedName;
    return make<SendStatement>(span, kind, name, !message.name, message, link(message.arguments));
}

Statement* SyntaxTree::clearStatement(Span span, Expression* what) { return make<ClearStatement>(span, what); }

Statement* SyntaxTree::selectStatement(Span span, uint16_t kind, bool flag, Expressions operands)
{
    return make<SelectStatement>(span, kind, flag, link(operands));
}

Statement* SyntaxTree::insertStatement(Span span, uint16_t position, Expression* destination, Expression* inserted)
{
    return make<InsertStatement>(span, position, place(destination), inserted);
}

Statement* SyntaxTree::forwardStatement(Span span, uint16_t kind) { return make<ForwardStatement>(span, kind); }

Statement* SyntaxTree::popStatement(Span span, uint16_t position, Expression* stack, Expression* target)
{
    return make<PopStatement>(span, position, place(stack), place(target));
}

Statement* SyntaxTree::drawStatement(Span span, uint16_t shape, uint16_t keys, Expressions points)
{
    return make<DrawStatement>(span, shape, keys, link(points));
}

Statement* SyntaxTree::sortStatement(Span span, Expression* first, Expression* last, Expressions keys)
{
    return make<SortStatement>(span, first, last, link(keys));
}

// --- Blocks

Statement* SyntaxTree::ifStatement(Span span, Expression* condition, Statements then, Statements otherwise,
                                   Span elseWord, Span end)
{
    return make<IfStatement>(span, condition, link(then), link(otherwise), elseWord, end);
}

Statement* SyntaxTree::whileStatement(Span span, Expression* condition, Statements body, Span end)
{
    return make<LoopStatement>(span, Scope::Kind::While, condition, link(body), end);
}

Statement* SyntaxTree::doStatement(Span span, Statements body, Expression* until, Span end)
{
    return make<LoopStatement>(span, Scope::Kind::Do, until, link(body), end);
}

Statement* SyntaxTree::stepStatement(Span span, Span variable, Expression* from, Expression* to, Expression* by,
                                     Statements body, Span end)
{
    // A loop that counts down by "-2" knows its direction when it is compiled.
    if (const auto* const minus = as<OperatorExpression>(by); minus && minus->kind == kind::Negate) {
        const auto* const number = as<LiteralExpression>(minus->operands);
        if (number && !number->next() && number->isConstant() && number->literal.kind == Literal::Kind::Number) {
            Literal negative = number->literal;
            negative.source = {minus->source.start,
                               uint16_t(number->source.start + number->source.length - minus->source.start)};
            negative.text = arena_.keep("-" + std::string(negative.text));
            by = make<LiteralExpression>(negative);
        }
    }
    return make<StepStatement>(span, make<VariableNode>(variable, compilation_.text(variable)), from, to, by,
                               link(body), end);
}

Statement* SyntaxTree::conditionsStatement(Span span, Statements clauses, Statements otherwise, Span end)
{
    return make<ConditionsStatement>(span, link(clauses), link(otherwise), end);
}

Statement* SyntaxTree::whenClause(Span span, Expression* condition, Statements body)
{
    return make<WhenClause>(span, condition, link(body));
}

Statement* SyntaxTree::spoolerBlock(Span span, Statements body, Span end)
{
    return make<SpoolerBlock>(span, link(body), end);
}

Statement* SyntaxTree::inBlock(Span span, Expression* object, Statements body, Span end)
{
    return make<InBlock>(span, object, link(body), end);
}

Statement* SyntaxTree::prefixedBlock(Span span, Expression* argument, Statements entries, Span end)
{
    return make<PrefixedBlock>(span, argument, link(entries), end);
}

Statement* SyntaxTree::windowMessageStatement(Span span, uint16_t first, uint16_t second, Span handler,
                                              Expression* message, Expression* target, bool isProtected)
{
    return make<WindowMessageStatement>(span, first, second, compilation_.text(handler), message, target, isProtected);
}

// --- Functions of outside libraries

Statement* SyntaxTree::linkDllStatement(Span span, Expression* library, Statements declarations, Span)
{
    return make<LinkDllStatement>(span, library, static_cast<DllFunctionDecl*>(link(declarations)));
}

Statement* SyntaxTree::dllFunctionDecl(Span span, uint16_t kind, Span name, Span other, uint16_t returnType,
                                       std::span<const uint16_t> parameters)
{
    uint16_t* const types = arena_.array<uint16_t>(parameters.size());
    std::copy(parameters.begin(), parameters.end(), types);
    return make<DllFunctionDecl>(compilation_, span, kind, name, other, returnType,
                                 std::span<const uint16_t>(types, parameters.size()));
}

}
