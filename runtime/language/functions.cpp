// The functions of the built-in routines by number. Each is entered by a BUILTIN, or the linker names the one that isn't.

#include "pcode/routinecalls.h"

extern "C" {
#define ROUTINE(id, name, ...) uint32_t builtin##name(pcode::RoutineCall&);
#include "pcode/routines.def"
}

constinit decltype(pcode::routineFunctions) pcode::routineFunctions = [] {
    std::array<RoutineFunction, routines.size()> all{};
#define ROUTINE(id, name, ...) all[id] = builtin##name;
#include "pcode/routines.def"
    return all;
}();
