// "execute" and "evaluate": texts that run inside a handler and use its variables.
// The compiler answers their code, and the machine goes on there.

#include "common/records.h"
#include "pcode/routinecalls.h"
#include "runtime/machine/inner/code.h"
#include "runtime/shared/environment.h"
#include "util/late.h"

namespace runtime {
namespace {

template<auto compile> uint32_t codeOf(uint32_t resume, const char* text, uint32_t table, uint32_t record)
{
    // The lower half of the record is where it lies among the handler's variables.
    const auto slot = int16_t(record);
    if (slot >= 0 || slot % 4 != 0) {
        raiseError(SeverityNumber, ScriptError::Internal);
        return 0;
    }
    const Addr32 variables = environment.framePointer + uint32_t(slot);
    const Addr32 code = compile(&environment, text, static_cast<pcode::VariablesRecord*>(PtrOf(variables)),
                                record >> 16, PtrOf(table), resume);
    return code && enterText(code) ? code : 0;
}

uint32_t execute(uint32_t resume, const char* text, uint32_t table, uint32_t /*itSlot*/, uint32_t record,
                 uint32_t /*packet*/)
{
    return codeOf<CFUNexecute>(resume, text, table, record);
}

VALUE evaluate(uint32_t resume, const char* text, uint32_t table, uint32_t /*itSlot*/, uint32_t record,
               uint32_t /*packet*/)
{
    return {codeOf<CFUNevaluate>(resume, text, table, record)};
}

}

BUILTIN(Execute, execute)
BUILTIN(Evaluate, evaluate)

}
