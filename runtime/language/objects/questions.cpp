// isProperty and isSharedScript.

#include "base/model/properties.h"
#include "base/model/resources.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "platform/text.h"
#include "runtime/language/subject.h"
#include "runtime/language/values.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/storecalls.h"

namespace runtime {
namespace {

// Answers two script questions with true or false: whether an object's shared script has a given
// name, and whether a name is a property of an object.
bool isSharedScript(std::string_view name, VALUE object)
{
    RESREF script;
    if (!Subject(object).get(Property::SharedScript, &script).value_or(0) || script.type != ResourceType::SharedScript)
        return false;
    char own[256] = "";
    return ask(ResMgrGetName, own, uint32_t{sizeof own}, script.type, script.id, script.book) && !lstrcmpi(own, name);
}

// A user property counts while it has a value.
bool isProperty(const char* name, VALUE value)
{
    VALUE object;
    const bool isObject = ObjectArgResolve(value, &object, false) == ResolvedObject::Object;
    bool isOne = false;
    if (isObject && name && *name) {
        const Subject subject(object);
        // A standard property counts by being known for this object, even without a value. A
        // standard name that this object lacks is false at once and isn't tried as a user
        // property.
        const auto number = quietlyGet(subject.reference, Property::PropertyOfName, 0, name);
        if (number && uint16_t(*number) != noStandardProperty)
            isOne = true;
        else if (LookupStdPropByName(name) == noStandardProperty)
            isOne = !isEmpty(getByText(textValue(name), object));
    }
    // A bad object or a failed read above means false, not an error.
    ResetScriptError();
    return isOne;
}

}

BUILTIN(IsSharedScript, isSharedScript)
BUILTIN(IsProperty, isProperty)

}
