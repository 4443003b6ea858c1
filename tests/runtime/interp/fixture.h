// Scripts written as instructions, and a runtime with a small world of objects to
// run them in.
#pragma once

#include "pcode/block.h"
#include "pcode/routinecalls.h"
#include "platform/test.h"
#include "runtime/interp/commands.h"
#include "runtime/interp/errors.h"
#include "runtime/interp/inner/calls.h"
#include "runtime/interp/interp.h"
#include "world.h"

#include <doctest/doctest.h>

using namespace pcode;
using interp::environment;

// Code with labels. Each instruction is its opcode and its operands.
class Assembler {
public:
    Assembler& op(Opcode opcode, std::initializer_list<int64_t> operands = {});
    // Jumps and other references to labels. A name is a literal behind the code.
    Assembler& to(Opcode opcode, const std::string& label);
    Assembler& named(Opcode opcode, const std::string& name, std::initializer_list<int64_t> operands);
    Assembler& label(const std::string& name);
    // OP_ENTER_ARGS, OP_ENTER and room for variables.
    Assembler& enter(int arguments, int localBytes = 0);

    // Code, literals, and a handler's header in front.
    std::vector<uint8_t> bytes(uint8_t kind = 0) const;

private:
    struct Reference {
        size_t at;
        std::string label;
    };
    std::vector<uint8_t> code_;
    std::vector<Reference> references_, literals_;
    std::map<std::string, size_t> labels_;
    uint16_t body_ = 0;
};

// A machine with nothing running. Unless told otherwise, messages go to the book.
struct TestMachine : World {
    TestMachine();
    ~TestMachine();

    Addr32 load(const Assembler& code);
    using World::handle;
    void handle(VALUE object, const std::string& message, const Assembler& code, uint16_t category = MessageHandle);
    void handle(const std::string& message, const Assembler& code, uint16_t category = MessageHandle);
    // Gives an object the handlers of this text; the mistake in it, if there is one.
    std::string script(VALUE object, const std::string& text);
    VALUE run(const Assembler& code);
    VALUE send(const std::string& message, std::vector<VALUE> arguments = {}, uint16_t category = MessageHandle,
               VALUE object = book);

    std::map<std::string, VALUE> properties;  // that no handler answers
    std::string unreadable;                   // one that fails
    std::vector<HGLOBAL> blocks;
    std::vector<uint16_t> reported;  // script errors that were shown

private:
    TestAnswers answersBefore_;
};

constexpr VALUE integer(int32_t number) { return makeValue(KindInteger, uint32_t(number)); }
