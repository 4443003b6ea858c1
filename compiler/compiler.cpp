// One compilation from the call to what it hands out: the compiled script, its
// text, the tables of the debugger, or the mistake.

#include "compiler/compiler.h"

#include "base/value/heap.h"
#include "compiler/inner/bindings.h"
#include "compiler/inner/parser.h"
#include "compiler/inner/source.h"
#include "compiler/inner/targetnames.h"
#include "compiler/inner/trace.h"
#include "compiler/inner/tree.h"
#include "generated/scripterror.h"
#include "platform/module.h"
#include "util/language.h"

#include <cassert>

using namespace compiler;

namespace {

// Counts how many bytes from the address on can be read, up to atMost, by trying ever smaller
// steps and keeping those that fit. With atMost 8 and 5 readable bytes, 8 fails, 4 fits, 4+2
// fails, 4+1 fits: 5. The count is exact when atMost is a power of two; otherwise it may come out
// lower, but not higher.
size_t readableBytes(Addr32 address, size_t atMost)
{
    // The first byte picks the test: inside a heap block the bytes must stay in that block,
    // elsewhere they need only stay in the region.
    const auto isReadable = InHeapBlock(address, 1) ? InHeapBlock : InRegion;
    size_t bytes = 0;
    for (size_t step = atMost; step > 0; step /= 2)
        if (bytes + step <= atMost && isReadable(address, bytes + step))
            bytes += step;
    return bytes;
}

// Set by CompilerEntry when the module is attached; loadErrorText needs it to find the compiler's
// own copy of the texts.
HMODULE self = 0;

// --- Mistakes

CompileState stateOf(Mistake number)
{
    switch (number) {
    case Mistake::NoMemory:
        return CompileState::NoMemory;
    case Mistake::ScriptTooLarge:
    case Mistake::NestedTooDeeply:
    case Mistake::Internal:
        return CompileState::TooLarge;
    // Every number not named above counts as a mistake of the script's author.
    default:
        return CompileState::Mistake;
    }
}

// Readers have no library with the texts for authors, but scripts that compile
// others: the compiler has its own copy.
void loadErrorText(uint16_t number, char (&text)[90])
{
    STATUS status = 0;
    // The localized text comes first, the module's own copy second. The fixed text is the last
    // resort, so the buffer holds a string in each case.
    if (!LoadLocalizedString(&status, number, text, sizeof text) && !LoadString(self, number, text, sizeof text))
        std::strcpy(text, "Could not load compiler error string!");
}

// Fills the error fields from the mistake. It answers 0 so that callers can return its result
// directly as their own failure.
int fail(COMPILECTX* context, const CompileError& error)
{
    context->errorState = stateOf(error.number);
    context->errorNumber = uint16_t(error.number);
    context->errorPosition = error.source.start;
    context->errorLength = error.source.length;
    char text[sizeof context->errorText] = "";
    loadErrorText(uint16_t(error.number), text);
    // Only here is the loaded text itself the format, with the offending word given twice. All
    // other texts pass through "%s", so a percent sign in them stays as it is. Both calls cut the
    // result to the size of errorText.
    if (error.number == Mistake::WordOfLanguage)
        std::snprintf(context->errorText, sizeof text, text, error.text.c_str(), error.text.c_str());
    else
        std::snprintf(context->errorText, sizeof text, "%s", error.text.empty() ? text : error.text.c_str());
    if (error.number == Mistake::Internal)
        OutputDebugString(
            ("compiler: doesn't know how to go on at " + std::to_string(error.source.start) + "\r\n").c_str());
    return 0;
}

// --- Compiling

// The object that tells what names mean: noValue for none.
VALUE targetOf(const ENVPACKET* packet, VALUE given)
{
    // Without a packet the given value is kept, even if it is noValue.
    return packet && (given == noValue || given == emptyValue) ? packet->target : given;
}

// What a compilation has made is taken while it lasts.
template<class Take> int compile(COMPILECTX* context, VALUE target, const char* text, uint32_t flags, Take&& take)
{
    try {
        Compilation compilation(text, flags, context->handler);
        // The target must be settled before TargetNames is made, because that reads it from the
        // compilation.
        compilation.target = targetOf(context->packet, target);
        SyntaxTree tree(compilation);
        TargetNames names(context->packet, compilation.target);
        Parser(compilation, tree, names).parse();
        // Runs inside the try, so a failure while results are being copied is reported like one in
        // the parser. The compilation is gone once this block is left: take must copy whatever is
        // to outlive it.
        take(compilation);
        return 1;
    } catch (const CompileError& error) {
        return fail(context, error);
    } catch (const std::bad_alloc&) {
        return fail(context, {Mistake::NoMemory});
    }
}

// --- What is handed out

// A movable block that is freed unless somebody takes it.
class Block {
public:
    Block() = default;
    // A null handle means that the allocation failed. Throwing here lets compile() and the library
    // functions report it in one place.
    explicit Block(HGLOBAL block) : block_(block)
    {
        if (!block)
            throw std::bad_alloc();
    }
    // The delegated constructor has finished before the bytes are copied, so the block already has
    // an owner and would be freed by the destructor.
    explicit Block(std::span<const std::byte> bytes) : Block(GlobalAlloc(GMEM_MOVEABLE, bytes.size()))
    {
        std::ranges::copy(bytes, static_cast<std::byte*>(GlobalLock(block_)));
        GlobalUnlock(block_);
    }
    Block(Block&& other) noexcept : block_(std::exchange(other.block_, 0)) {}
    // The old block moves into other and is freed when that one dies.
    Block& operator=(Block&& other) noexcept
    {
        std::swap(block_, other.block_);
        return *this;
    }
    ~Block()
    {
        if (block_)
            GlobalFree(block_);
    }

