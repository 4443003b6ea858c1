// What the rules of the grammar share: lists, declarations, and nodes that several
// of them make or that need more than a call.

#include "compiler/inner/parser.h"

#include "base/model/resources.h"
#include "base/tables/objectclass.h"
#include "compiler/inner/numbers.h"
#include "compiler/inner/vocabulary.h"
#include "pcode/property.h"
#include "platform/letters.h"

#include <cstdlib>

namespace compiler {
namespace {

// Both are limits that are still allowed: sixteen dimensions pass checkDimensions(), the
// seventeenth is refused.
constexpr int mostDimensions = 16, mostFillOrders = 4;

// Properties that mean something else where they stand alone, or that belong to
// the window then.
constexpr int windowProperties[] = {numberOf(Property::Focus),
                                    numberOf(Property::Selection),
                                    numberOf(Property::SelectedText),
                                    numberOf(Property::SelectedTextState),
                                    numberOf(Property::SelectedHotwords),
                                    numberOf(Property::CaretLocation)};

bool declaresSame(const VariableDescriptor& a, const VariableDescriptor& b)
{
    // Names aren't compared, as the caller has found the one by the name of the other. Whether an
    // array is fixed makes no difference either.
    return a.storage == b.storage && a.type == b.type && a.elementType == b.elementType
        && a.dimensionCount == b.dimensionCount;
}

// The last members of the stack, linked by the member that leads to the next one.
template<class T> T* take(std::vector<T*>& stack, int count, T* T::*next)
{
    T* first = nullptr;
    for (; count > 0; count--, stack.pop_back()) {
        // Taking from the end and linking in front restores the order of the script: from a, b, c
        // with a count of 2, c is taken first, then b is put before it, and a stays for the list
        // around. The stack must hold at least count members. A count of 0 gives null.
        stack.back()->*next = first;
        first = stack.back();
    }
    return first;
}

}

// --- Mistakes

// At a token that can't stand there: a word of the language was meant as a name.
void Parser::refuseWord(const Token& beforeThat, const Token& before) const
{
    // The meaning as a function is left out here, and a word that the scanner has passed as an
    // identifier doesn't count, whatever the vocabulary says.
    const auto isKeyword = [&](const Token& word) {
        const Meanings& known = findWord(text(word.span));
        return word.number != token::Identifier && (known.command >= 0 || known.constant >= 0 || known.key >= 0);
    };
    const auto refuse = [&](const Token& word) {
        throw CompileError{Mistake::WordOfLanguage, word.span, std::string(text(word.span))};
    };
    const auto beginsLine = [](const Token& behind) {
        return behind.number == token::EndOfLine || behind.number == token::StartStatements;
    };
    const auto comesBeforeName = [&](const Token& word) {
        constexpr std::string_view words[] = {"local", "system", "into", "step", "increment", "decrement", "to"};
        const std::string_view name = text(word.span);
        // The sign must be the whole token. A closing bracket ends an operand, so what follows it
        // isn't in the place of a name.
        return std::ranges::any_of(words, [&](std::string_view other) { return IsSameName(name, other); })
            || (findSign(name).length == name.size() && name != ")");
    };
    // "step of self = 1", "x = middle(a)", "x = sum of self".
    const bool isOf = IsSameName(text(token.span), "of");
    // The first two examples go through isKeyword(): "step" begins its line, and "middle" stands
    // behind "=". "sum" is caught by the last test, which needs "of", because a function name
    // before a bracket is an ordinary call.
    if ((isOf || text(token.span) == "(")
        && ((isKeyword(before) && (beginsLine(beforeThat) || comesBeforeName(beforeThat)))
            || (isOf && findWord(text(before.span)).function >= 0)))
        refuse(before);
    // Here the word is complete as a name: "step = 1" at the beginning of a line, or "x = step" at
    // the end of one.
    if (isKeyword(before)
        && ((text(token.span) == "=" && beginsLine(beforeThat))
            || (token.number == token::EndOfLine && comesBeforeName(beforeThat))))
        refuse(before);
    // The token behind this one isn't at hand, so the source itself is searched for the next
    // character that is no blank.
    const size_t behind = compilation_.source.find_first_not_of(' ', size_t{token.span.start} + token.span.length);
    const bool isAssigned = behind != std::string_view::npos && compilation_.source[behind] == '=';
    // At the beginning of a line a command is quite normal and is refused only if "=" follows.
    // Where a name must come, the word is refused in any case. If no test applies, the function
    // returns and the mistake is still the caller's to report.
    if (isKeyword(token) && (beginsLine(before) ? isAssigned : comesBeforeName(before)))
        refuse(token);
}

// --- Lists

int Parser::keep(Expression* expression)
{
    expressions_.push_back(expression);
    // The result is what the list grows by. Its count must match what lies on the stack, because
    // expressions() later takes that many.
    return 1;
}

int Parser::keep(Statement* statement)
{
    // A statement that made no node adds nothing to the stack, so it mustn't be counted either.
    if (!statement)
        return 0;
    statements_.push_back(statement);
    return 1;
}

// Takes the members off the stack, so a list can be fetched only once, and a list that was kept
// later has to be fetched earlier.
Expression* Parser::expressions(const Symbol& list) { return take(expressions_, list.number, &Expression::sibling); }

Statement* Parser::statements(const Symbol& list) { return take(statements_, list.number, &Statement::following); }

Expression* Parser::of(Operands operands)
{
    Expression* first = nullptr;
    Expression** end = &first;
    for (const Symbol& operand : operands) {
        // Operands that the script left out are skipped, so the ones behind them move up.
        if (operand.expression) {
            *end = operand.expression;
            // The links of the operands are overwritten, and that of the last one is cut. A chain
            // that should follow an operand has to be attached afterwards, as fill() does.
            end = &operand.expression->sibling;
        }
    }
    *end = nullptr;
    return first;
}

// --- Handlers and names

void Parser::beginHandler(Span first, uint16_t kind, Span name)
{
    // Only the first such handler is noted; once the name has a length, later ones leave it alone.
    if (kind == kind::ToGet && !compilation_.hiddenFunction.length && findWord(text(name)).function >= 0)
        compilation_.hiddenFunction = name;
    tokens.beginParameters();
    tree.beginHandler(ExtendSpan(first, name), kind, name);
    // declareParameter() reads this flag, and one left over from the handler before would mark the
    // parameters of this one.
    newValue = false;
}

void Parser::endHandler(Span name, const Symbol& body, Span end, Span nameBehind)
{
    // The name behind the end may be missing, which shows as a length of 0. If it is there, it
    // must be that of the handler.
    if (nameBehind.length && !IsSameName(text(name), text(nameBehind)))
        throw CompileError{Mistake::Syntax, nameBehind};
    tree.endHandler(statements(body), ExtendSpan(end, nameBehind));
}

int Parser::checkDimensions(int count, Span bracket) const
{
    if (count > mostDimensions)
        throw CompileError{Mistake::TooManyDimensions, bracket};
    return count;
}

VariableDescriptor Parser::describe(Span name, int type, const Dimensions& dimensions) const
{
    VariableDescriptor variable;
    variable.name = text(name);
    variable.source = name;
    variable.type = int16_t(type);
    variable.declared = true;
    // For an array the given type moves to the elements. With a count of 0 the variable stays a
    // plain one. Storage and typed are left for the two callers to set.
    if (dimensions.count.number) {
        variable.type = type::Array;
        variable.elementType = int16_t(type);
        variable.dimensionCount = uint16_t(dimensions.count.number);
        variable.extra = dimensions.fixed;
    }
    return variable;
}

void Parser::declareParameter(Span name, int type, const Dimensions& dimensions)
{
    // Any variable known by this name is a conflict here; declareVariable() is less strict.
    if (compilation_.unit->find(text(name)))
        throw CompileError{Mistake::ParameterRedeclared, name};
    VariableDescriptor variable = describe(name, type, dimensions);
    variable.storage = Storage::Parameter;
    variable.typed = true;
    // If both marks are set, the new value wins over the reference.
    const Passing passing = newValue ? Passing::NewValue
        : dimensions.byReference     ? Passing::ByReference
                                     : Passing::None;
    // Only dimensions with bounds have left expressions on the stack. Without them the count tells
    // just how many dimensions there are, and fetching that many would take members of another
    // list.
    tree.declare(variable, dimensions.count.bounded ? expressions(dimensions.count) : nullptr, passing);
}

void Parser::declareVariable(Span name, const Dimensions& dimensions)
{
    // Without a type the variable is a plain value, and typed stays false to tell it from one that
    // was declared so.
    VariableDescriptor variable = describe(name, declaredType ? declaredType : type::Value, dimensions);
    variable.storage = storage;
    variable.typed = declaredType != 0;
    // Comes before the comparison with the known variable, which looks at the type as well.
    if (variable.isSystem())
        variable.type = int16_t(std::abs(variable.type));
    // A known parameter forbids a system variable of its name, but any other variable goes on to
    // be declared below. A known variable that is no parameter either ends in a mistake or is
    // accepted without a second declaration.
    if (const VariableDescriptor* const known = compilation_.unit->find(text(name))) {
        if (known->storage == Storage::Parameter && variable.isSystem())
            throw CompileError{Mistake::ParameterRedeclared, name};
        if (known->storage != Storage::Parameter) {
            // A text may say again what its handler or earlier texts have said.
            if (!known->imported || !declaresSame(*known, variable) || std::ranges::count(declaredAgain_, known))
                throw CompileError{Mistake::VariableRedeclared, name};
            // Remembered so that saying it again is accepted once: the next time the count finds
            // it and the declaration is refused.
            declaredAgain_.push_back(known);
            // The bounds aren't needed, but they must leave the stack, or the next list that is
            // fetched would find them on top.
            expressions(dimensions.count.bounded ? dimensions.count : Symbol{});
            return;
        }
    }
    if (variable.isLocal() && dimensions.fixed && !dimensions.count.bounded)
        throw CompileError{Mistake::FixedArrayWithoutBounds, name};
    tree.declare(variable, dimensions.count.bounded ? expressions(dimensions.count) : nullptr, Passing::None);
}

Symbol Parser::arrayReference(Span name, int indexes)
{
    const VariableDescriptor* const array = compilation_.unit->find(text(name));
    if (!array || !array->isArray())
        throw CompileError{Mistake::NotADeclaredArray, name};
    // 0 indexes mean the array as a whole, which fits any number of dimensions; fill() asks for it
    // in this way.
    if (indexes && indexes != array->dimensionCount)
        throw CompileError{Mistake::WrongIndexCount, name};
    // The parameter hides the method of the same name, hence "this".
    return this->name(name);
}

int Parser::objectClass(Span name)
{
    constexpr int window = 65535;  // can't be drawn or selected
    const int number = objects_.anyObjectClass(text(name));
    // A number that isn't positive means that no class has this name.
    if (number <= 0 || number == window)
        throw CompileError{Mistake::Syntax, name};
    return number;
}

Statement* Parser::dllFunction(const Symbol& type, uint16_t kind, Span name, Span other)
{
    // The types are collected in a vector that is emptied below for the next declaration. The
    // statement keeps only a span, so it needs a copy in the arena.
    uint16_t* const types = compilation_.arena.array<uint16_t>(dllTypes.size());
    std::ranges::copy(dllTypes, types);
    Statement* const made = make<DllFunctionDecl>(compilation_, type.span, kind, name, other, type.number,
                                                  std::span<const uint16_t>(types, dllTypes.size()));
    dllTypes.clear();
    return made;
}

// --- Statements

Statement* Parser::statement(const Symbol& word, Routine routine, Operands operands)
{
    return make<PlainStatement>(word.span, routine, of(operands));
}

Statement* Parser::command(const Symbol& word, Routine routine, Operands operands)
{
    return make<CommandStatement>(word.span, routine, of(operands));
}

Statement* Parser::assign(const Symbol& word, int kind, const Symbol& target, const Symbol& value, const Symbol& where,
                          const Symbol& third)
{
    // place() throws if the target can't be assigned to, so no such statement gets into the tree.
    return make<AssignStatement>(word.span, kind, place(target), value.expression, where.number, third.expression);
}

Statement* Parser::step(const Symbol& word, const Symbol& counter, const Symbol& from, const Symbol& to,
                        const Symbol& by, Statement* body, Span end)
{
    Expression* each = by.expression;
    // A loop that counts down by "-2" knows its direction when it is compiled.
    if (const auto* const minus = as<OperatorExpression>(each); minus && minus->routine.is(Routine::Subtract)) {
        // Looks at the first operand of the minus. That it has no next one shows that the minus is
        // a sign: "-2" passes, while "5 - 2" stays an operation.
        const auto* const number = as<LiteralExpression>(minus->operands);
        if (number && !number->next() && number->isConstant() && number->literal.kind == Literal::Kind::Number) {
            // A copy is changed, and the literal in the tree stays as it was. The new one reaches
            // from the sign to the last digit in the source, and its text "-2" goes to the arena
            // because the literal holds only a view.
            Literal negative = number->literal;
            negative.source = ExtendSpan(minus->source, number->source);
            negative.text = compilation_.arena.keep("-" + std::string(negative.text));
            each = make<LiteralExpression>(negative);
        }
    }
    return make<StepStatement>(word.span, make<VariableNode>(counter.span, text(counter.span)), from.expression,
                               to.expression, each, body, end);
}

Statement* Parser::send(const Symbol& word, int kind, const Symbol& message, const Symbol& target, const Symbol& when,
                        const Symbol& window)
{
    if (target.isResource())
        throw CompileError{Mistake::SendToResource, target.span};
    // Without an expression the message is a plain word, and its own spelling becomes the literal.
    // The same symbol also carries the count of the arguments, which expressions(message) fetches.
    const bool computed = message.expression;
    return make<SendStatement>(word.span, kind, computed ? message.expression : this->word(message).expression,
                               computed, expressions(message), target.expression, window.expression, when.expression);
}

Statement* Parser::sort(const Symbol& word, const Symbol& first, const Symbol& last, const Symbol& keys)
{
    Expression* const given = expressions(keys);
    // Without keys the statement still gets one, which has no expression, so its list of keys
    // isn't empty.
    return make<SortStatement>(word.span, first.expression, last.expression,
                               given ? given : make<SortKeyExpression>(word.span, 0, 0, nullptr));
}

Statement* Parser::search(const Symbol& word, int flags, int locate, const Symbol& where, const Symbol& text)
{
    // The locate part goes into the number that the routine gets and also decides between command
    // and statement. Being added, it mustn't share bits with the flags.
    const Symbol how = number(flags + locate);
    return locate ? command(word, Routine::SearchLocate, {how, where, text})
                  : statement(word, Routine::Search, {how, where, text});
}

Statement* Parser::fill(const Symbol& word, Span name, const Symbol& value, const Symbol& order)
{
    Expression* const operands = of({arrayReference(name, 0), value});
    // Must follow of(), which cuts the chain behind the value. The operands are then the array,
    // the value and the qualifiers in the order of the script.
    value.expression->sibling = expressions(order);
    return make<PlainStatement>(word.span, Routine::ArrayFill, operands);
}

void Parser::checkFillOrder(int count, Span item) const
{
    // Tests for exactly 4, so it has to be asked at each step of the count; a larger count would
    // pass.
    if (count == mostFillOrders)
        throw CompileError{Mistake::TooManyFillQualifiers, item};
}

// --- Expressions

Reference* Parser::place(const Symbol& reference)
{
    if (!reference.expression->isReference())
        throw CompileError{Mistake::NotAssignable, reference.expression->source};
    // The cast isn't checked by the language; the test above is what it rests on.
    return static_cast<Reference*>(reference.expression);
}

Symbol Parser::value(const Symbol& items)
{
    Expression* const all = expressions(items);
    // One item stands for itself and only several become a list, whereas list() makes a list even
    // of one. There must be at least one item, as its sibling is read here.
    return node(items.span, all->sibling ? make<ListExpression>(items.span, all) : all);
}

Symbol Parser::list(const Symbol& items)
{
    return node(items.span, make<ListExpression>(items.span, expressions(items)));
}

Symbol Parser::operation(const Symbol& sign, Routine routine, Operands operands)
{
    // The node begins where its first operand does, but the expression has the sign as its source.
    // At least one operand is therefore needed.
    return node(operands.begin()->span, make<OperatorExpression>(sign.span, getCfun(routine), of(operands)));
}

Symbol Parser::logical(const Symbol& word, Operands operands)
{
    return node(operands.begin()->span, make<LogicalExpression>(word.span, word.number, of(operands)));
}

// "Greater" is "less" with its sides exchanged.
Symbol Parser::comparison(const Symbol& left, const Symbol& sign, const Symbol& right, int type)
{
    using enum Routine;
    static constexpr struct {
        int type;
        Routine equal, notEqual, less, notGreater;
    } rows[] = {
        {-type::Number, ValuesEqual, ValuesNotEqual, NumbersLess, NumbersNotGreater},
        {-type::String, TextsEqual, TextsNotEqual, TextsLess, TextsNotGreater},
        {type::Date, DatesEqual, DatesNotEqual, DatesLess, DatesNotGreater},
        {type::String, NamesEqual, NamesNotEqual, NamesLess, NamesNotGreater},
    };
    // Without a type the sign decides: "is" and "is not" compare texts, the others use the row of
    // numbers. There Equal leads to ValuesEqual and Less to NumbersLess.
    if (!type)
        type = sign.number == token::IsPlain || sign.number == token::IsNot ? -type::String : -type::Number;
    // The result of the search is used at once, so the type must be 0 or one of those in the rows.
    const auto& as = *std::ranges::find_if(rows, [type](const auto& row) { return row.type == type; });
    const auto compare = [&](Routine routine, const Symbol& first, const Symbol& second) {
        // The span is that of the left side in the script, even where the operands are exchanged.
        return node(left.span, make<OperatorExpression>(sign.span, getCfun(routine), of({first, second})));
    };
    switch (sign.number) {
    case token::IsPlain:
    case token::Equal:
        return compare(as.equal, left, right);
    case token::IsNot:
    case token::NotEqual:
        return compare(as.notEqual, left, right);
    case token::Less:
        return compare(as.less, left, right);
    case token::LessOrEqual:
        return compare(as.notGreater, left, right);
    case token::Greater:
        return compare(as.less, right, left);
    default:
        // What remains is "greater or equal": a >= b is asked as "b is not greater than a".
        return compare(as.notGreater, right, left);
    }
}

Symbol Parser::textFromPoint(Span word, Span end, const Symbol& arguments, const Symbol& object)
{
    // Must be asked before the object is added, which would count as an argument and hide that the
    // script gave none.
    if (!arguments.number)
        throw CompileError{Mistake::TooFewArguments, word};
    Symbol all = arguments;
    // The object goes on the stack right behind the arguments, and the count in the copy grows
    // with it: one argument makes a list of two. call() then fetches both from there, so its own
    // operands are empty.
    all.number += keep(object.expression);
    return call(ExtendSpan(word, end), Routine::TextFromPoint, {}, all);
}

Symbol Parser::chunk(Span span, const Symbol& kind, const Symbol& from, const Symbol& to, int index)
{
    return node(span, make<RangeExpression>(span, kind.number, from.expression, to.expression, index));
}

void Parser::addChunk(const Symbol& text, const Symbol& chunk)
{
    auto* const range = static_cast<RangeExpression*>(chunk.expression);
    if (!text.expression->chunks) {
        text.expression->chunks = range;
        return;
    }
    // A further chunk goes to the end of the chain, so the chunks stay in the order in which they
    // were added. Putting it in front would turn the order round.
    Expression* last = text.expression->chunks;
    while (last->sibling)
        last = last->sibling;
    last->sibling = range;
}

Symbol Parser::special(Span span, int kind) { return node(span, make<SpecialReference>(span, kind), kind); }

Symbol Parser::bareProperty(const Symbol& name)
{
    // As the target of an assignment both names are properties. Where they are only read, Checked
    // is a plain word, and Icon is one only while resourceName is set.
    if (!assignable
        && (name.number == numberOf(Property::Checked) || (name.number == numberOf(Property::Icon) && resourceName)))
        return word(name);
    for (const int number : windowProperties) {
        if (name.number == number)
            return property(name.span, number, thisWindow().expression);
    }
    // A property without an object belongs to self, unless the table above gives it to the window.
    return property(name.span, name.number, self().expression);
}

Symbol Parser::property(Span span, int number, Expression* object)
{
    // The text has a node of its own, so all that build a property should come through here rather
    // than make a PropertyReference themselves.
    if (number == numberOf(Property::Text))
        return node(span, make<ContentsReference>(span, object));
    return node(span, make<PropertyReference>(span, number, object));
}

// Resources that an object holds are properties: "the icon of self".
static Property propertyFor(int number)
{
    switch (ResourceType(number)) {
    case ResourceType::Icon:
        return Property::Icon;
    case ResourceType::Menu:
        return Property::MenuBar;
    case ResourceType::Palette:
        return Property::Palette;
    case ResourceType::SharedScript:
        return Property::SharedScript;
    default:
        // The empty Property means "none"; both callers compare with it.
        return {};
    }
}

Symbol Parser::resourceProperty(const Symbol& type, Expression* object)
{
    if (propertyFor(type.number) == Property{})
        throw CompileError{Mistake::Syntax, type.span};
    return property(type.span, numberOf(propertyFor(type.number)), object);
}

Symbol Parser::variable(Span name)
{
    // The scanner hears of the name only where it is a target; reading a variable leaves no note.
    if (assignable)
        tokens.noteAssigned(name);
    return this->name(name);
}

Symbol Parser::element(Span name, const Symbol& indexes)
{
    auto* const array = static_cast<VariableNode*>(arrayReference(name, indexes.number).expression);
    // arrayReference() has just found the name in this unit, so the search can be followed without
    // a test. It also compared the number of indexes before they are taken off the stack.
    return node(name, make<ElementReference>(name, *array->find(*compilation_.unit), array, expressions(indexes)));
}

// "font = 5". "icon = 5" might mean the property.
Symbol Parser::resourceVariable(const Symbol& type)
{
    // Icon, menu, palette and shared script are refused here, since each of them has a property.
    // Any other type, such as "font", may serve as the name of a variable.
    if (propertyFor(type.number) != Property{})
        throw CompileError{Mistake::WordOfLanguage, type.span, std::string(text(type.span))};
    return variable(type.span);
}

Symbol Parser::userProperty(Span span, Span name, const Symbol& arguments, const Symbol& object)
{
    return node(span, make<UserPropertyReference>(span, text(name), expressions(arguments), object.expression));
}

Symbol Parser::object(Span span, int objectClass, const Symbol& name, const Symbol& container, int kind)
{
    const ObjectSelector selector{Selector::NameOrNumber, 0, name.expression};
    // The kind goes into the expression and into the symbol, so that rules further up can see it
    // without opening the node.
    return node(span, make<ObjectExpression>(span, kind, objectClass, selector, container.expression), kind);
}

Symbol Parser::objectById(Span span, int objectClass, const Symbol& id, const Symbol& container, int kind)
{
    // Differs from object() only in the selector: the expression is taken as an id, not as a name
    // or number.
    const ObjectSelector selector{Selector::Id, 0, id.expression};
    return node(span, make<ObjectExpression>(span, kind, objectClass, selector, container.expression), kind);
}

Symbol Parser::page(Span span, Selector by, const Symbol& number, const Symbol& container)
{
    // A page is chosen by a number that is known already, so the selector has no expression. The
    // number is cut to sixteen bits: 65537 would become 1.
    const ObjectSelector selector{by, uint16_t(number.number)};
    return node(span, make<ObjectExpression>(span, 0, numberOf(ObjectClass::Page), selector, container.expression));
}

// --- What stands for words that the script leaves out

Symbol Parser::constant(int number, Span span)
{
    return literal({.kind = Literal::Kind::Named, .source = span, .number = number});
}

Symbol Parser::keyword(int value, int keywordClass, Span span)
{
    // Packed like the defaults in calls.cpp, the class above the low sixteen bits: value 1 of
    // class 1 gives 65537. The value must stay below 65536.
    return literal({.kind = Literal::Kind::Keyword, .source = span, .number = value | keywordClass << 16});
}

Symbol Parser::word(const Symbol& symbol)
{
    // The text is taken from the source as the script spells it.
    return literal({.kind = Literal::Kind::Word, .source = symbol.span, .text = text(symbol.span)});
}

// The point 0,0. Its span is empty, because no word of the script stands for it.
Symbol Parser::origin() { return node({}, make<PairExpression>(Span{}, number(0).expression, number(0).expression)); }

Symbol Parser::implicitObject(Implicit which, Span span)
{
    return node(span, make<ImplicitObjectExpression>(span, which));
}

Symbol Parser::selection() { return property({}, numberOf(Property::Selection), thisWindow().expression); }

Symbol Parser::defaultWindow()
{
    // Reads the handle as a property of whatever MainWindow is when the script runs, so no window
    // is fixed by the compiler.
    return property({}, numberOf(Property::WindowHandle),
                    make<SystemPropertyReference>(Span{}, numberOf(SystemProperty::MainWindow)));
}

}
