// Compiles scripts as the rest of the system does, for tests that look at the
// result or run it.
#pragma once

#include "compiler/compiler.h"
#include "platform/memory.h"

#include <string>

namespace compiler {

// A compiled script in memory that the machine can run; 0 and the mistake when
// there is one.
struct CompiledScript {
    HGLOBAL block = 0;
    std::string error = {};  // "33285 at 20 <return>"

    std::span<const std::byte> bytes() const
    {
        return {static_cast<const std::byte*>(GlobalLock(block)), GlobalSize(block)};
    }
    CompiledBlockView view() const { return CompiledBlockView(bytes()); }
    Addr32 code(unsigned handler = 0) const { return AddrOf(bytes().data()) + view().handler(handler).codeOffset; }
};

// The object that scripts of the tests belong to.
constexpr VALUE anyBook{uint32_t{KindCdbBook} << 26 | 1};

// Flags: 1 handlers, 2 statements, 3 an expression.
inline CompiledScript compileScript(const std::string& source, uint32_t flags = 1)
{
    ENVPACKET packet;
    COMPILECTX context{.packet = &packet};
    if (CompilerCompileText(&context, anyBook, source.c_str(), flags | COMPILE_BLOCK)) {
        GlobalFree(context.source);
        return {context.block};
    }
    return {0,
            std::to_string(context.errorNumber) + " at " + std::to_string(context.errorPosition) + " <"
                + source.substr(context.errorPosition, context.errorLength) + ">"};
}

}
