// Writing and removing parts of texts: in variables, and in fields.

#include "fixture.h"

#include "base/value/stack.h"
#include "runtime/interp/inner/random.h"

using namespace interp;

namespace {

// Small hand-assembled programs pick out a part of a text by type and ordinal, then write to it or
// remove it, and the whole resulting text is compared. A write is run once on a text value, which
// the program returns changed, and once on a field, where the change stays in the object. Errors
// gather in the machine's `reported` list in the order they arise. Reading and filling of lists
// and the seeded random sequence are checked in the same way, against exact results.
constexpr int last = 0xFFFF, any = 0xFFFE, middle = 0xFFFD;
constexpr int into = 0, before = 1, after = 2;

// The script's texts lie where its code could have them.
struct Text {
    // GPTR memory starts as zeros, so the one byte more than the text is its terminator and only
    // the characters are copied. The destructor frees the block, so a Text must outlive the
    // programs that were given its address, and must not be copied.
    explicit Text(std::string_view text) : block(GlobalAlloc(GPTR, text.size() + 1))
    {
        std::memcpy(GlobalLock(block), text.data(), text.size());
    }
    ~Text() { GlobalFree(block); }
    Addr32 address() const { return AddrOf(GlobalLock(block)); }
    HGLOBAL block;
};

}

