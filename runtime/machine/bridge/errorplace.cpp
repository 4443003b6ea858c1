// Compiled code knows no lines, only where in the text of its script a handler begins. But the same text gives the same
// code once more, and then the compiler tells where each statement stands. The text is read without asking for
// passwords: the reader is told no more of it than a number.

#include "runtime/machine/inner/errorplace.h"

#include "base/store/objectvalues.h"
#include "pcode/property.h"
#include "platform/letters.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/compiling.h"
#include "runtime/machine/objects.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/storecalls.h"

#include <algorithm>
#include <span>

namespace runtime {
namespace {

std::string ownScriptText(VALUE object)
{
    SCRIPTDATA script;
    VALUE text = emptyValue;
    if (getProperty(0, object, Property::Script, &script) && script.source)
        ExpandScriptText(&text, LockedGlobal(script.source).bytes().data(), nullptr);
    freeScriptData(&script);
    return textOfValue(text);
}

std::string sharedScriptText(VALUE object)
{
    const VALUE script = sharedScriptOf(object);
    return script == emptyValue ? "" : textOfValue(resourceScriptText(script));
}

// The same handler has the same code, but for the place of its text.
bool isSame(std::span<const std::byte> handler, Addr32 running)
{
    constexpr size_t kindBytes = 1, placeBytes = 2;  // with which its header begins
    const auto* const other = static_cast<const std::byte*>(PtrOf(running));
    return handler[0] == other[0]
        && std::ranges::equal(handler.subspan(kindBytes + placeBytes),
                              std::span(other, handler.size()).subspan(kindBytes + placeBytes));
}

enum class Known : bool { ByCode, ByName };

// From 1; 0: the script has no such handler. Its text may have changed since the handler began, so that it stands
// elsewhere, or says something else: then its first line is as good as any.
uint32_t lineIn(const std::string& script, const ScriptFrame& frame, Known how)
{
    const CompiledText again(referenceToName(frame.object), script.c_str(),
                             compiler::COMPILE_BLOCK | compiler::COMPILE_DEBUG);
    const LockedGlobal compiled(again.context.block), table(again.context.debugTable);
    const auto block = pcode::CompiledBlockView::check(compiled.bytes());
    const auto lineAt = [&](size_t position) {
        return 1 + uint32_t(std::count(script.begin(), script.begin() + ptrdiff_t(position), '\n'));
    };
    for (unsigned n = 0; block && n < block->handlerCount(); n++) {
        const auto handler = block->handler(n);
        if (how == Known::ByName && IsSameName(handler.name, frame.name))
            return lineAt(handler.header.sourceStart);
        if (how == Known::ByName || !isSame(handler.bytes, frame.handler))
            continue;
        // It stands behind what it has done last.
        const uint32_t offset = std::max<uint32_t>(frame.offset, 1) - 1;
        const auto* entry = static_cast<const compiler::DebugRecord*>(
            CompilerDebugEntryFromPCoffset(table.bytes().data(), offset, handler.header.sourceStart, nullptr));
        while (entry->source.length == 0)  // the way back to a loop's beginning has no text; the handler's head has
            --entry;
        return lineAt(entry->source.start);
    }
    return 0;
}

}

ScriptPlace placeOf(const ScriptFrame& frame)
{
    if (environment.frame <= 1 && currentSpecialRun() == SpecialRun::FromOutside)
        return {runtimeText(ScriptError::CommandWindowText)};
    const HeapSection section(environment.heap);
    const VALUE object = referenceToName(frame.object);
    ScriptPlace place;
    const std::string texts[] = {ownScriptText(object), sharedScriptText(object)};
    for (const Known how : {Known::ByCode, Known::ByName})
        for (const std::string& text : texts)
            if (!place.line && (place.line = lineIn(text, frame, how)))
                place.script = text;
    VALUE name = emptyValue;
    OBJECTname(&environment, &name, object, NameForUser);
    place.words = runtimeText(ScriptError::ErrorInHandler, {place.line, frame.name, textOfValue(name)});
    CDBresetPLErr(&environment);  // the object may have gone
    return place;
}

std::vector<ScriptPlace> placesOfScripts()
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
