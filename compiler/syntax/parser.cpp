// What the rules of the grammar share: lists, declarations, and nodes that several
// of them make or that need more than a call.

#include "compiler/inner/parser.h"
#include "base/tables/objectclass.h"
#include "compiler/inner/numbers.h"
#include "compiler/inner/vocabulary.h"
#include "pcode/property.h"

#include <cstdlib>

namespace compiler {

namespace {

constexpr int mostDimensions = 16, mostFillOrders = 4;

// Properties that mean something else where they stand alone, or that belong to
// the window then.
constexpr int windowProperties[] = {numberOf(Property::Focus),
                                    numberOf(Property::Selection),
                                    numberOf(Property::SelectedText),
                                    numberOf(Property::SelectedTextState),
                                    numberOf(Property::SelectedHotwords),
                                    numberOf(Property::CaretLocation)};
constexpr int mainWindow = 123;  // system property

// The types in which values are compared, as the operator has them.
constexpr int asText = uint16_t(-type::String), asNumber = uint16_t(-type::Number);

constexpr int nullConstant = 1;

bool declaresSame(const VariableDescriptor& a, const VariableDescriptor& b)
{
    return a.storage == b.storage && a.type == b.type && a.elementType == b.elementType
        && a.dimensionCount == b.dimensionCount;
}

template<class T> std::span<T const> take(std::vector<T>& stack, int count)
{
    const size_t first = stack.size() - size_t(count);
    const std::span<T const> taken(stack.data() + first, size_t(count));
    stack.resize(first);  // the members stay until something is added
    return taken;
}

}

// --- Mistakes

// At a token that can't stand there: a word of the language was meant as a name.
void Parser::refuseWord(const Token& beforeThat, const Token& before) const
{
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
        return std::ranges::any_of(words, [&](std::string_view other) { return sameName(name, other); })
            || (findSign(name).length == name.size() && name != ")");
    };
    // "step of self = 1", "x = middle(a)", "x = sum of self".
    const bool isOf = sameName(text(token.span), "of");
    if ((isOf || text(token.span) == "(")
        && ((isKeyword(before) && (beginsLine(beforeThat) || comesBeforeName(beforeThat)))
            || (isOf && findWord(text(before.span)).function >= 0)))
        refuse(before);
    if (isKeyword(before)
        && ((text(token.span) == "=" && beginsLine(beforeThat))
            || (token.number == token::EndOfLine && comesBeforeName(beforeThat))))
        refuse(before);
    const size_t behind = compilation_.source.find_first_not_of(' ', size_t{token.span.start} + token.span.length);
    const bool isAssigned = behind != std::string_view::npos && compilation_.source[behind] == '=';
    if (isKeyword(token) && (beginsLine(before) ? isAssigned : comesBeforeName(before)))
        refuse(token);
}

// --- Lists

int Parser::keep(Expression* expression)
{
    expressions_.push_back(expression);
    return 1;
}

int Parser::keep(Statement* statement)
{
    if (!statement)
        return 0;
    statements_.push_back(statement);
    return 1;
}

Expressions Parser::expressions(const Symbol& list) { return take(expressions_, list.number); }
Statements Parser::statements(const Symbol& list) { return take(statements_, list.number); }

Expressions Parser::of(Operands operands)
{
    int count = 0;
    for (const Symbol& operand : operands) {
        if (operand.expression)
            count += keep(operand.expression);
    }
    return take(expressions_, count);
}

// --- Handlers and names

void Parser::beginHandler(Span first, uint16_t kind, Span name)
{
    if (kind == kind::ToGet && !compilation_.hiddenFunction.length && findWord(text(name)).function >= 0)
        compilation_.hiddenFunction = name;
    tokens.beginParameters();
    build.beginHandler(ExtendSpan(first, name), kind, name);
    newValue = false;
}

void Parser::endHandler(Span name, const Symbol& body, Span end, Span nameBehind)
{
    if (nameBehind.length && !sameName(text(name), text(nameBehind)))
        throw CompileError{Mistake::Syntax, nameBehind};
    build.endHandler(statements(body), ExtendSpan(end, nameBehind));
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
    if (build.findVariable(name))
        throw CompileError{Mistake::ParameterRedeclared, name};
    VariableDescriptor variable = describe(name, type, dimensions);
    variable.storage = Storage::Parameter;
    variable.typed = true;
    const Passing passing = newValue ? Passing::NewValue
        : dimensions.byReference     ? Passing::ByReference
                                     : Passing::None;
    build.declare(variable, dimensions.count.bounded ? expressions(dimensions.count) : Expressions{}, passing);
}

