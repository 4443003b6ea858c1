/*
 * Checks where variables get their places, how compiled code fills and reads them, and how later
 * texts and the debugger find them again. For running code, a test adds variables to a Script,
 * calls enter(), emits what it wants to try and calls leave(); Machine::run then executes the
 * block and returns the result as text. The other tests pass variable tables in their stored form
 * to a new Script or to the debugger's functions. The global environment is shared: Machine resets
 * it at its start, so there can be one Machine at a time.
 */
#include "script.h"

#include "base/value/heap.h"
#include "compiler/inner/variablelist.h"
#include "platform/window.h"
#include "runtime/machine/protected.h"

using namespace runtime;

namespace {

// The machine, without the rest of the runtime.
struct Machine {
    // Starts from a blank environment, so nothing is left over from an earlier test. The heap is
    // registered before the machine starts.
    Machine()
    {
        environment = {};
        environment.heap = HeapRegister(nullptr);
        REQUIRE(startMachine());
    }
    // The reverse of the start. The blocks go last, because the machine has run code that lies in
    // them.
    ~Machine()
    {
        stopMachine();
        HeapDeregister(environment.heap);
        for (const HGLOBAL block : blocks)
            GlobalFree(block);
    }

    // The value that the script's first handler returns, as text.
    std::string run(Script& script)
    {
        const std::vector<std::byte> block = script.block();
        blocks.push_back(GlobalAlloc(GPTR, block.size()));
        auto* const memory = static_cast<std::byte*>(GlobalLock(blocks.back()));
        // The code runs from this copy, which lives until the Machine ends, while the vector ends
        // with this call. The offset of handler 0 is read from the vector but counts from the
        // start of the copy, as both have the same layout.
        std::ranges::copy(block, memory);
        SCRIPTCALLREC record;
        const VALUE result =
            PcodeRun(AddrOf(memory) + CompiledBlockView(block).handler(0).codeOffset, ScriptCallRecInit(&record));
        // An empty value becomes an empty text without a conversion.
        if (result == emptyValue)
            return "";
        VALUE text;
        REQUIRE(VALUEtoSTRING(&environment, &text, result));
        return std::string(textOf(&environment, text));
    }

    std::vector<HGLOBAL> blocks;
};

// The handler around what a test does with its variables.
void enter(Script& script)
{
    EmitContext& emitter = script.emitter();
    // The variables get their places first, before code is emitted that makes room for them and
    // fills them.
    allocateVariables(script.unit());
    emitter.emit(OP_ENTER_ARGS, 4 * emitter.parameterCount());
    emitter.emit(OP_ENTER);
    // The negative number makes room: with 24 bytes of frame the stack is adjusted by -24.
    emitter.emit(OP_ADJUST_STACK, -emitter.frameBytes());
    emitter.clearVariablesRecord();
    initialiseVariables(script.unit());
    emitter.initialiseSlots();
    emitter.beginBody();
}

// Expects that the test has just loaded a value, which becomes the result of the handler and so of
// Machine::run.
void leave(Script& script)
{
    script.emitter().emit(OP_LEAVE_VALUE);
    script.emitter().emit(OP_RETURN_VALUE);
    script.emitter().finishHandler("test", 1, {});
}

}

