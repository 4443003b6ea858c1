// What scripts can find out about an object's properties, methods and events, and properties that they name by a text.

#include "runtime/language/subject.h"

#include "base/model/properties.h"
#include "base/store/automation.h"
#include "base/store/classfacts.h"
#include "base/tables/storemessage.h"
#include "base/value/convert.h"
#include "base/value/stack.h"
#include "pcode/propertyrows.h"
#include "pcode/routinecalls.h"
#include "platform/text.h"
#include "runtime/language/values.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/storecalls.h"

namespace runtime {
namespace {

using P = Property;

// Of the standard properties whose values are words.
std::optional<TypeCode> vocabularyOf(Property property)
{
    const int type = pcode::rowOf(property).type;
    const bool isWord = type < 0 && type != -pcode::type::Bool && property != P::ControlStyle
        && pcode::valueType(type).family == pcode::TypeClass::Enumeration;
    return isWord ? std::optional(TypeCode(pcode::valueType(type).code)) : std::nullopt;
}

// Where the runtime, and not the store, knows the type.
uint16_t typeFor(Property property, uint16_t told)
{
    using enum PropertyType;
    switch (property) {
    case P::SelectedTextlines:
    case P::SelectedTextState:
    case P::SelectedHotwords:
        return uint16_t(List);
    case P::StoredImages:
        return uint16_t(Text);
    case P::Focus:
    case P::MediaOpen:
    case P::CaretLocation:
        return uint16_t(Mixed);
    case P::ImageBuffers:
    case P::Magnification:
    case P::ControlStyle:
        return uint16_t(Number);
    default:
        return PropertyType(told) == Resource && property < P::MethodNames ? uint16_t(Mixed) : told;
    }
}

// Null: the store describes this object.
ExtendedObject* automationObject(VALUE value)
{
    const uint16_t subType = VALUEextSubType(&environment, value);
    return subType == AutomationBound || subType == AutomationForwarded ? extendedObject(environment.heap, value)
                                                                        : nullptr;
}

VALUE askResolved(VALUE object, Property question, Argument first = &environment, Argument second = {})
{
    if (ObjectArgResolve(object, &object, false) == ResolvedObject::Failed)
        return emptyValue;
    return valueOr(Subject(object).get(question, first, second));
}

VALUE sorted(VALUE names)
{
    const bool hasNames = kindOf(names) == KindStack && STACKgetSize(&environment, names) > 0;
    return hasNames && SortStringStack(names) ? names : emptyValue;
}

VALUE propertyList(VALUE object)
{
    ExtendedObject* const automation = automationObject(object);
    return sorted(automation ? CValExtObj_GetPropertyList(&environment, automation)
                             : askResolved(object, P::PropertyNames));
}

VALUE methodList(VALUE object)
{
    if (ExtendedObject* const automation = automationObject(object))
        return sorted(CValExtObj_GetMethodList(&environment, automation));
    if (ObjectArgResolve(object, &object, false) == ResolvedObject::Failed)
        return emptyValue;
    return sorted(valueOr(quietlyGet(object, P::MethodNames, &environment)));
}

VALUE eventList(VALUE object)
{
    if (ExtendedObject* const automation = automationObject(object))
        return sorted(CValExtObj_GetEventList(&environment, automation));
    if (ObjectArgResolve(object, &object, false) == ResolvedObject::Failed)
        return emptyValue;
    const auto names = ask(CdbGetEventList, &environment, storeReference(object));
    return succeeded(names.status()) ? sorted(*names) : emptyValue;
}

VALUE propertyInfo(VALUE name, VALUE object)
{
    const std::string text(textOf(&environment, name));
    if (ExtendedObject* const automation = automationObject(object))
        return CValExtObj_GetPropertyInfo(&environment, automation, text.c_str());
    return askResolved(object, P::PropertyInfo, &environment, text.c_str());
}

template<Property question> VALUE memberInfo(const char* name, VALUE object)
{
    if (ExtendedObject* const automation = automationObject(object))
        return CValExtObj_GetMethodEventInfo(&environment, automation, name ? name : "", question == P::EventInfo);
    return askResolved(object, question, name ? name : "", &environment);
}

template<Property question> VALUE choices(VALUE name, VALUE object)
{
    const std::string text(textOf(&environment, name));
    return text.empty() ? emptyValue : valueOr(Subject(object).get(question, &environment, text.c_str()));
}

std::optional<ARG> askAboutCustom(Property question, const char* name, VALUE object)
{
    const Subject subject(object);
    const auto number = name && subject.isInStore()
        ? ask(CdbGetVALUE, environment.currentBook, P::PropertyOfName, ARG(subject.objectClass()), toArg(name))
        : Status::PropertyFailed;
    if (!number)
        return raiseError(SeverityNumber, Status::PropertyFailed), std::nullopt;
    return subject.get(question, *number, &environment);
}

uint16_t customPropertyInfo(const char* name, VALUE object)
{
    return uint16_t(askAboutCustom(P::CustomPropertyInfo, name, object).value_or(0));
}

VALUE customListProperty(const char* name, VALUE object)
{
    return valueOr(askAboutCustom(P::CustomListProperty, name, object));
}

bool showCustomPropertyDialog(const char* name, VALUE object)
{
    return uint16_t(storeSend(object, StoreMessage::ShowCustomPropertyDialog, name).value_or(0));
}

struct NamedProperty {
    std::string name;
    std::optional<Property> number = {};  // none: the user's own
    uint16_t type = 0;
};

std::optional<NamedProperty> findNamed(VALUE name, const Subject& object)
{
    constexpr uint32_t typeInInfo = 7;
    NamedProperty found{std::string(textOf(&environment, name))};
    if (found.name.empty() || !(object.isInStore() || kindOf(object.given) == KindExtended))
        return raiseError(SeverityNumber, ScriptError::CannotGetProperty), std::nullopt;
    if (kindOf(object.given) == KindExtended)
        return found;  // its properties have only names
    const auto number = quietlyGet(object.reference, P::PropertyOfName, 0, found.name.c_str());
    if (!number || uint16_t(*number) == noStandardProperty) {
        if (LookupStdPropByName(found.name.c_str()) != noStandardProperty)
            return object.refuse();
        return found;
    }
    const auto info = elementsOf(propertyInfo(name, object.given));
    const auto type = info && info->size() > typeInInfo ? datumOf(TypeCode::Long, (*info)[typeInInfo]) : std::nullopt;
    if (!type)
        return {};
    found.number = Property(*number);
    found.type = typeFor(*found.number, uint16_t(type->number));
    return found;
}

VALUE getNamed(const NamedProperty& property, const Subject& object)
{
    if (!property.number)
        return PropFallbackGetArgs(object.given, property.name.c_str(), 0, nullptr);
    if (const auto words = vocabularyOf(*property.number))
        return makeKeyword(*words, PropGetWord(*property.number, object.given));
    if (PropertyType(property.type) == PropertyType::Enumerated)
        return longValue(PropGetLong(*property.number, object.given));
    return getOfType(property.type, *property.number, object.given);
}

bool fits(std::optional<TypeCode> type, VALUE value)
{
    const ErrorsOff quietly;
    return !type || VALUEas(&environment, *type, &value, value);
}

VALUE setByText(VALUE value, VALUE name, VALUE object)
{
    if (textOf(&environment, name).empty())
        return raiseError(SeverityNumber, ScriptError::CannotSetProperty), emptyValue;
    const Subject subject(object);
    const auto property = findNamed(name, subject);
    const VALUE before = property ? getNamed(*property, subject) : emptyValue;
    if (!property || environment.severity)
        return emptyValue;
    if (!property->number) {
        PropFallbackSetArgs(object, property->name.c_str(), value, 0, nullptr);
        return environment.severity ? emptyValue : before;
    }
    const auto words = vocabularyOf(*property->number);
    if (!fits(words ? words : typeOfValues(property->type), value))
        raiseError(SeverityValue, ScriptError::InvalidParameter, value);
    else if (words)
        PropSetWord(*property->number, uint16_t(datumOf(*words, value)->number), object);
    else
        setOfType(property->type, *property->number, value, object);
    return environment.severity ? emptyValue : before;
}

VALUE getPropertyDimensions(VALUE name, VALUE object)
{
    if (textOf(&environment, name).empty())
        return raiseError(SeverityNumber, ScriptError::CannotGetProperty), emptyValue;
    const VALUE array = getByText(name, object);
    const VALUE sizes = environment.severity ? emptyValue : dimensionsOf(array);
    ResetScriptError();
    return sizes == noValue ? emptyValue : sizes;
}

}

VALUE getByText(VALUE name, VALUE object)
{
    const Subject subject(object);
    const auto property = findNamed(name, subject);
    const VALUE value = property ? getNamed(*property, subject) : emptyValue;
    return environment.severity ? emptyValue : value;
}

ResolvedObject ObjectArgResolve(VALUE value, VALUE* out, bool sharedScriptsToo)
{
    VALUE object = value;
    {
        const ErrorsOff quietly;
        if (kindOf(object) == KindStack && STACKgetSize(&environment, object) == 1)
            STACKelement(&environment, &object, object, 0);
        if (const KIND kind = kindOf(object); kind == KindString || kind == KindLitStr || kind == KindCStr)
            if (VALUE named; VALUEas(&environment, TypeCode::Object, &named, object))
                object = named;
    }
    *out = object;
    if (Subject(object).isInStore())
        return ResolvedObject::Object;
    if (sharedScriptsToo && kindOf(object) == KindResource
        && resourceOfValue(&environment, object).type == ResourceType::SharedScript)
        return ResolvedObject::SharedScript;
    refuseArgument(value);
    return ResolvedObject::Failed;
}

bool SortStringStack(VALUE stack)
{
    std::vector<std::string> texts;
    for (const VALUE element : elementsOf(stack).value_or(std::vector<VALUE>()))
        if (VALUEstringPOINTER(&environment, element))
            texts.emplace_back(textOf(&environment, element));
    if (texts.empty() || texts.size() != STACKgetSize(&environment, stack))
        return raiseError(SeverityNumber, ScriptError::CannotGetProperty), false;
    std::ranges::stable_sort(texts, [](const std::string& a, const std::string& b) { return lstrcmpi(a, b) < 0; });
    for (uint32_t i = 0; i < texts.size(); i++)
        if (!STACKsetElement(&environment, stack, i, textValue(texts[i])))
            return false;
    return true;
}

BUILTIN(GetProperty, getByText)
BUILTIN(SetProperty, setByText)
BUILTIN(GetPropertyDimensions, getPropertyDimensions)
BUILTIN(PropertyList, propertyList)
BUILTIN(MethodList, methodList)
BUILTIN(EventList, eventList)
BUILTIN(PropertyInfo, propertyInfo)
BUILTIN(MethodInfo, memberInfo<P::MethodInfo>)
BUILTIN(EventInfo, memberInfo<P::EventInfo>)
BUILTIN(PropertyEnum, choices<P::PropertyEnum>)
BUILTIN(PropertyEnumString, choices<P::PropertyEnumString>)
BUILTIN(PropertyEnumInt, choices<P::PropertyEnumInt>)
BUILTIN(PropertyEnumRange, choices<P::PropertyEnumRange>)
BUILTIN(GetCustomPropertyInfo, customPropertyInfo)
BUILTIN(GetCustomListProperty, customListProperty)
BUILTIN(ShowCustomPropertyDialog, showCustomPropertyDialog)

}
