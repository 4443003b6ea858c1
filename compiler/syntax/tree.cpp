// Takes each unit from its tree to its code.

#include "compiler/inner/tree.h"

namespace compiler {

// Where the next statement of the list belongs.
static Statement*& endOf(Statement*& list)
{
    // Walks along the links, not the statements, so an empty list gives back `list` itself and the
    // caller can assign to the result in either case.
    Statement** link = &list;
    while (*link)
        link = &(*link)->following;
    return *link;
}

void SyntaxTree::beginHandler(Span header, uint16_t kind, Span name)
{
    compilation_.open(1).handler = compilation_.arena.make<HandlerNode>(header, kind, compilation_.text(name));
}

void SyntaxTree::endHandler(Statement* body, Span end)
{
    HandlerNode* const handler = compilation_.unit->handler;
    // finish() finds the statements through the handler, so body and end have to be in place
    // before it is called.
    handler->body = body;
    handler->end = end;
    // From the first character of the header to the last of the end line: a header at 10 and an
    // end of 12 characters at 50 give 10, 52.
    finish(handler, nullptr, {handler->source.start, uint16_t(end.start + end.length - handler->source.start)});
}

void SyntaxTree::beginStatements() { compilation_.open(2); }

void SyntaxTree::endStatements(Statement* body)
{
    const bool wrapped = compilation_.flags & COMPILE_WRAP;
    // Unwrapped statements are compiled without a handler node, with the whole text as their
    // source.
    wrapped ? wrap(body) : finish(body, nullptr, {0, uint16_t(compilation_.source.size())});
}

void SyntaxTree::beginExpression() { compilation_.open(3); }

void SyntaxTree::endExpression(Expression* root)
{
    Arena& arena = compilation_.arena;
    if (!(compilation_.flags & COMPILE_WRAP))
        finish(nullptr, root, {0, uint16_t(compilation_.source.size())});
    else if (compilation_.unit->isCommandWindow())
        wrap(arena.make<AssignStatement>(Span{}, kind::Put, arena.make<SpecialReference>(Span{}, kind::CommandWindow),
                                         root));
    else
        wrap(arena.make<JumpStatement>(Span{}, kind::Return, root));
}

// Makes a handler of a text, for callers that run it like one.
void SyntaxTree::wrap(Statement* body)
{
    CompileUnit& unit = *compilation_.unit;
    const bool answers = (unit.flags & COMPILE_MODE) == 3 || unit.isCommandWindow();
    auto* const handler = unit.arena.make<HandlerNode>(Span{}, answers ? kind::ToGet : kind::ToHandle, "Dummy");
    handler->body = body;
    // finish() puts the declarations in front of the body of unit.handler, so the handler must be
    // known to the unit first.
    unit.handler = handler;
    finish(handler, nullptr, {0, uint16_t(compilation_.source.size())});
}

// A handler, statements, or a value.
void SyntaxTree::finish(Statement* body, Expression* value, Span source)
{
    // `body` is the handler node itself or a bare list of statements, and with a bare value it is
    // null.
    CompileUnit& unit = *compilation_.unit;

    // What declarations have to do comes before anything else.
    Statement*& first = unit.handler ? unit.handler->body : body;
    // With A and B pending and a body that starts with C, the first line hangs C behind B and the
    // second makes A the head. With nothing pending both lines leave the body as it was.
    endOf(unit.pending) = first;
    first = unit.pending;

    // A text of the command window answers It, whether it uses it or not.
    if (unit.isCommandWindow())
        unit.emitter.ensureIt();

    // One pass goes through the whole unit before the next begins, so Resolve can count on what
    // Scan found anywhere in the text. A visit may return another node for the value, and the next
    // pass gets that one.
    for (const Pass::Kind kind : {Pass::Scan, Pass::Resolve, Pass::Check}) {
        const Pass pass{kind, unit};
        visitStatements(body, pass);
        if (value)
            value = value->visit(pass, type::Value);
    }
    inferTypes(unit);
    allocateVariables(unit);
    checked(unit, body, value);

    EmitContext& emitter = unit.emitter;
    // Code that runs inside a handler already under way sets up its variables first and ends by
    // resuming that handler.
    if (emitter.inHandler)
        initialiseVariables(unit);
    generateStatements(body, emitter);
    if (value)
        value->generate(emitter);
    if (emitter.inHandler)
        emitter.resume(compilation_.running->resume);

    // Added to the kind as a mark: a handler of kind 1 typed in the command window is stored as
    // 65.
    const int commandWindow = unit.isCommandWindow() ? 64 : 0;
    if ((unit.flags & COMPILE_MODE) == 1)
        emitter.finishHandler(unit.handler->name, uint8_t(unit.handler->kind + commandWindow), source);
    else if (commandWindow)
        emitter.finishHandler("CmdWindow", uint8_t(1 + commandWindow), source);
    else
        emitter.finishHandler("<Execute/Evaluate body>", 0, source);
    // A text that doesn't compile leaves the running handler as it was.
    if (emitter.inHandler)
        keepVariables(unit);
    // Comes last, since everything above still works on the open unit.
    compilation_.close();
}

void SyntaxTree::declare(const VariableDescriptor& variable, Expression* dimensions, Passing passing)
{
    CompileUnit& unit = *compilation_.unit;
    VariableDescriptor described = variable;
    // Set on the copy before it is added, so that the table's entry has its dimensions from the
    // start.
    described.dimensions = dimensions;
    VariableDescriptor& added = unit.variables.add(unit.emitter, described);
    if (passing == Passing::NewValue)
        unit.variables.putFirst(added);

    const bool isParameter = added.storage == Storage::Parameter;
    // Arrays and parameters with a type need a statement that runs. It waits in the pending list,
    // in the order of the declarations, until finish() puts the list ahead of the body. A plain
    // variable or a parameter of type Value adds none.
    if (added.isArray() || (isParameter && added.type != type::Value))
        endOf(unit.pending) = unit.arena.make<ArrayDeclStatement>(added, dimensions, passing == Passing::ByReference);
}

}
