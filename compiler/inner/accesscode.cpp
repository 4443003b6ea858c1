// Code of handlers and messages, and of everything that a script reads or writes by
// name.

#include "compiler/inner/nodes.h"

namespace compiler {

// Throws instead of emitting. While compile() runs, its catch takes the error, and fail() puts the
// number and the start and length of this node's source into the context, so nothing is handed
// out.
void HandlerNode::generate(EmitContext&) { throw CompileError{33277, source}; }
void SendStatement::generate(EmitContext&) { throw CompileError{33277, source}; }
void ForwardStatement::generate(EmitContext&) { throw CompileError{33277, source}; }
// The arguments have no names because none is used: no code has been added for this node when the
// error leaves.
void VariableNode::emitSet(EmitContext&, Store) { throw CompileError{33277, source}; }
void SystemPropertyReference::emitGet(EmitContext&, ResultUse) { throw CompileError{33277, source}; }
void SystemPropertyReference::emitSet(EmitContext&, Store) { throw CompileError{33277, source}; }
// Container, get and set end alike for this reference, each with the position of the reference
// itself.
void PropertyReference::emitContainer(EmitContext&) { throw CompileError{33277, source}; }
void PropertyReference::emitGet(EmitContext&, ResultUse) { throw CompileError{33277, source}; }
void PropertyReference::emitSet(EmitContext&, Store) { throw CompileError{33277, source}; }
void ContentsReference::emitContainer(EmitContext&) { throw CompileError{33277, source}; }
void ContentsReference::emitGet(EmitContext&, ResultUse) { throw CompileError{33277, source}; }
void ContentsReference::emitSet(EmitContext&, Store) { throw CompileError{33277, source}; }
void UserPropertyReference::emitContainer(EmitContext&) { throw CompileError{33277, source}; }
void UserPropertyReference::emitGet(EmitContext&, ResultUse) { throw CompileError{33277, source}; }
void UserPropertyReference::emitSet(EmitContext&, Store) { throw CompileError{33277, source}; }
void SpecialReference::emitGet(EmitContext&, ResultUse) { throw CompileError{33277, source}; }
void SpecialReference::emitSet(EmitContext&, Store) { throw CompileError{33277, source}; }
// As with the references above, the error unwinds through the callers up to the nearest handler
// for CompileError.
void ElementReference::emitContainer(EmitContext&) { throw CompileError{33277, source}; }
void ElementReference::emitGet(EmitContext&, ResultUse) { throw CompileError{33277, source}; }
void ElementReference::emitSet(EmitContext&, Store) { throw CompileError{33277, source}; }

}
