#include "compiler/inner/conversions.h"

#include "base/value/heap.h"
#include "platform/memory.h"

#include <doctest/doctest.h>

#include <cstdio>

using namespace compiler;

namespace {

std::string hex(std::span<const std::byte> bytes)
{
    std::string text;
    char digits[4];
    for (const std::byte b : bytes) {
        std::snprintf(digits, sizeof digits, "%02X ", unsigned(b));
        text += digits;
    }
    return text;
}

// A script whose handlers the test writes itself.
struct Script {
    Compilation compilation;

    explicit Script(std::string_view source, uint32_t flags = COMPILE_BLOCK, const RunningHandler* running = nullptr)
        : compilation(source, flags, running)
    {
        compilation.open(1);
    }
    CompileUnit& unit() { return *compilation.unit; }
    EmitContext& emitter() { return unit().emitter; }

    VariableDescriptor& variable(std::string_view name, int type = type::Value, Storage storage = Storage::Local)
    {
        return unit().variables.add(emitter(), {.name = name, .type = int16_t(type), .storage = storage, .declared = true});
    }

    std::vector<std::byte> block()
    {
        uint16_t size = 0;
        const HGLOBAL made = compilation.handlers.makeBlock(false, &size);
        const auto* const bytes = static_cast<const std::byte*>(GlobalLock(made));
        std::vector<std::byte> copy(bytes, bytes + size);
        GlobalUnlock(made);
        GlobalFree(made);
        return copy;
    }
    // What the emitter has written so far, literals included; the names of the
    // instructions, then their operands as numbers.
    std::string listing()
    {
        emitter().finishHandler("test", 0, {});
        const std::vector<std::byte> bytes = block();
        const auto view = CompiledBlockView::check(bytes);
        REQUIRE(view);
        const auto* code = reinterpret_cast<const uint8_t*>(&bytes[view->handler(0).codeOffset]);
        std::string text;
        for (; *code != OP_END; code += opcodes[*code].length()) {
            uint64_t operand = 0;
            std::memcpy(&operand, code + 1, opcodes[*code].length() - 1);
            text += (text.empty() ? "" : "; ") + std::string(opcodes[*code].name + 3);
            if (opcodes[*code].length() > 1)
                text += ' ' + std::to_string(opcodes[*code].length() == 3 ? int64_t(int16_t(operand)) : int64_t(operand));
        }
        return text;
    }
};

template<class Action> int errorOf(Action&& action)
{
    try {
        action();
    } catch (const CompileError& error) {
        return error.number;
    } catch (const std::bad_alloc&) {
        return 33266;
    }
    return 0;
}

}

TEST_CASE("a script is stored byte by byte as books have it")
{
    Script script("to handle Idle a ... end");
    EmitContext& emitter = script.emitter();
    script.variable("a", type::Value, Storage::Parameter);
    VariableDescriptor& n = script.variable("n", -type::Long);
    VariableDescriptor& s = script.variable("s");
    s.declared = false;
    allocateVariables(script.unit());

    CodeLabel top, exit;
    emitter.emit(OP_ENTER_ARGS, 4 * emitter.parameterCount());
    emitter.emit(OP_ENTER);
    emitter.emit(OP_ADJUST_STACK, -emitter.frameBytes());
    initialiseVariables(script.unit());
    emitter.beginBody();
    emitter.place(top);
    incrementVariable(emitter, n);
    loadVariable(emitter, n, type::Value);
    storeVariable(emitter, s, Store::Own);
    emitter.emit(OP_JUMP_IF_FALSE, exit);
    emitter.emit(OP_JUMP, top);
    emitter.place(exit);
    emitter.emit(OP_LEAVE);
    emitter.emit(OP_RETURN);
    emitter.finishHandler("Idle", 0, {0, 24});

    const std::vector<std::byte> block = script.block();
    CHECK(hex(block) ==
        "38 02 01 00 00 00 10 00 16 00 00 00 00 00 00 00 "      // header: it answers message 1
        "01 00 8A A7 00 00 "                                    // one handler
        "00 00 00 18 00 4A 00 15 00 00 00 00 00 00 00 "         // kind, source, name, body, no slots of its own
        "00 00 00 00 00 00 00 00 00 00 04 00 04 00 "            // 4 bytes for s, 4 for n
        "29 04 26 0F F8 FF "                                    //  0  enter
        "07 22 00 3C 0D FC FF "                                 //  6  s = "s"
        "06 00 00 00 00 0D F8 FF "                              // 13  n = 0
        "53 F8 FF "                                             // 21  increment n
        "02 F8 FF 2E 2C 68 FC FF "                              // 24  s = n
        "14 03 00 12 EF FF "                                    // 32  to 38, or back to 21
        "27 1D "                                                // 38  leave
        "66 2B 00 73 00 "                                       // 40  end; the text "s"
        "49 64 6C 65 00 ");
    CHECK(CompiledBlockView::check(block));
}
