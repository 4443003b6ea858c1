// What the classes of a book tell about their properties and messages.

#include "base/store/classfacts.h"

#include "base/model/store.h"
#include "base/store/classtableparts.h"
#include "base/tables/objectclass.h"
#include "base/value/convert.h"
#include "base/value/heap.h"
#include "base/value/simple.h"
#include "base/value/stack.h"
#include "pcode/property.h"
#include "util/names.h"

namespace base {
namespace {

Result<std::vector<const CLASSROW*>> lineageOfRecord(OP record, ObjectClass from)
{
    TRY_SET(const CLASSTABLE* const table, tableOf(record));
    auto rows = lineageOf(*table, from == ObjectClass{} ? classOf(record) : from);
    if (rows.empty())
        return Status::UnknownClass;
    return rows;
}

Result<const StdPropDesc*> findProperty(OP record, ObjectClass from, auto matches)
{
    TRY_SET(const auto rows, lineageOfRecord(record, from));
    for (const CLASSROW* row : rows)
        for (const auto& description : row->properties)
            if (matches(*description))
                return description.get();
    return Status::NotSupported;
}

auto called(const char* name)
{
    return [name, hash = uint16_t(SymHash(0, name))](const StdPropDesc& description) {
        return description.hash == hash && isSameName(description.name, name);
    };
}

auto numbered(Property property)
{
    return [property](const StdPropDesc& description) { return description.number == property; };
}

using ListMaker = Result<VALUE> (StdPropDesc::*)(ENVPACKET*) const;

Result<VALUE> describe(OP record, ENVPACKET* packet, auto matches, ListMaker make)
{
    TRY_SET(const StdPropDesc* const description, findProperty(record, {}, matches));
    return (description->*make)(packet);
}

VALUE elementOf(ENVPACKET* packet, VALUE list, uint32_t index)
{
    VALUE element;
    return STACKelement(packet, &element, list, index) ? element : noValue;
}

// The list holds the lowest and the highest value, then the value and the name of each choice.
VALUE findChoice(ENVPACKET* packet, VALUE pairs, VALUE value)
{
    const uint32_t size = kindOf(pairs) == KindStack ? STACKgetSize(packet, pairs) : 0;
    if (size < 2 || !VALUEvalidate(packet, value))
        return noValue;
    VALUE number;
    if (kindOf(value) == KindPropEnum)
        return PROPENUMtoINTEGER(packet, &number, value) ? number : noValue;
    if (isString(value))
        for (uint32_t i = 3; i < size; i += 2)
            if (isSameName(VALUEstringPOINTER(packet, elementOf(packet, pairs, i)), VALUEstringPOINTER(packet, value)))
                return elementOf(packet, pairs, i - 1);
    const ErrorsOff quiet;
    if (!VALUEas(packet, KindInteger, &number, value) || kindOf(number) != KindInteger)
        return noValue;
    const int32_t low = integerOf(elementOf(packet, pairs, 0)), high = integerOf(elementOf(packet, pairs, 1));
    return integerOf(number) >= low && integerOf(number) <= high ? number : noValue;
}

Result<const ClassMessage*> findMessage(OP record, uint16_t number)
{
    TRY(tableOf(record));
    const CLASSROW& row = ClassRowOfObject(record);
    if (!row.inUse)
        return Status::UnknownClass;
    const auto message = std::ranges::find(row.messages, number, &ClassMessage::number);
    if (message == row.messages.end())
        return Status::NotFound;
    return &*message;
}

bool isListed(const Property* list, Property property)
{
    for (; list && *list != Property{}; list++)
        if (*list == property)
            return true;
    return false;
}

}

Result<Property> CdbClassFindPropByName(OP record, ObjectClass from, const char* name)
{
    TRY_SET(const StdPropDesc* const found, findProperty(record, from, called(name ? name : "")));
    return found->number;
}

Result<uint16_t> CdbClassPropType(OP record, ObjectClass from, Property property)
{
    TRY_SET(const StdPropDesc* const found, findProperty(record, from, numbered(property)));
    return uint16_t(found->type);
}

Result<VALUE> CdbClassPropNameVALUE(OP record, ENVPACKET* packet, ObjectClass from, Property property)
{
    TRY_SET(const StdPropDesc* const found, findProperty(record, from, numbered(property)));
    return StrToVALUE(packet, found->name);
}

Result<VALUE> CdbClassPropInfo(OP record, ENVPACKET* packet, const char* name)
{
    return describe(record, packet, called(name ? name : ""), &StdPropDesc::InfoToStack);
}

Result<VALUE> CdbClassPropEnumPairs(OP record, ENVPACKET* packet, Property property)
{
    return describe(record, packet, numbered(property), &StdPropDesc::EnumPairsToStack);
}

Result<VALUE> CdbClassPropEnumNames(OP record, ENVPACKET* packet, Property property)
{
    TRY_SET(const VALUE names, describe(record, packet, numbered(property), &StdPropDesc::EnumNamesToStack));
    if (property != Property::DefaultState || kindOf(names) != KindStack || classOf(record) != ObjectClass::Viewer)
        return names;
    // One of the states is for the main viewer alone, whose id is 0.
    const auto id = getProperty(record, Property::IdNumber);
    VALUE dropped;
    if (id && *id != 0 && STACKslip(packet, names, &dropped))
        VALUEfree(packet, dropped);
    return names;
}

Result<VALUE> CdbClassPropEnumValues(OP record, ENVPACKET* packet, Property property)
{
    return describe(record, packet, numbered(property), &StdPropDesc::EnumValuesToStack);
}

Result<VALUE> CdbClassPropRange(OP record, ENVPACKET* packet, Property property)
{
    return describe(record, packet, numbered(property), &StdPropDesc::RangeToStack);
}

VALUE CdbClassPropEnumValue(ENVPACKET* packet, VALUE pairs, VALUE value) { return findChoice(packet, pairs, value); }

Result<VALUE> CdbClassPropList(OP record, ENVPACKET* packet, const Property* except)
{
    // As if pushed one by one: the ancestors first, and of each class the last name first.
    TRY_SET(const auto rows, lineageOfRecord(record, {}));
    std::vector<std::string> names;
    for (const CLASSROW* row : rows)
        for (const auto& description : row->properties)
            if (!isListed(except, description->number))
                names.push_back(description->name);
    return listOfNames(packet, names);
}

Result<const char*> CdbClassMsgName(OP record, uint16_t message)
{
    TRY_SET(const ClassMessage* const found, findMessage(record, message));
    return found->name.c_str();
}

Result<uint16_t> CdbClassMsgArgs(OP record, uint16_t message, const VLXARGINFO** arguments)
{
    TRY_SET(const ClassMessage* const found, findMessage(record, message));
    *arguments = found->arguments;
    return found->argumentCount;
}

VALUE CdbGetEventList(STATUS* status, ENVPACKET* packet, VALUE reference)
{
    return answerOr(status, emptyValue, [&]() -> Result<VALUE> {
        const OP record = CdbObjectOfHeapVALUE(packet, reference);
        if (!record)
            return Status::BadValue;
        std::vector<std::string> names;
        for (const ClassMessage& message : ClassRowOfObject(record).messages)
            names.push_back(message.name);
        const auto list = listOfNames(packet, names);
        return list ? list : Status::TableFull;
    });
}

Result<VALUE> listOfNames(ENVPACKET* packet, const std::vector<std::string>& names)
{
    const HeapSection section(packet->heap);
    VALUE list;
    if (!VALUEnewSTACK(packet, &list, uint16_t(names.size())))
        return Status::NoMemory;
    for (uint32_t i = 0; i < names.size(); i++) {
        TRY_SET(const VALUE name, StrToVALUE(packet, names[i].c_str()));
        if (!STACKsetElement(packet, list, i, name))
            return Status::Failed;
    }
    return list;
}

}