TEST_CASE("a variable begins as declared, keeps what is stored, and counts")
{
    const struct {
        int type;
        Storage storage;
        bool declared;
        const char *before, *after;
    } cases[] = {
        {type::Value, Storage::Local, true, "", "8"},    {type::Value, Storage::Local, false, "count", "8"},
        {-type::Int, Storage::Local, true, "0", "8"},    {-type::Word, Storage::Local, true, "0", "8"},
        {-type::Long, Storage::Local, true, "0", "8"},   {-type::Number, Storage::Local, true, "0", "8"},
        {-type::Double, Storage::Local, true, "0", "8"}, {type::Value, Storage::System, true, "", "8"},
        {-type::Long, Storage::System, true, "0", "8"},  {-type::Number, Storage::System, true, "0", "8"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.type);
        CAPTURE(int(c.storage));
        Machine machine;
        std::string results[2];
        // Both runs share one machine. The one that only reads comes first, so nothing stored can
        // show in results[0].
        for (const bool stores : {false, true}) {
            Script script("");
            EmitContext& emitter = script.emitter();
            VariableDescriptor& variable = script.variable("count", c.type, c.storage);
            variable.declared = c.declared;
            script.variable("neighbour", -type::Number);
            script.variable("other");
            enter(script);
            if (stores) {
                Literal seven{.kind = Literal::Kind::Integer, .number = 7};
                emitConstant(emitter, seven, c.type);
                storeVariable(emitter, variable, Store::Plain);
                // Compiled loops count in whole numbers only.
                if (c.type == type::Value || c.type == -type::Double) {
                    // These two types take the 8 as a second store over the 7; the others reach it
                    // by counting 7 up by one.
                    seven.number = 8;
                    emitConstant(emitter, seven, c.type);
                    storeVariable(emitter, variable, Store::Own);
                } else {
                    incrementVariable(emitter, variable);
                }
            }
            // Whatever the type of the variable, it is loaded as a Value, the form that
            // Machine::run turns into text.
            loadVariable(emitter, variable, type::Value);
            leave(script);
            results[stores] = machine.run(script);
        }
        CHECK(results[0] == c.before);
        CHECK(results[1] == c.after);
    }
}

TEST_CASE("the new value of a property lies in front of the other parameters")
{
    Script script("");
    const VariableDescriptor& row = script.variable("row", type::Value, Storage::Parameter);
    const VariableDescriptor& column = script.variable("column", type::Value, Storage::Parameter);
    VariableDescriptor& value = script.variable("value", type::Value, Storage::Parameter);
    // The parameter added last moves to the lowest place, 12, and the others follow in steps of
    // four bytes: row at 16, column at 20. The references are read after the move, so the
    // descriptors themselves must stay where they are.
    script.unit().variables.putFirst(value);
    CHECK(value.slot == 12);
    CHECK(row.slot == 16);
    CHECK(column.slot == 20);
}

TEST_CASE("a text that a handler executes finds the variables of the handler and of earlier texts")
{
    Script handler("");
    VariableDescriptor& own = handler.variable("own", -type::Long);
    handler.unit().requestAllSlots();
    allocateVariables(handler.unit());
    const std::vector<std::byte> table = storeVariables(handler.unit().variables);

    Machine machine;
    VariablesRecord record;
    const RunningHandler running{.packet = &environment, .variables = &record, .variablesSlot = -24, .table = table};
    // The members are set in the order of their declaration, after the Script. The spans are start
    // and length in "own a b": {4, 1} is the a.
    struct Text : Script {
        VariableDescriptor &own, &a, &b;

        explicit Text(const RunningHandler& running)
            : Script("own a b", COMPILE_BLOCK | COMPILE_IN_HANDLER, &running),
              own(unit().declareImplicitly({0, 3})),
              a(unit().declareImplicitly({4, 1})),
              b(unit().declareImplicitly({6, 1}))
        {
            allocateVariables(unit());
            initialiseVariables(unit());
        }
    };
    // Is never given to keepVariables, so its variables must leave no trace: the next text has to
    // make a and b afresh.
    Text fails(running);
    CHECK_FALSE(fails.a.imported);

    Text first(running);
    CHECK_FALSE(first.a.imported);
    CHECK(first.a.slot != first.b.slot);
    CHECK(first.own.slot == own.slot);
    CHECK(first.own.type == -type::Long);
    CHECK_FALSE(first.own.outer);
    keepVariables(first.unit());
    // Takes the address from the record at each call, since keepVariables may have put the values
    // elsewhere.
    const auto valueOfB = [&] { return static_cast<std::byte*>(PtrOf(record.values)) + first.b.slot; };
    storeNumber<uint32_t>(valueOfB(), 12345);

    // Finds b as first has kept it: the same place, marked as outer, and no code emitted that
    // would set it anew.
    Text second(running);
    CHECK(second.b.slot == first.b.slot);
    CHECK(second.b.outer);
    // What the first text has stored stays.
    CHECK(second.emitter().offset() == 0);
    second.unit().variables.add(second.emitter(), {.name = "c"});
    allocateVariables(second.unit());
    keepVariables(second.unit());
    CHECK(loadNumber<uint32_t>(valueOfB()) == 12345);
    // The new variable c follows b by four bytes, and the old value has survived the growth.
    // Capitals make no difference to find().
    CHECK(Text(running).unit().find("C")->slot == first.b.slot + 4);
}

