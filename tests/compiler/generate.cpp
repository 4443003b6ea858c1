/*
 * Compiles a linkDLL block with three functions and reads the table that the machine gets for it.
 * The table is found through the push of its address in the handler's code; it holds a count, then
 * entries of 10 bytes whose words are distances from the start of the table. Each entry leads to a
 * stub, a little piece of code that is followed instruction by instruction.
 */
#include "tests/compiler/compile.h"

#include <doctest/doctest.h>

using namespace compiler;

TEST_CASE("the table of a library's functions tells how to find and to call each")
{
    const CompiledScript script =
        compileScript("to handle a\nlinkDLL \"l\"\n"
                      "LONG one(INT, DOUBLE)\nDOUBLE two = other(STRING)\nINT three = 7()\nend\nend");
    REQUIRE(script.error == "");
    const auto* code = static_cast<const uint8_t*>(PtrOf(script.code()));
    const char* table = nullptr;
    // Keeps the last pool address pushed before the end. The distance counts from behind the push,
    // hence the 3.
    for (; *code != OP_END; code += opcodes[*code].length()) {
        if (*code == OP_PUSH_POOL_ADDRESS)
            table = reinterpret_cast<const char*>(code) + 3 + loadNumber<uint16_t>(code + 1);
    }
    REQUIRE(loadNumber<uint16_t>(table) == 3);

    const struct {
        std::string name, alias;
        bool byName;
        int ordinal, functionAt;
        std::string code;
    } functions[] = {
        {"one", "one", true, 0, 13,
         "ENTER_ARGS LOAD_LOCAL32 TO_NATIVE LOAD_LOCAL32 TO_NATIVE CALL_NATIVE32 FROM_NATIVE32 RETURN_VALUE END"},
        {"other", "two", true, 0, 8,
         "ENTER_ARGS LOAD_LOCAL32 TO_NATIVE CALL_NATIVE32 ADJUST_STACK NATIVE_FLOAT_RESULT RETURN_VALUE END"},
        {"7", "three", false, 7, 3, "ENTER_ARGS CALL_NATIVE32 FROM_NATIVE32 RETURN_VALUE END"},
    };
    const char* entry = table + 2;
    for (const auto& function : functions) {
        CAPTURE(function.name);
        // An entry has four words, for name, alias, ordinal and stub, and two bytes, for the
        // stub's length and the place of the function in it.
        const auto word = [&](int n) { return loadNumber<uint16_t>(entry + 2 * n); };
        CHECK(std::string(table + (word(0) & 0x7FFF)) == function.name);
        CHECK(bool(word(0) & 0x8000) == function.byName);
        CHECK(std::string(table + word(1)) == function.alias);
        CHECK(word(2) == function.ordinal);
        const auto* const stub = reinterpret_cast<const uint8_t*>(table + word(3));
        std::string names;
        size_t at = 0;
        // The + 3 drops the "OP_" of the name.
        for (; at < uint8_t(entry[8]); at += opcodes[stub[at]].length())
            names += (at ? " " : "") + std::string(opcodes[stub[at]].name + 3);
        CHECK(names == function.code);
        CHECK(at == uint8_t(entry[8]));
        // The end instruction closes with the length of the code, itself included.
        CHECK(loadNumber<uint16_t>(stub + at - 2) == at);
        CHECK(stub[function.functionAt - 1] == OP_CALL_NATIVE32);
        CHECK(uint8_t(entry[9]) == function.functionAt);
        entry += 10;
    }
    GlobalFree(script.block);
}
