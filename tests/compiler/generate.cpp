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

TEST_CASE("the table of a library's functions tells how to find and to call each")
{
    const CompiledScript script = compileScript("to handle a\nlinkDLL \"l\"\n"
                                                "LONG one(INT, DOUBLE)\nDOUBLE two = other(STRING)\nINT three = 7()\nend\nend");
    REQUIRE(script.error == "");
    const auto* code = static_cast<const uint8_t*>(PtrOf(script.code()));
    const char* table = nullptr;
    for (; *code != OP_END; code += opcodes[*code].length()) {
        if (*code == OP_PUSH_POOL_ADDRESS)
            table = reinterpret_cast<const char*>(code) + 3 + loadNumber<uint16_t>(code + 1);
    }
    REQUIRE(loadNumber<uint16_t>(table) == 3);

    const struct { std::string name, alias; bool byName; int ordinal, functionAt; std::string code; } functions[] = {
        {"one", "one", true, 0, 13,
            "ENTER_ARGS LOAD_LOCAL32 TO_NATIVE LOAD_LOCAL32 TO_NATIVE CALL_NATIVE32 FROM_NATIVE32 RETURN_VALUE END"},
        {"other", "two", true, 0, 8, "ENTER_ARGS LOAD_LOCAL32 TO_NATIVE CALL_NATIVE32 ADJUST_STACK NATIVE_FLOAT_RESULT RETURN_VALUE END"},
        {"7", "three", false, 7, 3, "ENTER_ARGS CALL_NATIVE32 FROM_NATIVE32 RETURN_VALUE END"},
    };
    const char* entry = table + 2;
    for (const auto& function : functions) {
        CAPTURE(function.name);
        const auto word = [&](int n) { return loadNumber<uint16_t>(entry + 2 * n); };
        CHECK(std::string(table + (word(0) & 0x7FFF)) == function.name);
        CHECK(bool(word(0) & 0x8000) == function.byName);
        CHECK(std::string(table + word(1)) == function.alias);
        CHECK(word(2) == function.ordinal);
        const auto* const stub = reinterpret_cast<const uint8_t*>(table + word(3));
        std::string names;
        size_t at = 0;
        for (; at < uint8_t(entry[8]); at += opcodes[stub[at]].length())
            names += (at ? " " : "") + std::string(opcodes[stub[at]].name + 3);
        CHECK(names == function.code);
        CHECK(at == uint8_t(entry[8]));
        CHECK(loadNumber<uint16_t>(stub + at - 2) == at);
        CHECK(stub[function.functionAt - 1] == OP_CALL_NATIVE32);
        CHECK(uint8_t(entry[9]) == function.functionAt);
        entry += 10;
    }
    GlobalFree(script.block);
}
