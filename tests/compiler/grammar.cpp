#include "compile.h"
#include "compiler/inner/parser.h"

#include <doctest/doctest.h>

#include <cstdio>

using namespace compiler;

namespace {

std::string mistakeIn(const std::string& statements)
{
    const CompiledScript compiled = compileScript(statements, 2);
    if (compiled.block)
        GlobalFree(compiled.block);
    return compiled.error;
}

}

// The parser's stack would hold the members of a list if the rules grew to the right.
TEST_CASE("lists may be longer than the nesting of a script is deep")
{
    std::string list = "get 1", lines;
    for (int i = 0; i < 500; i++) {
        list += ", 1";
        lines += "a = 1\n";
    }
    CHECK(mistakeIn(list) == "");
    CHECK(mistakeIn(lines) == "");
}

// The scanner relies on it: what the parser is expected to do, it does.
TEST_CASE("the parser is where its tables said that it would be")
{
    static std::string reached, different;
    parserTrace = [](const char* text) {
        int token, state;
        if (std::sscanf(text, "State %d", &state) == 1)
            reached = std::to_string(state);
        else if (std::sscanf(text, "yyexpect(%d) in state %d", &token, &state) == 2 && !reached.empty()
                 && std::to_string(state) != reached)
            different += reached + " " + std::to_string(state) + "\n";
    };
    CHECK(mistakeIn("put first word of x & y is not in z into item 1 of w\nif my b then\nbeep 1\nend") == "");
    parserTrace = nullptr;
    CHECK(!reached.empty());
    CHECK(different == "");
}
