/*
 * Checks how routines written as ordinary C++ functions receive arguments that lie as 32-bit words
 * in memory, and what the routine table says about those arguments. BUILTIN ties a function to a
 * routine, and the resulting builtin function reads its parameters from a RoutineCall placed over
 * a hand-filled stack. The last test needs no stack and asks the table for counts, types and byte
 * sizes.
 */
#include "common/records.h"
#include "pcode/opcodes.h"
#include "pcode/routinecalls.h"

#include <doctest/doctest.h>

#include <cstring>

using namespace pcode;

namespace {

// Laid out as a number on the stack: 16 bytes, with the double in the last 8.
struct Cell {
    uint32_t integer = 0, unused = 0;
    double value = 0;
};

struct Chunk {
    uint16_t kind, ordinal, start, length;
    uint32_t missing, source;
};

// Holds the arguments that isIn and setSize received, for the check right after the call.
std::string seen;

// The weights show which operand is which: exponent 3 and base 2 give 203, swapped they would give
// 302.
Cell power(Cell exponent, Cell base) { return {0, 0, base.value * 100 + exponent.value}; }
BUILTIN(Power, power)

bool isIn(const char* text, const char* part)
{
    seen = std::string(part ? part : "none") + " in " + (text ? text : "none");
    return true;
}
BUILTIN(IsIn, isIn)

void setSize(uint16_t property, uint16_t size, Chunk chunk)
{
    seen = std::to_string(property) + " " + std::to_string(size) + " " + std::to_string(chunk.source);
}
BUILTIN(ChunkFontSizeSet, setSize)

VALUE listFromValues(uint16_t, const uint32_t* more) { return {more[0] + more[1]}; }
BUILTIN(ListFromValues, listFromValues)

double pointerDouble(double newValue, POINT pointer, uint16_t offset, bool three)
{
    return three ? newValue + pointer.x + pointer.y + offset : 0;
}
BUILTIN(PointerDouble, pointerDouble)

BUILTIN_WITHOUT_ACTION(VbxGetPropertyArray)

}

TEST_CASE("a routine finds its arguments where compiled code has pushed them")
{
    // doctest runs the test case again for each subcase, so each one starts with a new block, text
    // and frame.
    const uint16_t slot = SlotAlloc(4096);
    auto* stack = static_cast<uint32_t*>(SlotAddress(slot));
    char* text = reinterpret_cast<char*>(stack + 100);
    strcpy(text, "abc");
    RoutineCall frame{stack};

    SUBCASE("numbers go through a result address")
    {
        // The result goes to word 50, well before the text at word 100, and its double is read two
        // words further on, at word 52.
        stack[0] = AddrOf(stack + 50);
        const Cell cells[] = {{0, 0, 3}, {0, 0, 2}};
        memcpy(stack + 1, cells, sizeof cells);
        builtinPower(frame);
        CHECK(loadNumber<double>(stack + 52) == 203);
    }
    SUBCASE("texts are addresses, and what is no address is no text")
    {
        stack[0] = AddrOf(text);
        // 7 is no valid address, so the second parameter arrives as null and is written as "none".
        stack[1] = 7;
        CHECK(builtinIsIn(frame) == 1);
        CHECK(seen == "none in abc");
    }
    SUBCASE("a text range takes 16 bytes")
    {
        // The upper half of the second word must be ignored: 0xFFFF000C arrives as the 16-bit size
        // 12. The range fills words 2 to 5, the last being its source, 77.
        const uint32_t words[] = {16399, 0xFFFF000C, 0, 0, 0, 77};
        memcpy(stack, words, sizeof words);
        builtinChunkFontSizeSet(frame);
        CHECK(seen == "16399 12 77");
    }
    SUBCASE("what follows the listed arguments")
    {
        // The listed parameter takes the first word, and the pointer leads to the next ones: 20 +
        // 22.
        const uint32_t words[] = {1, 20, 22};
        memcpy(stack, words, sizeof words);
        CHECK(builtinListFromValues(frame) == 42);
    }
    SUBCASE("a double comes back beside the stack")
    {
        const double newValue = 0.5;
        memcpy(stack, &newValue, 8);
        // Both coordinates share one word, x in the low half, and x must keep its sign: 0.5 - 2 +
        // 10 + 4 = 12.5.
        stack[2] = MAKELONG(uint16_t(-2), 10);
        stack[3] = 4;
        stack[4] = 1;
        builtinPointerDouble(frame);
        CHECK(frame.floating == 12.5);
    }
    SUBCASE("a routine without action has no value") { CHECK(builtinVbxGetPropertyArray(frame) == 0x04000001); }
    SlotFree(slot);
}

TEST_CASE("a script's arguments are counted without those that the compiler supplies")
{
    // The bytes include what the compiler adds: Execute has one argument but six words, and Power
    // has two numbers of 16 bytes plus the 4-byte result address, 36 in all.
    const struct {
        Routine routine;
        unsigned count;
        int first, last;
        unsigned bytes;
    } cases[] = {
        // clang-format off
        {Routine::Execute,  1, -type::String,   -type::String,  24},
        {Routine::ArrayFill,    6, type::Array,     -type::FillType, 28},
        {Routine::PointerChar,  3, -type::Word,     -type::String,  16},
        {Routine::Power,        2, -type::Number,   -type::Number,  36},
        {Routine::MediaPlay,    7, type::ResourceRef, type::PropObject, 28},
        // clang-format on
    };
    for (const auto& c : cases) {
        const Cfun& row = getCfun(c.routine);
        CAPTURE(row.name);
        CHECK(row.getArgCount() == c.count);
        CHECK(row.getArgType(0) == c.first);
        CHECK(row.getArgType(c.count - 1) == c.last);
        CHECK(row.getArgType(c.count) == type::Void);
        CHECK(row.argumentBytes() == c.bytes);
    }
    CHECK(getCfun(Routine::ExpandString).getArgType(0) == type::Value);
    // Here an index far past the first argument still has a type, where the rows above give Void
    // just after their last one.
    CHECK(getCfun(Routine::ExpandString).getArgType(9) == type::String);
    CHECK(getCfun(155) == nullptr);
    CHECK(getCfun(unsigned(routines.size())) == nullptr);
}