    // Passes ownership to the caller; the destructor then finds 0 and frees nothing.
    HGLOBAL take() { return std::exchange(block_, 0); }

private:
    HGLOBAL block_ = 0;
};

// Resets everything but the two inputs. Handles from an earlier call are overwritten, not freed,
// so the caller must have freed or saved them before using the context again.
void clearOutput(COMPILECTX* context) { *context = {.packet = context->packet, .handler = context->handler}; }

Block compressed(std::string_view text, bool marked, uint16_t* size)
{
    const std::optional<std::vector<uint8_t>> stream = CompressScript(text, marked);
    if (!stream)
        throw CompileError{Mistake::ScriptTooLarge};
    *size = uint16_t(stream->size());
    return Block(std::as_bytes(std::span(*stream)));
}

// All blocks or none.
void handOut(const Compilation& compilation, COMPILECTX* context)
{
    // Everything is gathered in locals first. If a later step throws, the Block destructors free
    // what was made and the caller's context has received none of it.
    COMPILECTX made;
    Block debugTable, source, block, variables;
    const uint32_t flags = compilation.flags;
    if (flags & COMPILE_DEBUG && compilation.handlers.hasDebugTable())
        debugTable = Block(compilation.handlers.makeDebugTable(&made.debugTableSize));
    if (flags & COMPILE_BLOCK) {
        // A text for a running handler gets neither a stored source nor a block made with one.
        const bool withSource = !(flags & COMPILE_IN_HANDLER);
        if (withSource)
            source = compressed(compilation.source, false, &made.sourceSize);
        block = Block(compilation.handlers.makeBlock(withSource, &made.blockSize));
    }
    if (!compilation.variableTable.empty())
        variables = Block(compilation.variableTable);

    // Ownership leaves the Blocks only here, after the last step that allocates.
    made.block = block.take();
    made.source = source.take();
    made.debugTable = debugTable.take();
    // Handed out as an address, not a handle, so the block stays locked.
    made.variableTable = GlobalLock(variables.take());
    made.hiddenPosition = compilation.hiddenFunction.start;
    made.hiddenLength = compilation.hiddenFunction.length;
    // The whole context is overwritten next, so the caller's inputs have to be carried over.
    made.packet = context->packet;
    made.handler = context->handler;
    *context = made;
}

// --- Texts that a handler executes

Addr32 compileForHandler(ENVPACKET* packet, const char* text, VariablesRecord* variables, uint32_t frameExtent,
                         const void* variableTable, uint32_t resume, uint32_t flags)
{
    // The handler's address points behind its header, so the header starts handlerHeaderBytes
    // earlier.
    const Addr32 running = HeapGetHandler(packet->heap, packet->frame) - handlerHeaderBytes;
    const auto* const header = static_cast<const std::byte*>(PtrOf(running));
    // Checked before the header is read below. A null record of variables is refused too, since
    // the text would have nowhere to find its variables.
    if (!InRegion(running, handlerHeaderBytes) || !variables) {
        CDBsetPLErr(packet, SeverityNumber, ScriptError::Internal);
        return 0;
    }
    const HandlerHeader handler = *readRecord<HandlerHeader>({header, handlerHeaderBytes});
    const RunningHandler slots{
        .packet = packet,
        .variables = variables,
        .variablesSlot = int16_t(handler.recordSlot),
        .itSlot = int16_t(handler.itSlot),
        .messageSlot = int16_t(handler.messageSlot),
        .table = compiler::variableTable(AddrOf(variableTable)),
        .resume = resume,
        .frameExtent = uint16_t(frameExtent),
    };
    // The context points at slots, a local: both last until the compilation is over.
    COMPILECTX context{.packet = packet, .handler = &slots};
    void* code = nullptr;
    // Only the code bytes are kept, copied to the packet's heap under the current frame, because
    // the compilation ends before this function returns.
    const auto keep = [&](const Compilation& compilation) {
        const std::span<const uint8_t> body = compilation.handlers.code();
        code = VLHeapAlloc(packet->heap, packet->frame, KindConst, uint32_t(body.size()));
        if (!code)
            throw std::bad_alloc();
        std::ranges::copy(body, static_cast<uint8_t*>(code));
    };
    // The two added flags are fixed for this path: mode 2 becomes 2 + 0x08 + 0x20 = 0x2A. A null
    // text is compiled as an empty one.
    if (!compile(&context, packet->target, text ? text : "", flags | COMPILE_IN_HANDLER | COMPILE_BLOCK, keep)) {
        // Whatever stopped the compilation, lack of memory included, reaches the script as
        // CompileFailed with the text from fail().
        CDBsetPLErr(packet, SeverityText, ScriptError::CompileFailed, context.errorText);
        return 0;
    }
    return AddrOf(code);
}

}

