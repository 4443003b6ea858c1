// Any text ends in a tree or in a mistake that lies within it.

#include "compiler/inner/tree.h"
#include "tests/compiler/treetext.h"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    using namespace compiler;
    if (!size)
        return 0;
    const std::string source(reinterpret_cast<const char*>(data + 1), size - 1);
    Compilation compilation(source,
        (data[0] & (COMPILE_MODE | COMPILE_COMMAND_WINDOW | COMPILE_WRAP)) | (data[0] & 4 ? COMPILE_OLD_NAMES : 0));
    SyntaxTree tree(compilation);
    KnownObjects objects;
    try {
        Parser(compilation, tree, objects).parse();
    } catch (const CompileError& error) {
        if (error.number < 33266 || error.number > 33306 || error.source.start + error.source.length > compilation.source.size())
            std::abort();
    }
    return 0;
}
