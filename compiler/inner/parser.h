// Reads the text of a compilation and builds its syntax tree. The grammar is
// in compiler/grammar.y; here is what its rules share.
//
//     Parser(compilation, tree, objects).parse();
#pragma once

#include "compiler/inner/tokens.h"
#include "compiler/inner/tree.h"

#include <initializer_list>
#include <vector>

namespace compiler {

// What the parser keeps of a token or of a construct that it has read.
struct Symbol {
    Span span;
    int32_t number = 0;  // a token's value, a count, a choice; of expressions see below
    union {
        Expression* expression = nullptr;
        Statement* statement;
    };
    bool bounded = false;  // dimensions that say how large they are

    // Few expressions tell what they are: kind::CommandWindow, kind::ResourceObject.
    bool isCommandWindow() const { return number == kind::CommandWindow; }
    bool isResource() const { return number == kind::ResourceObject; }
};

// The first span, widened to the end of one that stands behind it.
constexpr Span ExtendSpan(Span span, Span last)
{
    if (last.length && last.start >= span.start)
        span.length = uint16_t(last.start + last.length - span.start);
    return span;
}

struct Dimensions {
    Symbol count;
    bool fixed = false;
    bool byReference = false;
};

// Gets each step of the parser in words, for those who work on the grammar. Null: nobody does.
extern void (*parserTrace)(const char* text);

class Parser {
public:
    Parser(Compilation& compilation, SyntaxTree& tree, ObjectNames& objects);
    ~Parser();
    Parser(const Parser&) = delete;
    Parser& operator=(const Parser&) = delete;

    // Throws a CompileError at the first mistake.
    void parse();

private:
    yypstate* state_;

public:
    // --- For the rules of the grammar

    using Operands = std::initializer_list<Symbol>;  // those without an expression don't count

    SyntaxTree& tree;
    TokenMapper tokens;
    Token token;  // the parser works on this one

    bool assignable = false;    // a reference that will be assigned is being read
    bool resourceName = false;  // ... or the name of a resource
    bool newValue = false;      // ... or the parameter that takes a property's new value
    Storage storage = Storage::Local;
    int declaredType = 0;
    std::vector<uint16_t> dllTypes;

    template<class T> T* make(auto&&... parts)
    {
        return compilation_.arena.make<T>(std::forward<decltype(parts)>(parts)...);
    }
    std::string_view text(Span span) const { return compilation_.text(span); }

    // Lists grow on a stack, so that one can stand inside another. A symbol counts
    // the members; whoever needs them takes them, the last list first.
    int keep(Expression* expression);
    int keep(Statement* statement);  // null: a declaration, which has no node
    Expression* expressions(const Symbol& list);
    Statement* statements(const Symbol& list);
    static Expression* of(Operands operands);

    // Handlers and names
    void beginHandler(Span first, uint16_t kind, Span name);
    void endHandler(Span name, const Symbol& body, Span end, Span nameBehind);
    int checkDimensions(int count, Span bracket) const;
    void declareParameter(Span name, int type, const Dimensions& dimensions);
    void declareVariable(Span name, const Dimensions& dimensions);
    Symbol arrayReference(Span name, int indexes);
    int objectClass(Span name);
    Statement* dllFunction(const Symbol& type, uint16_t kind, Span name, Span other);

    // Statements
    Statement* statement(const Symbol& word, Routine routine, Operands operands);
    Statement* command(const Symbol& word, Routine routine, Operands operands);
    Statement* assign(const Symbol& word, int kind, const Symbol& target, const Symbol& value, const Symbol& place = {},
                      const Symbol& third = {});
    Statement* step(const Symbol& word, const Symbol& counter, const Symbol& from, const Symbol& to, const Symbol& by,
                    Statement* body, Span end);
    Statement* send(const Symbol& word, int kind, const Symbol& message, const Symbol& target, const Symbol& when,
                    const Symbol& window);
    Statement* sort(const Symbol& word, const Symbol& first, const Symbol& last, const Symbol& keys);
    Statement* search(const Symbol& word, int flags, int locate, const Symbol& where, const Symbol& text);
    Statement* fill(const Symbol& word, Span name, const Symbol& value, const Symbol& order);
    void checkFillOrder(int count, Span item) const;

    // Expressions
    static Reference* place(const Symbol& reference);  // throws where it is none
    static Symbol node(Span span, Expression* expression, int number = 0) { return {span, number, {expression}}; }
    Symbol value(const Symbol& list);
    Symbol list(const Symbol& list);
    Symbol operation(const Symbol& sign, Routine routine, Operands operands);
    Symbol logical(const Symbol& word, Operands operands);
    Symbol comparison(const Symbol& left, const Symbol& sign, const Symbol& right, int type);
    Symbol call(Span span, Routine function, Operands arguments, const Symbol& more = {});
    Symbol textFromPoint(Span word, Span end, const Symbol& arguments, const Symbol& object);
    Symbol chunk(Span span, const Symbol& kind, const Symbol& from, const Symbol& to, int index);
    static void addChunk(const Symbol& text, const Symbol& chunk);  // behind those that it has

    Symbol special(Span span, int kind);
    Symbol bareProperty(const Symbol& word);
    Symbol property(Span span, int number, Expression* object);
    Symbol resourceProperty(const Symbol& type, Expression* object);
    Symbol name(Span word) { return node(word, make<VariableNode>(word, text(word))); }
    Symbol variable(Span name);
    Symbol element(Span name, const Symbol& indexes);
    Symbol resourceVariable(const Symbol& type);
    Symbol userProperty(Span span, Span name, const Symbol& arguments, const Symbol& object);

    Symbol object(Span span, int objectClass, const Symbol& name, const Symbol& container = {}, int kind = 0);
    Symbol objectById(Span span, int objectClass, const Symbol& id, const Symbol& container, int kind = 0);
    Symbol page(Span span, Selector by, const Symbol& number, const Symbol& container);

    // What stands for words that the script leaves out
    Symbol literal(const Literal& value) { return node(value.source, make<LiteralExpression>(value)); }
    Symbol number(int value) { return literal({.kind = Literal::Kind::Integer, .number = value}); }
    Symbol constant(int number, Span span = {});
    Symbol keyword(int value, int keywordClass, Span span = {});
    Symbol word(const Symbol& symbol);
    Symbol numeral(Span span) { return literal({.kind = Literal::Kind::Number, .source = span, .text = text(span)}); }
    Symbol quoted(Span span) { return literal(textLiteral(compilation_.arena, text(span), span)); }
    Symbol emptyText() { return literal({}); }
    Symbol omitted() { return keyword(1, 1); }
    Symbol null() { return constant(nullConstant); }
    Symbol origin();
    Symbol implicitObject(Implicit which, Span span = {});
    Symbol thisBook() { return implicitObject(Implicit::ThisBook); }
    Symbol thisPage() { return implicitObject(Implicit::ThisPage); }
    Symbol thisWindow() { return implicitObject(Implicit::ThisWindow); }
    Symbol self(Span span = {}) { return implicitObject(Implicit::Self, span); }
    Symbol selection();
    Symbol defaultWindow();

private:
    void refuseWord(const Token& beforeThat, const Token& before) const;
    VariableDescriptor describe(Span name, int type, const Dimensions& dimensions) const;

    Compilation& compilation_;
    ObjectNames& objects_;
    std::vector<Expression*> expressions_;
    std::vector<Statement*> statements_;
    std::vector<const VariableDescriptor*> declaredAgain_;
};

}
