// Code of the statements that are neither blocks nor ways out of them.

#include "compiler/inner/nodes.h"

namespace compiler {

// Every generate here throws a CompileError with the number 33277 and the node's own source, so
// control never returns to the caller in the normal way. The context stays unnamed because nothing
// is read from it or emitted to it.
void PlainStatement::generate(EmitContext&) { throw CompileError{33277, source}; }
void CommandStatement::generate(EmitContext&) { throw CompileError{33277, source}; }
void AssignStatement::generate(EmitContext&) { throw CompileError{33277, source}; }
void GetStatement::generate(EmitContext&) { throw CompileError{33277, source}; }
void ClearStatement::generate(EmitContext&) { throw CompileError{33277, source}; }
void SelectStatement::generate(EmitContext&) { throw CompileError{33277, source}; }
void InsertStatement::generate(EmitContext&) { throw CompileError{33277, source}; }
void PopStatement::generate(EmitContext&) { throw CompileError{33277, source}; }
void DrawStatement::generate(EmitContext&) { throw CompileError{33277, source}; }
void SortStatement::generate(EmitContext&) { throw CompileError{33277, source}; }
// SortStatement throws without calling its keys, so this error, with the key's own source, arises
// only where generate is called on the key itself.
void SortKeyExpression::generate(EmitContext&) { throw CompileError{33277, source}; }
void ArrayDeclStatement::generate(EmitContext&) { throw CompileError{33277, source}; }
void WindowMessageStatement::generate(EmitContext&) { throw CompileError{33277, source}; }

}
