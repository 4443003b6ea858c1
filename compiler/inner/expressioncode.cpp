// Code of expressions: constants, operators, calls of built-in functions, objects,
// and the parts of texts that follow any of them.

#include "compiler/inner/nodes.h"

namespace compiler {

// Asking an expression for its code, whether its value is wanted or dropped, raises CompileError
// 33277 with the source of the node that was asked. A node throws before it turns to its operands,
// so for a call with a sum as its argument the error carries the source of the call. Nothing is
// emitted, and control doesn't come back to the caller's next step.
void Expression::generateDiscard(EmitContext&) { throw CompileError{33277, source}; }
void PairExpression::generate(EmitContext&) { throw CompileError{33277, source}; }
void PairExpression::generateDiscard(EmitContext&) { throw CompileError{33277, source}; }
void ListExpression::generate(EmitContext&) { throw CompileError{33277, source}; }
void ListExpression::generateDiscard(EmitContext&) { throw CompileError{33277, source}; }
void OperatorExpression::generate(EmitContext&) { throw CompileError{33277, source}; }
void OperatorExpression::generateDiscard(EmitContext&) { throw CompileError{33277, source}; }
void LogicalExpression::generate(EmitContext&) { throw CompileError{33277, source}; }
void LogicalExpression::generateDiscard(EmitContext&) { throw CompileError{33277, source}; }
void CallExpression::generate(EmitContext&) { throw CompileError{33277, source}; }
void CallExpression::generateDiscard(EmitContext&) { throw CompileError{33277, source}; }
void ObjectExpression::generate(EmitContext&) { throw CompileError{33277, source}; }
void ObjectExpression::generateDiscard(EmitContext&) { throw CompileError{33277, source}; }
void ImplicitObjectExpression::generate(EmitContext&) { throw CompileError{33277, source}; }
void LiteralExpression::generate(EmitContext&) { throw CompileError{33277, source}; }
void Reference::generate(EmitContext&) { throw CompileError{33277, source}; }
void Reference::generateDiscard(EmitContext&) { throw CompileError{33277, source}; }
// The use of the result is a parameter here, not a second function, and doesn't change the
// outcome. Reference::generate throws by itself, without coming through this one.
void VariableNode::emitGet(EmitContext&, ResultUse) { throw CompileError{33277, source}; }

}
