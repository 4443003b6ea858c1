// Compiled code knows no lines, only where in the text of its script a handler begins. But the same text gives the same
// code once more, and then the compiler tells where each statement stands. The text is read without asking for
// passwords: the reader is told no more of it than a number.

#include "runtime/machine/inner/errorplace.h"

#include "base/store/objectvalues.h"
#include "pcode/property.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/compiling.h"
#include "runtime/machine/objects.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/storecalls.h"

#include <algorithm>

namespace runtime {

namespace {

std::string ownScriptText(VALUE object)
{
    SCRIPTDATA script;
    VALUE text = emptyValue;
    if (getProperty(0, object, Property::Script, &script) && script.source)
        ExpandScriptText(&text, LockedGlobal(script.source).bytes().data(), nullptr);
    CdbFreeScriptData(&script);
    return textOfValue(text);
}

std::string sharedScriptText(VALUE object)
{
    const VALUE script = sharedScriptOf(object);
    return script == emptyValue ? "" : textOfValue(ResourceScriptText(script));
}

// Where its text begins, or that of its handler when the script gives other code by now.
size_t beginOfStatement(const ScriptFrame& frame, const std::string& script)
{
    const CompiledText again(storeReference(frame.object), script.c_str(),
                             compiler::COMPILE_BLOCK | compiler::COMPILE_DEBUG);
    const LockedGlobal compiled(again.context.block), table(again.context.debugTable);
    const auto block = pcode::CompiledBlockView::check(compiled.bytes());
    for (unsigned n = 0; block && n < block->handlerCount(); n++) {
        const auto handler = block->handler(n).bytes;
        if (std::memcmp(handler.data(), PtrOf(frame.handler), handler.size()) != 0)
            continue;
        // It stands behind what it has done last.
        const uint32_t offset = std::max<uint32_t>(frame.offset, 1) - 1;
        const void* const entry =
            CompilerDebugEntryFromPCoffset(table.bytes().data(), offset, frame.sourceStart, nullptr);
        return static_cast<const compiler::DebugRecord*>(entry)->source.start;
    }
    return frame.sourceStart;
}

// 0: the handler is not one of this script's.
uint32_t lineIn(const std::string& script, const ScriptFrame& frame)
{
    if (size_t{frame.sourceStart} + frame.sourceLength > script.size()
        || AsciiLower(script.substr(frame.sourceStart, frame.sourceLength)).find(AsciiLower(frame.name)) == script.npos)
        return 0;
    return 1 + uint32_t(std::count(script.begin(), script.begin() + ptrdiff_t(beginOfStatement(frame, script)), '\n'));
}

}

ScriptPlace placeOf(const ScriptFrame& frame)
{
    if (environment.frame <= 1 && CurrentSpecialRun() == SpecialRun::FromOutside)
        return {runtimeText(ScriptError::CommandWindowText)};
    const HeapSection section(environment.heap);
    const VALUE object = storeReference(frame.object);
    ScriptPlace place;
    for (const auto textOf : {ownScriptText, sharedScriptText}) {
        place.script = textOf(object);
        place.line = lineIn(place.script, frame);
        if (place.line)
            break;
    }
    VALUE name = emptyValue;
    OBJECTname(&environment, &name, object, NameForUser);
    place.words = runtimeText(ScriptError::ErrorInHandler, {place.line, frame.name, textOfValue(name)});
    CDBresetPLErr(&environment);  // the object may have gone
    return place;
}

std::vector<ScriptPlace> PlacesOfScripts()
{
    // A recursion without end has called itself a thousand times.
    constexpr size_t mostTold = 20;
    std::vector<ScriptPlace> places;
    for (uint16_t level = environment.frame; level > 0 && places.size() < mostTold; level--)
        if (ScriptFrame frame; ScriptFrameInfo(level, &frame))
            // What is run from outside, without a script, stands nowhere.
            if (ScriptPlace place = placeOf(frame); place.line)
                places.push_back(std::move(place));
    return places;
}

}
