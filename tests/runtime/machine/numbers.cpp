// Arithmetic and conversions of compiled code.

#include "fixture.h"

#include "base/value/array.h"
#include "base/value/simple.h"
#include "base/value/stack.h"
#include "common/guards.h"
#include "runtime/machine/arithmetic.h"

#include <cmath>

using namespace runtime;

// Each pair is computed twice in a fresh machine, without and with labels between the
// instructions. Both must agree also where 32-bit numbers end, as with 2147483647 + 7, and where
// 1e308 + 1e308 is more than a double holds.
TEST_CASE("joined instructions compute what their parts do")
{
    const double huge = 1e308;
    for (const Number first : {Number::of(3), Number::of(-3), Number::of(INT32_MAX), Number::of(2.5), Number::of(huge)})
        for (const Number second : {Number::of(7), Number::of(3), Number::of(0.25), Number::of(huge)}) {
            CAPTURE(first.asReal());
            CAPTURE(second.asReal());
            VALUE answers[2];
            for (const bool joined : {true, false}) {
                // x = x + y; if x < y then answer 1, else x. A jump into the middle
                // keeps the instructions apart.
                TestMachine machine;
                constexpr int x = -16, y = -32;
                Assembler code;
                // Only the label splits the instructions. The joined code has the same ones in the
                // same order, with its extra jumps aimed at the end instead.
                const auto apart = [&](const char* label) {
                    if (!joined)
                        code.label(label);
                };
                // A number takes 16 bytes on the stack: the flag lowest, then four bytes of zero,
                // then the eight of the payload. The payload is copied as bits, so whole and real
                // numbers go the same way.
                const auto number = [&](const Number& n, int variable) {
                    uint64_t payload;
                    std::memcpy(&payload, &n.whole, 8);
                    code.op(OP_PUSH_QWORD, {int64_t(payload)})
                        .op(OP_PUSH_DWORD, {0})
                        .op(OP_PUSH_DWORD, {n.isWhole})
                        .op(OP_STORE_LOCAL128, {variable});
                };
                code.enter(0, 32);
                number(first, x);
                number(second, y);
                // Both jumps test a pushed 0 and are never taken; they are there for their
                // targets. The 16 bytes set aside after them receive the sum.
                code.op(OP_PUSH_BYTE, {0})
                    .to(OP_JUMP_IF_TRUE, joined ? "end" : "a")
                    .op(OP_PUSH_BYTE, {0})
                    .to(OP_JUMP_IF_TRUE, joined ? "end" : "b")
                    .op(OP_ADJUST_STACK, {-16})
                    .op(OP_LOAD_LOCAL128, {x});
                apart("a");
                code.op(OP_LOAD_LOCAL128, {y})
                    .op(OP_PUSH_STACK_ADDRESS, {32})
                    .op(OP_CALL_ROUTINE_CALLEE_POPS, {int(Routine::Add)})
                    .op(OP_STORE_LOCAL128, {x})
                    .op(OP_LOAD_LOCAL128, {x});
                apart("b");
                code.op(OP_LOAD_LOCAL128, {y})
                    .op(OP_CALL_FUNCTION_CALLEE_POPS, {int(Routine::NumbersLess)})
                    .to(OP_JUMP_IF_FALSE, "end")
                    .op(OP_PUSH_DWORD, {integer(1).word})
                    .op(OP_LEAVE_VALUE)
                    .label("end")
                    .op(OP_LOAD_LOCAL128, {x})
                    .op(OP_FROM_NUMBER)
                    .op(OP_LEAVE_VALUE);
                const VALUE answer = machine.run(code);
                CDatum datum;
                if (kindOf(answer) == KindDouble || kindOf(answer) == KindLong) {
                    // The 32-bit word of such a value can't hold the number itself, and the two
                    // machines may place it differently, so a hash of the number is compared. A
                    // long is widened first, so that it hashes like an equal double.
                    VALUEvalue(&environment, &datum, answer);
                    answers[joined] = {
                        uint32_t(std::hash<double>()(kindOf(answer) == KindLong ? double(datum.number) : datum.real))};
                } else {
                    answers[joined] = answer;
                }
            }
            CHECK(answers[0] == answers[1]);
        }
}

