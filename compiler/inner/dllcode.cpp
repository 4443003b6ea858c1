// Functions of outside libraries: the table that a handler links them with, and the
// code that calls each of them.

#include "compiler/inner/nodes.h"

namespace compiler {

void LinkDllStatement::generate(EmitContext&) { throw CompileError{33277, source}; }

}
