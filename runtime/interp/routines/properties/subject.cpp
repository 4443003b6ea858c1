// Asking an object, and the steps between values of scripts and plain data.

#include "runtime/interp/inner/subject.h"

#include "base/display/resources.h"
#include "base/value/convert.h"
#include "base/value/simple.h"
#include "base/value/stack.h"
#include "runtime/shell/storecalls.h"
#include "runtime/shell/viewerprops.h"

namespace interp {

namespace {

// Asks and sets properties of one object, and turns plain data into script values and back. A
// Subject sends its questions to the store or, for windows, to the viewer, and refuses kinds of
// objects that the chosen way does not serve. The functions that make values report failure as an
// error with emptyValue, mostly through made, while those that read values answer with an empty
// optional. A caller must therefore tell an empty result from a failure by the pending error or by
// the optional.
VALUE made(int done, const VALUE& value)
{
    if (done)
        return value;
    raiseError(SeverityNumber, Status::NoMemory);
    return emptyValue;
}

}

// Errors name the object as the script gave it; the store and the viewers are asked with the
// reference.
Subject::Subject(VALUE object) : given(object), reference(storeReference(object)) {}

std::optional<ARG> Subject::get(Property property, Argument first, Argument second) const
{
    if (isBar() || isResource())
        return refuse();
    ARG answer = 0;
    return ZaCdbGetVALUEex(&answer, reference, property, first, second) ? std::optional(answer) : std::nullopt;
}

bool Subject::set(Property property, Argument first, Argument second) const
{
    if (isBar() || isResource())
        return refuse(), false;
    return ZaCdbSetVALUEex(nullptr, reference, property, first, second);
}

std::optional<ARG> Subject::getOfWindow(Property property, RECT* rectangle) const
{
    ARG answer = 0;
    // A viewer that fails to answer ends in refuse too, whereas setOfWindow hands on the failure
    // of ViewerSetProp without an error of its own.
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

// The answer is nullopt, so that getters can return it directly.
std::nullopt_t Subject::refuse() const
{
    raiseError(SeverityValue, ScriptError::PropertyNotSupported, given);
    return std::nullopt;
}

VALUE textValue(std::string_view text)
{
    VALUE value;
    // made takes the value by reference and so reads it after newString has filled it, whichever
    // argument is evaluated first.
    return made(newString(&environment, &value, text), value);
}

VALUE listValue(std::span<const VALUE> elements)
{
    VALUE list;
    if (environment.severity || !VALUEnewSTACK(&environment, &list, 0))
        return made(false, list);
    // Pushed from the back, so that the first element is pushed last and comes out on top.
    for (auto element = elements.rbegin(); element != elements.rend(); ++element)
        if (!STACKpushOne(&environment, list, *element))
            return made(false, list);
    return list;
}

VALUE pointValue(POINT point)
{
    VALUE value;
    return made(VALUEnewPOINT(&environment, &value, point.x, point.y), value);
}

VALUE longValue(int64_t number)
{
    VALUE value;
    // Numbers up to 2^53 in size pass through the double unchanged; larger ones may be rounded.
    return made(VALUEnewFromDouble(&environment, &value, double(number)), value);
}

VALUE scriptValue(VALUE reference)
{
    VALUE value;
    return reference == noValue ? emptyValue : made(VALUEfromCDBvalue(&environment, &value, reference), value);
}

VALUE resourceValue(const RESREF& resource)
{
    // Book 0 means no resource, which is an empty value and no error.
    if (resource.book == 0)
        return emptyValue;
    VALUE value;
    return VALUEnewRESOURCE(&environment, &value, bookOfResource(resource), resource.type, ResourceBy::Record,
                            toArg(&resource))
        ? value
        : emptyValue;
}

std::optional<CDATUM> datumOf(TypeCode type, VALUE value)
{
    CDATUM datum;
    return VALUEasC(&environment, type, &datum, value) ? std::optional(datum) : std::nullopt;
}

std::optional<std::string> asText(VALUE value)
{
    VALUE text;
    if (!VALUEtoSTRING(&environment, &text, value))
        return {};
    // A copy, so the answer does not depend on how long the script's text lives.
    return std::string(textOf(&environment, text));
}

DisplayHold holdDisplayFor(VALUE list)
{
    // Viewers and bars would only note what is done to them.
    const auto isDrawn = [](VALUE object) {
        return kindOf(object) == KindCdbGraphic && classOfReference(object) != ObjectClass::Viewer;
    };
    const auto objects = elementsOf(list).value_or(std::vector<VALUE>());
    // The display is held only for two or more objects that are all drawn. A value that is no list
    // counts as an empty one here.
    return {currentViewer(), objects.size() > 1 && std::ranges::all_of(objects, [&](VALUE object) {
                                 return isDrawn(storeReference(object));
                             })};
}

std::optional<std::vector<VALUE>> elementsOf(VALUE list)
{
    // Nothing at all is a list without elements; an empty optional is kept for values that cannot
    // be read as a list.
    if (list == emptyValue || list == noValue)
        return std::vector<VALUE>();
    if (!VALUEas(&environment, KindStack, &list, list))
        return {};
    std::vector<VALUE> elements(STACKgetSize(&environment, list));
    for (uint32_t i = 0; i < elements.size(); i++)
        if (!STACKelement(&environment, &elements[i], list, i))
            return {};
    return elements;
}

bool isShortEnough(const char* text, size_t longest)
{
    // Null passes, and so does a text of exactly the longest length.
    if (text && std::strlen(text) > longest)
        return raiseError(SeverityText, ScriptError::StringTooLong, text), false;
    return true;
}

bool isGoodName(const char* name, VALUE object)
{
    constexpr size_t longestName = 32;
    // A quotation mark is reported only in names of up to 32 characters; a name of 40 with one
    // gets the error for its length below.
    if (name && std::strchr(name, '"') && std::strlen(name) <= longestName)
        return raiseError(SeverityValue, ScriptError::CannotSetProperty, object), false;
    return isShortEnough(name, longestName);
}

}
