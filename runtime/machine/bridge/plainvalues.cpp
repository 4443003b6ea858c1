// Between the values of scripts and plain data.

#include "runtime/machine/plainvalues.h"

#include "base/model/arguments.h"
#include "base/model/resources.h"
#include "base/store/objectvalues.h"
#include "base/value/convert.h"
#include "base/value/simple.h"
#include "base/value/stack.h"
#include "runtime/shared/environment.h"

namespace runtime {
namespace {

// Turns plain data into script values and back. Most makers hand the success of their call and the
// new value to made, which returns the value, or raises a memory error and returns emptyValue. The
// readers raise nothing themselves: they return an empty optional for a value that doesn't
// convert.
VALUE made(int done, const VALUE& value)
{
    if (done)
        return value;
    raiseError(SeverityNumber, Status::NoMemory);
    return emptyValue;
}

}

VALUE textValue(std::string_view text)
{
    VALUE value;
    // made takes the value by reference because the order of arguments isn't fixed: a copy might
    // be taken before newString has filled it in.
    return made(newString(&environment, &value, text), value);
}

VALUE listValue(std::span<const VALUE> elements)
{
    VALUE list;
    if (environment.severity || !VALUEnewSTACK(&environment, &list, 0))
        return made(false, list);
    // Pushed from the last to the first, so that the first ends on top: 1, 2, 3 are pushed as 3,
    // 2, 1.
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
    // A double holds whole numbers exactly only up to 2 to the power of 53; larger ones may be
    // rounded.
    return made(VALUEnewFromDouble(&environment, &value, double(number)), value);
}

VALUE scriptValue(VALUE reference)
{
    VALUE value;
    return reference == noValue ? emptyValue : made(VALUEfromCDBvalue(&environment, &value, reference), value);
}

VALUE resourceValue(const RESREF& resource)
{
    if (resource.book == 0)
        return emptyValue;
    VALUE value;
    return VALUEnewRESOURCE(&environment, &value, bookOfResource(resource), resource.type, ResourceBy::Record,
                            toArg(&resource))
        ? value
        : emptyValue;
}

std::optional<CDatum> datumOf(TypeCode type, VALUE value)
{
    CDatum datum;
    return VALUEasC(&environment, type, &datum, value) ? std::optional(datum) : std::nullopt;
}

std::optional<std::string> asText(VALUE value)
{
    VALUE text;
    if (!VALUEtoSTRING(&environment, &text, value))
        return {};
    return std::string(textOf(&environment, text));
}

std::optional<std::vector<VALUE>> elementsOf(VALUE list)
{
    // No value counts as a list without elements, while a value that can't become a list gives an
    // empty optional.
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

}
