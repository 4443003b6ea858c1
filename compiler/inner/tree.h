// Takes each unit of a text - a handler, statements or an expression - from its
// tree, which the grammar builds, to its code.
//
//     SyntaxTree tree(compilation);
//     Parser(compilation, tree, objects).parse();
//     compilation.handlers ...
#pragma once

#include "compiler/inner/nodes.h"

namespace compiler {

// How a variable gets its first value.
enum class Passing : uint8_t {
    None,         // not a parameter, or an argument like any other
    ByReference,  // an array that isn't copied
    NewValue,     // of a property: the last parameter of "to set", which comes first in the frame
};

class SyntaxTree {
public:
    explicit SyntaxTree(Compilation& compilation) : compilation_(compilation) {}
    virtual ~SyntaxTree() = default;

    // Ending a unit compiles it.
    void beginHandler(Span header, uint16_t kind, Span name);
    void endHandler(Statement* body, Span end);
    void beginStatements();
    void endStatements(Statement* body);
    void beginExpression();
    void endExpression(Expression* root);

    // Not in the unit yet. Arrays and parameters of a type have something to do
    // when the handler begins.
    void declare(const VariableDescriptor& variable, Expression* dimensions, Passing passing);

protected:
    // The unit's tree is complete and checked, its variables have their types and
    // slots. Code is generated next.
    virtual void checked(CompileUnit&, Statement* /*body*/, Expression* /*value*/) {}

private:
    void wrap(Statement* body);
    void finish(Statement* body, Expression* value, Span source);

    Compilation& compilation_;
};

// Gives a type to each local that was declared without one or not at all, and tells
// it to the nodes that use the variable.
void inferTypes(CompileUnit& unit);

}
