// Texts that are run from outside any script: each is compiled as a handler of its own, and runs
// as if it had been sent to the page on show.

#include "runtime/machine/bridge.h"

#include "base/model/handlercache.h"
#include "common/guards.h"
#include "runtime/machine/compiling.h"
#include "runtime/machine/inner/code.h"
#include "runtime/machine/protected.h"
#include "runtime/shared/messagebox.h"

namespace runtime {
namespace {

using namespace compiler;

// Compiles texts that come from outside and runs them on the current page. CompileAndRunText does
// both at once; CompileScriptText gives out a block that RunCompiledScript runs and
// FreeCompiledScript frees. Both ways end in runOnPage, which sets self, target and the kind of
// run for as long as the code runs. CompiledText owns the blocks of a compilation until one is
// taken out.
constexpr uint32_t asStatements = COMPILE_WRAP | COMPILE_BLOCK | COMPILE_COMMAND_WINDOW | 2;
constexpr uint32_t asExpression = COMPILE_WRAP | COMPILE_BLOCK | 3;

SpecialRun specialRun = SpecialRun::None;

// 0: the block has none.
Addr32 codeIn(std::span<const std::byte> block)
{
    const auto view = pcode::CompiledBlockView::check(block);
    return view && view->handlerCount() ? AddrOf(block.data()) + view->handler(0).codeOffset : 0;
}

VALUE runOnPage(Addr32 address, SpecialRun run)
{
    Environment& env = environment;
    // The code comes from no book, so it borrows the folder of the current page's book, which
    // folderOfScript then finds.
    if (Code* const code = codeAt(address))
        code->folder = &folderOfBook(env.currentPage);
    // Held for the whole run, since self and target keep this page even if the script changes the
    // current one.
    const Reference page(CdbRefVALUE(env.currentPage));
    const Replaced self(env.self, *page), target(env.target, *page);
    const Replaced special(specialRun, run);
    SCRIPTCALLREC record;
    return PcodeRun(address, ScriptCallRecInit(&record));
}

}

CompiledText::CompiledText(VALUE book, const char* text, uint32_t flags)
{
    context.packet = &environment;
    succeeded = CompilerCompileText(&context, book, text ? text : "", flags);
}

// Nothing is compiled here: the context only receives the text.
CompiledText::CompiledText(const char* text) { succeeded = CompilerJustSetText(&context, text, 0); }

CompiledText::~CompiledText()
{
    // Whoever keeps a block exchanges it for 0 first, so that it is passed over here.
    for (const HGLOBAL block : {context.block, context.source, context.debugTable})
        if (block)
            GlobalFree(block);
}

void CompiledText::raiseMistake() const { raiseError(SeverityText, ScriptError::CompileFailed, context.errorText); }

HGLOBAL CompileScriptText(const char* text, int showErrors)
{
    CompiledText compiled(environment.currentBook, text, asExpression);
    if (compiled.succeeded)
        return std::exchange(compiled.context.block, 0);
    if (showErrors)
        ScriptMessageBox(ScriptError::CompileFailed, MB_OK, InScript::Show, {compiled.context.errorText});
    else
        compiled.raiseMistake();
    return 0;
}

VALUE RunCompiledScript(HGLOBAL block)
{
    // Locked until the run is over, because the code address points into the block.
    const LockedGlobal compiled(block);
    const Addr32 code = codeIn(compiled.bytes());
    environment.commandIt = emptyValue;
    return code ? runOnPage(code, SpecialRun::FromOutside) : emptyValue;
}

void FreeCompiledScript(HGLOBAL block)
{
    if (block)
        GlobalFree(block);
}

int CompileAndRunText(const char* text, SpecialRun run, VALUE it)
{
    environment.commandIt = it;
    // Also runs when the text doesn't compile, so that the value never outlasts this call.
    const AtExit forgetIt([] { environment.commandIt = emptyValue; });
    const CompiledText compiled(environment.currentBook, text, asStatements);
    if (!compiled.succeeded) {
        compiled.raiseMistake();
        return 0;
    }
    const LockedGlobal block(compiled.context.block);
    const Addr32 code = codeIn(block.bytes());
    if (code)
        runOnPage(code, run);
    // Says that there was code to run, not that it ran well. RunScriptText looks at the pending
    // error for that.
    return code != 0;
}

int RunScriptText(const char* text, SpecialRun run, VALUE it)
{
    CompileAndRunText(text, run, it);
    return !environment.severity;
}

SpecialRun currentSpecialRun() { return specialRun; }

}
