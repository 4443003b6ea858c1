// Writing and removing parts of texts: in variables, and in fields.

#include "fixture.h"

#include "base/tables/objectclass.h"
#include "base/value/stack.h"
#include "pcode/property.h"
#include "runtime/language/inner/random.h"
#include "runtime/machine/properties.h"

using namespace runtime;

namespace {

struct Change {
    std::string text;
    std::string statement;  // "..." stands for the text
    std::string result;
};

// Only the first "..." is replaced, and a statement without one makes replace throw.
std::string with(std::string_view statement, const std::string& container)
{
    std::string text(statement);
    return text.replace(text.find("..."), 3, container);
}

// The same statement changes a variable, and the text of a field.
void check(const Change& c)
{
    CAPTURE(c.text);
    CAPTURE(c.statement);
    TestMachine machine;
    VALUE text;
    newString(&environment, &text, c.text);
    // The first handler returns its changed variable. The second changes the field in place, so
    // its result is read from the property afterwards.
    REQUIRE(machine.script(machine.book,
                           "to get changed s\n" + with(c.statement, "s")
                               + "\nreturn s\nend\n"
                                 "to get fieldChanged f\n"
                               + with(c.statement, "text of f") + "\nreturn 1\nend")
            == "");
    CHECK(textOf(&environment, machine.send("changed", {text}, MessageGet)) == c.result);
    const VALUE field = machine.add(ObjectClass::Field);
    PropSetString(Property::Text, c.text.c_str(), field);
    // The field is passed as a value on the heap, so its reference is turned into one first.
    VALUE argument;
    REQUIRE(HeapFindCDBValue(environment.heap, 0, field, &argument));
    machine.send("fieldChanged", {argument}, MessageGet);
    CHECK(textOf(&environment, PropGetString(Property::Text, field)) == c.result);
    // Statements that reach past the end of the text must not leave an error either.
    CHECK(environment.sysErrorNumber == 0);
}

}

TEST_CASE("a part of a text is written where the script says, in a variable and in a field")
{
    // Missing items and textlines are made by adding separators: item 5 of "a,b" needs three more
    // commas, hence "a,b,,,z". Words and characters aren't padded, so z lands at the end. The
    // middle of an even count is the lower one, item 2 of 4. A comma in quotes doesn't separate,
    // and one at the end opens an empty last item. In an empty text, any item can only be the
    // first.
    const Change cases[] = {
        {"a,b,c", "put \"z\" into item 2 of ...", "a,z,c"},
        {"a,b,c", "put \"z\" before item 2 of ...", "a,zb,c"},
        {"a,b,c", "put \"z\" after item 2 of ...", "a,bz,c"},
        {"a,b,c", "put \"z\" into items 2 to 3 of ...", "a,z"},
        {"a,b", "put \"z\" into item 5 of ...", "a,b,,,z"},
        {"a,b", "put \"z\" after item 4 of ...", "a,b,,z"},
        {"", "put \"z\" into item 3 of ...", ",,z"},
        {"one", "put \"z\" before textline 3 of ...", "one\r\n\r\nz"},
        {"one\r\n", "put \"z\" into textline 2 of ...", "one\r\nz"},
        {"a b", "put \"z\" into word 5 of ...", "a bz"},
        {"a b", "put \"z\" into char 9 of ...", "a bz"},
        {"a b,c d", "put \"z\" into word 2 of item 2 of ...", "a b,c z"},
        {" one  two ", "put \"z\" into last word of ...", " one  z "},
        {"a,b,c,d", "put \"z\" into middle item of ...", "a,z,c,d"},
        {"a,b,c,d,e", "put \"z\" into middle item of ...", "a,b,z,d,e"},
        {"\"a,b\",c", "put \"z\" into last item of ...", "\"a,b\",z"},
        {"a,b,", "put \"z\" into last item of ...", "a,b,z"},
        {"", "put \"z\" into any item of ...", "z"},
    };
    for (const Change& c : cases)
        check(c);
}

TEST_CASE("a part of a text that is removed takes one separator with it")
{
    // The last item takes the comma before it, so "a,b" loses ",b", and the first textline takes
    // the break behind it. Spaces between two words go together, and removing an item that isn't
    // there changes nothing.
    const Change cases[] = {
        {"a,b,c", "clear item 2 of ...", "a,c"}, {"a,b", "clear last item of ...", "a"},
        {"a", "clear item 1 of ...", ""},        {"a,b", "clear item 7 of ...", "a,b"},
        {"x  y", "clear last word of ...", "x"}, {"x\r\ny", "clear textline 1 of ...", "y"},
    };
    for (const Change& c : cases)
        check(c);
}

TEST_CASE("a text that would grow too long stays as it is")
{
    TestMachine machine;
    environment.suspend = 0;
    VALUE text;
    // Without a comma the whole text is item 1. Adding 600 characters to 65000 makes 65600, more
    // than 16 bits can count.
    newString(&environment, &text, std::string(65000, 'x'));
    REQUIRE(machine.script(machine.book, "to get longer s\nput chars 1 to 600 of s after item 1 of s\nreturn s\nend")
            == "");
    CHECK(textOf(&environment, machine.send("longer", {text}, MessageGet)).size() == 65000);
    CHECK(environment.sysErrorNumber == 8191);
}

TEST_CASE("items of a list are there when something is put behind its end")
{
    TestMachine machine;
    VALUE list;
    REQUIRE(VALUEnewSTACK(&environment, &list, 0));
    // The number pushed last gets place 1, so pushing 3, 2, 1 puts each number at the place of the
    // same value.
    for (const int number : {3, 2, 1})
        STACKpushOne(&environment, list, integer(number));
    const auto item = [&](int place) {
        return machine.run(Assembler()
                               .enter(0)
                               .op(OP_PUSH_DWORD, {list.word})
                               .op(OP_PUSH_DWORD, {place})
                               .op(OP_CALL_FUNCTION_CALLEE_POPS_B, {int(Routine::StackItemGet)})
                               .op(OP_LEAVE_VALUE));
    };
    // The 0 pushed after the call is there for OP_LEAVE_VALUE to take as the result.
    const auto put = [&](int place) {
        machine.run(Assembler()
                        .enter(0)
                        .op(OP_PUSH_DWORD, {list.word})
                        .op(OP_PUSH_DWORD, {integer(9).word})
                        .op(OP_PUSH_DWORD, {place})
                        .op(OP_CALL_ROUTINE_CALLEE_POPS, {int(Routine::StackItemPut)})
                        .op(OP_PUSH_DWORD, {0})
                        .op(OP_LEAVE_VALUE));
    };
    CHECK(item(0) == emptyValue);
    CHECK(item(5) == emptyValue);
    // Place 5 is two behind the end: the list grows from 3 to 5, and place 4 in between becomes
    // empty.
    put(5);
    CHECK(STACKgetSize(&environment, list) == 5);
    CHECK(item(3) == integer(3));
    CHECK(item(4) == emptyValue);
    CHECK(item(5) == integer(9));
    put(0);
    // This is the only error of the whole test: reading places 0 and 5 and writing to 5 reported
    // nothing.
    CHECK(machine.reported == std::vector<uint16_t>{56});
}

TEST_CASE("scripts draw the same random numbers after the same seed")
{
    // rand() of the Windows C runtime gives the same two numbers after srand(1). Each call moves
    // randomState on, so their order matters.
    randomState = 1;
    CHECK(nextRandom() == 41);
    CHECK(nextRandom() == 18467);
}
