// What the grammar asks for when it has read a construct: one function for each
// class of the syntax tree, its operands in the order in which the tree keeps
// them. The tree answers; the tests of the grammar answer with a record of calls.
//
// Spans are those of a construct's first symbol, or wider where the comments say
// so; nodes widen themselves over their operands. A list is only valid during the
// call. Words that the script leaves out arrive as the node that stands for them;
// null means that the tree has a place for it and nothing is there.
//
// Kinds are numbers of tokens.def. Those that this file doesn't name arrive as
// the number of the statement's word.
#pragma once

#include <cstdint>
#include <span>

namespace pcode {
enum class Routine : uint16_t;
}

namespace compiler {

struct Expression;
struct Span;
struct Statement;
struct VariableDescriptor;

using Expressions = std::span<Expression* const>;
using Statements = std::span<Statement* const>;

namespace kind {
enum : uint16_t {
    // Commands and forms of them that the tree treats in their own way
    Break = 359,
    BreakSystem = 597,
    BreakWhile = 598,
    BreakDo = 599,
    BreakConditions = 600,
    BreakStep = 601,
    BreakIn = 602,
    Continue = 425,
    ContinueWhile = 611,
    ContinueDo = 612,
    ContinueStep = 613,
    Return = 498,
    Put = 482,
    Increment = 391,
    Decrement = 342,
    Push = 481,
    Pop = 614,
    FormatNumber = 427,
    FormatDate = 340,
    FormatTime = 539,
    Forward = 659,
    ForwardParent = 606,
    ForwardSystem = 607,
    ForwardMessage = 371,
    Send = 514,
    SendSystem = 629,
    SendNotifyBefore = 560,
    SendNotifyAfter = 561,
    SelectAll = 625,
    SelectAllOfKind = 626,
    SelectAllInside = 627,
    Select = 628,
    Go = 378,
    Reset = 493,

    // Handlers
    ToHandle = 380,
    ToGet = 377,
    ToSet = 515,
    NotifyBefore = 558,
    NotifyAfter = 559,

    // Operators
    And = 435,
    Or = 464,
    Not = 462,
    Argument = 436,
    BitNot = 438,
    Dimensions = 446,
    Negate = 460,
    Equal = 450,
    NotEqual = 463,
    Less = 458,
    LessOrEqual = 459,
    Greater = 452,
    GreaterOrEqual = 453,

    // References and parts of texts
    CommandWindow = 332,
    It = 397,
    Characters = 325,
    Words = 555,
    Textlines = 499,
    Items = 398,

    // Objects
    BookObject = 320,
    BackgroundObject = 317,
    PageObject = 469,
    ClassObject = 277,
    ResourceObject = 621,
};
}

enum class LiteralType : uint16_t { Quoted = 0, Number = 2, Integer = 3, Word = 4 };
enum class Implicit : uint8_t { ThisBook, ThisBackground, ThisPage, Self, Target, ThisWindow = 6 };
enum class Selector : uint16_t { Ordinal, NameOrNumber, Relative, Id };

struct ObjectSelector {
    Selector by = Selector::NameOrNumber;
    uint16_t number = 0;  // Ordinal, Relative: 65535 last, 65534 any, 65533 middle, 65532 next, 65531 previous
    Expression* expression = nullptr;  // the others
};

// How a variable gets its first value.
enum class Passing : uint8_t {
    None,         // not a parameter, or an argument like any other
    ByReference,  // an array that isn't copied
    NewValue,     // of a property: the last parameter of "to set", which comes first in the frame
};

struct Message {
    const Span* name = nullptr;  // null: the name is an expression
    Expression* computedName = nullptr;
    Expressions arguments;
    Expression* target = nullptr;
    Expression* window = nullptr;
    Expression* when = nullptr;
};

class TreeBuilder {
public:
    virtual ~TreeBuilder() = default;

    // --- Units. A handler, statements or an expression has one of its own, from
    // the begin to the end. Ending it compiles it.

    virtual void beginHandler(Span header, uint16_t kind, Span name) = 0;
    virtual void endHandler(Statements body, Span end) = 0;
    virtual void beginStatements() = 0;
    virtual void endStatements(Statements body) = 0;
    virtual void beginExpression() = 0;
    virtual void endExpression(Expression* root) = 0;

    // --- Names. The declarations themselves build nothing but, for arrays and
    // parameters of a type, an ArrayDeclStatement among the unit's pending ones.

    // Not in the unit yet: the function adds the variable.
    virtual void declare(const VariableDescriptor& variable, Expressions dimensions, Passing passing) = 0;
    // Null: no variable of that name is declared.
    virtual const VariableDescriptor* findVariable(Span name) = 0;

    // --- Expressions

