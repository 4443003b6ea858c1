// Compiles whole scripts for tests that run them.
#pragma once

#include "compiler/inner/tree.h"
#include "platform/memory.h"
#include "tests/compiler/treetext.h"

#include <string>

namespace compiler {

// A compiled script in memory that the machine can run; 0 and the mistake when
// there is one.
struct CompiledScript {
    HGLOBAL block = 0;
    std::string error = {};         // "33285 at 20 <return>"

    std::span<const std::byte> bytes() const
    {
        return {static_cast<const std::byte*>(GlobalLock(block)), GlobalSize(block)};
    }
    CompiledBlockView view() const { return CompiledBlockView(bytes()); }
    Addr32 code(unsigned handler = 0) const { return AddrOf(bytes().data()) + view().handler(handler).codeOffset; }
};

// Flags: 1 handlers, 2 statements, 3 an expression.
inline CompiledScript compileScript(std::string_view source, uint32_t flags = 1, const RunningHandler* running = nullptr)
{
    const std::string text(source);
    Compilation compilation(text, flags | COMPILE_BLOCK, running);
    SyntaxTree tree(compilation);
    KnownObjects objects;
    try {
        Parser(compilation, tree, objects).parse();
        uint16_t size = 0;
        return {compilation.handlers.makeBlock(false, &size)};
    } catch (const CompileError& error) {
        return {0, std::to_string(error.number) + " at " + std::to_string(error.source.start) + " <"
                + std::string(compilation.text(error.source)) + ">"};
    }
}

}
