// Functions enter themselves into their tables, so no linker misses one. A row without its function would
// show only when a script gets there, as an internal error.

#include "pcode/routinecalls.h"
#include "runtime/interp/commands.h"

#include <doctest/doctest.h>

#include <string_view>

TEST_CASE("every built-in routine has its function")
{
    for (const pcode::Cfun& row : pcode::routines)
        if (row.name)
            CHECK_MESSAGE(bool(pcode::routineFunctions[row.id]), std::string_view(row.name));
}

TEST_CASE("every command that a message reaches has its function")
{
    const struct {
        std::string_view message;
        size_t command;
    } rows[] = {
#define BEHAVIOUR(message, command, answers, reach) {#message, command},
#include "runtime/interp/behaviours.def"
    };
    for (const auto& row : rows)
        CHECK_MESSAGE(bool(interp::commandFunctions[row.command]), row.message);
}