// --- The library

int CompilerEntry(HMODULE module, uint32_t reason)
{
    if (reason == DLL_PROCESS_ATTACH)
        self = module;
    return 1;
}

int CompilerCompileText(COMPILECTX* context, VALUE target, const char* text, uint32_t flags)
{
    // A text for a handler can't be compiled without the description of that handler. The check is
    // gone in builds with NDEBUG.
    assert(!(flags & COMPILE_IN_HANDLER) || context->handler);
    clearOutput(context);
    return compile(context, target, text, flags,
                   [&](const Compilation& compilation) { handOut(compilation, context); });
}

int CompilerJustSetText(COMPILECTX* context, const char* text, uint32_t flags)
{
    clearOutput(context);
    const std::string_view source(text);
    // Tested before compressing, so an overlong text costs no work. Nothing is parsed in this
    // function.
    if (source.size() > longestSource)
        return fail(context, {Mistake::ScriptTooLarge});
    try {
        // The handle is stored only after compression and allocation have succeeded; after a
        // failure source is still 0.
        context->source = compressed(source, flags & COMPILE_OLD_NAMES, &context->sourceSize).take();
        return 1;
    } catch (const CompileError& error) {
        return fail(context, error);
    } catch (const std::bad_alloc&) {
        return fail(context, {Mistake::NoMemory});
    }
}

int CompilerExpandText(ExpandedText* result, const void* compressed)
{
    *result = {};
    // A damaged text may have no end: it never reaches beyond its block.
    const size_t most = readableBytes(AddrOf(compressed), slotBytes);
    try {
        // The bound is what readableBytes found, at most slotBytes.
        const auto script = ExpandScript({static_cast<const uint8_t*>(compressed), most});
        if (!script)
            return 0;
        // One byte more than the text, for the NUL: 5 characters give a size of 6. The caller owns
        // the block.
        result->text = Block(std::as_bytes(std::span(script->text.c_str(), script->text.size() + 1))).take();
        result->size = uint16_t(script->text.size() + 1);
        result->marked = script->marked;
        return 1;
    } catch (const std::bad_alloc&) {
        // The same answer as for a damaged text; the caller can't tell the two apart.
        return 0;
    }
}

Addr32 CFUNexecute(ENVPACKET* packet, const char* text, VariablesRecord* variables, uint32_t frameExtent,
                   const void* variableTable, uint32_t resume)
{
    return compileForHandler(packet, text, variables, frameExtent, variableTable, resume, 2);
}

Addr32 CFUNevaluate(ENVPACKET* packet, const char* text, VariablesRecord* variables, uint32_t frameExtent,
                    const void* variableTable, uint32_t resume)
{
    return compileForHandler(packet, text, variables, frameExtent, variableTable, resume, 3);
}

uint32_t CompilerHashVarName(const char* name) { return variableNameHash(name); }

int CompilerPropInfoFromIndex(uint32_t property, PropertyInfo* result)
{
    const PropertyEnviron* const known = FindPropertyEnviron(property);
    // Unknown properties, those without a name and those that are keywords have no answer.
    if (!known || !known->name || known->keyword)
        return 0;
    *result = {};
    // Copies at most 33 characters. The cleared buffer provides the NUL, which copy() doesn't
    // write.
    std::string_view(known->name).copy(result->name, sizeof result->name - 1);
    if (known->valueType)
        result->type = uint16_t(valueType(known->valueType).code);
    return 1;
}

uint32_t CompilerDebug(uint32_t mask)
{
    debugMask = uint16_t(mask);
    // Cleared first, so a mask without the parser's bit switches an earlier trace off.
    parserTrace = nullptr;
    if (mask & TRACE_PARSER)
        parserTrace = [](const char* text) { compAnnotate(TRACE_PARSER, "%s", text); };
    return mask & TRACE_PARSER ? 1 : 0;
}

uint32_t CompilerSetInternalTestState(const uint32_t* state)
{
    static uint32_t kept = 0;
    return kept = *state;
}
