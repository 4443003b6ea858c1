// Code that calls a built-in routine: pushes its arguments as routines.def lists
// them, calls it and brings the result into the form that is wanted.
//
// The emitter and the nodes of the syntax tree are parameters. An emitter has
//     emit(opcode, operand)            one operand, as wide as opcodes.def says
//     emitCall(kind, routine, bytes)   the call instruction itself
//     pushSmallInteger(number)
//     itSlot()                         frame offset in the running handler
//     pushTextRecord()                 where the variables of texts are
//     pushVariableTable()              its address in the pool, or 0
//     pushContinuation(), placeContinuation()
//     convert(from, to), convertExternalResult(from, to)
// and a node
//     next(), generate(emitter), emitConstant(emitter, type)
//     isConstant(), isCommandWindowRef(), isExpression(), valueType()
#pragma once

#include "base/value/errors.h"
#include "pcode/opcodes.h"
#include "pcode/routines.h"

namespace compiler {

using namespace pcode;

constexpr uint32_t commandWindowKeyword = 0x7C900014;

namespace routinecode {

constexpr int mostArguments = 10;

template<class Emitter, class Node> void pushObject(Emitter& emitter, Node* node, int type)
{
    const bool constants = type == type::PropObject || type == type::Objects;
    if (!node)
        emitter.emit(OP_PUSH_DWORD, emptyValue.word);
    else if (constants && node->isCommandWindowRef())
        emitter.emit(OP_PUSH_DWORD, commandWindowKeyword);
    else if (constants && node->isConstant())
        node->emitConstant(emitter, type::PropObject);
    else
        node->generate(emitter);
}

template<class Emitter> void pushMissing(Emitter& emitter, int type)
{
    switch (type < 0 ? valueType(type).bytes : 4) {
    case 2:
        emitter.pushSmallInteger(0);
        break;
    case 8:
        emitter.emit(OP_PUSH_DWORD, 0);
        [[fallthrough]];
    case 4:
        emitter.emit(OP_PUSH_DWORD, 0);
        break;
    case 16:
        emitter.emit(OP_PUSH_NUMBER_BYTE, 0);
        break;
    }
}

// Given: arguments of the call. Emitted: positions that are on the stack already.
template<class Emitter> void pushSupplied(Emitter& emitter, int type, int given, int emitted)
{
    switch (type) {
    case ARG_IT:
        emitter.emit(OP_LOAD_LOCAL32, uint32_t(emitter.itSlot()));
        break;
    case ARG_TEXT_RECORD_SLOT:
        emitter.pushTextRecord();
        break;
    case ARG_VARIABLE_TABLE:
        emitter.pushVariableTable();
        break;
    case ARG_THREE_GIVEN:
        emitter.pushSmallInteger(given == 3);
        break;
    case ARG_SPECIAL_8:
        emitter.emit(OP_LOAD_SPECIAL, 8);
        break;
    case ARG_CONTINUATION:
        emitter.pushContinuation();
        break;
    case ARG_IT_SLOT:
        emitter.pushSmallInteger(uint16_t(emitter.itSlot()));
        break;
    case ARG_REMAINING_COUNT:
        emitter.pushSmallInteger(uint16_t(given - emitted));
        break;
    }
}

}

// Pushes the arguments of a routine that drops them itself, from the script's
// first one on, and answers their bytes.
template<class Emitter, class Node> unsigned emitArgs(const Cfun& routine, Emitter& emitter, Node* node)
{
    using namespace routinecode;
    if (routine.flags & (CFUN_RESULT_BY_ADDRESS | CFUN_RESERVE_RESULT))
        emitter.emit(OP_ADJUST_STACK, uint32_t(-int(stackBytes(routine.result))));

    int given = 0;
    for (Node* each = node; each && given < mostArguments; each = each->next())
        ++given;

    unsigned bytes = 0;
    int taken = 0;
    for (int emitted = 0; emitted < routine.declared; ++emitted) {
        const int type = routine.types[size_t(routine.declared - 1 - emitted)];
        if (isSupplied(type)) {
            pushSupplied(emitter, type, given, emitted);
            // The label is not an argument to the code around the call.
            bytes += type == ARG_CONTINUATION ? 0 : argumentBytes(type);
            continue;
        }
        Node* const argument = taken < given ? node : nullptr;
        if (type == type::PropObject || type == type::Objects || type == type::FileObject || type == type::FileObjects)
            pushObject(emitter, argument, type);
        else if (argument)
            argument->generate(emitter);
        else
            pushMissing(emitter, type);
        bytes += argumentBytes(type);
        if (argument) {
            node = node->next();
            ++taken;
        }
    }
    if (routine.flags & CFUN_RESULT_BY_ADDRESS)
        emitter.emit(OP_PUSH_STACK_ADDRESS, bytes);
    return bytes;
}

enum class ResultUse : bool { Wanted, Discarded };

// Calls the routine, its arguments being on the stack. The result of a call in an
// expression is converted to the wanted type (0: as it comes).
template<class Emitter, class Node>
void emitCall(const Cfun& routine, const Node& call, Emitter& emitter, unsigned bytes, int wanted, ResultUse use)
{
    emitter.emitCall(Opcode(routine.kind), routine.id, bytes);
    if (routine.flags & CFUN_CONTINUES_IN_TEXT) {
        // The routine has answered where the compiled text begins. One copy of
        // the address stays until the text is done.
        emitter.emit(OP_DUPLICATE, 4);
        emitter.emit(OP_JUMP_TO_ADDRESS, 0);
        emitter.placeContinuation();
        if (routine.flags & CFUN_EVALUATES_TEXT)
            emitter.emit(OP_DROP_UNDER, 0);
        else
            emitter.emit(OP_ADJUST_STACK, 4);
    }

    const int type = call.valueType();
    if (use == ResultUse::Discarded) {
        emitter.emit(OP_ADJUST_STACK, type < 0 ? stackBytes(type) : 4);
    } else if (call.isExpression() && type != type::Void && wanted != type::Void) {
        if (routine.flags & CFUN_RESULT_BY_ADDRESS) {
            emitter.convert(type, wanted);
        } else {
            if (routine.flags & CFUN_RESERVE_RESULT)
                emitter.pushSmallInteger(0);
            emitter.convertExternalResult(type, wanted);
        }
    }
}

}