TEST_CASE("a damaged variable table does no harm")
{
    Script handler("");
    handler.variable("own", -type::Long);
    handler.unit().variables.add(handler.emitter(),
                                 {.name = "grid", .type = type::Array, .elementType = -type::Int, .dimensionCount = 2});
    allocateVariables(handler.unit());
    const std::vector<std::byte> table = storeVariables(handler.unit().variables);
    VariablesRecord record;
    // A table cut short at any length counts as holding no variables at all, not as the part that
    // is still whole.
    for (size_t length = 0; length < table.size(); length++)
        CHECK(readVariables(std::span(table).first(length)).empty());
    for (size_t at = 0; at < table.size(); at++) {
        // Each byte in turn becomes zero, the largest and the smallest signed value, and all ones.
        // There is no CHECK: the test passes if compiling and loading get through to the end.
        for (const int value : {0, 0x7F, 0x80, 0xFF}) {
            std::vector<std::byte> damaged = table;
            damaged[at] = std::byte(value);
            const RunningHandler running{.variables = &record, .table = damaged};
            Script text("", COMPILE_BLOCK | COMPILE_IN_HANDLER, &running);
            for (VariableDescriptor& variable : text.unit().variables)
                loadVariable(text.emitter(), variable, type::Value);
        }
    }
}