void Parser::declareVariable(Span name, const Dimensions& dimensions)
{
    VariableDescriptor variable = describe(name, declaredType ? declaredType : type::Value, dimensions);
    variable.storage = storage;
    variable.typed = declaredType != 0;
    if (variable.isSystem())
        variable.type = int16_t(std::abs(variable.type));
    if (const VariableDescriptor* const known = build.findVariable(name)) {
        if (known->storage == Storage::Parameter && variable.isSystem())
            throw CompileError{Mistake::ParameterRedeclared, name};
        if (known->storage != Storage::Parameter) {
            // A text may say again what its handler or earlier texts have said.
            if (!known->imported || !declaresSame(*known, variable) || std::ranges::count(declaredAgain_, known))
                throw CompileError{Mistake::VariableRedeclared, name};
            declaredAgain_.push_back(known);
            expressions(dimensions.count.bounded ? dimensions.count : Symbol{});
            return;
        }
    }
    if (variable.isLocal() && dimensions.fixed && !dimensions.count.bounded)
        throw CompileError{Mistake::FixedArrayWithoutBounds, name};
    build.declare(variable, dimensions.count.bounded ? expressions(dimensions.count) : Expressions{}, Passing::None);
}

Symbol Parser::arrayReference(Span name, int indexes)
{
    const VariableDescriptor* const array = build.findVariable(name);
    if (!array || !array->isArray())
        throw CompileError{Mistake::NotADeclaredArray, name};
    if (indexes && indexes != array->dimensionCount)
        throw CompileError{Mistake::WrongIndexCount, name};
    return node(name, build.variableReference(name));
}

int Parser::objectClass(Span name)
{
    constexpr int window = 65535;  // can't be drawn or selected
    const int number = objects_.anyObjectClass(text(name));
    if (number <= 0 || number == window)
        throw CompileError{Mistake::Syntax, name};
    return number;
}

Statement* Parser::dllFunction(const Symbol& type, uint16_t kind, Span name, Span other)
{
    Statement* const made = build.dllFunctionDecl(type.span, kind, name, other, uint16_t(type.number), dllTypes);
    dllTypes.clear();
    return made;
}

// --- Statements

Statement* Parser::statement(const Symbol& word, int kind, Operands operands)
{
    return build.statement(word.span, uint16_t(kind), of(operands));
}

Statement* Parser::command(const Symbol& word, int kind, Operands operands)
{
    return build.commandStatement(word.span, uint16_t(kind), of(operands));
}

Statement* Parser::select(const Symbol& word, int kind, bool flag, Operands operands)
{
    return build.selectStatement(word.span, uint16_t(kind), flag, of(operands));
}

Statement* Parser::assign(const Symbol& word, int kind, const Symbol& place, const Symbol& target, const Symbol& source)
{
    return build.assignStatement(word.span, uint16_t(kind), uint16_t(place.number), target.expression,
                                 source.expression, nullptr);
}

Statement* Parser::send(const Symbol& word, int kind, const Symbol& message, const Symbol& target, const Symbol& when,
                        const Symbol& window)
{
    if (target.isResource())
        throw CompileError{Mistake::SendToResource, target.span};
    return build.sendStatement(word.span, uint16_t(kind),
                               {message.expression ? nullptr : &message.span, message.expression, expressions(message),
                                target.expression, window.expression, when.expression});
}

Statement* Parser::sort(const Symbol& word, const Symbol& first, const Symbol& last, const Symbol& keys)
{
    Symbol list = keys;
    if (!list.number)
        list.number = keep(build.sortKeyExpression(word.span, 0, 0, nullptr));
    return build.sortStatement(word.span, first.expression, last.expression, expressions(list));
}

Statement* Parser::search(const Symbol& word, int flags, int locate, const Symbol& where, const Symbol& text)
{
    const Symbol how = number(flags + locate);
    return locate ? command(word, 507, {how, where, text}) : statement(word, 506, {how, where, text});
}

Statement* Parser::fill(const Symbol& word, Span name, const Symbol& value, const Symbol& order)
{
    const Expressions items = expressions(order);
    std::vector<Expression*> operands{nullptr, value.expression};
    operands.insert(operands.end(), items.begin(), items.end());
    operands[0] = arrayReference(name, 0).expression;
    return build.statement(word.span, uint16_t(word.number), operands);
}

void Parser::checkFillOrder(int count, Span item) const
{
    if (count == mostFillOrders)
        throw CompileError{Mistake::TooManyFillQualifiers, item};
}

// --- Expressions

Symbol Parser::value(const Symbol& items)
{
    const Expressions all = expressions(items);
    return node(items.span, all.size() == 1 ? all[0] : build.listExpression(items.span, all));
}

Symbol Parser::list(const Symbol& items)
{
    return node(items.span, build.listExpression(items.span, expressions(items)));
}

Symbol Parser::operation(const Symbol& sign, Operands operands)
{
    return node(operands.begin()->span, build.operatorExpression(sign.span, uint16_t(sign.number), of(operands)));
}

Symbol Parser::logical(const Symbol& word, Operands operands)
{
    return node(operands.begin()->span, build.logicalExpression(word.span, uint16_t(word.number), of(operands)));
}

// "Greater" is "less" with its sides exchanged.
Symbol Parser::comparison(const Symbol& left, const Symbol& sign, const Symbol& right, const Symbol& type)
{
    int kind = sign.number, as = asNumber;
    bool exchanged = false;
    switch (sign.number) {
    case token::IsPlain:
        kind = kind::Equal;
        as = asText;
        break;
    case token::IsNot:
        kind = kind::NotEqual;
        as = asText;
        break;
    case kind::Greater:
        kind = kind::Less;
        exchanged = true;
        break;
    case kind::GreaterOrEqual:
        kind = kind::LessOrEqual;
        exchanged = true;
        break;
    }
    const Symbol in = number(type.number ? type.number : as);
    return node(
        left.span,
        build.operatorExpression(sign.span, uint16_t(kind), exchanged ? of({in, right, left}) : of({in, left, right})));
}

