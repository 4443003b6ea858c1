// Reads the text of a compilation and has its syntax tree built. The grammar is
// in compiler/grammar.y; here is what its rules share.
//
//     Parser(compilation, tree, objects).parse();
#pragma once

#include "compiler/inner/build.h"
#include "compiler/inner/tokens.h"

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
    Parser(Compilation& compilation, TreeBuilder& build, ObjectNames& objects);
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

    TreeBuilder& build;
    TokenMapper tokens;
    Token token;  // the parser works on this one

    bool assignable = false;    // a reference that will be assigned is being read
    bool resourceName = false;  // ... or the name of a resource
    bool newValue = false;      // ... or the parameter that takes a property's new value
    Storage storage = Storage::Local;
    int declaredType = 0;
    std::vector<uint16_t> dllTypes;

    // Lists grow on a stack, so that one can stand inside another. A symbol counts
    // the members; whoever needs them takes them, the last list first. They are
    // valid until the next one begins.
    int keep(Expression* expression);
    int keep(Statement* statement);  // null: a declaration, which has no node
    Expressions expressions(const Symbol& list);
    Statements statements(const Symbol& list);
    Expressions of(Operands operands);

    // Handlers and names
    void beginHandler(Span first, uint16_t kind, Span name);
    void endHandler(Span name, const Symbol& body, Span end, Span nameBehind);
    int checkDimensions(int count, Span bracket) const;
    void declareParameter(Span name, int type, const Dimensions& dimensions);
    void declareVariable(Span name, const Dimensions& dimensions);
    Symbol arrayReference(Span name, int indexes);
    int objectClass(Span name);
    Statement* dllFunction(const Symbol& type, uint16_t kind, Span name, Span other);

    // Statements. Without a kind, the number of the word is it.
    Statement* statement(const Symbol& word, int kind, Operands operands);
    Statement* statement(const Symbol& word, Operands operands) { return statement(word, word.number, operands); }
    Statement* command(const Symbol& word, int kind, Operands operands);
    Statement* command(const Symbol& word, Operands operands) { return command(word, word.number, operands); }
    Statement* select(const Symbol& word, int kind, bool flag, Operands operands);
    Statement* assign(const Symbol& word, int kind, const Symbol& place, const Symbol& target, const Symbol& source);
    Statement* send(const Symbol& word, int kind, const Symbol& message, const Symbol& target, const Symbol& when,
                    const Symbol& window);
    Statement* sort(const Symbol& word, const Symbol& first, const Symbol& last, const Symbol& keys);
    Statement* search(const Symbol& word, int flags, int locate, const Symbol& where, const Symbol& text);
    Statement* fill(const Symbol& word, Span name, const Symbol& value, const Symbol& order);
    void checkFillOrder(int count, Span item) const;

    // Expressions
    static Symbol node(Span span, Expression* expression, int number = 0) { return {span, number, {expression}}; }
    Symbol value(const Symbol& list);
    Symbol list(const Symbol& list);
    Symbol operation(const Symbol& sign, Operands operands);
    Symbol logical(const Symbol& word, Operands operands);
    Symbol comparison(const Symbol& left, const Symbol& sign, const Symbol& right, const Symbol& type);
    Symbol call(Span span, int function, Operands arguments, const Symbol& more = {});
    Symbol textFromPoint(Span word, Span end, const Symbol& arguments, const Symbol& object);
    Symbol chunk(Span span, const Symbol& kind, const Symbol& from, const Symbol& to, int index);

    Symbol special(Span span, int kind);
    Symbol bareProperty(const Symbol& word);
    Symbol property(Span span, int number, Expression* object);
    Symbol resourceProperty(const Symbol& type, Expression* object);
    Symbol variable(Span name);
    Symbol resourceVariable(const Symbol& type);
    Symbol userProperty(Span span, Span name, const Symbol& arguments, const Symbol& object);

    Symbol object(Span span, int kind, int objectClass, const Symbol& name, const Symbol& container = {});
    Symbol objectById(Span span, int kind, int objectClass, const Symbol& id, const Symbol& container);
    Symbol page(Span span, Selector by, const Symbol& number, const Symbol& container);

    // What stands for words that the script leaves out
    Symbol number(int value);
    Symbol word(const Symbol& symbol);
    Symbol emptyText();
    Symbol omitted();
    Symbol null();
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
    std::string_view text(Span span) const { return compilation_.text(span); }
    VariableDescriptor describe(Span name, int type, const Dimensions& dimensions) const;

    Compilation& compilation_;
    ObjectNames& objects_;
    std::vector<Expression*> expressions_;
    std::vector<Statement*> statements_;
    std::vector<const VariableDescriptor*> declaredAgain_;
};

}
