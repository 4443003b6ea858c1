// Statements have no table of their own to be swept by. What their forms compile to shows whether one is missing.

#include "tests/sweeps/sweep.h"

#include "common/globalblock.h"
#include "compiler/compiler.h"
#include "pcode/block.h"
#include "runtime/shared/environment.h"

#include <set>

using namespace pcode;
using namespace runtime;

namespace sweeps {
namespace {

// A name listed here must stay unreached: expectAllRoutinesReached() also fails when a script does
// get to one of them.
constexpr std::string_view outOfReach =
    // Their arguments are words of the statement, or what the compiler knows of an array.
    "StoreImages RestoreMenuBar SelectAllOfKind ShowBar HideBar PageRelative NewResource ArrayRedeclare "
    // This compiler calls none of these.
    "TranslateMessageClassic UntranslateMessageClassic SelectTranslatedWindow LinkLibraryOld PropertyGetByName "
    "PropertySetByName IndexedPropertyGetByName IndexedPropertySetByName NumberBelow Reserved185 Decrement32 "
    "StackItemPut SubtractWords WindowFromHandle MediaClipOp AnxErrorString StoreImagesTwin "
    "ExportResourceShort ExportGraphicShort";

// Compiles the statements as the body of one handler and notes each routine its code calls.
// Nothing is run, so bad values do no harm here.
void noteCalls(const std::string& statements, std::set<Routine>& reached)
{
    COMPILECTX context;
    context.packet = &environment;
    const std::string script = "to handle a;" + statements + "; end";
    if (!CompilerCompileText(&context, noValue, script.c_str(), compiler::COMPILE_BLOCK))
        return fail(statements + ": " + context.errorText);
    const GlobalBlock block(context.block), source(context.source);
    const auto* code = reinterpret_cast<const uint8_t*>(block.bytes().data());
    // Steps by the full length of each opcode, since a byte of an operand may equal OP_END or the
    // opcode of a call. The number of the routine is the two bytes right behind the opcode.
    for (code += CompiledBlockView(block.bytes()).handler(0).codeOffset; *code != OP_END;
         code += opcodes[*code].length())
        if (opcodes[*code].operands == Operands::Routine || opcodes[*code].operands == Operands::RoutineAndBytes)
            reached.insert(Routine{loadNumber<uint16_t>(code + 1)});
}

bool isOfProperties(std::string_view name)
{
    // The search from the second letter on finds both GetSysProp and SetSysProp.
    return name.starts_with("PropGet") || name.starts_with("PropSet") || name.find("etSysProp") == 1;
}

}

void expectAllRoutinesReached(std::span<const std::string> scripts)
{
    std::set<Routine> reached;
    for (const std::string& statements : scripts)
        noteCalls(statements, reached);
    // Being reached and being listed must differ. Both true means the list is out of date, both
    // false that no script calls the routine.
    for (const Cfun& row : routines)
        if (row.name && row.declared && !isOfProperties(row.name)
            && reached.contains(Routine{row.id}) == isAmong(row.name, outOfReach))
            fail(row.name
                 + std::string(reached.contains(Routine{row.id}) ? " is within reach" : " gets no bad values"));
}

}
