// Parts of texts.

#include "base/value/chunks.h"
#include "fixture.h"

using namespace runtime;

// Assembles short programs for the machine and compares what they leave with the expected text or
// truth value. Texts are made in the environment first and pushed as value words, so the
// instructions are tested without compiling a script. A fresh machine for each run keeps reported
// errors from carrying over.
TEST_CASE("a part of a text is what the script names")
{
    const struct {
        const char* text;
        uint16_t type;
        int first, last;  // 0: only one
        const char* part;
    } cases[] = {
        {"abc", ChunkCharacter, 2, 0, "b"},
        {"abc", ChunkCharacter, 4, 0, ""},
        {"abc", ChunkCharacter, 3, 2, "bc"},
        {"one two three", ChunkWord, 2, 0, "two"},
        {"one two three", ChunkWord, 2, 3, "two three"},
        {"a,b,,d", ChunkItem, 4, 0, "d"},
        {"a,b,,d", ChunkItem, 3, 0, ""},
        {"", ChunkCharacter, 1, 0, ""},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        CAPTURE(c.first);
        for (const bool native : {false, true}) {
            TestMachine machine;
            VALUE text;
            newString(&environment, &text, c.text);
            Assembler code;
            code.enter(0)
                .op(OP_PUSH_DWORD, {text.word})
                .op(OP_TO_NATIVE, {9})
                .op(OP_TEXT_OF_STRING)
                .op(OP_PUSH_BYTE, {c.first});
            if (c.last)
                code.op(OP_PUSH_BYTE, {c.last});
            code.op(c.last ? OP_CHUNK_RANGE : OP_CHUNK, {c.type}).op(OP_STRING_OF_TEXT);
            // The second pass sends the result through native form and back, which must not alter
            // it.
            if (native)
                code.op(OP_TO_NATIVE, {9}).op(OP_FROM_NATIVE32, {9});
            const VALUE part = machine.run(code.op(OP_LEAVE_VALUE));
            CHECK(textOf(&environment, part) == c.part);
            CHECK(machine.reported.empty());
        }
    }
}

TEST_CASE("texts are compared without regard to the case of letters")
{
    // The codes of [ and { differ by 32, just as those of A and a do, so folding case by that bit
    // alone would wrongly make them equal.
    const std::tuple<const char*, const char*, bool> cases[] = {
        {"Ann", "aNN", true}, {"Ann", "Anna", false}, {"", "", true}, {"", "a", false}, {"[", "{", false},
    };
    for (const auto& [first, second, same] : cases) {
        CAPTURE(first);
        CAPTURE(second);
        TestMachine machine;
        Assembler code;
        code.op(OP_ENTER_ARGS, {0});
        for (const char* text : {first, second}) {
            VALUE value;
            newString(&environment, &value, text);
            code.op(OP_PUSH_DWORD, {value.word}).op(OP_TO_NATIVE, {9});
        }
        code.op(OP_CALL_FUNCTION_CALLEE_POPS, {int(Routine::TextsEqual)}).op(OP_RETURN_VALUE);
        CHECK(machine.run(code).word == uint32_t(same));
    }
}
