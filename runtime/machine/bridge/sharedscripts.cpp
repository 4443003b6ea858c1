// The text of a shared script, read from its resource and compiled into it.

#include "runtime/machine/objects.h"

#include "base/display/resourcerequests.h"
#include "base/model/scripts.h"
#include "base/store/objectvalues.h"
#include "pcode/property.h"
#include "runtime/machine/compiling.h"
#include "runtime/machine/plainvalues.h"
#include "runtime/shared/environment.h"

namespace runtime {
namespace {

// Finds the shared script of an object, and reads or replaces the script in its resource. scriptIn
// stands before both ways and raises an error for a resource of another type. Both send the same
// Edit request: without data it fetches the text, with a SCRIPTDATA it stores what has been
// compiled.
std::optional<RESREF> scriptIn(VALUE resource)
{
    if (const RESREF script = resourceOfValue(&environment, resource); script.type == ResourceType::SharedScript)
        return script;
    raiseError(SeverityValue, ScriptError::NotAScriptResource, resource);
    return std::nullopt;
}

}

VALUE sharedScriptOf(VALUE object)
{
    RESREF script;
    // Gives emptyValue both when the property can't be read and when it names no resource.
    return getProperty(0, object, Property::SharedScript, &script) ? resourceValue(script) : emptyValue;
}

VALUE resourceScriptText(VALUE resource)
{
    const std::optional<RESREF> script = scriptIn(resource);
    if (!script)
        return emptyValue;
    const Result<ARG> block = sendRequest(requestAbout(*script, ResourceRequest::Edit));
    // Raised under its own code, because RecompileObjectScript looks for it to offer the removal
    // of the dead script.
    if (block.status() == Status::ScriptTextRemoved)
        raiseError(SeverityValue, ScriptError::ScriptTextRemoved, resource);
    else if (!block)
        raiseError(SeverityValue, block.status(), resource);
    // A failed request gives the handle 0, which leads to emptyValue below.
    const GlobalBlock text(block ? HGLOBAL(*block) : 0);
    return text ? textValue(reinterpret_cast<const char*>(text.bytes().data())) : emptyValue;
}

void setResourceScript(VALUE resource, const char* text)
{
    const std::optional<RESREF> script = scriptIn(resource);
    if (!script)
        return;
    const CompiledText compiled(environment.currentBook, text, compiler::COMPILE_BLOCK);
    if (!compiled.succeeded)
        return compiled.raiseMistake();
    const COMPILECTX& made = compiled.context;
    // The handles are borrowed from compiled, which has to live until the request has returned.
    const SCRIPTDATA data{
        .compiled = made.block, .compiledSize = made.blockSize, .source = made.source, .sourceSize = made.sourceSize};
    if (const Result<ARG> stored = sendRequest(requestAbout(*script, ResourceRequest::Edit, 0, 0, toArg(&data)));
        !stored)
        raiseError(SeverityValue, stored.status(), resource);
}

}
