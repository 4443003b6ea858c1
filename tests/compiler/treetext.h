// Writes down what the grammar builds, in short:
//
//     (466 a 2)                an operator or a logical one by its kind, operands
//     #5  keyword(1,136)  constant8      literals; names and texts as in the script
//     f65(x)  p16397(self)  text(x)  sys42  size[x](self)  a[1]    calls, properties, elements
//     277.10"log"@2page        an object: kind, class, name, container
//     lst|398{2}|325{#1}       parts of a text, in the order in which they are taken
//     statement346(...)        statements, lists of them in braces
#pragma once

#include "compiler/inner/parser.h"
#include "util/names.h"

#include <deque>
#include <string>

namespace compiler {

// Takes the place of a real tree: a call that asks for a node gets a finished text, whose address
// passes as an Expression or Statement. The parser hands these pointers back as operands, so a
// text grows from the inside out. No code may read an Expression or Statement through them, since
// a std::string lies there.
struct TreeText : TreeBuilder {
    explicit TreeText(const Compilation& compilation) : compilation(compilation) {}

    const Compilation& compilation;
    std::string text;  // one line for each unit
    // Owns the texts. The pointers handed out lead straight to the elements, which a deque leaves
    // in place when it grows at the end; a vector would move them. Nothing is removed while the
    // builder lives.
    std::deque<std::string> nodes;
    // Pointers from findVariable survive further declarations for the same reason, but end with
    // the clear() in beginHandler.
    std::deque<VariableDescriptor> variables;  // of the open unit

    using E = Expression*;
    using S = Statement*;

    // --- Writing

    std::string of(Span span) const { return std::string(compilation.text(span)); }
    // The uint16_t kinds and types are promoted to int and so land here and not in the bool
    // overload. A string literal would pick bool and come out as yes, so fixed words are joined
    // with + instead.
    static std::string of(int number) { return std::to_string(number); }
    static std::string of(bool flag) { return flag ? "yes" : "no"; }
    // A missing operand keeps its place as -, so that pop(0, -, x) differs from pop(0, x, -).
    static std::string of(const E node) { return node ? *reinterpret_cast<const std::string*>(node) : "-"; }
    static std::string of(const S node) { return *reinterpret_cast<const std::string*>(node); }
    static std::string of(Expressions list) { return join(list, ", "); }
    static std::string of(Statements list) { return "{" + join(list, "; ") + "}"; }
    static std::string join(auto list, const char* between)
    {
        std::string all;
        // The separator goes in front of a node once something has been written: #1 and #2 give
        // "#1, #2", and an empty list gives an empty text.
        for (const auto node : list)
            all += (all.empty() ? "" : between) + of(node);
        return all;
    }
    // Parts are written from left to right, each by the overload for its type. A list counts as
    // one part, so an empty one behind another part still leaves its comma, as in select1(yes, ).
    template<class... Parts> std::string call(const std::string& name, const Parts&... parts)
    {
        std::string all;
        ((all += (all.empty() ? "" : ", ") + of(parts)), ...);
        return name + "(" + all + ")";
    }
    // Stores the text and disguises its address as a node; of() and appendChunk() turn it back.
    E expression(std::string node) { return reinterpret_cast<E>(&nodes.emplace_back(std::move(node))); }
    S statement(std::string node) { return reinterpret_cast<S>(&nodes.emplace_back(std::move(node))); }

    // --- Units and names

    void beginHandler(Span header, uint16_t kind, Span name) override
    {
        text += of(kind) + " " + of(name) + " [" + of(header) + "]";
        variables.clear();
    }
    // The body arrives complete, so what declare() has written since beginHandler stands between
    // header and body, wherever in the handler the declaration was.
    void endHandler(Statements body, Span end) override { text += " " + of(body) + " [" + of(end) + "]\n"; }
    void beginStatements() override {}
    void endStatements(Statements body) override { text += of(body); }
    void beginExpression() override {}
    void endExpression(E root) override { text += of(root); }
    void declare(const VariableDescriptor& variable, Expressions dimensions, Passing passing) override
    {
        variables.push_back(variable);
        text += " " + of(int(variable.storage)) + std::string(variable.name) + ":" + of(variable.type);
        if (variable.isArray()) {
            text += "/" + of(variable.elementType) + "x" + of(variable.dimensionCount) + "[" + of(dimensions) + "]"
                + (variable.extra ? "fixed" : "");
        }
        text += passing == Passing::NewValue ? "=" : passing == Passing::ByReference ? "&" : "";
    }
    const VariableDescriptor* findVariable(Span name) override
    {
        // Of two variables with the same name the one declared first is found. Null tells the
        // caller that this unit has not declared the name.
        for (const VariableDescriptor& variable : variables) {
            if (sameName(variable.name, compilation.text(name)))
                return &variable;
        }
        return nullptr;
    }

    // --- Expressions

