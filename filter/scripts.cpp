// The filter of shared scripts. Their files are texts, which are compiled on the way in.

#include "filter/inner/filters.h"

#include "base/model/scripts.h"
#include "base/value/errors.h"
#include "compiler/compiler.h"
#include "generated/scripterror.h"
#include "platform/codepage.h"
#include "util/late.h"

namespace filter {
namespace {

// What the head of the old data holds beside the sizes stays.
Result<GlobalBlock> dataOf(Bytes compiled, Bytes source, Bytes old = {})
{
    const auto* const oldHead = recordIn<SharedScriptHead>(old);
    SharedScriptHead head = oldHead ? *oldHead : SharedScriptHead{};
    // Both sizes describe the parts put behind the head, so they are set anew even when the head
    // is an old one.
    head.compiledSize = uint16_t(compiled.size());
    head.sourceSize = uint16_t(source.size());
    // The front of the head, as large as a RESDATAHEADER, is left out: makeResourceData gets what
    // follows the header.
    return makeResourceData(ResourceType::SharedScript,
                            {bytesOfRecord(head).subspan(sizeof(RESDATAHEADER)), compiled, source});
}

Result<GlobalBlock> dataOf(const SCRIPTDATA& script, Bytes old = {})
{
    const LockedGlobal compiled(script.compiled), source(script.source);
    // The sizes told are checked against the blocks, as first() may not go past the end of a span.
    if (compiled.bytes().size() < script.compiledSize || source.bytes().size() < script.sourceSize)
        return Status::BadResource;
    return dataOf(compiled.bytes().first(script.compiledSize), source.bytes().first(script.sourceSize), old);
}

Result<GlobalBlock> import(const FILTERPARAM& call)
{
    TRY_SET(const std::vector<std::byte> file, readFile(call));
    const std::string text = InCodePage({reinterpret_cast<const char*>(file.data()), file.size()});
    // The compiler gets the text as a C string, which would end at the first NUL and lose the
    // rest.
    if (text.find('\0') != text.npos)
        return Status::BadResource;
    COMPILECTX context;
    context.packet = pointerIn<ENVPACKET>(call.second);
    const bool compiled = CompilerCompileText(&context, noValue, text.c_str(), compiler::COMPILE_BLOCK);
    // Owned before the result is looked at, so that failure frees them too. On success the
    // SCRIPTDATA below only borrows the handles, and both blocks live until dataOf has built its
    // own.
    const GlobalBlock block(context.block), source(context.source);
    if (!compiled) {
        if (context.packet)
            CDBsetPLErr(context.packet, SeverityText, ScriptError::CompileFailed, context.errorText);
        return Status::BadResource;
    }
    return dataOf({.compiled = context.block,
                   .compiledSize = context.blockSize,
                   .source = context.source,
                   .sourceSize = context.sourceSize});
}

// With its NUL; no block for a script that is empty.
Result<GlobalBlock> textOf(Bytes data)
{
    TRY_SET(const SharedScriptData script, readSharedScriptData(data));
    // Compiled code without a text is what DropSource leaves; with neither, the script is just
    // empty.
    if (script.source.empty() && !script.compiled.empty())
        return Status::ScriptTextRemoved;
    if (script.source.empty())
        return GlobalBlock();
    // In a block of its own, whose end no damaged size can pass.
    TRY_SET(const GlobalBlock source, joinInBlock({script.source}));
    ExpandedText expanded;
    if (!CompilerExpandText(&expanded, source.bytes().data()))
        return Status::BadResource;
    return GlobalBlock(expanded.text);
}

}

Result<ARG> scriptFilter(const FILTERPARAM& call)
{
    switch (call.message) {
    case FilterMessage::Import:
        return handOver(import(call));
    case FilterMessage::Export: {
        TRY_SET(const GlobalBlock text, textOf(call.resource));
        // Stops before the NUL. The block of an empty script has none, and an empty file is
        // written.
        return writeFile(call, {Bytes(text.bytes().begin(), std::ranges::find(text.bytes(), std::byte{}))});
    }
    case FilterMessage::Edit:
        // With a SCRIPTDATA, Edit turns it into new data that keep the rest of the old head.
        // Without one it hands out the text to edit, or data made from a blank SCRIPTDATA when
        // there is no resource yet.
        if (call.second)
            return handOver(dataOf(*pointerIn<const SCRIPTDATA>(call.second), call.resource));
        return handOver(call.resource.empty() ? dataOf(SCRIPTDATA()) : textOf(call.resource));
    case FilterMessage::DropSource: {
        TRY_SET(const SharedScriptData script, readSharedScriptData(call.resource));
        // The old data go in for the sake of their head; sourceSize becomes 0.
        return handOver(dataOf(script.compiled, {}, call.resource));
    }
    default:
        return notHandled;
    }
}

}
