// The functions of the built-in routines by number. Each is entered by a BUILTIN, or the linker names the one that
// isn't.

#include "pcode/routinecalls.h"

#include <utility>

extern "C" {
#define ROUTINE(id, name, ...) uint32_t builtin##name(pcode::RoutineCall&);
#define FUNCTION ROUTINE
#include "pcode/routines.def"
}

constinit decltype(pcode::routineFunctions) pcode::routineFunctions = [] {
    std::array<RoutineFunction, routines.size()> all{};
    std::array<bool, routines.size()> isTaken{};
    const auto enter = [&](size_t id, RoutineFunction function) {
        if (std::exchange(isTaken[id], true))
            throw "routines.def: this number is there twice";
        all[id] = function;
    };
#define ROUTINE(id, name, ...) enter(id, builtin##name);
#define FUNCTION ROUTINE
#include "pcode/routines.def"
    return all;
}();
