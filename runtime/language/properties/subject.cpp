// Asking an object.

#include "runtime/language/subject.h"

#include "base/tables/objectclass.h"
#include "pcode/property.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/storecalls.h"

#include <algorithm>

namespace runtime {

// Reads and sets properties of the object that a script names, and answers a refusal with a script
// error. A Subject keeps two forms of the object: the given one tells bars and resources apart and
// goes into the errors, the reference goes to the store and the viewer calls. get and set turn
// away bars and resources before the store is asked, while getOfWindow, setOfWindow and openViewer
// turn away whatever isn't a viewer. The functions after them check lists and names, and raise the
// error themselves where a check fails.
Subject::Subject(VALUE object) : given(object), reference(storeReference(object)) {}

bool Subject::isViewer() const { return objectClass() == ObjectClass::Viewer; }

std::optional<ARG> Subject::get(Property property, Argument first, Argument second) const
{
    if (isBar() || isResource())
        return refuse();
    return storeGet(reference, property, first, second);
}

bool Subject::set(Property property, Argument first, Argument second) const
{
    if (isBar() || isResource())
        return refuse(), false;
    return storeSet(reference, property, first, second).has_value();
}

std::optional<ARG> Subject::getOfWindow(Property property, RECT* rectangle) const
{
    ARG answer = 0;
    // A viewer whose ViewerGetProp answers false falls through to the same refusal as an object of
    // another class.
    if (isViewer() && ViewerGetProp(&answer, reference, property, rectangle ? sizeof *rectangle : 0, rectangle))
        return answer;
    return refuse();
}

bool Subject::setOfWindow(Property property, Argument value, Argument more) const
{
    if (!isViewer())
        return refuse(), false;
    return ViewerSetProp(nullptr, reference, property, value.word, more.word);
}

VIEWER* Subject::openViewer() const
{
    if (!isViewer())
        return refuse(), nullptr;
    VIEWER* const open = ViewerFromVALUE(reference);
    if (!open)
        raiseError(SeverityValue, ScriptError::WindowNotOpen, given);
    return open;
}

std::nullopt_t Subject::refuse() const
{
    raiseError(SeverityValue, ScriptError::PropertyNotSupported, given);
    return std::nullopt;
}

DisplayHold holdDisplayFor(VALUE list)
{
    // Viewers and bars would only note what is done to them.
    const auto isDrawn = [](VALUE object) {
        return kindOf(object) == KindCdbGraphic && classOfReference(object) != ObjectClass::Viewer;
    };
    const auto objects = elementsOf(list).value_or(std::vector<VALUE>());
    // One object needs no hold. The size test also covers an empty list, for which all_of would be
    // true, and a value that is no list.
    return {currentViewer(), objects.size() > 1 && std::ranges::all_of(objects, [&](VALUE object) {
                                 return isDrawn(storeReference(object));
                             })};
}

void refuseArgument(VALUE value)
{
    raiseError(SeverityText, ScriptError::InvalidParameter, textOfValue(value).c_str());
}

bool isShortEnough(const char* text, size_t longest)
{
    if (text && std::strlen(text) > longest)
        return raiseError(SeverityText, ScriptError::StringTooLong, text), false;
    return true;
}

bool isGoodName(const char* name, VALUE object)
{
    constexpr size_t longestName = 32;
    // Names over 32 characters skip this test, so a long name with a quote gets one error,
    // StringTooLong. Null passes both checks.
    if (name && std::strchr(name, '"') && std::strlen(name) <= longestName)
        return raiseError(SeverityValue, ScriptError::CannotSetProperty, object), false;
    return isShortEnough(name, longestName);
}

}
