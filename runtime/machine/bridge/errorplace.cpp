// Compiled code knows no lines, only where in the text of its script a handler begins. That text is read
// without asking for passwords: no more of it is told than a number.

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

// 0: it is not one of this script's.
uint32_t lineOfHandler(const ScriptFrame& frame, std::string_view script)
{
    if (size_t{frame.sourceStart} + frame.sourceLength > script.size()
        || AsciiLower(script.substr(frame.sourceStart, frame.sourceLength)).find(AsciiLower(frame.name)) == script.npos)
        return 0;
    return 1 + uint32_t(std::ranges::count(script.substr(0, frame.sourceStart), '\n'));
}

}

std::string describePlace(const ScriptFrame& frame)
{
    if (environment.frame <= 1 && CurrentSpecialRun() == SpecialRun::FromOutside)
        return runtimeText(ScriptError::CommandWindowText);
    const HeapSection section(environment.heap);
    const VALUE object = storeReference(frame.object);
    uint32_t line = lineOfHandler(frame, ownScriptText(object));
    if (!line)
        line = lineOfHandler(frame, sharedScriptText(object));
    VALUE name = emptyValue;
    OBJECTname(&environment, &name, object, NameForUser);
    const std::string place = runtimeText(ScriptError::ErrorInHandler, {line, frame.name, textOfValue(name)});
    CDBresetPLErr(&environment);  // the object may have gone
    return place;
}

}
