// Any text ends in a script that can run, or in a mistake that lies within it.

#include "compiler/compiler.h"
#include "platform/memory.h"

#include <cstdlib>
#include <string>

namespace {

void expect(bool good)
{
    if (!good)
        std::abort();
}

// Gives the text back that a compiled source stands for. The expanded block is freed here once it
// is copied; source stays with the caller.
std::string expanded(HGLOBAL source)
{
    ExpandedText result;
    expect(CompilerExpandText(&result, GlobalLock(source)));
    std::string text(static_cast<const char*>(GlobalLock(result.text)));
    GlobalFree(result.text);
    return text;
}

}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    using namespace compiler;
    if (size < 2)
        return 0;
    // Cut at the first 0, where the compiler stops reading too. Otherwise the comparison and the
    // check of the error position below would use a longer text.
    const std::string text(std::string(reinterpret_cast<const char*>(data + 2), size - 2).c_str());
    const uint32_t flags = (data[0] & ~uint32_t{COMPILE_IN_HANDLER}) | (data[1] & 1 ? COMPILE_OLD_NAMES : 0);

    constexpr VALUE book{uint32_t{KindCdbBook} << 26 | 1};
    ENVPACKET packet;
    COMPILECTX made{.packet = &packet};
    if (CompilerCompileText(&made, book, text.c_str(), flags)) {
        // A block must come exactly when COMPILE_BLOCK asked for one.
        expect(!made.errorNumber && !(flags & COMPILE_BLOCK) == !made.block);
        if (made.block) {
            const auto* const block = static_cast<const std::byte*>(GlobalLock(made.block));
            expect(bool(CompiledBlockView::check({block, made.blockSize})));
            expect(flags & COMPILE_OLD_NAMES || expanded(made.source) == text);
        }
    } else {
        expect(made.errorNumber >= 33266 && made.errorNumber <= 33307 && made.errorNumber != 33277
               && made.errorText[0]);
        expect(!made.block && !made.source && !made.debugTable && !made.variableTable);
        // The sum is made in size_t, so that a huge position cannot wrap round and seem to lie
        // within the text.
        expect(flags & COMPILE_OLD_NAMES || size_t{made.errorPosition} + made.errorLength <= text.size());
    }
    // This runs after a failure too, where all four are empty. The variable table is held as a
    // pointer, so its handle has to be looked up first.
    for (const HGLOBAL each :
         {made.block, made.source, made.debugTable, made.variableTable ? GlobalHandle(made.variableTable) : 0})
        if (each)
            GlobalFree(each);
    return 0;
}
