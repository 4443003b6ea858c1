// Properties that the compiler doesn't know: those of extensions, and the user's own.

#include "runtime/language/subject.h"

#include "base/model/properties.h"
#include "base/model/userproperties.h"
#include "base/store/automation.h"
#include "base/tables/classkinds.h"
#include "base/value/convert.h"
#include "base/value/simple.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/dispatch.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/storecalls.h"

namespace runtime {
namespace {

// Beyond PropertyType: those that only extensions have.
enum : uint16_t {
    // These share one uint16_t with PropertyType, so getOfType and setOfType try them first and
    // only then cast to PropertyType.
    IntType = 14,
    LongType = 15,
    RealType = 16,
    SlotType = 17,
    // First and last bound a range: the switches below take 19, 20 and 21 alike.
    FirstRawType = 19,
    LastRawType = 21,
    ColorOrIndexType = 22
};

VALUE colorValue(COLORREF color, bool isRgb)
{
    VALUE value;
    return VALUEnewCOLOR(&environment, &value, color, isRgb) ? value : emptyValue;
}

// Converts the value, and hands it on when that worked.
template<class T>
void setAs(uint16_t propertyType, void (*set)(Property, T, VALUE), Property property, VALUE value, VALUE object)
{
    // Read without a test: each type for which setOfType calls setAs must have a row in
    // typeOfValues, so a new case there needs a new row.
    const TypeCode type = *typeOfValues(propertyType);
    if constexpr (std::is_same_v<T, VALUE>) {
        // The converted value replaces the parameter, which is then what the setter gets.
        if (VALUEas(&environment, type, &value, value))
            set(property, value, object);
    } else if (const auto datum = datumOf(type, value)) {
        // Coordinates beyond 16 signed bits are brought to the nearest limit and raise no error:
        // 40000 is set as 32767.
        if constexpr (std::is_same_v<T, POINT>)
            set(property, {std::clamp(datum->point.x, -32768, 32767), std::clamp(datum->point.y, -32768, 32767)},
                object);
        else
            set(property, T(datum->number), object);
    }
}

// A property as the extension numbers it, with the type code that getOfType and setOfType switch
// on.
struct ExtensionProperty {
    Property number;
    uint16_t type;
};

// Nothing: the name is the user's, or see the script error.
std::optional<ExtensionProperty> findExtensionProperty(const Subject& object, const char* name)
{
    constexpr ARG first = 0x9000, last = 0xA000, noType = 0xFFFF;
    if (!isForeign(object.objectClass()))
        return {};
    // Asked quietly, because a name unknown to the extension is no error: it may still be a user
    // property. A failure counts as 0, which lies below the first valid number and so ends the
    // search.
    const ARG number = quietlyGet(object.reference, Property::PropertyOfName, 0, name).value_or(0);
    if (number < first || number > last)
        return {};
    // This question isn't quiet. Having given a number for the name, the extension is expected to
    // know its type, and without one the result is nothing.
    const ARG type = object.get(Property::TypeOfProperty, 0, number).value_or(noType);
    return type < noType ? std::optional(ExtensionProperty{Property(number), uint16_t(type)}) : std::nullopt;
}

// Tests and complains in one: on false the error is already raised, and the caller has only to
// give up.
bool hasUserProperties(const Subject& object)
{
    if (object.isBar())
        raiseError(SeverityValue, ScriptError::NoUserProperties, object.given);
    return !object.isBar();
}

// "name(1,2)"
std::optional<std::string> indexedName(const char* name, std::span<const VALUE> arguments)
{
    std::string whole = name;
    for (size_t i = 0; i < arguments.size(); i++) {
        // One argument without a text form gives up the whole name, so no property is stored or
        // looked up under half a name.
        const auto text = asText(arguments[i]);
        if (!text)
            return {};
        // With 1 and 2 the name grows to "name(1" and then "name(1,2". The closing bracket is
        // added at the return, and only if there were arguments.
        whole += (i == 0 ? "(" : ",") + *text;
    }
    return arguments.empty() ? whole : whole + ")";
}

// An extension takes the index in place of a name.
VALUE askIndexed(const Subject& object, ExtensionProperty property, VALUE index, std::optional<VALUE> newValue)
{
    const auto text = asText(index);
    if (!text)
        return noValue;
    auto request = USERPROPREQ::ofValue(&environment, text->c_str(), newValue.value_or(emptyValue));
    // The same request serves both directions: with a new value it carries that to the extension,
    // without one it brings the answer back in request.value. The text must outlive it, since the
    // request is given a pointer to its characters.
    const bool done =
        newValue ? object.set(property.number, &request) : object.get(property.number, &request).has_value();
    return done ? request.value : noValue;
}

void setOfOne(const Subject& object, const char* name, VALUE value, std::span<const VALUE> arguments)
{
    // The order decides who gets the value. An automation object takes the name and all arguments
    // itself. Next comes a property of the extension, with no index or with one. Everything else,
    // including an extension's property with two or more arguments, is a user property under its
    // indexed name.
    if (ExtendedObject* const automation = extendedObject(environment.heap, object.given))
        return setAutomationProperty(&environment, automation, name, value, arguments);
    // Nothing can mean either an unknown name or an error, so the last branch tests the severity
    // before it stores a user property.
    const auto own = findExtensionProperty(object, name);
    if (own && arguments.empty())
        setOfType(own->type, own->number, value, object.given);
    else if (own && arguments.size() == 1)
        askIndexed(object, *own, arguments[0], value);
    else if (const auto whole = environment.severity ? std::nullopt : indexedName(name, arguments))
        setUserProperty(object.given, whole->c_str(), value);
}

VALUE getByName(VALUE object, const char* name) { return PropFallbackGetArgs(object, name, 0, nullptr); }
void setByName(VALUE objects, const char* name, VALUE value) { PropFallbackSetArgs(objects, name, value, 0, nullptr); }

// Relies on a VALUE filling exactly one 32-bit entry, so that the script's arguments can be read
// in place.
VALUE getIndexed(VALUE object, const char* name, uint16_t count, const uint32_t* arguments)
{
    return PropFallbackGetArgs(object, name, count, reinterpret_cast<const VALUE*>(arguments));
}

void setIndexed(VALUE objects, const char* name, VALUE value, uint16_t count, const uint32_t* arguments)
{
    PropFallbackSetArgs(objects, name, value, count, reinterpret_cast<const VALUE*>(arguments));
}

}

// Takes the same turns as setOfOne for an extension's property: no argument, one index, or else
// the user property whose name includes the arguments. Failures give noValue.
VALUE PropFallbackGetArgs(VALUE object, const char* name, uint16_t count, const VALUE* arguments)
{
    const Subject subject(object);
    if (!name)
        return raiseError(SeverityNumber, ScriptError::CannotGetProperty), noValue;
    if (!hasUserProperties(subject))
        return noValue;
    const auto own = findExtensionProperty(subject, name);
    if (own && count == 0)
        return getOfType(own->type, own->number, object);
    if (own && count == 1)
        return askIndexed(subject, *own, arguments[0], {});
    // The lookup for an extension's property may have failed with an error, and then the name must
    // not be tried as the user's.
    if (count == 0)
        return environment.severity ? noValue : getUserProperty(subject.given, name);
    const auto whole = indexedName(name, {arguments, count});
    return whole ? getUserProperty(subject.given, whole->c_str()) : noValue;
}

// Returns 1 when no script error stands at the end and 0 otherwise.
int PropFallbackSetArgs(VALUE objects, const char* name, VALUE value, uint16_t count, const VALUE* arguments)
{
    if (!name)
        return raiseError(SeverityNumber, ScriptError::CannotSetProperty), 0;
    if (kindOf(objects) != KindStack) {
        // noValue as the target is passed over without an error of its own.
        if (const Subject subject(objects); objects != noValue && hasUserProperties(subject))
            setOfOne(subject, name, value, {arguments, count});
        return !environment.severity;
    }
    // The script of each object in a list is asked first, as it is for one alone.
    std::vector<VALUE> message = {value};
    // The handler gets the value first and the arguments after it: setting 5 at (1,2) sends 5, 1,
    // 2.
    message.insert(message.end(), arguments, arguments + count);
    // If the list can't be taken apart, the loop has nothing to do and the result depends on the
    // error that stands.
    for (const VALUE element : elementsOf(objects).value_or(std::vector<VALUE>())) {
        MSGPACKET probe;
        // First asks whether a handler for this name exists. If so, it gets the message and
        // decides what to set; if not, this function calls itself for the element, which takes the
        // branch for one object or, for a list within the list, this loop again.
        if (SendMsgByNameStr(MessageSet, &probe, name, {element, element}))
            sendScriptMessageByName(element, name, message, MessageSet);
        else if (!environment.severity)
            PropFallbackSetArgs(element, name, value, count, arguments);
        // Elements before the failing one keep their new value, and those after it aren't touched.
        if (environment.severity)
            break;
    }
    return !environment.severity;
}

// Picks the getter for the type and wraps its plain result as a VALUE. A type in neither switch
// gives emptyValue and no error.
VALUE getOfType(uint16_t type, Property property, VALUE object)
{
    using enum PropertyType;
    switch (type) {
    case IntType:
        return integerValue(PropGetInt(property, object));
    case LongType:
        return longValue(PropGetLong(property, object));
    case RealType:
        return PropGetReal(property, object);
    case SlotType:
        return PropGetValueSlot(property, object);
    case FirstRawType ... LastRawType:
        return PropGetRaw(property, object);
    case ColorOrIndexType:
        return PropGetColor(property, object);
    }
    switch (PropertyType(type)) {
    case Logical:
        return logicalValue(PropGetBool(property, object));
    case Text:
    case Script:
        return PropGetString(property, object);
    case Number:
        return integerValue(PropGetWord(property, object));
    case List:
    case Indents:
        return PropGetStack(property, object);
    case Rectangle:
        return PropGetRect(property, object);
    case Pair:
        return pointValue(PropGetPoint(property, object));
    case Handle:
        return longValue(PropGetDword(property, object));
    // One getter serves both kinds, and the flag makes the value come out as the kind that the
    // property has.
    case RgbColor:
    case Color:
        return colorValue(PropGetDword(property, object), PropertyType(type) == RgbColor);
    case Mixed:
        return PropGetValue(property, object);
    case Enumerated:
        return PropGetNumberText(property, object);
    case Resource:
        return PropGetResource(property, object);
    default:
        return emptyValue;
    }
}

// Types without a row give nothing. setOfType either hands their values to the setter as they are
// or turns them into text itself.
std::optional<TypeCode> typeOfValues(uint16_t type)
{
    using enum PropertyType;
    // Number is converted as a Long here, and setAs then casts it to the parameter type of the
    // setter.
    constexpr std::pair<uint16_t, TypeCode> types[] = {
        {uint16_t(Logical), TypeCode::Logical},
        {uint16_t(Number), TypeCode::Long},
        {uint16_t(List), KindStack},
        {uint16_t(Rectangle), KindRect},
        {uint16_t(Pair), KindPoint},
        {uint16_t(Handle), TypeCode::Long},
        {uint16_t(RgbColor), KindRgbColor},
        {uint16_t(Color), KindColor},
        {uint16_t(Indents), KindStack},
        {IntType, TypeCode::Int},
        {LongType, TypeCode::Long},
    };
    const auto* const row = std::ranges::find(types, type, &std::pair<uint16_t, TypeCode>::first);
    return row == std::end(types) ? std::nullopt : std::optional(row->second);
}

// The counterpart of getOfType, with the same two switches. A type in neither leaves the property
// alone and raises nothing here.
void setOfType(uint16_t type, Property property, VALUE value, VALUE object)
{
    using enum PropertyType;
    switch (type) {
    case IntType:
        return setAs(type, PropSetInt, property, value, object);
    case LongType:
        return setAs(type, PropSetLong, property, value, object);
    case RealType:
        return PropSetReal(property, value, object);
    // Reading tells these types apart, but writing uses one setter for them.
    case SlotType:
    case FirstRawType ... LastRawType:
        return PropSetValueSlot(property, value, object);
    case ColorOrIndexType:
        return PropSetColor(property, value, object);
    }
    switch (PropertyType(type)) {
    case Logical:
        return setAs(type, PropSetBool, property, value, object);
    case Text:
    case Script:
        // A value without a text form leaves the property unchanged.
        if (const auto text = asText(value))
            PropSetString(property, text->c_str(), object);
        return;
    case Number:
        return setAs(type, PropSetWord, property, value, object);
    case List:
    case Indents:
        return setAs(type, PropSetStack, property, value, object);
    case Rectangle:
        return setAs(type, PropSetRect, property, value, object);
    case Pair:
        return setAs(type, PropSetPoint, property, value, object);
    case Handle:
    case RgbColor:
    case Color:
        return setAs(type, PropSetDword, property, value, object);
    case Mixed:
        return PropSetValue(property, value, object);
    case Enumerated:
        return PropSetNumberText(property, value, object);
    case Resource:
        return PropSetResource(property, value, object);
    default:
        return;
    }
}

VALUE getUserProperty(VALUE object, const char* name, StoredNumber* number)
{
    auto request = USERPROPREQ::ofValue(&environment, name);
    // The store answers through the request: its value and its number are read from there, and the
    // returned result only tells whether the property was found.
    const bool isThere = Subject(object).get(Property::UserProperty, &request, {}).has_value();
    // Filled in even when the property isn't there, so a caller must look at the returned value
    // first.
    if (number)
        *number = request.number;
    return isThere ? request.value : noValue;
}

void setUserProperty(VALUE object, const char* name, VALUE value, StoredNumber* number)
{
    // To the store, noValue would mean bytes in place of a value.
    auto request = USERPROPREQ::ofValue(&environment, name, value == noValue ? emptyValue : value);
    Subject(object).set(Property::UserProperty, &request, {});
    if (number)
        *number = request.number;
}

BUILTIN(PropertyGetByName, getByName)
BUILTIN(PropertySetByName, setByName)
BUILTIN(IndexedPropertyGetByName, getIndexed)
BUILTIN(IndexedPropertySetByName, setIndexed)

}
