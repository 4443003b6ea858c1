// System variables.

#include "fixture.h"

#include "runtime/machine/variables.h"

using namespace runtime;

namespace {

// A key is six bytes and then the name: the type first, then five zeros, so key("count", 1) is 1,
// 0, 0, 0, 0, 0, "count". The zeros come before the name, so the key can't be read as plain text
// from its start. The string is a temporary: a pointer into it holds until the end of the full
// expression that made it.
std::string key(const std::string& name, char type = 0) { return std::string{type, 0, 0, 0, 0, 0} + name; }

}

TEST_CASE("a system variable keeps its value between handlers, whatever the case of its name")
{
    TestMachine machine;
    const auto access = [](Opcode op, const char* name) {
        Assembler code;
        // The local at -4 keeps the variable's place. Each run starts it at 0xFFFFFFFF, so each of
        // the three programs must find the variable by its name.
        code.enter(0, 4).op(OP_PUSH_DWORD, {0xFFFFFFFF}).op(OP_STORE_LOCAL32, {-4});
        if (op == OP_STORE_SYSVAR)
            code.op(OP_PUSH_DWORD, {integer(9).word});
        return code.named(op, name, {-4});
    };
    CHECK(machine.run(access(OP_LOAD_SYSVAR, "hits").op(OP_LEAVE_VALUE)) == emptyValue);
    machine.run(access(OP_STORE_SYSVAR, "Hits").op(OP_LEAVE).op(OP_RETURN));
    CHECK(machine.run(access(OP_LOAD_SYSVAR, "HITS").op(OP_LEAVE_VALUE)) == integer(9));
}

TEST_CASE("after clearing, a variable begins again although a handler still knows its place")
{
    TestMachine machine;
    NamedValues*& table = environment.systemVariables;
    uint32_t handle = 0xFFFFFFFF, other = 0xFFFFFFFF;
    // Another variable is read first, so count isn't the first one that the table meets.
    CHECK(NamedValueGet(&table, key("other").c_str(), &other) == emptyValue);
    CHECK(NamedValueGet(&table, key("count", 1).data(), &handle) == integer(0));
    REQUIRE(NamedValueSet(&table, key("count", 1).data(), &handle, integer(5)));
    NamedValueClear(table);
    // The handle still holds what it got before the clearing. A variable of type 1 begins at 0 and
    // one of type 0 empty, so a 5 here would be the old value.
    CHECK(NamedValueGet(&table, key("count", 1).data(), &handle) == integer(0));
}

TEST_CASE("a text that a script has read stays while the variable changes")
{
    for (const bool readsAddress : {false, true}) {
        CAPTURE(readsAddress);
        TestMachine machine;
        NamedValues*& table = environment.systemVariables;
        VALUE text;
        REQUIRE(newString(&environment, &text, "a text that is long enough"));
        REQUIRE(NamedValueSetByKey(&table, key("name").data(), text));
        uint32_t handle = 0xFFFFFFFF;
        // What was read goes on the script's stack, which grows downwards, as the value's word or
        // as the address of its string pointer. It has to lie there before the variable changes.
        const VALUE read = NamedValueGet(&table, key("name").data(), &handle);
        *--environment.stack = readsAddress ? AddrOf(VALUEstringPOINTER(&environment, read)) : read.word;
        REQUIRE(NamedValueSetByKey(&table, key("name").data(), integer(1)));
        CHECK(textOf(&environment, read) == "a text that is long enough");
        environment.stack++;
        VALUEfree(&environment, text);
    }
}

TEST_CASE("there are 6174 variables and no more, and the old ones can still be read")
{
    TestMachine machine;
    NamedValues*& table = environment.systemVariables;
    for (int i = 0; i < 6174; i++)
        REQUIRE(NamedValueSetByKey(&table, key("v" + std::to_string(i)).data(), integer(i)));
    // The names v0 to v6173 have taken all places, so this one fails and leaves an error code,
    // which is reset before the next read.
    CHECK(!NamedValueSetByKey(&table, key("one more").data(), integer(1)));
    CHECK(environment.code == 8245);
    CDBresetPLErr(&environment);
    uint32_t handle = 0xFFFFFFFF;
    CHECK(NamedValueGet(&table, key("V17").data(), &handle) == integer(17));
}
