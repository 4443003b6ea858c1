/*
 * Turns instructions and labels into the bytes of a handler and runs them in a runtime with test
 * objects. An Assembler collects code while noting where references and names belong, and fills
 * those places in only when bytes() is called, so labels may be used before they are set.
 * TestMachine copies the result into memory blocks that it keeps until it ends, and runs it
 * directly or as the handler of an object. The callbacks of the runtime carry no pointer to the
 * fixture and find it through one global, so only one machine can exist at a time.
 */
#include "fixture.h"

#include "tests/compiler/compile.h"

#include "util/names.h"

using namespace interp;

namespace {

TestMachine* machine = nullptr;

// Writes the low byte first: 0x1234 in two bytes becomes 34 12, and -4 becomes FC FF.
void append(std::vector<uint8_t>& out, int64_t number, unsigned bytes)
{
    for (unsigned i = 0; i < bytes; i++)
        out.push_back(uint8_t(number >> 8 * i));
}

// Bytes of each operand, in the order in which they are written.
std::vector<unsigned> parts(Operands operands)
{
    // Where an operand is a name, its two bytes are left out here, because named() writes them
    // itself.
    switch (operands) {
    case Operands::FrameAndOffset:
        return {2, 2};
    case Operands::SizesAndCheck:
        return {1, 1};
    case Operands::RoutineAndBytes:
        return {2, 1};
    case Operands::ModeAndNumber:
        return {1, 2};
    case Operands::NameAndMode:
        return {1};
    case Operands::NameModeAndBytes:
        return {1, 2};
    case Operands::FrameAndName:
        return {2};
    default:
        return {operandBytes(operands)};
    }
}

}

Assembler& Assembler::op(Opcode opcode, std::initializer_list<int64_t> operands)
{
    code_.push_back(opcode);
    const auto sizes = parts(opcodes[opcode].operands);
    auto size = sizes.begin();
    // The sizes are not checked against the operands, so callers must not pass more operands than
    // parts() lists for the opcode.
    for (const int64_t operand : operands)
        append(code_, operand, *size++);
    return *this;
}

Assembler& Assembler::to(Opcode opcode, const std::string& label)
{
    code_.push_back(opcode);
    // The position is taken before the two placeholder bytes are written, so it points at the
    // operand and not behind it.
    references_.push_back({code_.size(), label});
    append(code_, 0, 2);
    return *this;
}

Assembler& Assembler::named(Opcode opcode, const std::string& name, std::initializer_list<int64_t> operands)
{
    code_.push_back(opcode);
    const auto sizes = parts(opcodes[opcode].operands);
    auto size = sizes.begin();
    auto operand = operands.begin();
    // This is the one layout with an operand in front of the name; in the others the name follows
    // the opcode directly.
    if (opcodes[opcode].operands == Operands::FrameAndName)
        append(code_, *operand++, *size++);
    literals_.push_back({code_.size(), name});
    append(code_, 0, 2);
    while (operand != operands.end())
        append(code_, *operand++, *size++);
    return *this;
}

Assembler& Assembler::label(const std::string& name)
{
    labels_[name] = code_.size();
    return *this;
}

Assembler& Assembler::enter(int arguments, int localBytes)
{
    // Each argument takes four bytes and room for variables is a negative adjustment: enter(2, 8)
    // writes 8 for the arguments and -8 for the stack.
    op(OP_ENTER_ARGS, {4 * arguments}).op(OP_ENTER);
    if (localBytes)
        op(OP_ADJUST_STACK, {-localBytes});
    body_ = uint16_t(code_.size());
    return *this;
}

