// Code of blocks, and of the ways out of them.

#include "compiler/inner/nodes.h"

namespace compiler {

// Asking a block, a clause or a jump for its code ends in a CompileError with the number 33277 and
// the node's own source. The emitter stays untouched: no instruction, label or frame slot comes
// from here, and nested statements aren't visited.
void IfStatement::generate(EmitContext&) { throw CompileError{33277, source}; }
void LoopStatement::generate(EmitContext&) { throw CompileError{33277, source}; }
void StepStatement::generate(EmitContext&) { throw CompileError{33277, source}; }
void ConditionsStatement::generate(EmitContext&) { throw CompileError{33277, source}; }
void WhenClause::generate(EmitContext&) { throw CompileError{33277, source}; }
void SpoolerBlock::generate(EmitContext&) { throw CompileError{33277, source}; }
void InBlock::generate(EmitContext&) { throw CompileError{33277, source}; }
void PrefixedBlock::generate(EmitContext&) { throw CompileError{33277, source}; }
void JumpStatement::generate(EmitContext&) { throw CompileError{33277, source}; }

}
