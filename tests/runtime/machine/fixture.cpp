/*
 * Gives tests a running script machine, a small native library and an assembler for hand-made
 * code. Assembler collects instructions with gaps for labels and names, which bytes() fills once
 * all positions are known; blockOf packs such handlers into a compiled block, while load and run
 * take the code without one. TestMachine starts the runtime on a book of its own and ends it
 * again. The library's functions and the answer to message boxes reach it through one global
 * pointer, so a second machine can only follow when the first is gone.
 */
#include "fixture.h"

#include "base/store/references.h"
#include "common/globalblock.h"
#include "pcode/property.h"
#include "platform/module.h"
#include "runtime/machine/bridge.h"
#include "runtime/shared/viewer.h"
#include "tests/compiler/compile.h"
#include "util/names.h"

using namespace runtime;

namespace {

// The exported functions are called from scripts and get no context, so this is how they find the
// test's machine.
TestMachine* machine = nullptr;

int32_t note(const char* text)
{
    machine->noted.push_back(text ? text : "");
    return 0;
}

// The number is noted before onProbe runs, so notes of nested calls follow that of the outer one.
int32_t probe(int32_t number)
{
    machine->noted.push_back(std::to_string(number));
    if (machine->onProbe)
        machine->onProbe(number);
    return 0;
}

// Added as unsigned numbers, where an overflow wraps: 2147483647 and 1 give -2147483648 and not
// undefined behaviour.
int32_t sum2(int32_t a, int32_t b) { return int32_t(uint32_t(a) + uint32_t(b)); }

const ExportItem functions[] = {exportItem<note>(0, "note"), exportItem<probe>(0, "probe"),
                                exportItem<sum2>(0, "sum2")};
const ModuleInfo library = {.fileName = "MYLIB.DLL", .entry = nullptr, .resources = {}, .exports = functions};
MODULE(library);

// Lowest byte first: 1000 in two bytes is E8 03, and -4 is FC FF.
void append(std::vector<uint8_t>& out, int64_t number, unsigned bytes)
{
    for (unsigned i = 0; i < bytes; i++)
        out.push_back(uint8_t(number >> 8 * i));
}

// Bytes of each operand, in the order in which they are written.
std::vector<unsigned> parts(Operands operands)
{
    switch (operands) {
    case Operands::FrameAndOffset:
        return {2, 2};
    case Operands::SizesAndCheck:
        return {1, 1};
    case Operands::RoutineAndBytes:
        return {2, 1};
    case Operands::ModeAndNumber:
        return {1, 2};
    // Names are left out of these lists, for named() writes their two bytes itself.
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

// The operands must not be more than the opcode has parts, for the sizes are read without a check.
Assembler& Assembler::op(Opcode opcode, std::initializer_list<int64_t> operands)
{
    code_.push_back(opcode);
    const auto sizes = parts(opcodes[opcode].operands);
    auto size = sizes.begin();
    for (const int64_t operand : operands)
        append(code_, operand, *size++);
    return *this;
}

// Writes two zero bytes and remembers where they are. The label may be set later, as a jump
// forward needs.
Assembler& Assembler::to(Opcode opcode, const std::string& label)
{
    code_.push_back(opcode);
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
    // Here the frame stands in front of the name; in the other layouts the numbers follow it.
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

// Four bytes for each argument. The place behind this entry code is kept for the header's
// bodyOffset.
Assembler& Assembler::enter(int arguments, int localBytes)
{
    op(OP_ENTER_ARGS, {4 * arguments}).op(OP_ENTER);
    if (localBytes)
        op(OP_ADJUST_STACK, {-localBytes});
    body_ = uint16_t(code_.size());
    return *this;
}

Assembler& Assembler::probe(int number)
{
    return op(OP_PUSH_DWORD, {integer(number).word})
        .toBook()
        .named(OP_SEND_ACCESSOR, "probe", {MessageGet, 4})
        .op(OP_ADJUST_STACK, {4});
}

std::vector<uint8_t> Assembler::bytes(uint8_t kind, const std::string& name) const
{
    std::vector<uint8_t> code = code_;
    code.push_back(OP_END);
    // The length counts its own two bytes: ten bytes of code up to and including OP_END are
    // followed by 12.
    append(code, int64_t(code.size()) + 2, 2);
    // Distances count from behind the two-byte field. From a field at 5, a target at 20 is 13 away
    // and one at 0 is -7, stored as FFF9.
    const auto refer = [&](size_t at, size_t target) { storeNumber<uint16_t>(&code[at], uint16_t(target - at - 2)); };
    for (const Reference& reference : references_)
        refer(reference.at, labels_.at(reference.label));
    // Names are added behind the length, each once for every use. Places are kept as offsets,
    // because the vector may move as it grows.
    for (const Reference& literal : literals_) {
        refer(literal.at, code.size());
        // Messages have a hash in front of the name, variables a record.
        const bool isVariable = code[literal.at - 3] == OP_LOAD_SYSVAR || code[literal.at - 3] == OP_STORE_SYSVAR;
        // The byte behind the name's field is the message's category, which the hash depends on.
        // For a variable it is read but not used.
        const uint8_t category = code[literal.at + 2];
        append(code, isVariable ? 0 : CompilerHashName(literal.label.c_str(), category), isVariable ? 6 : 2);
        code.insert(code.end(), literal.label.begin(), literal.label.end());
        code.push_back(0);
    }
    HandlerHeader header;
    header.kind = kind;
    // Counts from the start of the header, and is taken when the code has its full size, as the
    // handler's own name comes last.
    header.nameOffset = uint16_t(handlerHeaderBytes + code.size());
    header.bodyOffset = body_;
    std::vector<uint8_t> all;
    for (const std::byte byte : writeRecord(header))
        all.push_back(uint8_t(byte));
    all.insert(all.end(), code.begin(), code.end());
    all.insert(all.end(), name.begin(), name.end());
    all.push_back(0);
    return all;
}

std::vector<std::byte> blockOf(const std::vector<AssembledHandler>& handlers)
{
    RecordWriter block;
    // The area begins behind 18 bytes of header and count and four for each handler, its hash and
    // its offset: two handlers put it at 26.
    block.fields(BlockHeader{.messageMask = UINT32_MAX, .areaOffset = uint16_t(18 + 4 * handlers.size())},
                 uint16_t(handlers.size()));
    std::vector<std::byte> area;
    for (const auto& [name, code, category] : handlers) {
        // The size of the area so far is where this handler will begin, so the entry is written
        // before its code is added.
        block.fields(uint16_t(CompilerHashName(name.c_str(), category)), uint16_t(area.size()));
        for (const uint8_t byte : code.bytes(uint8_t(category), name))
            area.push_back(std::byte(byte));
    }
    block.out.insert(block.out.end(), area.begin(), area.end());
    return block.out;
}

TestMachine::TestMachine()
{
    // Fails if another machine still lives.
    REQUIRE(std::exchange(machine, this) == nullptr);
    REQUIRE(InitScriptRuntime());
    VIEWER& viewer = mainViewer();
    viewer.instance = file.instance;
    viewer.bookRef = book;
    viewer.bkgndRef = background;
    viewer.pageRef = page;
    viewer.onPage = true;
    SetCurrentViewer(&viewer);
    // Answers each box with 1, so no test waits for a user, and keeps the error number that was
    // set at that moment.
    answersBefore_ = TestAnswer([](const TestQuestion&) {
        machine->reported.push_back(environment.sysErrorNumber);
        return 1;
    });
}

TestMachine::~TestMachine()
{
    FreeDeferredCalls();
    UnloadScriptDlls();
    HCachePurge();
    ShutdownScriptRuntime();
    mainViewer() = {};
    TestAnswer(std::move(answersBefore_));
    // Only after the shutdown, since the runtime may still point into code that load() has placed
    // there.
    for (const HGLOBAL block : blocks)
        GlobalFree(block);
    // Last, because the answer function above uses the pointer until it has been replaced.
    machine = nullptr;
}

VALUE TestMachine::add(ObjectClass objectClass)
{
    // The reference in held keeps the object alive, so the plain value returned is good for as
    // long as the machine.
    return *held.emplace_back(file.newObject(objectClass, {0, 0, 1500, 750}));
}

std::string TestMachine::script(VALUE object, const std::string& text)
{
    const compiler::CompiledScript script = compiler::compileScript(text);
    const GlobalBlock block(script.block);
    // Text that does not compile leaves the object's script as it was; the caller sees this by the
    // error, which is empty on success.
    if (block)
        setScript(object, script.bytes());
    return script.error;
}

void TestMachine::setScript(VALUE object, std::span<const std::byte> block)
{
    const GlobalBlock copy(GlobalAlloc(GHND, block.size()));
    std::ranges::copy(block, copy.bytes().begin());
    // The size is kept in 16 bits, so a block must stay below 65536 bytes.
    const SCRIPTDATA script{.compiled = copy.handle(), .compiledSize = uint16_t(block.size())};
    must(setProperty(0, object, Property::Script, &script));
}

Addr32 TestMachine::load(const Assembler& code)
{
    const std::vector<uint8_t> bytes = code.bytes();
    blocks.push_back(GlobalAlloc(GPTR, bytes.size()));
    auto* const memory = static_cast<uint8_t*>(GlobalLock(blocks.back()));
    std::ranges::copy(bytes, memory);
    // Callers get the address of the first instruction, behind the header. The memory is fixed and
    // stays until the machine ends, so the address remains good.
    return AddrOf(memory) + handlerHeaderBytes;
}

VALUE TestMachine::run(const Assembler& code)
{
    SCRIPTCALLREC record;
    return PcodeRun(load(code), ScriptCallRecInit(&record));
}

VALUE TestMachine::send(const std::string& message, std::vector<VALUE> arguments, uint16_t category, VALUE object)
{
    SCRIPTCALLREC record;
    // noValue means the machine's book here, so a test cannot send to no object in this way.
    return ScriptSendProtectedByName(object == noValue ? book : object, arguments.data(), uint16_t(arguments.size()),
                                     category, message.c_str(), ScriptCallRecInit(&record));
}

void TestMachine::linkLibrary()
{
    // Only note and probe are declared; a test that wants sum2 has to link it itself.
    REQUIRE(RunScriptText("linkDLL \"mylib\"; LONG note(STRING); LONG probe(LONG); end", SpecialRun::None, emptyValue));
}

std::vector<uint32_t> TestMachine::referenceCounts() const
{
    // References held by the cache would make the counts depend on what ran before, so it is
    // emptied first. The counts come in the order of held, and lists are comparable only while
    // nothing is added there.
    HCachePurge();
    std::vector<uint32_t> counts;
    for (const Reference& each : held)
        counts.push_back(kindOf(*each) == KindCdbGraphic     ? findObject(*each)->references
                             : kindOf(*each) == KindCdbLayer ? layerEntryOf(*each)->references
                                                             : bookEntryOf(*each)->references);
    return counts;
}