// The further arguments lie on the list already.
Symbol Parser::call(Span span, int function, Operands arguments, const Symbol& more)
{
    const size_t first = expressions_.size() - size_t(more.number);
    size_t count = 0;
    for (const Symbol& argument : arguments)
        expressions_.insert(expressions_.begin() + ptrdiff_t(first + count++), argument.expression);
    return node(span,
                build.callExpression(span, pcode::Routine(function), take(expressions_, more.number + int(count))));
}

Symbol Parser::textFromPoint(Span word, Span end, const Symbol& arguments, const Symbol& object)
{
    if (!arguments.number)
        throw CompileError{Mistake::TooFewArguments, word};
    Symbol all = arguments;
    all.number += keep(object.expression);
    return call(ExtendSpan(word, end), numberOf(pcode::Routine::TextFromPoint), {}, all);
}

Symbol Parser::chunk(Span span, const Symbol& kind, const Symbol& from, const Symbol& to, int index)
{
    return node(span,
                build.rangeExpression(span, uint16_t(kind.number), from.expression, to.expression, uint16_t(index)));
}

Symbol Parser::special(Span span, int kind) { return node(span, build.specialReference(span, uint16_t(kind)), kind); }

Symbol Parser::bareProperty(const Symbol& name)
{
    if (!assignable
        && (name.number == numberOf(Property::Checked) || (name.number == numberOf(Property::Icon) && resourceName)))
        return word(name);
    for (const int number : windowProperties) {
        if (name.number == number)
            return property(name.span, number, thisWindow().expression);
    }
    return property(name.span, name.number, self().expression);
}

Symbol Parser::property(Span span, int number, Expression* object)
{
    return node(span,
                number == numberOf(Property::Text) ? build.contentsReference(span, object)
                                                   : build.propertyReference(span, uint16_t(number), object));
}

// Resources that an object holds are properties: "the icon of self".
static Property propertyFor(int resourceType)
{
    switch (resourceType) {
    case 2:
        return Property::Icon;
    case 3:
        return Property::MenuBar;
    case 14:
        return Property::Palette;
    case 19:
        return Property::SharedScript;
    default:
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
    if (assignable)
        tokens.noteAssigned(name);
    return node(name, build.variableReference(name));
}

// "font = 5". "icon = 5" might mean the property.
Symbol Parser::resourceVariable(const Symbol& type)
{
    if (propertyFor(type.number) != Property{})
        throw CompileError{Mistake::WordOfLanguage, type.span, std::string(text(type.span))};
    return variable(type.span);
}

Symbol Parser::userProperty(Span span, Span name, const Symbol& arguments, const Symbol& object)
{
    return node(span, build.userPropertyReference(span, name, expressions(arguments), object.expression));
}

Symbol Parser::object(Span span, int kind, int objectClass, const Symbol& name, const Symbol& container)
{
    return node(span,
                build.objectExpression(span, uint16_t(kind), uint16_t(objectClass),
                                       {Selector::NameOrNumber, 0, name.expression}, container.expression),
                kind);
}

Symbol Parser::objectById(Span span, int kind, int objectClass, const Symbol& id, const Symbol& container)
{
    return node(span,
                build.objectExpression(span, uint16_t(kind), uint16_t(objectClass), {Selector::Id, 0, id.expression},
                                       container.expression),
                kind);
}

Symbol Parser::page(Span span, Selector by, const Symbol& number, const Symbol& container)
{
    return node(span,
                build.objectExpression(span, kind::PageObject, numberOf(ObjectClass::Page),
                                       {by, uint16_t(number.number), nullptr}, container.expression));
}

// --- What stands for words that the script leaves out

Symbol Parser::number(int value) { return node({}, build.integerLiteral({}, value)); }
Symbol Parser::word(const Symbol& symbol)
{
    return node(symbol.span, build.textLiteral(symbol.span, LiteralType::Word));
}
Symbol Parser::emptyText() { return node({}, build.textLiteral({}, LiteralType::Quoted)); }
Symbol Parser::omitted() { return node({}, build.keywordLiteral({}, 1, 1)); }
Symbol Parser::null() { return node({}, build.constantLiteral({}, nullConstant)); }

Symbol Parser::origin()
{
    Expression* const x = number(0).expression;
    return node({}, build.pairExpression({}, x, number(0).expression));
}

Symbol Parser::implicitObject(Implicit which, Span span)
{
    return node(span, build.implicitObjectExpression(span, which));
}

Symbol Parser::selection() { return property({}, numberOf(Property::Selection), thisWindow().expression); }

Symbol Parser::defaultWindow()
{
    return property({}, numberOf(Property::WindowHandle), build.systemPropertyReference({}, mainWindow));
}

}