std::vector<uint8_t> Assembler::bytes(uint8_t kind) const
{
    // Works on a copy, so the same Assembler can be turned into bytes repeatedly.
    std::vector<uint8_t> code = code_;
    code.push_back(OP_END);
    // The word behind OP_END tells where the literals begin. With 10 bytes of code, OP_END makes
    // 11 and the word holds 13, the offset just behind itself.
    append(code, int64_t(code.size()) + 2, 2);
    // Distances count from behind the two-byte operand: from 5 to 12 is 5, and from 10 back to 4
    // is -8, stored as FFF8.
    const auto refer = [&](size_t at, size_t target) { storeNumber<uint16_t>(&code[at], uint16_t(target - at - 2)); };
    for (const Reference& reference : references_)
        refer(reference.at, labels_.at(reference.label));
    for (const Reference& literal : literals_) {
        refer(literal.at, code.size());
        // Messages have a hash in front of the name, variables a record.
        const bool isVariable = code[literal.at - 3] == OP_LOAD_SYSVAR || code[literal.at - 3] == OP_STORE_SYSVAR;
        // The byte behind the name operand is the message category, which goes into the hash
        // together with the name.
        const uint8_t category = code[literal.at + 2];
        append(code, isVariable ? 0 : CompilerHashName(literal.label.c_str(), category), isVariable ? 6 : 2);
        code.insert(code.end(), literal.label.begin(), literal.label.end());
        code.push_back(0);
    }
    // The name offset counts from the start of the header and points at the zero byte added last,
    // so the name is empty. The body offset counts from the start of the code.
    HandlerHeader header;
    header.kind = kind;
    header.nameOffset = uint16_t(handlerHeaderBytes + code.size());
    header.bodyOffset = body_;
    std::vector<uint8_t> all;
    for (const std::byte byte : writeRecord(header))
        all.push_back(uint8_t(byte));
    all.insert(all.end(), code.begin(), code.end());
    all.push_back(0);
    return all;
}

// Has to change whenever the handlers of an object change; a test that edits them directly must
// raise it too.
uint32_t handlerGeneration = 0;

TestMachine::TestMachine()
{
    machine = this;
    handlerGeneration++;
    REQUIRE(InitScriptRuntime());
    // Script errors are noted and answered with 1, so no test waits for a user. The former answers
    // are put back by the destructor.
    answersBefore_ = TestAnswer([](const TestQuestion&) {
        machine->reported.push_back(environment.sysErrorNumber);
        return 1;
    });
}

TestMachine::~TestMachine()
{
    ShutdownScriptRuntime();
    TestAnswer(std::move(answersBefore_));
    for (const HGLOBAL block : blocks)
        GlobalFree(block);
    machine = nullptr;
}

// Gives the address of the first instruction, behind the header. The block lives as long as the
// machine.
Addr32 TestMachine::load(const Assembler& code)
{
    const std::vector<uint8_t> bytes = code.bytes();
    blocks.push_back(GlobalAlloc(GPTR, bytes.size()));
    auto* const memory = static_cast<uint8_t*>(GlobalLock(blocks.back()));
    std::ranges::copy(bytes, memory);
    return AddrOf(memory) + handlerHeaderBytes;
}

void TestMachine::handle(VALUE object, const std::string& message, const Assembler& code, uint16_t category)
{
    handle(object, message, load(code), category);
    handlerGeneration++;
}

void TestMachine::handle(const std::string& message, const Assembler& code, uint16_t category)
{
    handle(book, message, code, category);
}

std::string TestMachine::script(VALUE object, const std::string& text)
{
    const CompiledScript script = compileScript(text);
    if (!script.block)
        return script.error;
    // From here the machine owns the compiled block and frees it in its destructor.
    blocks.push_back(script.block);
    REQUIRE(CompiledBlockView::check(script.bytes()));
    const CompiledBlockView view = script.view();
    for (unsigned n = 0; n < view.handlerCount(); n++)
        handle(object, std::string(view.handler(n).name), script.code(n), view.handler(n).header.kind);
    handlerGeneration++;
    return "";
}

VALUE TestMachine::run(const Assembler& code)
{
    SCRIPTCALLREC record;
    return PcodeRun(load(code), ScriptCallRecInit(&record));
}

VALUE TestMachine::send(const std::string& message, std::vector<VALUE> arguments, uint16_t category, VALUE object)
{
    SCRIPTCALLREC record;
    return ScriptSendProtectedByName(object, arguments.data(), uint16_t(arguments.size()), category, message.c_str(),
                                     ScriptCallRecInit(&record));
}

// A name that was never set gets a default entry. The object is ignored, so all objects share one
// set of properties.
VALUE PropFallbackGetArgs(VALUE, const char* name, uint16_t, const VALUE*)
{
    if (machine->unreadable == name)
        interp::raiseError(SeverityNumber, 8005);
    return machine->properties[name];
}

int PropFallbackSetArgs(VALUE, const char* name, VALUE value, uint16_t, const VALUE*)
{
    machine->properties[name] = value;
    return 1;
}
