// A script whose handlers a test writes itself, instruction by instruction.
#pragma once

#include "compiler/inner/conversions.h"
#include "platform/memory.h"

#include <doctest/doctest.h>

#include <cstdio>

using namespace compiler;

inline std::string hex(std::span<const std::byte> bytes)
{
    std::string text;
    // Two digits, a blank and the NUL.
    char digits[4];
    for (const std::byte b : bytes) {
        std::snprintf(digits, sizeof digits, "%02X ", unsigned(b));
        text += digits;
    }
    return text;
}

// The constructor opens the compilation, so unit() and emitter() can be used at once. A test adds
// variables, emits instructions and then asks for block() or listing().
struct Script {
    Compilation compilation;

    explicit Script(std::string_view source, uint32_t flags = COMPILE_BLOCK, const RunningHandler* running = nullptr)
        : compilation(source, flags, running)
    {
        compilation.open(1);
    }
    CompileUnit& unit() { return *compilation.unit; }
    EmitContext& emitter() { return unit().emitter; }

    // Counts as declared by the script; without further arguments it is a local that can hold any
    // value.
    VariableDescriptor& variable(std::string_view name, int type = type::Value, Storage storage = Storage::Local)
    {
        return unit().variables.add(emitter(),
                                    {.name = name, .type = int16_t(type), .storage = storage, .declared = true});
    }

    std::vector<std::byte> block()
    {
        uint16_t size = 0;
        const HGLOBAL made = compilation.handlers.makeBlock(false, &size);
        const auto* const bytes = static_cast<const std::byte*>(GlobalLock(made));
        // Copies by the size that makeBlock reports, as a global block can be larger than what was
        // asked for. The copy lets the handle be freed here.
        std::vector<std::byte> copy(bytes, bytes + size);
        GlobalUnlock(made);
        GlobalFree(made);
        return copy;
    }
    // What the emitter has written so far: names of instructions, operands as one
    // hexadecimal number.
    std::string listing()
    {
        // Ends the handler, so everything to be listed must have been emitted before.
        emitter().finishHandler("test", 0, {});
        const std::vector<std::byte> bytes = block();
        const auto view = CompiledBlockView::check(bytes);
        REQUIRE(view);
        const auto* code = reinterpret_cast<const uint8_t*>(&bytes[view->handler(0).codeOffset]);
        std::string text;
        // length() counts the opcode byte too, so it leads straight to the next instruction.
        for (; *code != OP_END; code += opcodes[*code].length()) {
            uint64_t operand = 0;
            // Starting from zero, shorter operands are read correctly, with their lowest byte
            // first.
            std::memcpy(&operand, code + 1, opcodes[*code].length() - 1);
            // Skips the "OP_" of the name.
            text += (text.empty() ? "" : "; ") + std::string(opcodes[*code].name + 3);
            char digits[20];
            // Two digits for each operand byte: a 5 in two bytes becomes " 0005". Without an
            // operand, the digits are left out below.
            std::snprintf(digits, sizeof digits, " %0*llX", int(2 * opcodes[*code].length() - 2),
                          (unsigned long long)operand);
            text += opcodes[*code].length() > 1 ? digits : "";
        }
        return text;
    }
};

// Gives 0 if the action succeeds. Running out of memory counts as error 33266, and other
// exceptions pass through.
template<class Action> int errorOf(Action&& action)
{
    try {
        action();
    } catch (const CompileError& error) {
        return int(error.number);
    } catch (const std::bad_alloc&) {
        return 33266;
    }
    return 0;
}