    E textLiteral(Span span, LiteralType type) override
    {
        return expression(!span.length ? "empty" : type == LiteralType::Word ? "'" + of(span) : of(span));
    }
    E integerLiteral(Span, int32_t value) override { return expression("#" + of(value)); }
    E keywordLiteral(Span, uint16_t value, uint16_t keywordClass) override
    {
        return expression(call("keyword", value, keywordClass));
    }
    E constantLiteral(Span, int16_t constant) override { return expression("constant" + of(constant)); }
    E pairExpression(Span, E x, E y) override { return expression(call("pair", x, y)); }
    E listExpression(Span, Expressions items) override { return expression(call("list", items)); }
    E sortKeyExpression(Span, uint16_t order, uint16_t type, E key) override
    {
        return expression(call("key", order, type, key));
    }
    E operatorExpression(Span, uint16_t kind, Expressions operands) override
    {
        return expression("(" + of(kind) + " " + join(operands, " ") + ")");
    }
    E logicalExpression(Span span, uint16_t kind, Expressions operands) override
    {
        // Written in the same way, so only the kind tells a logical expression from an operator.
        return operatorExpression(span, kind, operands);
    }
    E callExpression(Span, Routine function, Expressions arguments) override
    {
        // The name comes from the table of routines, so different words for one routine give the
        // same text. The inner parentheses make a std::string first, to which even a plain char
        // pointer can be added.
        return expression(getCfun(function).name + ("(" + of(arguments) + ")"));
    }
    E objectExpression(Span, uint16_t kind, uint16_t objectClass, const ObjectSelector& selector, E container) override
    {
        static constexpr const char* by[] = {"nth", " ", "relative", "id "};
        // The list above must keep the order of the values of selector.by. Kind 277, class 10,
        // value 0, number 2 and the container page give 277.10nth2@page; the literal 2 as an
        // expression would give nth#2.
        return expression(of(kind) + "." + of(objectClass) + by[int(selector.by)]
                          + (selector.expression ? of(selector.expression) : of(selector.number))
                          + (container ? "@" + of(container) : ""));
    }
    E implicitObjectExpression(Span, Implicit which) override
    {
        static constexpr const char* names[] = {"book", "background", "page", "self", "target", "", "window"};
        return expression(names[int(which)]);
    }
    E rangeExpression(Span, uint16_t kind, E from, E to, uint16_t index) override
    {
        // Without a from, the index takes its place: 398 with index 2 is 398{#2}. From #1 to #3 it
        // is 398{#1..#3}, and the index is not written.
        return expression(of(kind) + "{" + (from ? of(from) : "#" + of(index)) + (to ? ".." + of(to) : "") + "}");
    }
    // Changes the text of the node itself. A text already built from the node holds a copy and
    // would stay short, so the chunks have to be appended before the node serves as an operand.
    void appendChunk(E node, E chunk) override { *reinterpret_cast<std::string*>(node) += "|" + of(chunk); }
    E variableReference(Span name) override { return expression(of(name)); }
    E systemPropertyReference(Span, uint16_t number) override { return expression("sys" + of(number)); }
    E propertyReference(Span, uint16_t property, E object) override
    {
        return expression(call("p" + of(property), object));
    }
    E contentsReference(Span, E object) override { return expression(call("text", object)); }
    E userPropertyReference(Span, Span name, Expressions arguments, E object) override
    {
        return expression(of(name) + "[" + of(arguments) + "](" + of(object) + ")");
    }
    E specialReference(Span, uint16_t kind) override { return expression(kind == kind::It ? "it" : "commandwindow"); }
    E elementReference(Span, E array, Expressions indexes) override
    {
        return expression(of(array) + "[" + of(indexes) + "]");
    }

    // --- Statements

    S statement(Span, uint16_t kind, Expressions operands) override
    {
        return statement(call("statement" + of(kind), operands));
    }
    S commandStatement(Span, uint16_t kind, Expressions operands) override
    {
        return statement(call("command" + of(kind), operands));
    }
    S assignStatement(Span, uint16_t kind, uint16_t modifier, E target, E source, E third) override
    {
        // Unlike in call(), absent parts leave no trace: kind 300 is 300(x, #1) with modifier 0
        // and no third, and 300(2 x, #1, #5) with modifier 2 and a third.
        return statement(of(kind) + "(" + (modifier ? of(modifier) + " " : "") + of(target) + ", " + of(source)
                         + (third ? ", " + of(third) : "") + ")");
    }
    S jumpStatement(Span, uint16_t kind, E value) override { return statement(call("jump" + of(kind), value)); }
    S getStatement(Span, E value) override { return statement(call("get", value)); }
    S sendStatement(Span, uint16_t kind, const Message& message) override
    {
        std::string all = "send" + of(kind) + " "
            + (message.name ? of(*message.name) : "<" + of(message.computedName) + ">") + "(" + of(message.arguments)
            + ")";
        // The order is fixed, whatever the script has, and absent parts are left out: send5 go(#1)
        // to self when x.
        for (const auto& [name, node] :
             {std::pair{" to ", message.target}, {" in ", message.window}, {" when ", message.when}}) {
            if (node)
                all += name + of(node);
        }
        return statement(all);
    }
    S clearStatement(Span, E what) override { return statement(call("clear", what)); }
    S selectStatement(Span, uint16_t kind, bool flag, Expressions operands) override
    {
        return statement(call("select" + of(kind), flag, operands));
    }
    S insertStatement(Span, uint16_t position, E destination, E inserted) override
    {
        return statement(call("insert", position, destination, inserted));
    }
    S forwardStatement(Span, uint16_t kind) override { return statement("forward" + of(kind)); }
    S popStatement(Span, uint16_t position, E stack, E target) override
    {
        return statement(call("pop", position, stack, target));
    }
    S drawStatement(Span, uint16_t shape, uint16_t keys, Expressions points) override
    {
        return statement(call("draw", shape, keys, points));
    }
    S sortStatement(Span, E first, E last, Expressions keys) override
    {
        return statement(call("sort", first, last, keys));
    }