    // Quoted: the text between quotes; empty when the span is. Number: of the span.
    // Word: the text of the span stands for itself.
    virtual Expression* textLiteral(Span span, LiteralType type) = 0;
    virtual Expression* integerLiteral(Span span, int32_t value) = 0;
    virtual Expression* keywordLiteral(Span span, uint16_t value, uint16_t keywordClass) = 0;
    virtual Expression* constantLiteral(Span span, int16_t constant) = 0;  // negative: a key
    virtual Expression* pairExpression(Span span, Expression* x, Expression* y) = 0;
    virtual Expression* listExpression(Span span, Expressions items) = 0;
    // Order 0 ascending, 1 descending. Type 0 text, 2 number, 4 name, 6 date. Key
    // null: the page's own.
    virtual Expression* sortKeyExpression(Span span, uint16_t order, uint16_t type, Expression* key) = 0;
    // Comparisons: an integer literal with the type in which to compare, left, right.
    virtual Expression* operatorExpression(Span span, uint16_t kind, Expressions operands) = 0;
    virtual Expression* logicalExpression(Span span, uint16_t kind, Expressions operands) = 0;
    virtual Expression* callExpression(Span span, pcode::Routine function, Expressions arguments) = 0;
    virtual Expression* objectExpression(Span span, uint16_t kind, uint16_t objectClass, const ObjectSelector& selector,
                                         Expression* container) = 0;
    virtual Expression* implicitObjectExpression(Span span, Implicit which) = 0;
    // No from: the index counts, an ordinal as in ObjectSelector.
    virtual Expression* rangeExpression(Span span, uint16_t kind, Expression* from, Expression* to, uint16_t index) = 0;
    // The chunk comes behind those that the text has already.
    virtual void appendChunk(Expression* text, Expression* chunk) = 0;

    virtual Expression* variableReference(Span name) = 0;
    virtual Expression* systemPropertyReference(Span span, uint16_t number) = 0;
    virtual Expression* propertyReference(Span span, uint16_t property, Expression* object) = 0;
    virtual Expression* contentsReference(Span span, Expression* object) = 0;
    virtual Expression* userPropertyReference(Span span, Span name, Expressions arguments, Expression* object) = 0;
    virtual Expression* specialReference(Span span, uint16_t kind) = 0;
    virtual Expression* elementReference(Span span, Expression* array, Expressions indexes) = 0;

    // --- Statements

    virtual Statement* statement(Span span, uint16_t kind, Expressions operands) = 0;
    virtual Statement* commandStatement(Span span, uint16_t kind, Expressions operands) = 0;
    // Modifier 0 into, 1 before, 2 after. Third: the "as" of a format.
    virtual Statement* assignStatement(Span span, uint16_t kind, uint16_t modifier, Expression* target,
                                       Expression* source, Expression* third) = 0;
    virtual Statement* jumpStatement(Span span, uint16_t kind, Expression* value) = 0;
    virtual Statement* getStatement(Span span, Expression* value) = 0;
    virtual Statement* sendStatement(Span span, uint16_t kind, const Message& message) = 0;
    virtual Statement* clearStatement(Span span, Expression* what) = 0;
    virtual Statement* selectStatement(Span span, uint16_t kind, bool flag, Expressions operands) = 0;
    virtual Statement* insertStatement(Span span, uint16_t position, Expression* destination, Expression* inserted) = 0;
    virtual Statement* forwardStatement(Span span, uint16_t kind) = 0;
    virtual Statement* popStatement(Span span, uint16_t position, Expression* stack, Expression* target) = 0;
    virtual Statement* drawStatement(Span span, uint16_t shape, uint16_t keys, Expressions points) = 0;
    virtual Statement* sortStatement(Span span, Expression* first, Expression* last, Expressions keys) = 0;

    // Blocks. End: from the word "end" to the last word of its line.
    virtual Statement* ifStatement(Span span, Expression* condition, Statements then, Statements otherwise,
                                   Span elseWord, Span end) = 0;
    virtual Statement* whileStatement(Span span, Expression* condition, Statements body, Span end) = 0;
    virtual Statement* doStatement(Span span, Statements body, Expression* until, Span end) = 0;
    virtual Statement* stepStatement(Span span, Span variable, Expression* from, Expression* to, Expression* by,
                                     Statements body, Span end) = 0;
    virtual Statement* conditionsStatement(Span span, Statements clauses, Statements otherwise, Span end) = 0;
    virtual Statement* whenClause(Span span, Expression* condition, Statements body) = 0;
    virtual Statement* spoolerBlock(Span span, Statements body, Span end) = 0;
    virtual Statement* inBlock(Span span, Expression* object, Statements body, Span end) = 0;
    virtual Statement* prefixedBlock(Span span, Expression* argument, Statements entries, Span end) = 0;
    virtual Statement* windowMessageStatement(Span span, uint16_t first, uint16_t second, Span handler,
                                              Expression* message, Expression* target, bool isProtected) = 0;
    virtual Statement* linkDllStatement(Span span, Expression* library, Statements declarations, Span end) = 0;
    // Kind 0: name is the function's. 1: name is the script's for the function
    // `other`. 2: for the function with the ordinal `other`. Types: numbers of
    // words.def.
    virtual Statement* dllFunctionDecl(Span span, uint16_t kind, Span name, Span other, uint16_t returnType,
                                       std::span<const uint16_t> parameters) = 0;
};

}