TEST_CASE("the debugger lists variables and changes them")
{
    // Static, because the window procedure below must do without captures to become a plain
    // function pointer.
    static std::vector<std::string> rows;
    WNDCLASS description;
    description.lpszClassName = "RowsOfTheTest";
    description.lpfnWndProc = [](HWND list, uint32_t message, WPARAM first, LPARAM second) -> LRESULT {
        if (message == addRowMessage) {
            const auto& row = *reinterpret_cast<const VariableRow*>(second);
            rows.push_back(std::string(row.label) + " = " + row.text);
            // Answers as a list would, with the index of the new row: 0 for the first.
            return LRESULT(rows.size()) - 1;
        }
        return DefWindowProc(list, message, first, second);
    };
    REQUIRE(RegisterClass(&description));
    const HWND window = CreateWindowEx(0, "RowsOfTheTest", "", 0, 0, 0, 9, 9, 0, 0, 0, nullptr);
    REQUIRE(window);

    Machine machine;
    ENVPACKET* const packet = &environment;
    std::byte cells[88] = {};
    storeNumber<uint32_t>(cells, 0x0800000C);
    storeNumber<uint32_t>(cells + 4, 0xFFFFFFFF);  // no value at all
    storeNumber<int32_t>(cells + 8, -5);
    storeNumber<uint32_t>(cells + 12, 0xFFF0);
    // A Number takes 16 bytes. With 1 in the first eight, the rest is the whole number -7; the one
    // at 32 has 0 there and so holds the double 0.5.
    storeNumber<uint64_t>(cells + 16, 1);
    storeNumber<int64_t>(cells + 24, -7);
    storeNumber<double>(cells + 40, 0.5);
    // The low half is 1 and the high half, 0xFFFE, is -2, hence the point 1,-2.
    storeNumber<uint32_t>(cells + 48, 0xFFFE0001);
    const struct {
        StoredVariable variable;
        const char* name;
    } cases[] = {
        {{.type = type::Value, .flags = 0, .slot = 0}, "a"},
        {{.type = type::Value, .flags = 1, .slot = 4}, "broken"},
        {{.type = -type::Long, .flags = 1, .slot = 8}, "long"},
        {{.type = -type::Word, .flags = 1, .slot = 12}, "word"},
        {{.type = -type::Number, .flags = 1, .slot = 16}, "whole"},
        {{.type = -type::Number, .flags = 1, .slot = 32}, "real"},
        {{.type = -type::Point, .flags = 1, .slot = 48}, "point"},
    };
    std::vector<NamedVariable> variables;
    for (const auto& c : cases)
        variables.push_back({c.variable, c.name});
    // Copies the bytes into memory that the Machine frees at its end.
    const auto keep = [&](std::span<const std::byte> bytes) {
        machine.blocks.push_back(GlobalAlloc(GPTR, bytes.size()));
        void* const memory = GlobalLock(machine.blocks.back());
        std::ranges::copy(bytes, static_cast<std::byte*>(memory));
        return memory;
    };
    const void* const table = keep(writeVariables(variables));

    // The frame: the variables above, then It, target and self, and the record of a
    // text that has made a variable.
    const StoredVariable ofText{.type = type::Value, .stackBytes = 4, .flags = 5, .slot = 4};
    const std::array textVariables{NamedVariable{ofText, "made"}};
    constexpr uint32_t textValues[] = {0, 0x08000009};
    auto* const frame = static_cast<std::byte*>(keep(std::span(cells)));
    storeNumber<uint32_t>(frame + 64, 0x08000011);
    storeNumber<uint32_t>(frame + 68, 0x08000012);
    const VariablesRecord record{AddrOf(keep(std::as_bytes(std::span(textValues)))),
                                 AddrOf(keep(writeVariables(textVariables))), 8};
    // Offset 76 has to agree with recordSlot below, and the record has to fit into the 12 bytes
    // left of the 88.
    std::memcpy(frame + 76, &record, sizeof record);
    const std::vector<std::byte> handler =
        writeRecord(HandlerHeader{.recordSlot = 76, .messageSlot = 72, .itSlot = 64});

    packet->sysError = makeValue(KindInteger, 7);
    const auto list = [&] {
        rows.clear();
        const uint32_t count = CompilerGetVariables(packet, handler.data(), AddrOf(frame), window, table);
        CHECK(count == rows.size());
        return rows;
    };
    // The four fixed rows come first, then the handler's variables in the order of the table, then
    // those of the text. The cell without a value gives an empty text.
    CHECK(list()
          == std::vector<std::string>{"   IT = 17", "   Target = 18", "   TargetWindow = unbound", "   sysError = 7",
                                      "A  a = 12", "L  broken = ", "L  long = -5", "L  word = 65520", "L  whole = -7",
                                      "L  real = 0.5", "L  point = 1,-2", "L  made = 9"});

    // Rows count from 0 behind the four fixed ones, so long, the third variable, is row 6. Target
    // refuses the change and keeps its 18; an unknown name still gives 1.
    const struct {
        const char* name;
        int result;
        size_t row;
        std::string shown;
    } changes[] = {
        {"it", 1, 0, "   IT = 3"},
        {"SysError", 1, 3, "   sysError = 3"},
        {"A", 1, 4, "A  a = 3"},
        {"long", 1, 6, "L  long = 3"},
        {"made", 1, 11, "L  made = 3"},
        {"TARGET", 0, 1, "   Target = 18"},
        {"nobody", 1, 2, "   TargetWindow = unbound"},
    };
    for (const auto& [name, result, row, shown] : changes) {
        CAPTURE(name);
        CHECK(CompilerSetVariable(packet, handler.data(), AddrOf(frame), table, name, makeValue(KindInteger, 3))
              == result);
        CHECK(packet->code == (result ? 0 : 8034));
        // Clears the 8034 of a refused change, or the next round would not find 0.
        CDBresetPLErr(packet);
        CHECK(list()[row] == shown);
    }
    // The window goes first, as a class cannot be unregistered while a window of it exists.
    DestroyWindow(window);
    UnregisterClass("RowsOfTheTest", 0);
}