TEST_CASE("a native number is checked against what its new type may hold")
{
    enum { Size2 = 0, Size4 = 1, Size16 = 3 };
    // The lower codes say what the new type may hold. FromSigned is a bit added to them that says
    // how the old number is read: 0xFFFF widens to 65535 without it and to -1 with it.
    enum { Unsigned = 0, NonNegative = 1, Positive = 2, Signed = 3, FromSigned = 0x80 };
    const struct {
        const char* name;
        int from, to, check;
        uint32_t number;
        uint16_t error;
        uint32_t result;
    } cases[] = {
        {"40000 to a positive 16-bit number", Size4, Size2, FromSigned | NonNegative, 40000, 8143, 0},
        {"-5 to an unsigned one", Size4, Size2, FromSigned | Unsigned, uint32_t(-5), 8018, 0},
        {"65535 read without a sign", Size2, Size4, Unsigned, 0xFFFF, 0, 65535},
        {"65535 read with a sign", Size2, Size4, FromSigned | Signed, 0xFFFF, 0, uint32_t(-1)},
        {"0 where none is allowed", Size4, Size4, FromSigned | Positive, 0, 8141, 0},
        {"a large unsigned number to a signed one", Size4, Size4, Signed, 0x80000000, 8140, 0},
    };
    for (const auto& c : cases) {
        CAPTURE(c.name);
        TestMachine machine;
        Assembler code;
        code.op(OP_ENTER_ARGS, {0})
            .op(OP_PUSH_DWORD, {c.number})
            .op(OP_CONVERT_NATIVE, {4 * c.from + c.to, c.check})
            .op(OP_RETURN_VALUE);
        const uint32_t result = machine.run(code).word;
        CHECK(machine.reported == (c.error ? std::vector{c.error} : std::vector<uint16_t>{}));
        if (!c.error)
            CHECK(result == c.result);
    }
    // Above 31 bits it is a number with a fraction, not a negative one.
    TestMachine machine;
    const VALUE large = machine.run(Assembler()
                                        .enter(0)
                                        .op(OP_PUSH_DWORD, {0xFFFFFFFF})
                                        .op(OP_CONVERT_NATIVE, {4 * Size4 + Size16, Signed})
                                        .op(OP_FROM_NUMBER)
                                        .op(OP_LEAVE_VALUE));
    CDatum datum;
    REQUIRE(VALUEvalue(&environment, &datum, large));
    CHECK(datum.real == 4294967295.0);
}

TEST_CASE("script values become native ones of every size")
{
    TestMachine machine;
    const auto native = [&](const char* text, int type, int drop) {
        VALUE value;
        newString(&environment, &value, text);
        Assembler code;
        code.op(OP_ENTER_ARGS, {0}).op(OP_PUSH_DWORD, {value.word}).op(OP_TO_NATIVE, {type});
        // Only the top four bytes are returned, so what is dropped first picks the part: 4 reaches
        // the upper half of a double, 8 the payload of a 16-byte number behind its flag.
        if (drop)
            code.op(OP_ADJUST_STACK, {drop});
        return machine.run(code.op(OP_RETURN_VALUE)).word;
    };
    CHECK(native("-2", 44, 0) == uint32_t(-2));
    CHECK(native("300", 42, 0) == 300);
    CHECK(native("2.5", 10, 4) == 0x40040000);  // upper half of the double
    CHECK(native("2.5", 40, 0) == 0);           // not whole
    CHECK(native("7", 40, 8) == 7);
    CHECK(native("3,5", 12, 0) == 0x00050003);
    const auto text = TextAt(native("words", 9, 0), 100);
    CHECK(text == "words");
}

TEST_CASE("native numbers become script values by their type")
{
    TestMachine machine;
    CHECK(Int16ToVALUE(41, 0xFFFF) == integer(-1));
    CHECK(Int16ToVALUE(42, 0xFFFF) == integer(65535));
    CHECK(Int16ToVALUE(128, 1) == VALUE{0x7C800001});
    POINT points[2];
    // Both types get the same 32 bits, with 3 in the lower half and 5 in the upper. Type 12 takes
    // x from the lower half, type 73 from the upper.
    for (const uint16_t type : {12, 73}) {
        CDatum datum;
        REQUIRE(VALUEvalue(&environment, &datum, Int32ToVALUE(0x00050003, type)));
        points[type == 73] = datum.point;
    }
    CHECK(points[0] == POINT{3, 5});
    CHECK(points[1] == POINT{5, 3});
    CHECK(environment.severity == 0);
    // 70000 is more than the 65535 that type 42 can hold, yet the value is delivered and the error
    // noted beside it. The reset below keeps that error from later tests, which share the
    // environment.
    CHECK(Int32ToVALUE(70000, 42) == integer(70000));
    CHECK(environment.code == 8018);
    CDBresetPLErr(&environment);
}

