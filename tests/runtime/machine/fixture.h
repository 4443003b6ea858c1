// Scripts written as instructions, and a runtime with a real book to run them in.
#pragma once

#include "pcode/block.h"
#include "pcode/routinecalls.h"
#include "platform/test.h"
#include "runtime/machine/errors.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/machine/protected.h"
#include "tests/base/book.h"

#include <map>

using namespace pcode;
using namespace runtime;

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

    // The book as the two objects of a message.
    Assembler& toBook() { return op(OP_LOAD_SPECIAL, {0}).op(OP_DUPLICATE, {4}); }
    // "get probe(number)"; see TestMachine::linkLibrary.
    Assembler& probe(int number);

    // A handler's header, code, literals and name.
    std::vector<uint8_t> bytes(uint8_t kind = 0, const std::string& name = "") const;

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

struct AssembledHandler {
    std::string name;
    Assembler code;
    MessageCategory category = MessageHandle;
};

// A compiled script that has these handlers.
std::vector<std::byte> blockOf(const std::vector<AssembledHandler>& handlers);

// A machine with nothing running, whose main viewer shows a new book and has no window. Unless told
// otherwise, messages go to the book. There is one at a time.
struct TestMachine {
    TestMachine();
    ~TestMachine();

    // On the page. The machine holds its reference.
    VALUE add(ObjectClass objectClass);
    // The handlers of a class in this book, to be changed as an extension brings its own.
    auto& handlersOf(ObjectClass objectClass) { return file.enter().classes->rows[size_t(objectClass)].handlers; }

    // Each takes the place of the object's script. The first answers the mistake in the text, if there is one.
    std::string script(VALUE object, const std::string& text);
    void setScript(VALUE object, std::span<const std::byte> block);
    void handle(const std::vector<AssembledHandler>& handlers) { setScript(book, blockOf(handlers)); }

    // Code that belongs to no object.
    Addr32 load(const Assembler& code);
    VALUE run(const Assembler& code);
    VALUE send(const std::string& message, std::vector<VALUE> arguments = {}, uint16_t category = MessageHandle,
               VALUE object = noValue);

    // Scripts reach native code through the library "mylib": note(text) and probe(number) add their
    // argument to `noted`, and the second calls `onProbe`. It also has sum2(a, b), which this doesn't link.
    void linkLibrary();
    std::function<void(int32_t)> onProbe;
    std::vector<std::string> noted;

    // How often the book, its layers and what was added are held, not counting answers that are kept.
    std::vector<uint32_t> referenceCounts() const;

    TestBook file;
    std::vector<Reference> held{file.book(), file.background(), file.shownPage()};
    const VALUE book = *held[0], background = *held[1], page = *held[2];

    std::vector<HGLOBAL> blocks;     // freed with the machine
    std::vector<uint16_t> reported;  // script errors that were shown

private:
    TestAnswers answersBefore_;
};

using Texts = std::vector<std::string>;

constexpr VALUE integer(int32_t number) { return makeValue(KindInteger, uint32_t(number)); }
