// Any text ends in code that the machine takes, or in a mistake that lies within it.

#include "compiler/inner/tree.h"
#include "platform/memory.h"
#include "tests/compiler/treetext.h"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    using namespace compiler;
    if (!size)
        return 0;
    const std::string source(reinterpret_cast<const char*>(data + 1), size - 1);
    Compilation compilation(source,
        (data[0] & (COMPILE_MODE | COMPILE_COMMAND_WINDOW | COMPILE_WRAP)) | (data[0] & 4 ? COMPILE_OLD_NAMES : 0) | COMPILE_BLOCK);
    SyntaxTree tree(compilation);
    KnownObjects objects;
    try {
        Parser(compilation, tree, objects).parse();
        uint16_t size = 0;
        const HGLOBAL block = compilation.handlers.makeBlock(false, &size);
        if (!block || !CompiledBlockView::check({static_cast<const std::byte*>(GlobalLock(block)), size}))
            std::abort();
        GlobalFree(block);
    } catch (const CompileError& error) {
        if (error.number < 33266 || error.number > 33306 || error.source.start + error.source.length > compilation.source.size())
            std::abort();
    }
    return 0;
}
