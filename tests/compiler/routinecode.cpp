/*
 * Checks the code that emitArgs and emitCall produce for a routine's table row, with no real
 * emitter or syntax tree involved. Recorder takes the emitter's place and Node that of an operand;
 * both turn each request into a piece of text, so a whole instruction sequence can be compared
 * with one string. The first test covers what is pushed ahead of a call and the byte count
 * reported for it, the second the call itself and what becomes of its result.
 */
#include "compiler/inner/routinecode.h"

#include <doctest/doctest.h>

#include <string>
#include <vector>

using namespace compiler;

namespace {

// Writes down what it is asked to emit.
struct Recorder {
    std::string code;

    void add(std::string text) { code += (code.empty() ? "" : "; ") + text; }
    void emit(Opcode opcode, uint32_t operand)
    {
        // The operand is written as a signed number, so making room on the stack reads
        // "OP_ADJUST_STACK -16"; an opcode without operand bytes is written by its name alone.
        add(opcodes[opcode].name + (operandBytes(opcodes[opcode].operands) ? " " + std::to_string(int(operand)) : ""));
    }
    void emitCall(Opcode kind, unsigned routine, unsigned bytes)
    {
        // The byte count is written for kinds below 33: "call 32 192 12", but "call 34 81".
        add("call " + std::to_string(kind) + " " + std::to_string(routine)
            + (kind < 33 ? " " + std::to_string(bytes) : ""));
    }
    void pushSmallInteger(unsigned number) { add(std::to_string(number)); }
    // Appears as 65532 in the Execute case, which is -4 taken as an unsigned 16-bit word.
    int itSlot() const { return -4; }
    void pushTextRecord() { add("65520"); }
    void pushVariableTable() { add("variables"); }
    void pushContinuation() { add("continuation"); }
    void placeContinuation() { add("label"); }
    void convert(int from, int to) { add("convert " + std::to_string(from) + " " + std::to_string(to)); }
    void convertExternalResult(int from, int to) { add("result " + std::to_string(from) + " " + std::to_string(to)); }
};

struct Node {
    std::string text;
    int type = 0;
    bool constant = false, commandWindow = false;
    Node* following = nullptr;

    Node* next() const { return following; }
    void generate(Recorder& recorder) const { recorder.add(text); }
    void emitConstant(Recorder& recorder, int as) const { recorder.add(text + " as " + std::to_string(as)); }
    bool isConstant() const { return constant; }
    bool isCommandWindowRef() const { return commandWindow; }
    bool isExpression() const { return type != 0; }
    int valueType() const { return type; }
};

struct Arguments {
    std::vector<Node> nodes;

    // Links each node to the next by address, so the vector must not grow afterwards, and a copy
    // of an Arguments would still point into the nodes of the one it was copied from.
    explicit Arguments(std::vector<Node> list) : nodes(std::move(list))
    {
        for (size_t i = 1; i < nodes.size(); ++i)
            nodes[i - 1].following = &nodes[i];
    }
    Node* first() { return nodes.empty() ? nullptr : nodes.data(); }
};

}

TEST_CASE("arguments are pushed from the script's first one on, and missing ones are filled in")
{
    // A leading 0 or 1 tells PointerChar whether its third argument was given; the missing one is
    // still pushed as 0, so both calls take 16 bytes. A surplus argument, as for Beep, is left
    // out.
    const struct {
        Routine routine;
        std::vector<Node> nodes;
        const char* code;
        unsigned bytes;
    } cases[] = {
        {Routine::PointerChar, {{"a"}, {"b"}}, "0; a; b; OP_PUSH_DWORD 0", 16},
        {Routine::PointerChar, {{"a"}, {"b"}, {"c"}}, "1; a; b; c", 16},
        {Routine::Power, {{"a"}}, "OP_ADJUST_STACK -16; a; OP_PUSH_NUMBER_BYTE 0; OP_PUSH_STACK_ADDRESS 32", 32},
        {Routine::PointerDouble, {{"a"}, {"b"}}, "OP_ADJUST_STACK -8; 0; a; b; OP_PUSH_DWORD 0; OP_PUSH_DWORD 0", 20},
        {Routine::Execute, {{"text"}}, "OP_LOAD_SPECIAL 8; 65520; 65532; variables; text; continuation", 20},
        {Routine::ArrayFill, {{"array"}, {"text"}, {"item"}}, "array; text; 1; item; 0; 0; 0", 28},
        {Routine::CopyObject, {{"page", 0, true}}, "page as 24; OP_PUSH_DWORD 67108865", 8},
        {Routine::Open, {{"", 0, false, true}}, "OP_PUSH_DWORD 2089811988", 4},
        {Routine::Beep, {{"1"}, {"too many"}}, "1", 4},
    };
    for (const auto& c : cases) {
        CAPTURE(getCfun(c.routine).name);
        Recorder recorder;
        Arguments arguments(c.nodes);
        // The count leaves out room for the result and an address pushed last: Power reports 32
        // for two numbers of 16 bytes, although 16 bytes are reserved below them and an address
        // follows.
        CHECK(emitArgs(getCfun(c.routine), recorder, arguments.first()) == c.bytes);
        CHECK(recorder.code == c.code);
    }
}

TEST_CASE("the result of a call is converted, dropped, or code that runs next")
{
    // Dropping a result takes as many bytes as it occupies: 4 for CharCount, 16 for Power. Execute
    // and Evaluate leave an address to jump to, and the label placed after the jump is where the
    // pushed continuation leads back to.
    const struct {
        Routine routine;
        int type;
        ResultUse use;
        const char* code;
    } cases[] = {
        {Routine::CharCount, -type::PlusInt, ResultUse::Wanted, "call 34 81; result -8 1"},
        {Routine::CharCount, -type::PlusInt, ResultUse::Discarded, "call 34 81; OP_ADJUST_STACK 4"},
        {Routine::Power, -type::Number, ResultUse::Wanted, "call 33 84; convert -29 1"},
        {Routine::Power, -type::Number, ResultUse::Discarded, "call 33 84; OP_ADJUST_STACK 16"},
        {Routine::PointerDouble, -type::Double, ResultUse::Wanted, "call 33 114; 0; result -32 1"},
        {Routine::ListFromValues, type::Stack, ResultUse::Wanted, "call 32 192 12; result 3 1"},
        {Routine::Execute, 0, ResultUse::Wanted,
         "call 35 29; OP_DUPLICATE 4; OP_JUMP_TO_ADDRESS; label; OP_ADJUST_STACK 4"},
        {Routine::Evaluate, type::Value, ResultUse::Wanted,
         "call 35 191; OP_DUPLICATE 4; OP_JUMP_TO_ADDRESS; label; OP_DROP_UNDER; result 1 1"},
    };
    for (const auto& c : cases) {
        CAPTURE(getCfun(c.routine).name);
        Recorder recorder;
        // type::Value, written as 1, is the type the caller wants, so "result -8 1" goes from the
        // routine's own type to that one.
        emitCall(getCfun(c.routine), Node{"", c.type}, recorder, 12, type::Value, c.use);
        CHECK(recorder.code == c.code);
    }
}