TEST_CASE("a part of a text is written where the script says, in a variable and in a field")
{
    const struct {
        std::string text;
        uint16_t type;
        int ordinal, preposition;
        std::string result;     // with "z" put there
    } cases[] = {
        {"a,b,c", ChunkItem, 2, into, "a,z,c"},
        {"a,b,c", ChunkItem, 2, before, "a,zb,c"},
        {"a,b,c", ChunkItem, 2, after, "a,bz,c"},
        {"a,b", ChunkItem, 5, into, "a,b,,,z"},
        {"a,b", ChunkItem, 4, after, "a,b,,z"},
        {"", ChunkItem, 3, into, ",,z"},
        {"one", ChunkLine, 3, before, "one\r\n\r\nz"},
        {"one\r\n", ChunkLine, 2, into, "one\r\nz"},
        {"a b", ChunkWord, 5, into, "a bz"},
        {"a b", ChunkCharacter, 9, into, "a bz"},
        {" one  two ", ChunkWord, last, into, " one  z "},
        {"a,b,c,d", ChunkItem, middle, into, "a,z,c,d"},
        {"a,b,c,d,e", ChunkItem, middle, into, "a,b,z,d,e"},
        {"\"a,b\",c", ChunkItem, last, into, "\"a,b\",z"},
        {"a,b,", ChunkItem, last, into, "a,b,z"},
        {"", ChunkItem, any, into, "z"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        CAPTURE(c.type);
        CAPTURE(c.ordinal);
        CAPTURE(c.preposition);
        const Text text(c.text), z("z");
        TestMachine machine;
        // The selection stays on the stack until the target instruction combines it with the new
        // text and the preposition, which leaves the whole changed text as the result.
        const VALUE put = machine.run(Assembler().enter(0).op(OP_PUSH_DWORD, {text.address()}).op(OP_TEXT_OF_STRING)
                                          .op(OP_PUSH_WORD, {c.ordinal}).op(OP_CHUNK, {c.type})
                                          .op(OP_PUSH_DWORD, {z.address()}).op(OP_CHUNK_TARGET, {c.preposition})
                                          .op(OP_LEAVE_VALUE));
        CHECK(textOf(&environment, put) == c.result);

        const VALUE field = machine.add("field", World::page, 10);
        machine[field].text = c.text;
        // The object's own text is changed here, so the program has no result of its own: it
        // pushes 0 for OP_LEAVE_VALUE, and the check reads the field.
        machine.run(Assembler().enter(0).op(OP_PUSH_DWORD, {field.word}).op(OP_TEXT_OF_OBJECT)
                        .op(OP_PUSH_WORD, {c.ordinal}).op(OP_CHUNK_B, {c.type})
                        .op(OP_PUSH_DWORD, {z.address()}).op(OP_CHUNK_TARGET_B, {c.preposition})
                        .op(OP_PUSH_DWORD, {0}).op(OP_LEAVE_VALUE));
        CHECK(*machine[field].text == c.result);
        CHECK(machine.reported.empty());
    }
}

TEST_CASE("a part of a text that is removed takes one separator with it")
{
    // The last part takes the separator in front of it, as "a,b" becomes "a", and the first line
    // takes the one behind it. The two spaces in "x  y" go together as one separator. An ordinal
    // past the end changes nothing.
    const struct {
        std::string text;
        uint16_t type;
        int ordinal;
        std::string result;
    } cases[] = {
        {"a,b,c", ChunkItem, 2, "a,c"}, {"a,b", ChunkItem, last, "a"},       {"x  y", ChunkWord, last, "x"},
        {"a", ChunkItem, 1, ""},        {"a,b", ChunkItem, 7, "a,b"},        {"x\r\ny", ChunkLine, 1, "y"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        CAPTURE(c.ordinal);
        const Text text(c.text);
        TestMachine machine;
        const VALUE rest = machine.run(Assembler().enter(0).op(OP_PUSH_DWORD, {text.address()}).op(OP_TEXT_OF_STRING)
                                           .op(OP_PUSH_WORD, {c.ordinal}).op(OP_CHUNK, {c.type})
                                           .op(OP_CALL_FUNCTION_CALLEE_POPS_B, {int(Routine::StringChunkRemove)})
                                           .op(OP_LEAVE_VALUE));
        CHECK(textOf(&environment, rest) == c.result);
    }
}

TEST_CASE("a text that would grow too long, or a part number 0, is an error")
{
    // 65000 and 600 characters make 65600, more than 16 bits can count. The long text has no
    // comma, so it is all item 1 and the new text would go behind it.
    const Text longText(std::string(65000, 'x')), more(std::string(600, 'y'));
    TestMachine machine;
    const auto put = [&](int ordinal) {
        machine.run(Assembler().enter(0).op(OP_PUSH_DWORD, {longText.address()}).op(OP_TEXT_OF_STRING)
                        .op(OP_PUSH_WORD, {ordinal}).op(OP_CHUNK, {ChunkItem})
                        .op(OP_PUSH_DWORD, {more.address()}).op(OP_CHUNK_TARGET, {after}).op(OP_LEAVE_VALUE));
        // Clears the first error, so that the second program starts without it and reports its
        // own.
        ResetScriptError();
    };
    put(1);
    put(0);
    CHECK(machine.reported == std::vector<uint16_t>{8191, 8253});
}

TEST_CASE("items of a list are there when something is put behind its end")
{
    TestMachine machine;
    VALUE list;
    REQUIRE(VALUEnewSTACK(&environment, &list, 0));
    // The value pushed last is item 1, so pushing 3, 2, 1 gives a list whose item 3 is 3.
    for (const int number : {3, 2, 1})
        STACKpushOne(&environment, list, integer(number));
    // The place is pushed as a plain number, whereas a list's contents are VALUE words, as
    // integer(9) in `put`.
    const auto item = [&](int place) {
        return machine.run(Assembler().enter(0).op(OP_PUSH_DWORD, {list.word}).op(OP_PUSH_DWORD, {place})
                               .op(OP_CALL_FUNCTION_CALLEE_POPS_B, {int(Routine::StackItemGet)}).op(OP_LEAVE_VALUE));
    };
    const auto put = [&](int place) {
        machine.run(Assembler().enter(0).op(OP_PUSH_DWORD, {list.word}).op(OP_PUSH_DWORD, {integer(9).word})
                        .op(OP_PUSH_DWORD, {place}).op(OP_CALL_ROUTINE_CALLEE_POPS, {int(Routine::StackItemPut)})
                        .op(OP_PUSH_DWORD, {0}).op(OP_LEAVE_VALUE));
    };
    CHECK(item(0) == emptyValue);
    CHECK(item(5) == emptyValue);
    // The list grows from 3 items to 5, and item 4 in the gap is empty.
    put(5);
    CHECK(STACKgetSize(&environment, list) == 5);
    CHECK(item(3) == integer(3));
    CHECK(item(4) == emptyValue);
    CHECK(item(5) == integer(9));
    put(0);
    // The one error comes from writing to place 0. Reading places 0 and 5 before gave an empty
    // value without one.
    CHECK(machine.reported == std::vector<uint16_t>{56});
}

TEST_CASE("scripts draw the same random numbers after the same seed")
{
    randomState = 1;
    // 41 and 18467 are the well-known first two results of `rand` in the Windows C runtime after
    // `srand(1)`.
    CHECK(nextRandom() == 41);
    CHECK(nextRandom() == 18467);
}