TEST_CASE("a list of any length leaves the stack as it was")
{
    for (const int count : {0, 3, 60, 61, 300}) {
        CAPTURE(count);
        TestMachine machine;
        Assembler code;
        // 77 lies below the items. If the call took too many or too few bytes, dropping the list
        // would not bring it back to the top.
        code.enter(0).op(OP_PUSH_DWORD, {integer(77).word});
        for (int item = 1; item <= count; item++)
            code.op(OP_PUSH_DWORD, {integer(item).word});
        // The count and the flag take four bytes each on the stack, as every item does, so three
        // items make 4 * 3 + 8 = 20.
        code.op(OP_PUSH_WORD, {count})
            .op(OP_PUSH_BYTE, {1})
            .op(OP_CALL_FUNCTION_B, {int(Routine::ListFromValues), 4 * count + 8});
        // Copied before the last instruction is added, since op changes the code it is called on.
        // The copy can then drop the list where the first run answers with it.
        Assembler under = code;
        const VALUE list = machine.run(code.op(OP_LEAVE_VALUE));
        CHECK(STACKgetSize(&environment, list) == uint32_t(count));
        VALUE first;
        if (count && STACKelement(&environment, &first, list, 0))
            CHECK(first == integer(1));
        CHECK(machine.run(under.op(OP_ADJUST_STACK, {4}).op(OP_LEAVE_VALUE)) == integer(77));
    }
}

TEST_CASE("elements of arrays are read and written at the index, and only there")
{
    // The routine tells what is wrong; here it only notes that it was asked.
    static int asked;
    asked = 0;
    // The lambda captures nothing, so that it can stand in a table of plain functions. That is why
    // the count is static and set to 0 at the start.
    const RoutineFunction count = [](RoutineCall&) -> uint32_t {
        asked++;
        return 0;
    };
    const Replaced reading(routineFunctions[size_t(Routine::ArrayGetWord)], count);
    const Replaced writing(routineFunctions[size_t(Routine::ArraySetWord)], count);
    TestMachine machine;
    VALUE array;
    const uint16_t sizes[] = {5000};
    REQUIRE(VALUEnewArray(&environment, &array, 42, 2, 1, sizes));
    const auto run = [&](int index, bool isNumber, int value) {
        constexpr int variable = -16, slot = -20, arraySlot = -24;
        // The sizes share one operand, the old one times 4: 4 * 3 + 0 = 12 and 4 * 1 + 0 = 4 both
        // lead to two bytes. 0x82 reads the index as signed and wants it above 0, so index 0 fails
        // in the conversion.
        const auto push = [&](Assembler& code) -> Assembler& {
            return code.op(isNumber ? OP_LOAD_LOCAL128 : OP_LOAD_LOCAL32, {variable})
                .op(OP_CONVERT_NATIVE, {isNumber ? 12 : 4, 0x82})
                .op(OP_PUSH_WORD, {0x101})
                .op(OP_LOAD_LOCAL32, {arraySlot});
        };
        Assembler code;
        code.enter(0, 24).op(OP_PUSH_NUMBER_WORD, {index}).op(OP_STORE_LOCAL128, {variable});
        if (!isNumber)
            code.op(OP_PUSH_WORD, {index}).op(OP_STORE_LOCAL32, {variable});
        code.op(OP_PUSH_DWORD, {array.word}).op(OP_STORE_LOCAL32, {arraySlot});
        // The value has to lie between the index and the array, so the array is put aside and
        // loaded again. That makes four arguments, 16 bytes; the read below has three, 12.
        push(code)
            .op(OP_STORE_LOCAL32, {slot})
            .op(OP_PUSH_WORD, {value})
            .op(OP_LOAD_LOCAL32, {slot})
            .op(OP_CALL_ROUTINE, {int(Routine::ArraySetWord), 16});
        push(code).op(OP_CALL_FUNCTION, {int(Routine::ArrayGetWord), 12}).op(OP_FROM_NATIVE16, {42}).op(OP_LEAVE_VALUE);
        return machine.run(code);
    };
    for (const bool isNumber : {false, true}) {
        CHECK(run(1, isNumber, 7) == integer(7));
        CHECK(run(5000, isNumber, 8) == integer(8));
        CHECK(run(4999, isNumber, 9) == integer(9));
        uint16_t element = 0;
        // Nothing was written to 4998, so its 0 shows that writing 4999 left the neighbour alone.
        for (const auto& [index, value] : {std::pair<uint16_t, int>{1, 7}, {5000, 8}, {4999, 9}, {4998, 0}}) {
            ValueArrayGet(&environment, &element, array, 1, &index);
            CHECK(element == value);
        }
        CHECK(asked == 0);
        // 5001 is one past the end. The write and the read each go to their routine, hence 2.
        run(5001, isNumber, 1);
        CHECK(asked == 2);
        run(0, isNumber, 1);  // fails before anything is asked
        CDBresetPLErr(&environment);
        CHECK(asked == 2);
        asked = 0;
    }
}