    S ifStatement(Span, E condition, Statements then, Statements otherwise, Span elseWord, Span end) override
    {
        // The word else decides, not the list, so an empty else part shows as else {} and differs
        // from none.
        return statement("if " + of(condition) + " " + of(then) + (elseWord.length ? " else " + of(otherwise) : "")
                         + closing(end));
    }
    S whileStatement(Span, E condition, Statements body, Span end) override
    {
        return statement("while " + of(condition) + " " + of(body) + closing(end));
    }
    S doStatement(Span, Statements body, E until, Span) override
    {
        return statement("do " + of(body) + " until " + of(until));
    }
    S stepStatement(Span, Span variable, E from, E to, E by, Statements body, Span end) override
    {
        return statement(call("step " + of(variable), from, to, by) + " " + of(body) + closing(end));
    }
    S conditionsStatement(Span, Statements clauses, Statements otherwise, Span end) override
    {
        // The else part is written even when empty, so here a missing one and an empty one look
        // alike.
        return statement("conditions " + of(clauses) + " else " + of(otherwise) + closing(end));
    }
    S whenClause(Span, E condition, Statements body) override
    {
        return statement("when " + of(condition) + " " + of(body));
    }
    S spoolerBlock(Span, Statements body, Span end) override { return statement("spooler " + of(body) + closing(end)); }
    S inBlock(Span, E object, Statements body, Span end) override
    {
        return statement("in " + of(object) + " " + of(body) + closing(end));
    }
    S prefixedBlock(Span, E argument, Statements entries, Span end) override
    {
        return statement("translate " + of(argument) + " " + of(entries) + closing(end));
    }
    S windowMessageStatement(Span, uint16_t first, uint16_t second, Span handler, E message, E target,
                             bool isProtected) override
    {
        return statement(call("on", first, second, handler, message, target, isProtected));
    }
    S linkDllStatement(Span, E library, Statements declarations, Span end) override
    {
        return statement("link " + of(library) + " " + of(declarations) + closing(end));
    }
    S dllFunctionDecl(Span, uint16_t kind, Span name, Span other, uint16_t type,
                      std::span<const uint16_t> parameters) override
    {
        std::string all = of(kind) + " " + of(type) + " " + of(name) + (other.length ? " = " + of(other) : "") + "(";
        for (const uint16_t parameter : parameters)
            all += of(parameter) + " ";
        return statement(all + ")");
    }
    // A bare end has three characters and is left out; a longer closing such as end while is
    // shown, so that a test sees which words were taken for the end.
    std::string closing(Span end) const { return end.length > 3 ? " [" + of(end) + "]" : ""; }
};

// Object classes as the program knows them without a book; clocks have a property.
struct KnownObjects : ObjectNames {
    int objectClass(std::string_view name) override { return name == "clock" ? 700 : anyObjectClass(name); }
    int property(int objectClass, std::string_view name) override
    {
        // 0x9005 is 36869 in decimal, the form in which of(int) writes numbers; -1 means that
        // there is no such property.
        return objectClass == 700 && name == "rate" ? 0x9005 : -1;
    }
    int propertyType(int, int) override { return 15; }
};

// What the grammar makes of a text; or the number of the mistake, and the text at
// fault between < and >.
inline std::string treeOf(const std::string& source, uint32_t flags = 1)
{
    // Stands outside the try block because the catch still takes the text at fault from it.
    Compilation compilation(source, flags);
    TreeText tree(compilation);
    KnownObjects objects;
    try {
        // On a mistake, what the tree has written so far is dropped and the message alone is
        // returned.
        Parser(compilation, tree, objects).parse();
    } catch (const CompileError& error) {
        // Mistake 12 in the four characters abcd that start at 5 gives 12 at 5 <abcd>.
        return std::to_string(int(error.number)) + " at " + std::to_string(error.source.start) + " <"
            + std::string(compilation.text(error.source)) + ">";
    }
    return tree.text;
}

}
