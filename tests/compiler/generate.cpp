#include "tests/compiler/compile.h"

#include <doctest/doctest.h>

using namespace compiler;

namespace {

std::string errorOf(const std::string& source, uint32_t flags)
{
    const CompiledScript script = compileScript(source, flags);
    if (script.block)
        GlobalFree(script.block);
    return script.error;
}

std::string list(const std::string& item, int count)
{
    std::string all = item;
    while (--count)
        all += ", " + item;
    return all;
}

}

TEST_CASE("mistakes that show when code is generated")
{
    const struct { std::string body, error; const char* handler = "to handle a"; } cases[] = {
        {"return 5", "33285 at 12 <return>"},
        {"return", "33299 at 9 <return>", "to get a"},
        {"break\nreturn 1", "33302 at 9 <break>", "to get a"},
        {"continue", "33273 at 12 <continue>"},
        {"while b\nbreak step\nend", "33273 at 20 <break>"},
        {"forward b\nreturn 1", "33286 at 9 <forward>", "to get a"},
        {"forward b", "33297 at 15 <forward>", "notifyBefore a"},
        {"forward", "33297 at 14 <forward>", "notifyAfter a"},
        {"send b when c", "33267 at 24 <c>"},
        {"f(" + list("1", 63) + ") of self = 1", ""},
        {"f(" + list("1", 64) + ") of self = 1", "33283 at 203 <1>"},
        {"send b " + list("1", 64), "33283 at 208 <1>"},
        {"pageCount of this book = 5", "33272 at 12 <pageCount>"},
        {"local int b[3]\nc = b + 1", "33293 at 31 <b>"},
        {"local int b[3]\nb = 5", "33293 at 29 <=>"},
        {"insert graphic bitmap 5 into b", "33267 at 41 <b>"},
        {"draw rectangle from 1,2 to 3,4", ""},
        {"draw rectangle from 1,2 to 3,4 to 5,6", "33288 at 12 <draw>"},
        {"draw polygon at 1,2", "33287 at 12 <draw>"},
    };
    for (const auto& [body, error, handler] : cases) {
        CAPTURE(body);
        const std::string script = std::string(handler) + "\n" + body + "\nend";
        CHECK(errorOf(script, 1) == error);
    }
    CHECK(errorOf("break", 2) == "33270 at 0 <break>");
}
